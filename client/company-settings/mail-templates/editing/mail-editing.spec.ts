/*
 * Tests mail editing in a real frame whose content policy refuses inline styles. The open function
 * loads a mail, turns carets into a selection and returns helpers that carry out steps, read the
 * markup and count refusals. A table of cases and a run of random steps both check the markup
 * after the steps and again after undoing them, and both end by expecting no refusals. The last
 * test bounds the time that putting styles aside may take on markup that is never closed.
 */
import { expect, it, onTestFinished } from 'vitest';
import { FramedStyles, putStylesAside } from '../../document-frame/framed-styles';
import { type EditCommand, MailEditing } from './mail-editing';

/**
 * Refuses style elements and style attributes, whether parsed or set by a script. Writing through
 * the style object stays possible.
 */
const POLICY = `<meta http-equiv="Content-Security-Policy" content="style-src 'none'">`;

/** Opens a mail with its selection between two carets. One is the cursor. */
async function open(written: string) {
  const frame = document.createElement('iframe');
  frame.srcdoc = `<!doctype html>${POLICY}<body contenteditable>${putStylesAside(written, null)}`;
  // The handler is in place before the frame enters the page, so the load cannot be missed.
  const loaded = new Promise((resolve) => (frame.onload = resolve));
  document.body.append(frame);
  onTestFinished(() => frame.remove());
  await loaded;
  const page = frame.contentDocument!;
  const { body } = page;
  const refused: EventTarget[] = [];
  let onRefusal = (_: EventTarget) => {};
  // Listens before the styles are applied, so that a refusal caused by applying them counts too.
  page.addEventListener('securitypolicyviolation', ({ target }) => {
    refused.push(target!);
    onRefusal(target!);
  });
  const styles = new FramedStyles();
  styles.apply(page);

  const selection = frame.contentWindow!.getSelection()!;
  // Collected afresh at each call, because edits split, join and remove texts.
  const texts = () => {
    const walker = page.createTreeWalker(body, NodeFilter.SHOW_TEXT);
    const found: Text[] = [];
    while (walker.nextNode()) found.push(walker.currentNode as Text);
    return found;
  };
  // The first caret is deleted before the second is looked for. In "a ^word^ b" the first is found
  // at 2, the second then at 6, which selects the word. With one caret the second search finds
  // nothing and the selection is a cursor; with none there is no selection.
  const [from, to = from] = ['^', '^'].flatMap((caret): [Text, number][] => {
    const text = texts().find(({ data }) => data.includes(caret));
    const offset = text?.data.indexOf(caret) ?? 0;
    text?.deleteData(offset, 1);
    return text ? [[text, offset]] : [];
  });
  if (from) selection.setBaseAndExtent(...from, ...to);
  // Created once the carets are gone, so their removal is not in the history and undo cannot bring
  // them back.
  const editing = new MailEditing({ document: page, styles });

  return {
    selection,
    texts,
    // Reads from a copy, so that taking the markup leaves the edited body as it is and records no
    // change.
    markup: () => styles.markupIn(body.cloneNode(true) as Element),
    /** A command of the editor, or an input that the browser carries out unless the editor does. */
    do(step: string) {
      // Splits at the first colon only: a pasted link keeps the colon of its address in the value.
      const [name, value = ''] = step.split(/:(.*)/);
      if (name === 'link' || name === 'setBlock') return editing[name](value);
      if (name === 'paste') {
        const clipboardData = new DataTransfer();
        clipboardData.setData('text/html', value);
        // The browser pastes nothing for an event made by a script, so whatever appears was put in
        // by the editor.
        return body.dispatchEvent(new ClipboardEvent(name, { clipboardData }));
      }
      if (name === 'drop') {
        // As in Firefox.
        Object.assign(page, { caretRangeFromPoint: undefined });
        const dataTransfer = new DataTransfer();
        dataTransfer.setData('text/html', value);
        // Drops at the corner of the selection's own box, so the caret in the written mail says
        // where the content should land.
        const { x: clientX, y: clientY } = selection.getRangeAt(0).getBoundingClientRect();
        return body.dispatchEvent(new DragEvent(name, { dataTransfer, clientX, clientY }));
      }
      // Plays the input method: the word is already in the page when the end is reported, and the
      // editor finds it by counting back from the cursor.
      if (name === 'compose') {
        body.dispatchEvent(new CompositionEvent('compositionstart'));
        page.execCommand('insertText', false, value);
        return body.dispatchEvent(new CompositionEvent('compositionend', { data: value }));
      }
      // Only the names of inputs pass. The list commands begin with insert as well, but do not
      // match and go to the editor as commands.
      if (!/^(insert(Text|Paragraph|LineBreak)|delete)/.test(name)) return editing.run(name as EditCommand);
      const range = selection.getRangeAt(0);
      // An event made by a script has no target ranges of its own, so the selection is given. A
      // delete step at a mere cursor therefore has an empty range and changes nothing.
      const options = { inputType: name, data: value, targetRanges: [new StaticRange(range)] };
      const event = new InputEvent('beforeinput', { ...options, bubbles: true, cancelable: true });
      // False means that the editor prevented the input and made the change itself. Otherwise the
      // lines below do what the browser would have done.
      if (!body.dispatchEvent(event)) return;
      if (value) page.execCommand('insertText', false, value);
      else page.execCommand('delete');
    },
    /** Refusals are reported in order: one of the test's own is the last. */
    async refusals() {
      // This paragraph stays in the mail, so the markup has to be read before refusals are
      // counted.
      const own = body.appendChild(page.createElement('p'));
      const isReported = new Promise<void>((resolve) => {
        onRefusal = (target) => target === own && resolve();
      });
      own.setAttribute('style', 'color: red');
      await isReported;
      // Leaves out the refusal that was provoked here.
      return refused.length - 1;
    },
  };
}

