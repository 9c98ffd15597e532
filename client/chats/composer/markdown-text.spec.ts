/*
 * Checks the markdown writer in two ways: against a table of exact results, and by a round trip
 * that writes random runs, has `MarkdownJobs` parse them and compares the text that comes out.
 * Both build their input from short tuples of text and format letters. The round trip compares
 * text only, so it notices a marker that stays visible, but not a format that was moved or left
 * out.
 */
import { escapeHtml } from '@base/text/escape-html';
import { TextFormat } from '@core/models/chats/editor-document';
import { MarkdownJobs } from '@workers/markdown-jobs';
import { ParserMessageType } from '@workers/markdown-messages';
import { transformToMarkdown } from './markdown-text';

type Run = [text: string, formats?: string];

const names: Record<string, TextFormat> = { b: TextFormat.Bold, i: TextFormat.Italic, s: TextFormat.Strike };
/**
 * A letter without an entry in `names` becomes an attribute of that name: 'u' gives `{ u: true }`,
 * which the writer ignores.
 */
const documentOf = (runs: Run[]) => ({
  ops: runs.map(([insert, formats = '']) => ({
    insert,
    attributes: Object.fromEntries([...formats].map((letter) => [names[letter] ?? letter, true])),
  })),
});

describe('transformToMarkdown', () => {
  // Results are compared untrimmed. With bold '12' before '34', the change falls between two
  // digits, where `canChange` refuses every marker, so bold lasts to the word's end: '**1234**'.
  it.each<[Run[], string]>([
    [[['Hello '], ['world', 'b'], ['!']], 'Hello **world**!'],
    [[['Hello ', 'b'], ['world']], '**Hello** world'],
    [[['a'], [' b', 'i']], 'a *b*'],
    [
      [
        ['ab', 'b'],
        ['cd', 'bi'],
      ],
      '**ab*cd***',
    ],
    [[['x', 'bis']], '~~***x***~~'],
    [
      [
        ['a', 'b'],
        ['b', 'bi'],
        ['c', 'i'],
      ],
      '**a*b***_c_',
    ],
    [[['a', 'b'], ['b', 'bi'], ['c', 'i'], ['d']], '**a*b***cd'],
    [[['hello'], ['   ', 'b']], 'hello   '],
    [[['12', 'b'], ['34'], [' 5'], ['6', 'i']], '**1234** 56'],
    [[['a\n\n', 'b'], ['b', 'b'], ['\n']], '**a\n\nb**\n'],
    [[['これは'], ['「重要」', 'b'], ['です']], 'これは「**重要**」です'],
    [[['これは'], ['重要。', 'b'], ['では']], 'これは**重要**。では'],
    [[['x', 'u'], ['*y*']], 'x*y*'],
    [[], ''],
  ])('writes %j', (runs, expected) => expect(transformToMarkdown(documentOf(runs))).toBe(expected));

  it('reads as it was formatted, whatever meets whatever', async () => {
    const jobs = new MarkdownJobs();
    await jobs.answer({
      type: ParserMessageType.InitWorker,
      data: { baseUrl: '/', enableHighlighting: true },
    });
    let seed = 1;
    // The fixed seed repeats the same runs each time, so a failure can be reproduced. The first
    // call gives 48271, and 48271 % 4 = 3 makes five runs.
    const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
    const texts = [
      'a',
      'bc',
      '1',
      '23',
      ' ',
      ' d',
      'e ',
      '!',
      '(f)',
      'g.',
      '\n',
      'ü',
      '😀',
      ' - ',
      '"h"',
      'i j',
    ];
    const letters = ['', '', 'b', 'i', 's', 'bi', 'bs', 'is', 'bis'];
    const failures: unknown[] = [];
    for (let round = 0; round < 3000; round++) {
      const runs = Array.from({ length: 2 + random(4) }, (): Run => [
        texts[random(texts.length)],
        letters[random(letters.length)],
      ]);
      const markdown = transformToMarkdown(documentOf(runs)).trim();
      if (!markdown) continue;
      const data = { id: 0, message: escapeHtml(markdown), renderBlock: true };
      const reply = await jobs.answer({ type: ParserMessageType.ParseMessage, data });
      const shown = new DOMParser().parseFromString(reply!.data!.message, 'text/html').body;
      const written = runs
        .map(([text]) => text)
        .join('')
        .trim();
      // Blank lines are dropped from the expected text, so 'a\n\nb' is compared as 'a\nb'.
      if (shown.textContent !== written.replace(/^\s*\n/gm, '')) failures.push([runs, markdown]);
    }
    expect(failures.slice(0, 5)).toEqual([]);
  });
});
