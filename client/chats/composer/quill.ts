import type Clipboard from 'quill/modules/clipboard';
import Quill, { Delta } from 'quill/core';
import Bold from 'quill/formats/bold';
import Italic from 'quill/formats/italic';
import Strike from 'quill/formats/strike';
import Underline from 'quill/formats/underline';
import { caretAt } from '@base/caret-at';
import { pastedFiles } from '@base/clipboard';
import { TextFormat } from '@core/models/chats/editor-document';

type Pasted = Parameters<Clipboard['convert']>;

const kept: string[] = Object.values(TextFormat);

const styledAs = [
  ['strong', /font-weight: *(bold|[6-9]00)/],
  ['em', /font-style: *italic/],
  ['s', /text-decoration[^;]*line-through/],
] as const;

/** Whether the nearest white-space style keeps blanks, as in code from an editor. */
function keepsWhiteSpace(node: Node): boolean {
  const style = node.parentElement?.closest('[style*="white-space"]')?.getAttribute('style');
  return /white-space(-collapse)?: *(pre(serve|-wrap)?|break-spaces) *(;|!|$)/.test(style ?? '');
}

/** Firefox copies the lines of a message without the style that keeps them. As many breaks are in its plain text then. */
function keepLines(html = '', plain = ''): string {
  const copied = html.replace(/^.*<!--StartFragment-->|<!--EndFragment-->.*$/gs, '');
  const hasBlocks = /<(?!\/?(a|b|strong|i|em|s|u|span|img|br)\b)/i.test(copied);
  const hasLost = copied.includes('\n') && copied.split(/\n|<br\b/i).length === plain.split('\n').length;
  return hasLost && !hasBlocks ? `<span style="white-space: pre-wrap">${copied}</span>` : html;
}

/** Each row of a table becomes a line, with tabs between its cells. */
function writeRows(table: HTMLTableElement): void {
  const page = table.ownerDocument;
  const rows = [...table.rows].map((row) => {
    const line = page.createElement('p');
    for (const cell of row.cells) {
      for (const part of cell.querySelectorAll('br, p, div')) part.replaceWith(...part.childNodes, ' ');
      const tab = page.createElement('span');
      tab.setAttribute('style', 'white-space: pre');
      tab.append('\t');
      line.append(...(line.childNodes.length ? [tab] : []), ...cell.childNodes);
    }
    return line;
  });
  table.replaceWith(...rows);
}

/** The marks of a list are no part of its text. Of a single item, only the words were copied. */
function writeMarks(list: HTMLElement): void {
  const items = [...list.children].filter((child) => child.matches('li'));
  if (items.length < 2) return;
  const start = list instanceof HTMLOListElement ? list.start : null;
  items.forEach((item, index) => {
    const words = list.ownerDocument.createTreeWalker(item, NodeFilter.SHOW_TEXT);
    while (words.nextNode() && !words.currentNode.nodeValue!.trim());
    const mark = start === null ? '-' : `${start + index}.`;
    words.currentNode.nodeValue = `${mark} ${words.currentNode.nodeValue!.trimStart()}`;
  });
}

/** A pasted link without other text becomes its address, which says more than its title. */
function writeAddress({ body }: Document): void {
  const link = body.querySelector('a');
  const address = link?.getAttribute('href')?.trim() ?? '';
  if (link?.textContent.trim() === body.textContent.trim() && /^(https?|mailto):/i.test(address))
    link.textContent = address.replace(/^mailto:/i, '');
}

/** Takes texts and the three formats from what is pasted. A picture leaves the words that stand for it. */
class TextClipboard extends (Quill.import('modules/clipboard') as typeof Clipboard) {
  constructor(...settings: ConstructorParameters<typeof Clipboard>) {
    super(...settings);
    this.addMatcher(Node.TEXT_NODE, (node, text) =>
      keepsWhiteSpace(node) ? new Delta().insert(node.nodeValue!.replaceAll('\u00A0', ' ')) : text,
    );
  }

  /** The words that come with a pasted picture only describe it. */
  override onCapturePaste(event: ClipboardEvent): void {
    if (pastedFiles(event).some(({ type }) => type.startsWith('image/'))) event.preventDefault();
    super.onCapturePaste(event);
  }

  override convert(...[{ html, text: written }, formats]: Pasted): Delta {
    const text = new Delta();
    // The editor stores these line breaks, and counts the characters before it does.
    const plain = written?.replace(/\r\n?/g, '\n');
    const { ops } = super.convert({ html: keepLines(html, plain), text: plain }, formats);
    for (const { insert, attributes = {} } of ops)
      if (typeof insert === 'string')
        text.insert(
          insert,
          Object.fromEntries(Object.entries(attributes).filter(([name]) => kept.includes(name))),
        );
    return text;
  }

