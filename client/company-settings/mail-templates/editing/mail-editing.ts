/*
 * Turns the events of a framed mail body and the commands of its callers into changes that can be
 * undone. Most go through edit, which changes a range and puts the cursor behind the text it gets
 * back, or through format, which changes the selected leaves and selects them again. Both open a
 * step in the history before the change and close it once the selection is in place. Between
 * events the class remembers marks for coming text, the text of a link being typed and whether a
 * drag began here.
 */
import { caretAt } from '@base/caret-at';
import type { FramedDocument } from '../../document-frame/document-frame.component';
import { copyTo, pastedFrom } from './copied';
import { EditHistory } from './edit-history';
import { align, link, type Mark, MARKS, setBlock, toggleMark } from './formatting';
import { indent, itemOf, outdent, outdentItem, toggleList } from './lists';
import { isText } from './paragraphs';
import { leavesIn } from './selected';
import { breakLine, breakParagraph, insert, rangeAt, replace } from './typing';

/** Changes of what is selected. */
const FORMATS = {
  justifyLeft: (leaves) => align(leaves, 'left'),
  justifyCenter: (leaves) => align(leaves, 'center'),
  justifyRight: (leaves) => align(leaves, 'right'),
  justifyFull: (leaves) => align(leaves, 'justify'),
  insertUnorderedList: (leaves) => toggleList(leaves, 'ul'),
  insertOrderedList: (leaves) => toggleList(leaves, 'ol'),
  outdent,
  indent,
} satisfies Record<string, (leaves: readonly ChildNode[]) => void>;

/**
 * The names come from the table above, and run looks them up there, so a new entry is a new
 * command without further code.
 */
export type EditCommand = keyof typeof FORMATS | 'undo' | 'redo' | 'bold' | 'italic';

/** What the browser calls its shortcuts. */
const SHORTCUTS: Record<string, Mark> = {
  formatBold: MARKS.bold,
  formatItalic: MARKS.italic,
  formatUnderline: MARKS.underline,
};
const BLOCK_CHOICES = 'p,h1,h2,h3,blockquote,pre';

/**
 * Edits a framed mail. The browser itself only types and deletes within a text: for all else it would write `style`
 * attributes, which the page's content policy refuses.
 */
export class MailEditing {
  private readonly body: HTMLElement;
  private readonly history: EditHistory;
  private readonly selection: Selection;
  /** Marks for what is typed next, as long as the cursor stays. */
  private pending: { marks: Set<Mark>; place: Node; offset: number } | null = null;
  /** Marks for the word that an input method is composing. */
  private composed = new Set<Mark>();
  /** The new text of a link, until the mouse moves the cursor. The browser would go on typing behind the link. */
  private linkText: Node | null = null;
  /**
   * Tells drop to move the selection rather than to insert a copy.
   */
  private isDragging = false;

  constructor(private readonly frame: FramedDocument) {
    this.body = frame.document.body;
    this.selection = frame.document.defaultView!.getSelection()!;
    this.history = new EditHistory(this.body);
    const on = <K extends keyof HTMLElementEventMap>(name: K, act: (event: HTMLElementEventMap[K]) => void) =>
      this.body.addEventListener(name, act);
    on('beforeinput', (event) => this.input(event));
    // Follows what the browser wrote itself and closes the step that was begun for it. A prevented
    // input has no such event, and edit closes its step.
    on('input', () => this.history.end());
    on('compositionstart', () => {
      // Read before the selection is replaced: the marks count only at the place they were chosen
      // for, and replacing moves the cursor.
      this.composed = this.pendingMarks;
      if (!this.selection.isCollapsed) this.edit(replace);
      this.history.begin(true);
    });
    on('compositionend', ({ data }) => this.endComposition(data));
    on('keydown', (event) => this.press(event));
    on('mousedown', () => (this.linkText = null));
    on('copy', (event) => this.copy(event, event.clipboardData!));
    on('cut', (event) => {
      // Nothing is deleted unless something was copied.
      if (this.copy(event, event.clipboardData!)) this.edit(replace);
    });
    on('paste', (event) => {
      event.preventDefault();
      const content = pastedFrom(event.clipboardData!, this.frame);
      // An empty clipboard gives a single empty text. Without this check, pasting it would delete
      // the selection.
      if (content.textContent || content.children.length) this.edit((range) => insert(range, content));
    });
    on('dragstart', (event) => this.drag(event));
    // Comes after the drop, which still needs the flag, and also when the content was dropped
    // elsewhere.
    on('dragend', () => (this.isDragging = false));
    on('drop', (event) => this.drop(event));
  }

