import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  ElementRef,
  ViewEncapsulation,
  afterNextRender,
  effect,
  inject,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { sleep } from '@base/sleep';
import {
  type EditorDocument,
  type TextFormat,
  hasWords,
  readDocument,
} from '@core/models/chats/editor-document';
import type { TypedPart } from './early-typing.service';
import type { Quill } from './quill';

export enum TextDirection {
  Right = 'rtl',
  Left = 'ltr',
}

/** Retries to fetch the editor, so that people can write once the line is back. */
const RETRY_MS = 2000;

/** A field for text with a few formats. Its editor is fetched when the first one shows. */
@Component({
  selector: 'app-text-editor',
  template: `
    <div #host></div>
    @if (isLoading()) {
      <div class="awaited-editor cut">{{ placeholder() }}</div>
    }
  `,
  styleUrl: './text-editor.component.css',
  encapsulation: ViewEncapsulation.None,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TextEditorComponent {
  readonly placeholder = input('');
  readonly direction = input(TextDirection.Left);
  /** Enter was pressed; true keeps it from breaking the line. */
  readonly onEnter = input<(withShift: boolean) => boolean>(() => false);
  /** What a phone's keyboard shows on that key. */
  readonly enterKeyHint = input<'enter' | 'send'>('enter');
  /** Asked first for every key, before `onEnter` too; true keeps the key from the editor and from the page. */
  readonly onKey = input<(event: KeyboardEvent) => boolean>(() => false);
  /** Id of the highlighted entry in a list that completes the text. */
  readonly activeDescendant = input<string | null>(null);
  readonly loaded = output<void>();
  /** Also when the editor loses the focus. */
  readonly cursorMoved = output<void>();
  /** The user changed the text, or the composer did it in the user's name. */
  readonly edited = output<string>();
  private readonly host = viewChild.required<ElementRef<HTMLElement>>('host');
  private readonly lifetime = inject(DestroyRef);

  readonly isLoading = signal(true);
  /** The formats at the cursor. */
  readonly activeStyles = signal<Partial<Record<TextFormat, unknown>>>({});
  readonly hasText = signal(false);
  private editor?: Quill;
  private document = '';
  private isReplacing = false;

  constructor() {
    afterNextRender(async () => {
      while (!this.lifetime.destroyed && !this.editor) {
        const module = await import('./quill').catch(() => null);
        if (!module) await sleep(RETRY_MS);
        else if (!this.lifetime.destroyed) this.start(module.createEditor);
      }
    });
    effect(() => {
      const [placeholder, direction, isLoading] = [this.placeholder(), this.direction(), this.isLoading()];
      if (isLoading) return;
      const { root } = this.editor!;
      root.dataset['placeholder'] = root.ariaLabel = placeholder;
      root.dir = direction;
    });
    effect(() => {
      const hint = this.enterKeyHint();
      if (!this.isLoading()) this.editor!.root.enterKeyHint = hint;
    });
    effect(() => {
      const id = this.activeDescendant();
      if (id) this.editor?.root.setAttribute('aria-activedescendant', id);
      else this.editor?.root.removeAttribute('aria-activedescendant');
    });
  }

  /** The text as JSON; empty as long as nobody has written. */
  get content(): string {
    return this.document;
  }

  /** Replaces the text; what was there before cannot be brought back with "undo". */
  set content(content: string) {
    // Words that are still being composed belong to the former text, whose chat may be closed by now.
    this.isReplacing = true;
    this.finishComposing();
    this.isReplacing = false;
    this.document = content;
    const document = readDocument(content);
    this.hasText.set(!!document && hasWords(document));
    this.activeStyles.set({});
    if (!this.editor) return;
    this.editor.setContents((document?.ops as never[]) ?? [], 'silent');
    this.editor.history.clear();
    // Whoever comes to this text later goes on at its end.
    this.editor.selection.savedRange = { index: this.editor.getLength() - 1, length: 0 };
    this.editor.root.classList.toggle('ql-blank', this.editor.getLength() < 2);
  }

  clear(): void {
    this.content = '';
    this.edited.emit('');
  }

  focus(): void {
    this.editor?.focus();
  }

  /** The element that takes the text, once the editor is there. */
  get field(): HTMLElement | undefined {
    return this.editor?.root;
  }

  /** Goes on where the cursor last was. What is selected there stays. */
  resume(): void {
    const { index, length } = this.editor!.getSelection(true);
    this.editor!.setSelection(index + length);
  }

  focusEnd(): void {
    this.editor?.setSelection(this.editor.getLength());
  }

  /** Goes on at the end of the text as if these keys were pressed now. */
  type(parts: readonly TypedPart[]): void {
    for (const part of parts) {
      const text = typeof part === 'string' ? part : this.onEnter()(part.withShift) ? '' : '\n';
      if (text) this.editor?.insertText(this.editor.getLength() - 1, text, 'user');
    }
  }

  /** Unformatted, where the cursor is or last was; a selected stretch stays. The editor takes the focus. */
  insertAtCursor(text: string): void {
    this.replaceBeforeCursor(0, text);
  }

  /** Replaces so many characters before the cursor, and puts the cursor after the new text. */
  replaceBeforeCursor(length: number, text: string): void {
    if (!this.editor) return;
    this.finishComposing();
    const start = this.editor.getSelection(true).index - length;
    const steps = [{ retain: start }, { insert: text }, { delete: length }];
    this.editor.updateContents(
      steps.filter(({ retain, delete: count }) => retain !== 0 && count !== 0),
      'user',
    );
    this.editor.setSelection(start + text.length, 0, 'user');
  }

  /** Back to the start of the line or to the last change of format. Empty without a cursor. */
  textBeforeCursor(): string {
    const cursor = this.hasFocus() ? this.editor!.getSelection() : null;
    if (!cursor || cursor.length) return '';
    const [run, offset] = this.editor!.getLeaf(cursor.index);
    const text: unknown = run?.value();
    return typeof text === 'string' ? text.slice(0, offset) : '';
  }

  /** Where the last characters before the cursor are on the screen. */
  rectBeforeCursor(length: number): DOMRect {
    const index = this.editor?.getSelection()?.index ?? 0;
    const bounds = this.editor?.selection.getBounds(Math.max(0, index - length), length);
    if (!bounds) return this.host().nativeElement.getBoundingClientRect();
    return new DOMRect(bounds.left, bounds.top, bounds.width, bounds.height);
  }

  hasFocus(): boolean {
    return !!this.editor?.hasFocus();
  }

  /** Takes in the last words if the keyboard still holds them open: on a phone one, in some languages a whole line. */
  finishComposing(): void {
    if (!this.editor?.composition.isComposing) return;
    this.editor.root.blur();
    this.editor.focus();
  }

  toggle(format: TextFormat): void {
    this.finishComposing();
    this.editor?.focus();
    this.editor?.format(format, !this.editor.getFormat()[format], 'user');
    this.updateStyles();
  }

  private start(createEditor: typeof import('./quill').createEditor): void {
    const host = this.host().nativeElement;
    const editor = (this.editor = createEditor(host, {
      placeholder: this.placeholder(),
      onEnter: (withShift) => this.onEnter()(withShift),
    }));
    editor.root.role = 'textbox';
    editor.root.ariaMultiLine = 'true';
    this.content = this.document;
    editor.on('text-change', (_change, _before, source) => {
      if (source !== 'user') return;
      this.updateStyles();
      this.take(editor.getContents() as EditorDocument);
    });
    // The editor leaves a word alone while it is being composed, since to touch it would end that. But the placeholder
    // gives way to it, and the draft has it.
    host.addEventListener('input', () => {
      if (!editor.composition.isComposing) return;
      const html = `<div style="white-space: pre-wrap">${editor.root.innerHTML.replaceAll('\uFEFF', '')}</div>`;
      this.take(editor.clipboard.convert({ html }).insert('\n') as EditorDocument);
      editor.root.classList.toggle('ql-blank', !this.document);
    });
    editor.on('selection-change', (range) => {
      if (range) this.updateStyles();
      if (!this.lifetime.destroyed) this.cursorMoved.emit();
    });
    host.addEventListener('keydown', (event) => this.offerKey(event), { capture: true });
    // A format that they choose for the next letter changes neither the text nor the cursor.
    host.addEventListener('keydown', ({ ctrlKey, metaKey }) => (ctrlKey || metaKey) && this.updateStyles());
    this.isLoading.set(false);
    this.loaded.emit();
  }

  private take(document: EditorDocument): void {
    if (this.isReplacing || this.lifetime.destroyed) return;
    // What is empty again is no draft.
    this.document = document.ops.every(({ insert }) => insert === '\n') ? '' : JSON.stringify(document);
    this.hasText.set(hasWords(document));
    this.edited.emit(this.document);
  }

  private offerKey(event: KeyboardEvent): void {
    if (!this.onKey()(event)) return;
    event.preventDefault();
    event.stopPropagation();
  }

  private updateStyles(): void {
    if (this.hasFocus()) this.activeStyles.set(this.editor!.getFormat());
  }
}
