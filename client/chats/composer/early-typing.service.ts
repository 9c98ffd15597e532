import { DOCUMENT, Injectable, inject, signal } from '@angular/core';
import type { ChatReference } from '@core/models/chats/chat';
import { joinContents } from '@core/models/chats/editor-document';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { focusWhatIsLeft, placesOf } from '@kit/overlay/focus-return';
import { DraftsService } from './drafts.service';

/** A stretch of text, or Enter. */
export type TypedPart = string | { withShift: boolean };

/**
 * A chat opens a moment after the click on it, and on a busy machine whole words are typed in that moment. They go into
 * a field that nobody sees, so that accents and other scripts work too, until the chat's composer takes them over.
 */
@Injectable({ providedIn: 'root' })
export class EarlyTypingService {
  private readonly document = inject(DOCUMENT);
  private readonly drafts = inject(DraftsService);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;

  /** The chat that was chosen and has no composer yet. */
  readonly chat = signal<ChatReference | null>(null);
  /** An accent or a word is still being put together; to move it now would spoil it. */
  readonly isComposing = signal(false);
  private field?: HTMLTextAreaElement;
  private parts: TypedPart[] = [];
  private formerFocus: readonly HTMLElement[] = [];

  /**
   * Call it in the click itself: the next key may be waiting already. Not on a phone, whose keyboard stays closed, and
   * not when the click opened a tab of its own.
   */
  start(chat: ChatReference, click?: Event): void {
    if (click && !click.defaultPrevented) return;
    this.collect();
    this.assign(chat);
  }

  /** Begins before the chat is known, while it is being created. Follow it with `assign` or `cancel`. */
  collect(): void {
    if (this.isMobile) return;
    this.keepAsDraft();
    this.formerFocus = placesOf(this.document.activeElement);
    const field = this.document.createElement('textarea');
    field.className = 'visually-hidden';
    field.toggleAttribute('data-above-dialogs');
    field.addEventListener('keydown', (event) => this.onKeydown(event));
    field.addEventListener('compositionstart', () => this.isComposing.set(true));
    field.addEventListener('compositionend', () => this.isComposing.set(false));
    this.document.body.append(field);
    field.focus({ preventScroll: true });
    this.field = field;
  }

  assign(chat: ChatReference): void {
    if (this.field) this.chat.set(chat);
  }

  isPending(): boolean {
    return !!this.field;
  }

  /** False also when the user has gone to another field meanwhile. */
  hasFocus(): boolean {
    return !!this.field && this.field === this.document.activeElement;
  }

  /** Hands over what was typed. */
  take(): readonly TypedPart[] {
    const { field, parts } = this;
    if (!field) return [];
    this.field = undefined;
    this.parts = [];
    this.chat.set(null);
    this.isComposing.set(false);
    field.remove();
    return field.value ? [...parts, field.value] : parts;
  }

  /** The same for a field that sends nothing by itself. */
  takeText(): string {
    return this.take()
      .map((part) => (typeof part === 'string' ? part : '\n'))
      .join('');
  }

  /** There is nothing to write in this chat, or not yet. */
  cancel({ keepsDraft = false } = {}): void {
    const hadFocus = this.hasFocus();
    if (keepsDraft) this.keepAsDraft();
    else this.take();
    if (hadFocus) focusWhatIsLeft(this.formerFocus);
  }

  /** The user went on to another chat before this one was there. */
  private keepAsDraft(): void {
    const chat = this.chat();
    const text = this.takeText();
    if (!chat || !text) return;
    const typed = JSON.stringify({ ops: [{ insert: `${text}\n` }] });
    this.drafts.storeMessage(chat, joinContents([this.drafts.getStoredMessage(chat), typed]));
  }

  private onKeydown(event: KeyboardEvent): void {
    if (event.key !== 'Enter') return;
    event.preventDefault();
    const field = this.field!;
    // The key that chose the chat is still held, or pressed again since nothing seems to happen. It would send a draft.
    if (event.repeat || !(field.value || this.parts.length)) return;
    this.parts.push(field.value, { withShift: event.shiftKey });
    field.value = '';
  }
}