  /** The kind of paragraph that the cursor is in. */
  get block(): string {
    const { anchorNode } = this.selection;
    const element = isText(anchorNode) ? anchorNode.parentElement : (anchorNode as Element | null);
    return element?.closest(BLOCK_CHOICES)?.localName ?? '';
  }

  /** Where the link leads that the cursor is in. */
  get address(): string {
    return this.linkAround?.getAttribute('href') ?? '';
  }

  run(command: EditCommand): void {
    this.body.focus();
    if (command === 'undo' || command === 'redo') this.travel(command);
    else if (command === 'bold' || command === 'italic') this.mark(MARKS[command]);
    else this.format(FORMATS[command]);
  }

  setBlock(tag: string): void {
    this.body.focus();
    this.format((leaves) => setBlock(leaves, tag));
  }

  /** Without a selection it changes the link at the cursor, or inserts the address itself. */
  link(address: string): void {
    this.body.focus();
    const around = this.linkAround;
    if (!this.selection.isCollapsed) this.format((leaves) => link(leaves, address));
    else if (around) this.format(() => around.setAttribute('href', address));
    else
      this.edit((range) => {
        const text = replace(range, address);
        link([text], address);
        return text;
      });
  }

  insertImage(address: string): void {
    this.body.focus();
    const image = this.frame.document.createElement('img');
    image.alt = '';
    image.src = address;
    this.edit((range) => {
      // The empty text holds the place of the cursor, which thereby ends up behind the picture.
      const text = replace(range);
      text.before(image);
      return text;
    });
  }

  private get linkAround(): HTMLAnchorElement | null | undefined {
    return this.selection.anchorNode?.parentElement?.closest('a');
  }

  private input(event: InputEvent): void {
    const { inputType, data } = event;
    // The event names what is to be changed, which can be more than the selection, such as a whole
    // word before the cursor.
    const [target] = event.getTargetRanges();
    const range = target ? this.rangeOf(target) : this.range;
    // This input cannot be prevented. Its step was begun when the composition started.
    if (inputType === 'insertCompositionText') return;
    if (this.isPlain(inputType, range)) return this.history.begin(true);
    // From here on the browser does nothing, so a type that no branch below knows changes nothing.
    event.preventDefault();
    if (inputType === 'historyUndo') this.travel('undo');
    else if (inputType === 'historyRedo') this.travel('redo');
    else if (inputType === 'insertParagraph') this.edit((place) => this.breakParagraph(place), range);
    else if (inputType === 'insertLineBreak') this.edit(breakLine, range);
    else if (inputType in SHORTCUTS) this.mark(SHORTCUTS[inputType]);
    else if (inputType.startsWith('delete')) {
      if (!range.collapsed) this.edit(replace, range);
    } else if (/^insert(Text|ReplacementText)$/.test(inputType))
      this.type(range, data ?? event.dataTransfer?.getData('text/plain') ?? '');
  }

  /** Whether the browser changes nothing but the inside of a text. */
  private isPlain(
    inputType: string,
    { collapsed, startContainer, startOffset, endContainer, endOffset }: Range,
  ) {
    // With marks waiting or in the text of a link just typed, the editor has to place the letter
    // itself.
    if (inputType === 'insertText')
      return collapsed && !this.pendingMarks.size && startContainer !== this.linkText;
    // At least one character must remain. In a text of three, deleting two is left to the browser,
    // while deleting all three goes to replace.
    return (
      inputType.startsWith('delete') &&
      startContainer === endContainer &&
      isText(startContainer) &&
      endOffset > startOffset &&
      endOffset - startOffset < startContainer.length
    );
  }

