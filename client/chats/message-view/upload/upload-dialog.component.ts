/*
 * Joins the chat's upload dialog to the state in `ChatUploads`, which arrives as the one input.
 * The template reads its signals and passes sending and closing back to it, while the projected
 * composer edits the caption and hands pasted files to the dialog.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  effect,
  inject,
  input,
  viewChild,
} from '@angular/core';
import type { Message } from '@core/models/chats/message';
import { ChatUploadComponent } from '@files/entries/upload-dialog';
import { ChatInputComponent } from '../../composer/chat-input.component';
import type { ChatUploads } from './chat-uploads';

/** The upload dialog of a chat, with the composer as its caption editor. */
@Component({
  selector: 'app-upload-dialog',
  imports: [ChatInputComponent, ChatUploadComponent],
  template: `
    @let state = uploads();
    <app-chat-upload
      #dialog
      [chat]="state.host.chat()"
      [captionEditor]="caption"
      [preEnteredMessage]="state.preEnteredMessage()"
      [sendAfterClosing]="sendAfterClosing"
      [(insertedFiles)]="state.insertedFiles"
      (onSend)="state.onDropzoneEmit($event, dialog.composerContent())"
      (onClose)="state.closeChatUpload()"
    >
      <app-chat-input
        #caption
        [isInChatUpload]="true"
        [captionFor]="dialog.selectedMsg()?.file?.name"
        [(answerOnMessage)]="state.host.answerOnMessage"
        (addedFileFromClipboard)="dialog.dropFiles($event)"
      />
    </app-chat-upload>
  `,
  styles: `
    :host {
      display: contents;
    }

    :host app-chat-upload app-chat-input {
      padding: 0;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UploadDialogComponent {
  readonly uploads = input.required<ChatUploads>();
  private readonly dialog = viewChild.required(ChatUploadComponent);

  /**
   * An arrow property, because the template passes it on as a value and it must keep its `this`.
   * The caption is read at the moment of the call.
   */
  protected readonly sendAfterClosing = (message: Message): void =>
    this.uploads().sendAfterClosing(message, this.dialog().composerContent());

  constructor() {
    // The effect depends on `uploads` only: the files are counted when `processDragLeave` calls
    // the function, not here.
    effect(() => (this.uploads().isUntouched = () => !this.dialog().addedFileMessages().length));
    // The composer can take the focus only once it is no longer inert.
    inject(DestroyRef).onDestroy(() => {
      // The signal is taken now but read in the microtask, so a composer that is gone by then is
      // skipped.
      const { composer } = this.uploads().host;
      queueMicrotask(() => composer()?.focusOnDesktop());
    });
  }
}