  /** The page's policy keeps styles out of this document too, so they are read as they are written. */
  protected override normalizeHTML(page: Document): void {
    for (const part of page.querySelectorAll('script, style, title, template')) part.remove();
    for (const picture of page.querySelectorAll('img')) picture.replaceWith(picture.alt);
    writeAddress(page);
    for (const table of page.querySelectorAll('table'))
      if (!table.querySelector('table, li, pre')) writeRows(table);
    for (const list of page.querySelectorAll<HTMLElement>('ol, ul')) writeMarks(list);
    for (const element of page.querySelectorAll('[style]')) {
      // A word processor's own styles, such as "mso-bidi-font-weight", are for other scripts.
      const style = element.getAttribute('style')!.replace(/\bmso-[^;]*/g, '');
      // Some word processors wrap everything in a bold element that is not bold.
      if (element.matches('b') && /font-weight: *(normal|400)/.test(style))
        element.replaceWith(...element.childNodes);
      for (const [name, pattern] of styledAs)
        if (pattern.test(style)) {
          const format = page.createElement(name);
          format.append(...element.childNodes);
          element.append(format);
        }
    }
  }
}

Quill.register({
  'formats/bold': Bold,
  'formats/italic': Italic,
  'formats/strike': Strike,
  'formats/underline': Underline,
});
Quill.register('modules/clipboard', TextClipboard, true);

export interface EditorOptions {
  placeholder: string;
  /** Enter was pressed; true keeps it from breaking the line. */
  onEnter(withShift: boolean): boolean;
}

export function createEditor(host: HTMLElement, { placeholder, onEnter }: EditorOptions): Quill {
  // While it is held, Enter only goes on breaking lines that it began to break here. Else it opened the chat, closed a
  // dialog or sent a message, and must neither send nor change the draft.
  let breaksLines = false;
  const offerEnter = (_: unknown, { event }: { event: KeyboardEvent }) => {
    if (!event.repeat) breaksLines = !onEnter(event.shiftKey);
    return breaksLines;
  };
  const editor = new Quill(host, {
    formats: [...kept, 'underline'],
    placeholder,
    modules: {
      keyboard: {
        bindings: {
          // Tab moves on to the buttons, as everywhere else on the page.
          tab: null,
          // There is nothing embedded to step over, and an empty line would keep Alt with an arrow from the browser.
          'embed left': null,
          'embed left shift': null,
          'embed right': null,
          'embed right shift': null,
          send: { key: 'Enter', handler: offerEnter },
          sendWithShift: { key: 'Enter', shiftKey: true, handler: offerEnter },
        },
      },
      // Files are the composer's business.
      uploader: { mimetypes: [] },
    },
  });
  // On a keyboard for another script these keys bear other letters, but have the same numbers.
  const { bindings } = editor.keyboard;
  for (const letter of Object.keys(bindings).filter((key) => /^[a-z]$/.test(key))) {
    const key = letter.toUpperCase().charCodeAt(0);
    bindings[key] = [...(bindings[key] ?? []), ...bindings[letter].map((binding) => ({ ...binding, key }))];
  }
  takeDroppedText(editor);
  // By itself the editor takes in a composed word a moment later. A menu that opens may have the focus by then, and the
  // cursor's place would be lost. And no event tells the end of a word that was deleted by other means than its keyboard.
  const takeComposed = (event: Event) => {
    const { composition, scroll } = editor;
    if (!composition.isComposing || (event as InputEvent).isComposing) return;
    scroll.update(scroll.observer.takeRecords());
    composition['handleCompositionEnd'](event as CompositionEvent);
    editor.update();
  };
  for (const end of ['compositionend', 'input', 'blur'])
    editor.root.addEventListener(end, takeComposed, { capture: true });
  editor.root.addEventListener('blur', () => (breaksLines = false));
  editor.root.addEventListener('keyup', ({ key }) => {
    // Fast typists release the last letter only after they have pressed Enter.
    if (key === 'Enter') breaksLines = false;
  });
  return editor;
}

/** The editor keeps the browser from inserting what is dropped on it, and itself looks only for files. */
function takeDroppedText(editor: Quill): void {
  editor.root.addEventListener('drop', ({ dataTransfer, clientX, clientY }) => {
    if (!dataTransfer || dataTransfer.types.includes('Files')) return;
    const [html, text] = ['text/html', 'text/plain'].map((type) => dataTransfer.getData(type));
    const caret = caretAt(document, clientX, clientY);
    editor.focus();
    if (caret) getSelection()!.collapse(caret.startContainer, caret.startOffset);
    const { index } = editor.getSelection(true);
    const dropped = editor.clipboard.convert({ html, text });
    editor.updateContents(new Delta().retain(index).concat(dropped), 'user');
    editor.setSelection(index, dropped.length(), 'user');
  });
}

export type { Quill };