  private type(range: Range, content: string): void {
    const marks = this.pendingMarks;
    const change = (place: Range) => {
      const text = replace(place, content);
      // After "one" and a kept space, typing "t" turns that space into an ordinary one. Two kept
      // spaces in a row stay, as the pattern wants something other than a space before the last.
      const { previousSibling: before } = text;
      // Once it is followed by a word, a space no longer needs to be kept from vanishing.
      if (isText(before) && /\S\u00a0$/.test(before.data) && /^\S/.test(content))
        before.replaceData(before.length - 1, 1, ' ');
      for (const mark of marks) toggleMark([text], mark);
      return text;
    };
    this.edit(change, range, true);
    // Remembers the text after each input, so that the next letter comes through here again
    // instead of going to the browser.
    this.linkText = this.linkAround ? this.selection.anchorNode : null;
  }

  /** The browser writes what is composed, which would be disturbed by a change before its end. */
  private endComposition(content: string): void {
    const { anchorNode: text, anchorOffset: end } = this.selection;
    if (content && this.composed.size && isText(text)) {
      // The cursor is behind the word. In "oneé" with the cursor at 4 and one character composed,
      // the first cut at 4 takes off what follows and the second at 3 leaves the word alone in its
      // text.
      text.splitText(end);
      const word = text.splitText(end - content.length);
      for (const mark of this.composed) toggleMark([word], mark);
      this.putCursor(word);
    }
    this.history.end();
  }

  /** In an empty item it ends the list. */
  private breakParagraph(range: Range): Text {
    const text = replace(range);
    const item = itemOf(text);
    // Looked at after the selection is deleted, so an item whose whole text was selected counts as
    // empty. Text in nested lists or a picture makes it count as filled.
    if (!item || item.textContent.trim() || item.querySelector('img')) return breakParagraph(rangeAt(text));
    outdentItem(item);
    return text;
  }

  private press(event: KeyboardEvent): void {
    // Alt is left alone because AltGr, which types characters, can report itself as Ctrl with Alt.
    if (!(event.ctrlKey || event.metaKey) || event.altKey) return;
    // Keyboards for other scripts have the shortcuts in the same places.
    const key = /^[a-z]$/i.test(event.key) ? event.key.toLowerCase() : event.code.slice(3).toLowerCase();
    // A Cyrillic keyboard gives no Latin letter, so KeyZ is read as z. On a German one the letter
    // itself counts, and the key that types z undoes although its code is KeyY.
    if (key !== 'z' && key !== 'y') return;
    event.preventDefault();
    this.travel(key === 'y' || event.shiftKey ? 'redo' : 'undo');
  }

  private travel(direction: 'undo' | 'redo'): void {
    this.history[direction]();
    this.showCursor();
  }

  private mark(mark: Mark): void {
    if (!this.selection.isCollapsed) return this.format((leaves) => toggleMark(leaves, mark));
    const marks = this.pendingMarks;
    // Choosing a mark a second time at the same place takes it back.
    if (!marks.delete(mark)) marks.add(mark);
    const { startContainer, startOffset } = this.range;
    this.pending = { marks, place: startContainer, offset: startOffset };
    // What is typed next is undone apart from what was typed before.
    this.history.begin();
  }

  private get pendingMarks(): Set<Mark> {
    const { startContainer, startOffset } = this.range;
    // No listener has to clear the marks: once the selection starts anywhere else, they no longer
    // match.
    const isHere = this.pending?.place === startContainer && this.pending.offset === startOffset;
    return isHere ? this.pending!.marks : new Set();
  }

  private copy(event: Event, data: DataTransfer): boolean {
    if (this.selection.isCollapsed) return false;
    copyTo(data, this.range, this.frame);
    // Without this the browser would put its own version on the clipboard. Preventing dragstart,
    // however, would cancel the drag.
    if (event.type !== 'dragstart') event.preventDefault();
    return true;
  }

  private drag(event: DragEvent): void {
    const target = event.target as Node;
    // A picture can be dragged without being selected. It is selected here because both the copy
    // and the later move go by the selection.
    if (target.nodeName === 'IMG') {
      const range = this.frame.document.createRange();
      range.selectNode(target);
      this.selection.removeAllRanges();
      this.selection.addRange(range);
    }
    this.isDragging = this.copy(event, event.dataTransfer!);
  }