// Each row has the mail with its carets, the steps and the markup they should lead to. Spaces
// separate the steps, so pasted tags have slashes before their attributes, which a parser reads
// like spaces.
it.each<[string, string, string]>([
  ['a ^word^ b', 'bold', 'a <b>word</b> b'],
  ['a [[^NAME^]] b', 'bold', 'a <b>[[NAME]]</b> b'],
  ['<p><b>one ^two^ three</b></p>', 'bold', '<p><b>one </b>two<b> three</b></p>'],
  ['<h1>^Head^</h1>', 'bold', '<h1><span style="font-weight: normal;">Head</span></h1>'],
  ['<h1>^Head^</h1>', 'bold bold', '<h1>Head</h1>'],
  ['<p>one^</p>', 'italic insertText:a insertText:b', '<p>one<i>ab</i></p>'],
  ['<p>one^</p>', 'bold compose:é insertText:a', '<p>one<b>éa</b></p>'],
  [
    'a^',
    'paste:<b/style="color:red">b</b><a/href="javascript:x">c</a><img/src="x"/onerror="x"><script>x</script>',
    'a<b>b</b>c',
  ],
  ['<p>a ^b <b>c^ d</b></p>', 'link:[[LINK]]', '<p>a <a href="[[LINK]]">b <b>c</b></a><b> d</b></p>'],
  ['<p>^</p>', 'link:x', '<p><a href="x">x</a></p>'],
  ['<p><a href="x">^Old^</a></p>', 'insertText:N insertText:e insertText:w', '<p><a href="x">New</a></p>'],
  ['<p><a href="x">^Old^</a></p>', 'paste:New', '<p><a href="x">New</a></p>'],
  [
    '<p><a href="x">^Old^</a></p>',
    'paste:<a/href="https://y">New</a>',
    '<p><a href="https://y">New</a><br></p>',
  ],
  ['<p>one ^two</p>', 'drop:and', '<p>one andtwo</p>'],
  ['<p>^Old</p><p>^b</p>', 'paste:New', '<p>New</p><p>b</p>'],
  [
    `<table><tbody><tr><td align="left" style='mso-x:1'>a^</td></tr></tbody></table>`,
    'justifyCenter',
    '<table><tbody><tr><td align="center" style="text-align: center;">a</td></tr></tbody></table>',
  ],
  ['<div>^ <p>a</p></div>', 'justifyCenter', '<div> <p style="text-align: center;">a</p></div>'],
  ['a^', 'justifyRight', '<div style="text-align: right;">a</div>'],
  [`<p style="mso-x:1">a^</p>`, 'setBlock:h2', '<h2 style="mso-x:1">a</h2>'],
  [
    '<p>^a</p><p>b^</p>',
    'indent indent outdent',
    '<p style="margin-left: 40px;">a</p><p style="margin-left: 40px;">b</p>',
  ],
  ['<p dir="rtl">^</p>', 'indent', '<p dir="rtl" style="margin-right: 40px;"><br></p>'],
  ['<blockquote><p>a</p><p>b^</p></blockquote>', 'outdent', '<blockquote><p>a</p></blockquote><p>b</p>'],
  ['<ul><li>a</li></ul><p>b^</p>', 'insertUnorderedList', '<ul><li>a</li><li>b</li></ul>'],
  ['<ul><li>a</li><li>b^</li></ul>', 'insertOrderedList', '<ol><li>a</li><li>b</li></ol>'],
  [
    '<ul><li>a</li><li>b^</li><li>c</li></ul>',
    'insertUnorderedList',
    '<ul><li>a</li></ul><p>b</p><ul><li>c</li></ul>',
  ],
  ['<ul><li>a</li><li>b^</li></ul>', 'indent', '<ul><li>a<ul><li>b</li></ul></li></ul>'],
  [
    '<ul><li>a<ul><li>b^</li><li>c</li></ul></li></ul>',
    'outdent',
    '<ul><li>a</li><li>b<ul><li>c</li></ul></li></ul>',
  ],
  [
    '<ul><li>a<ul><li>b</li></ul>c</li><li>d^</li></ul>',
    'indent',
    '<ul><li>a<ul><li>b</li></ul>c<ul><li>d</li></ul></li></ul>',
  ],
  ['<ul><li>a<ul><li>b^</li></ul>c</li></ul>', 'outdent', '<ul><li>a</li><li>b<div>c</div></li></ul>'],
  ['<ul><li>a^</li></ul>', 'insertParagraph insertParagraph insertText:b', '<ul><li>a</li></ul><p>b</p>'],
  ['<h1>one^</h1>', 'insertParagraph insertText:b', '<h1>one</h1><p>b</p>'],
  ['<p>one^</p>', 'insertLineBreak insertText:b', '<p>one<br>b</p>'],
  ['<h1>a^</h1><p style="color: red">^b</p>', 'deleteContentBackward', '<h1>ab</h1>'],
  ['<p>^a</p><h1>^b</h1>', 'deleteContentBackward insertText:c', '<p>c</p><h1>b</h1>'],
  ['<p>^a</p><ul><li>b^</li></ul>', 'deleteContentBackward insertText:c', '<p>c</p>'],
  [
    '<table><tbody><tr><td>a^b</td><td>c</td><td>d^e</td></tr></tbody></table>',
    'insertText:f',
    '<table><tbody><tr><td>af</td><td><br></td><td>e</td></tr></tbody></table>',
  ],
  [
    '<style>p {}</style><table><tbody><tr><td>^a</td></tr></tbody></table><p>b^</p>',
    'insertText:c',
    '<style>p {}</style><p>c</p>',
  ],
])('%s, %s', async (written, steps, expected) => {
  const mail = await open(written);
  const before = mail.markup();
  for (const step of steps.split(' ')) mail.do(step);
  expect(mail.markup()).toBe(expected);
  // Letters typed in a row are one step in the history, so there may be more undos here than
  // steps. Those left over find nothing and change nothing.
  for (const _ of steps.split(' ')) mail.do('undo');
  expect(mail.markup()).toBe(before);
  for (const _ of steps.split(' ')) mail.do('redo');
  expect(mail.markup()).toBe(expected);
  expect(await mail.refusals()).toBe(0);
});

