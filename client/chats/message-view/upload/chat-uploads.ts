import {
  computed,
  effect,
  inject,
  type Signal,
  signal,
  type Type,
  untracked,
  type WritableSignal,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, Router } from '@angular/router';
import { tellMissingCode } from '@core/dialogs/missing-code';
import { type Chat, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { PendingUploadsService } from '@files/entries/pending-uploads';
import { bringsFiles, readDroppedFiles } from '@kit/file-input/dropped-files';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import type { ChatInputComponent } from '../../composer/chat-input.component';
import { DraftsService } from '../../composer/drafts.service';

interface UploadHost {
  chat: Signal<Chat>;
  /** Missing where the user may not write. */
  composer: Signal<ChatInputComponent | undefined>;
  answerOnMessage: WritableSignal<Message | null>;
  send(message: Message): void;
}

/** Opens and closes the upload dialog of the chat view: by button, drag, paste or address. Made in an injection context. */
export class ChatUploads {
  private readonly pending = inject(PendingUploadsService);
  private readonly drafts = inject(DraftsService);
  private readonly queue = inject(MessageQueueService);
  private readonly router = inject(Router);
  private readonly query = toSignal(inject(ActivatedRoute).queryParamMap);

  readonly isUploadModalVisible = signal(false);
  readonly insertedFiles = signal<readonly (File | CloudFile)[]>([]);
  /** The draft stays in the composer, and so stays stored, until the messages are queued. */
  readonly preEnteredMessage = signal('');
  readonly isDragging = signal(false);
  private readonly component = signal<Type<unknown> | null>(null);
  /** The dialog's component while it is shown. Its code is fetched when it first opens. */
  readonly dialog = computed(() => (this.isUploadModalVisible() ? this.component() : null));
  /** The dialog is made anew for each, so that nothing picked for one chat goes to another. */
  readonly place = computed(() => `${chatKey(this.host.chat())} ${!!this.host.composer()}`);
  /** Set by the dialog: no file is in it. */
  isUntouched: () => boolean = () => true;
  private dragCounter = 0;

  constructor(readonly host: UploadHost) {
    effect(() => {
      this.place();
      untracked(() => {
        this.closeChatUpload();
        if (this.pending.reopens(chatKey(host.chat()))) this.open();
      });
    });
    effect(() => {
      if (this.query()?.get('openFileUpload') && host.composer()) untracked(() => this.openByAddress());
    });
  }

  open(files: readonly (File | CloudFile)[] = []): void {
    if (!this.host.composer()) return;
    // The composer may still show the draft of the former chat.
    if (!this.dialog()) this.takeDraft();
    this.insertedFiles.update((earlier) => [...earlier, ...files]);
    this.isUploadModalVisible.set(true);
    import('./upload-dialog.component').then(
      ({ UploadDialogComponent }) => {
        // Until the dialog covers it, the user may go on writing.
        if (!this.dialog()) this.takeDraft();
        this.component.set(UploadDialogComponent);
      },
      (error: unknown) => {
        this.closeChatUpload();
        tellMissingCode(error);
      },
    );
  }

  closeChatUpload(): void {
    this.insertedFiles.set([]);
    this.isUploadModalVisible.set(false);
    this.isUntouched = () => true;
  }

  onDropzoneEmit(message: Message, sentContent: string): void {
    this.host.send(message);
    this.host.answerOnMessage.set(null);
    const composer = this.host.composer();
    // What was written there since then, also in another window, stays.
    if (composer?.editorContent === sentContent) composer.resetInputs();
  }

  /** The chat was left before the message was ready, and may be open again. */
  sendAfterClosing(message: Message, sentContent: string): void {
    this.queue.add(message);
    this.drafts.end(message.chat!, sentContent);
  }

  processOpenUploadModal({ dataTransfer }: DragEvent): void {
    if (!bringsFiles(dataTransfer)) return;
    this.dragCounter++;
    this.isDragging.set(true);
    if (!this.isUploadModalVisible()) this.open();
  }

  processDragLeave({ currentTarget, relatedTarget }: DragEvent): void {
    if (!this.isDragging()) return;
    // A row that is removed during the drag never reports its leaving, so the counter alone can get stuck.
    const isOutside = relatedTarget instanceof Node && !(currentTarget as Node).contains(relatedTarget);
    if (--this.dragCounter > 0 && !isOutside) return;
    this.endDrag();
    if (this.isUntouched()) this.closeChatUpload();
  }

  /** The dialog takes what is dropped on it. A quick drop comes before the dialog does. */
  async onDrop({ dataTransfer, target }: DragEvent): Promise<void> {
    const isMissed = this.isDragging() && !(target as Element).closest('app-chat-upload [appFileDrop]');
    this.endDrag();
    if (!isMissed || !dataTransfer) return;
    const chat = this.host.chat();
    const { files } = await readDroppedFiles(dataTransfer);
    if (chat.is(this.host.chat())) this.open(files);
  }

  private takeDraft(): void {
    this.preEnteredMessage.set(this.drafts.getStoredMessage(this.host.chat()));
  }

  private endDrag(): void {
    this.dragCounter = 0;
    this.isDragging.set(false);
  }

  private openByAddress(): void {
    const queryParams = { openFileUpload: null };
    void this.router.navigate([], { queryParams, queryParamsHandling: 'merge', replaceUrl: true });
    this.open(this.pending.take(this.host.chat()));
  }
}
