/*
 * Tests MarkdownJobs through `answer`, as the worker uses it: a set-up message first, then texts.
 * The cases cover which marks turn into markup, code blocks with and without colours, plain text
 * and parsed pieces, the time a long text takes, and what is answered when there is no set-up or
 * no text.
 */
import { escapeHtml } from '@base/text/escape-html';
import { MarkdownJobs } from './markdown-jobs';
import { type ParseRequest, ParserMessageType } from './markdown-messages';

const setUp = async (enableHighlighting = true) => {
  const jobs = new MarkdownJobs();
  // The base address only has to be non-empty for `answer` to take this as a set-up.
  await jobs.answer({ type: ParserMessageType.InitWorker, data: { baseUrl: '/', enableHighlighting } });
  // A given `how` replaces the default as a whole: with { json: true } there is no renderBlock
  // either.
  const ask = async (message: string, how: Partial<ParseRequest['data']> = { renderBlock: true }) =>
    (await jobs.answer({ type: ParserMessageType.ParseMessage, data: { id: 7, message, ...how } }))?.data;
  return { jobs, ask, render: async (text: string) => (await ask(text))?.message };
};

describe('markdown worker', () => {
  // In "*3*4*" the inner star stands between digits and stays text, while the outer ones have a
  // digit on one side only and make emphasis. In "a\n\n \nb" two lines are empty, one of them with
  // a space, so two breaks follow the first line feed.
  it.each([
    ['**a** and *b*', '<strong>a</strong> and <em>b</em>'],
    ['~~a~~ `*b*` \\*c*', '<s>a</s> <code class="inline">*b*</code> *c*'],
    ['https://a.org/pkg/__init__.py a.org/*x*/~~y~~/z', 'https://a.org/pkg/__init__.py a.org/*x*/~~y~~/z'],
    ['**https://a.org/_b_/c**, _www.a.org/d_', '<strong>https://a.org/_b_/c</strong>, <em>www.a.org/d</em>'],
    [
      String.raw`**New:** \\srv1\plans\_old\a_b.pdf, **C:\_x\**, D:\a\(b)` + '\\\nnext \\*c*',
      String.raw`<strong>New:</strong> \\srv1\plans\_old\a_b.pdf, <strong>C:\_x\</strong>, D:\a\(b)` +
        '\\\nnext *c*',
    ],
    ['2 * 3 * 4', '2 * 3 * 4'],
    ['Order 3*4*5, code 12**34**56, *3*4*', 'Order 3*4*5, code 12**34**56, <em>3*4</em>'],
    ['half*way*, 5*th*', 'half<em>way</em>, 5<em>th</em>'],
    ['Gäst*innen/Kund*innen, **Kolleg*innen**', 'Gäst*innen/Kund*innen, <strong>Kolleg*innen</strong>'],
    ['__init__.py, __init__', '__init__.py, <strong>init</strong>'],
    ['# a\n- b\n[c](d) ![e](f) https://g.de', '# a\n- b\n[c](d) ![e](f) https://g.de'],
    ['a\\\nb', 'a<br>b'],
    ['a\n\n \nb', 'a\n<br><br>b'],
    ['**a\n\nb**', '<strong>a\n<br>b</strong>'],
    [' \n ', ''],
    ['&lt;b&gt; < "', '&lt;b&gt; < "'],
    ['```\na\n\n b\n```', '<pre class="hljs"><code class="block">a\n\n b\n</code></pre>'],
    ['a\n\n```\nb\n```\n\nc', 'a\n<pre class="hljs"><code class="block">b\n</code></pre>c'],
    ['a\n```say *b*', 'a\n<pre class="hljs"><code class="block">say *b*</code></pre>'],
    ['```say *b*\nc\n```', '<pre class="hljs"><code class="block">say *b*\nc\n</code></pre>'],
  ])('renders %j', async (text, expected) => {
    const { render } = await setUp();
    expect(await render(text)).toBe(expected);
  });

  it('highlights a code block in its language, each character escaped once', async () => {
    const { render } = await setUp();
    expect(await render('```py\npass\n```')).toContain('language-py"><span');
    // Haskell is not among the common languages, so this block makes the worker load the full
    // highlight.js.
    expect(await render('```haskell\nmodule A where\n```')).toContain('language-haskell"><span');
    expect(await render('```nonsense\n*a*\n```')).toBe(
      '<pre class="hljs"><code class="block">*a*\n</code></pre>',
    );
    const code = 'const a = "<b>" && \'&lt;\';\n';
    const markup = (await render('```ts\n' + escapeHtml(code) + '```'))!;
    expect(markup).toMatch(
      /^<pre class="hljs"><code class="block language-ts"><span class="hljs-keyword">const/,
    );
    // Read as a page reads it, the markup must give the code back. The "&lt;" in it would show as
    // "<" if it were not escaped, and as "&amp;lt;" if it were escaped twice.
    expect(new DOMParser().parseFromString(markup, 'text/html').body.textContent).toBe(code);
  });

  it('takes the marks out, and tells whether there are any', async () => {
    const { ask } = await setUp();
    const plain = await ask('**a** `b` \\*c\\\n\nd\n```js\n*e*\n```\n```say f\ng', { noStyling: true });
    // "js" is a single word, names the language and goes; "say f" is two words and stays as a line
    // of the text. Stars inside code stay too.
    expect(plain?.message).toBe('a b *c\n\nd\n*e*\nsay f\ng');
    const pieces = async (text: string) => (await ask(text, { json: true }))!.styleTree![0].children!;
    // A single text piece means that there is nothing to format: neither a star between spaces nor
    // an escaped one counts.
    expect(await pieces('2 * 3 \\* 4\n\nb')).toMatchObject([{ type: 'text' }]);
    expect((await pieces('a *b*')).length).toBeGreaterThan(1);
  });

  it('takes a moment for the longest text', async () => {
    const { render } = await setUp(false);
    const start = performance.now();
    // In a multiline pattern `^` matches behind each U+2028. If the pattern for empty lines also
    // took them as white space, it would run to the end from every one of them: some 20 billion
    // steps for 200,000.
    await render('\u2028'.repeat(200_000));
    expect(performance.now() - start).toBeLessThan(5000);
  });

  it('answers everything that names itself, and nothing else', async () => {
    // Without a set-up there are no renderers; parsing throws, and the text comes back with its
    // stars.
    const unready = new MarkdownJobs();
    const data = { id: 1, message: '*a*', renderBlock: true };
    expect(await unready.answer({ type: ParserMessageType.ParseMessage, data })).toEqual({
      type: ParserMessageType.ParseMessage,
      data: { id: 1, message: '*a*' },
    });
    const { jobs, render } = await setUp(false);
    const empty = { type: ParserMessageType.ParseMessage, data: { id: 1, message: '' } } as const;
    expect(await jobs.answer(empty)).toBeUndefined();
    // Without highlighting the fence rule is off, so the text is an ordinary paragraph.
    expect(await render('```\na\n```')).not.toContain('<pre');
  });
});