it('undoes whatever was done, and writes what a parser reads as it is', async () => {
  let seed = 1;
  // The same seed gives the same rounds in each run, so a failure can be repeated. The first call
  // turns 1 into 48271, and random(10) then gives 1. The products stay below 2 to the power of 53
  // and are exact.
  const random = (below: number) => (seed = (seed * 48271) % 2147483647) % below;
  const steps =
    'insertText:q insertParagraph insertLineBreak deleteContentBackward bold italic justifyCenter insertUnorderedList insertOrderedList indent outdent setBlock:h1 setBlock:p setBlock:blockquote link:u undo redo'.split(
      ' ',
    );
  for (let round = 0; round < 60; round++) {
    const mail = await open(`<h1 style="color: red">One</h1>
<p>two <b>three</b> <i>four <a href="x">five</a></i></p><ul><li>six</li><li>seven<ul><li>eight</li></ul></li></ul>
<table><tbody><tr><td align="center">nine</td><td><p>ten<br>eleven</p></td></tr></tbody></table>loose <span style="color: red">end</span>`);
    const before = mail.markup();
    const done: string[] = [];
    for (let count = 0; count < 12; count++) {
      const texts = mail.texts().filter(({ data }) => data.trim());
      const [from, to] = [random(texts.length), random(texts.length)].map((at) => texts[at]);
      // The start may lie behind the end, which gives backward selections too. The added 1 allows
      // the place behind the last character.
      if (from) mail.selection.setBaseAndExtent(from, random(from.length + 1), to, random(to.length + 1));
      done.push(steps[random(steps.length)]);
      mail.do(done.at(-1)!);
      const markup = mail.markup();
      // Nesting that a parser would not accept, such as a paragraph in a paragraph, is read back
      // as another tree and differs here.
      const parsed = new DOMParser().parseFromString(markup, 'text/html').body.innerHTML;
      expect(parsed, `round ${round}: ${done.join(' ')}`).toBe(markup);
    }
    for (const _ of done) mail.do('undo');
    expect(mail.markup(), `round ${round}: ${done.join(' ')}`).toBe(before);
    expect(await mail.refusals()).toBe(0);
  }
});

it("opens a colleague's mail in a moment, whatever is in it", () => {
  // Openings that nothing closes, repeated up to 200,000 characters, the first of them 50,000
  // times. A scan that ran to the end again from each one would take time that grows with the
  // square of the length.
  for (const piece of ['<!--', '<a ', "<!='/"]) {
    const start = performance.now();
    putStylesAside(piece.repeat(200_000 / piece.length), null);
    expect(performance.now() - start, piece).toBeLessThan(3000);
  }
});
