import {
  ChangeDetectionStrategy,
  Component,
  ElementRef,
  afterNextRender,
  inject,
  input,
  model,
  output,
  viewChild,
} from '@angular/core';
import type { Chat } from '@core/models/chat';
import type { CloudFile } from '@core/models/cloud-file';
import type { Message } from '@core/models/message';
import { ChatService } from '@messaging/chat.service';

/** The box at the foot of a chat in which the user writes. */
@Component({
  selector: 'app-chat-input',
  template: `<textarea #field [attr.aria-label]="chat()?.name" (keydown.enter)="send($event)"></textarea>`,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatInputComponent {
  /** Absent in the upload dialog. */
  readonly chat = input<Chat | null>(null);
  readonly isInChatUpload = input(false);
  readonly isChatUploadModalVisible = model(false);
  readonly isStickerModalVisible = model(false);
  readonly answerOnMessage = model<Message | null>(null);
  /** The last text was too long to be sent; the host tells the user. */
  readonly toBigError = model(false);
  readonly onSend = output<Message>();
  readonly editorLoaded = output<void>();
  readonly addedFileFromClipboard = output<CloudFile[]>();
  private readonly chats = inject(ChatService);

  private readonly field = viewChild.required<ElementRef<HTMLTextAreaElement>>('field');

  constructor() {
    afterNextRender(() => this.editorLoaded.emit());
  }

  focus(): void {
    this.field().nativeElement.focus();
  }

  resetInputs(): void {
    this.field().nativeElement.value = '';
    this.answerOnMessage.set(null);
  }

  protected send(event: Event): void {
    event.preventDefault();
    const text = this.field().nativeElement.value.trim();
    if (!text) return;
    this.onSend.emit(this.chats.createMessage(text, null, this.chat()));
    this.resetInputs();
  }
}
