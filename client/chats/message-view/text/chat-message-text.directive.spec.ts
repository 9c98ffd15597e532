/*
 * Renders the directive in a small host component and checks the DOM it leaves: foreign markup
 * stays text, formats, links and emoji appear, floods are bounded and search words are marked.
 * `show` drives each case: it sets the host's signals, lets the directive ask for parsing and
 * returns the element once the answer is drawn. The real `MarkdownJobs` does the parsing, without
 * a worker around it. One testing module serves one `show`, so a test that calls it again resets
 * the module first.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { type MessageMetaInfo, MessageTextStyle } from '@core/models/chats/message';
import { TranslateService } from '@ngx-translate/core';
import { MarkdownJobs } from '@workers/markdown-jobs';
import { ParserMessageType } from '@workers/markdown-messages';
import { firstValueFrom, from, map } from 'rxjs';
import { ChatMessageTextDirective } from './chat-message-text.directive';
import { MessageMarkupService } from './message-markup.service';
import { ParserService } from './parser.service';

@Component({
  imports: [ChatMessageTextDirective],
  template: `<div
    [appChatMessageText]="text()"
    [metaInfo]="metaInfo()"
    [highlightedText]="term()"
    [showBigEmoji]="true"
    (rendered)="renderings = renderings + 1"
  ></div>`,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class HostComponent {
  readonly text = signal('');
  readonly metaInfo = signal<MessageMetaInfo | null>(null);
  readonly term = signal('');
  renderings = 0;
}

const markdown = { v: 1, style: MessageTextStyle.Markdown };

describe('ChatMessageTextDirective', () => {
  const show = async (text: string, { styled = false, term = '' } = {}) => {
    const jobs = new MarkdownJobs();
    await jobs.answer({
      type: ParserMessageType.InitWorker,
      data: { baseUrl: '/', enableHighlighting: true },
    });
    let answered: Promise<unknown> | undefined;
    const parseMarkdown = (message: string, noStyling: boolean) => {
      const data = { id: 0, message, noStyling, renderBlock: true };
      const answer = jobs.answer({ type: ParserMessageType.ParseMessage, data });
      answered = answer;
      return from(answer).pipe(map((reply) => reply!.data!.message));
    };
    TestBed.configureTestingModule({
      providers: [
        { provide: ParserService, useValue: { parseMarkdown } },
        { provide: TranslateService, useValue: { instant: () => '[load all]' } },
      ],
    });
    const fixture = TestBed.createComponent(HostComponent);
    const host = fixture.componentInstance;
    host.text.set(text);
    host.term.set(term);
    host.metaInfo.set(styled ? markdown : null);
    // The first wait draws the text as it was written and starts the parsing; the answer then
    // changes a signal, which takes a second wait to reach the DOM.
    await fixture.whenStable();
    await answered;
    await fixture.whenStable();
    expect(host.renderings).toBeGreaterThan(0);
    return fixture.nativeElement.firstElementChild as HTMLElement;
  };
  const marked = (element: HTMLElement) =>
    Array.from(element.querySelectorAll('.gs-highli'), ({ textContent }) => textContent);

  const hostile = [
    '<img src=x onerror=alert(1)>',
    '<script>alert(1)</script>',
    '&lt;img src=x onerror=alert(1)&gt;',
    '```js"><img src=x onerror=alert(1)>\n<svg onload=alert(1)>\n```',
    '```html\n<img src=x onerror=alert(1)>\n```',
    '`<img src=x onerror=alert(1)>` **<a href="javascript:alert(1)">x</a>**',
    'javascript:alert(1) https://a.b/"onmouseover="alert(1) http://a.b/<img/src=x>',
    '[x](javascript:alert(1)) ![x](x"onerror="alert(1))',
  ];
  it.each(hostile)('shows %s as it was written', async (text) => {
    for (const how of [{}, { styled: true }, { term: 'alert' }, { styled: true, term: 'img' }]) {
      TestBed.resetTestingModule();
      const element = await show(text, how);
      // Takes away what markdown consumes, fences with their language, asterisks and backticks,
      // from both sides, so that one comparison serves the plain and the styled forms.
      const words = (shown: string) => shown.replace(/```\w+\n|[*`]/g, '').trim();
      expect(words(element.textContent!)).toBe(words(text));
      const elements = [...element.querySelectorAll('*')];
      // None of these texts holds an emoji, so an image here could only have come from the text
      // itself.
      expect(elements.filter(({ tagName }) => /^(IMG|SCRIPT|SVG)$/i.test(tagName))).toEqual([]);
      const attributes = elements.flatMap((part) => [...part.attributes]);
      expect(attributes.filter(({ name, value }) => /^on/.test(name) || /^javascript/.test(value))).toEqual(
        [],
      );
    }
  });

  it('shows formatting, links and emoji together', async () => {
    const element = await show('**Done** 👍🏽 see https://example.com/a_b_c & ❤️', { styled: true });
    expect(element.querySelector('strong')!.textContent).toBe('Done');
    expect(element.querySelector('a')!.getAttribute('href')).toBe('https://example.com/a_b_c');
    const pictures = [...element.querySelectorAll('img')];
    // The skin tone is part of the file name, 1f44d-1f3fd, while the variation selector after the
    // heart is left out of it and stays in `alt`.
    expect(pictures.map((picture) => `${picture.alt} ${picture.getAttribute('src')}`)).toEqual([
      '👍🏽 ./assets/images/emoji/1f44d-1f3fd.svg',
      '❤️ ./assets/images/emoji/2764.svg',
    ]);
    expect(pictures.some(({ className }) => className.includes('big'))).toBe(false);
  });

  it('gives other programs line breaks that need no style', async () => {
    const text = '*Soup*\nand bread';
    // Sets up the module with the parser; `render` then finds the text already parsed in the same
    // service.
    await show(text, { styled: true });
    const copied = TestBed.inject(MessageMarkupService).render({ text, metaInfo: markdown });
    expect(await firstValueFrom(copied)).toBe('<em>Soup</em><br>and bread');
  });

  it.each([
    ['emoji', '😀'.repeat(15_000)],
    ['accents', 'a' + '\u0301'.repeat(200_000)],
    ['links', 'a.de '.repeat(40_000)],
    ['formatted links', '*a.de* '.repeat(3000)],
    ['nested marks', `${'*'.repeat(400)}a${'*'.repeat(400)}`],
    ['empty lines', 'a' + '\n \n'.repeat(9000) + 'a'],
    ['direction marks', 'a\u2067b\u202E\u200F'.repeat(40_000)],
  ])('gives the browser little to do for a flood of %s', async (_kind, text) => {
    const element = await show(text, { styled: true });
    expect(element.querySelectorAll('img, a, strong').length).toBe(0);
    expect(element.textContent.length).toBeLessThanOrEqual(30_001);
    // Fails on nine combining marks in a row, on a direction isolate or override, and on 51 line
    // breaks with at most a blank between them.
    expect(element.textContent).not.toMatch(/\p{M}{9}|[\u2067\u202E]|(\n ?){51}/u);
    expect(element.textContent).toMatch(/a|😀/u);
  });

  it('marks the words searched for in the text, never in its markup', async () => {
    const element = await show('**Class** & amp Über-all the overclass', {
      styled: true,
      term: 'class AMP über',
    });
    expect(element.textContent).toBe('Class & amp Über-all the overclass');
    // `overclass` is marked whole because a find grows to the nearest delimiters, and the hyphen
    // ends `Über`. The escaped ampersand adds no second `amp`, since words are sought before
    // escaping.
    expect(marked(element)).toEqual(['Class', 'amp', 'Über', 'overclass']);
    TestBed.resetTestingModule();
    const names = await show('José, Jose\u0301 & Josua in der Straße', { term: 'jose strasse' });
    // Words are compared without accents or case, and `ß` as `ss`, but shown as written, composed
    // or not.
    expect(marked(names)).toEqual(['José', 'Jose\u0301', 'Straße']);
  });

  it('cuts a long text down to what surrounds the words', async () => {
    // 360 + 6 + 360 = 726 characters exceed the limit of 360, so the find keeps three words on
    // either side.
    const text = `${'x '.repeat(180)}needle${' y'.repeat(180)}`;
    expect((await show(text, { term: 'needle' })).textContent).toBe('x x x needle y y y [load all]');
  });

  it('cuts a long text without blanks, too', async () => {
    // The 24,000 characters are one word to the snippet code. The find at 10,000 gives the slice
    // from 9,960 to 10,120; with a blank and the 10 characters of `[load all]` that makes 171.
    const element = await show('x.'.repeat(5000) + 'needle.'.repeat(2000), { term: 'needle' });
    expect(element.textContent.length).toBeLessThan(200);
    expect(marked(element)).toContain('needle');
  });
});