  private drop(event: DragEvent): void {
    event.preventDefault();
    const place = caretAt(this.frame.document, event.clientX, event.clientY);
    const source = this.isDragging ? this.range : null;
    // Dropping the content onto itself leaves the mail as it is.
    if (!place || source?.isPointInRange(place.startContainer, place.startOffset)) return;
    const content = pastedFrom(event.dataTransfer!, this.frame);
    this.edit(() => {
      // The text put in at the drop place marks it while the source is deleted, which may shift
      // offsets. As all of it is one edit, a single undo takes the move back.
      const target = replace(place);
      if (source) replace(source);
      return insert(rangeAt(target), content);
    });
  }

  /** Changes what is selected, which stays selected. */
  private format(change: (leaves: readonly ChildNode[]) => void): void {
    if (this.selection.isCollapsed)
      return this.edit((range) => {
        // An empty text stands in for the missing selection, so that a change which works on
        // leaves finds the paragraph of the cursor.
        const cursor = replace(range);
        change([cursor]);
        return cursor;
      });
    this.history.begin();
    // The selection is rebuilt from these nodes afterwards, so a change may rearrange what is
    // around them but must keep them in the page.
    const leaves = leavesIn(this.range);
    change(leaves);
    const range = this.frame.document.createRange();
    const [first, last] = [leaves[0], leaves.at(-1)!];
    if (isText(first)) range.setStart(first, 0);
    else range.setStartBefore(first);
    if (isText(last)) range.setEnd(last, last.length);
    else range.setEndAfter(last);
    this.selection.removeAllRanges();
    this.selection.addRange(range);
    // Joins neighbouring texts after the selection is set, as the browser then keeps it on the
    // same characters.
    this.body.normalize();
    this.history.end();
  }

  private edit(change: (range: Range) => Text, range = this.range, isTyping = false): void {
    this.history.begin(isTyping);
    this.putCursor(change(range));
    this.history.end();
    this.showCursor();
  }

  /** Puts the cursor behind a text. */
  private putCursor(text: Text): void {
    const { previousSibling, nextSibling } = text;
    // Normalizing removes empty texts, so beside another text the cursor goes into that one: to
    // its end if it comes before, to its start if it follows.
    if (text.length || !(isText(previousSibling) || isText(nextSibling)))
      this.selection.collapse(text, text.length);
    else if (isText(previousSibling)) this.selection.collapse(previousSibling, previousSibling.length);
    else this.selection.collapse(nextSibling, 0);
    this.body.normalize();
    this.keepSpace();
  }

  /** A space would vanish at the end of a line or beside another. */
  private keepSpace(): void {
    const { anchorNode: text, anchorOffset: offset } = this.selection;
    if (!isText(text) || text.data[offset - 1] !== ' ') return;
    // Something other than a space behind the cursor keeps the space visible. In "one " with the
    // cursor at 4 and nothing after it, the space is replaced.
    if (text.data[offset] !== ' ' && (offset < text.length || text.nextSibling)) return;
    text.replaceData(offset - 1, 1, '\u00a0');
    // Replacing the character moves the cursor in front of it, so it is put back.
    this.selection.collapse(text, offset);
  }

  private showCursor(): void {
    const { focusNode } = this.selection;
    if (!focusNode) return;
    const element = isText(focusNode) ? focusNode.parentElement! : (focusNode as Element);
    // A cursor in an empty paragraph may have no box of its own, and the element's is taken.
    const { top, bottom } = this.range.getClientRects()[0] ?? element.getBoundingClientRect();
    const view = this.frame.document.defaultView!;
    if (top < 0) view.scrollBy(0, top);
    else if (bottom > view.innerHeight) view.scrollBy(0, bottom - view.innerHeight);
  }

  private get range(): Range {
    // Callers get a copy, so that moving its ends does not move the selection.
    if (this.selection.rangeCount) return this.selection.getRangeAt(0).cloneRange();
    const range = this.frame.document.createRange();
    // Moving the start behind the end takes the end along, so without a selection this is a cursor
    // at the beginning of the mail.
    range.setStart(this.body, 0);
    return range;
  }

  private rangeOf({ startContainer, startOffset, endContainer, endOffset }: StaticRange): Range {
    // A static range does not follow changes of the page, and a live one does.
    const range = this.frame.document.createRange();
    range.setStart(startContainer, startOffset);
    range.setEnd(endContainer, endOffset);
    return range;
  }
}
