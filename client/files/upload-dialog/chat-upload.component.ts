import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  Injector,
  input,
  model,
  type OnInit,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { askToStay } from '@base/leave-page';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { CloudFile } from '@core/models/files/cloud-file';
import { typeRefs } from '@core/models/files/file-types';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { selectQuota } from '@core/store/quota';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { DropHintComponent } from '@kit/file-input/drop-hint.component';
import { FileDropDirective } from '@kit/file-input/file-drop.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { ImageLoaderDirective } from '@kit/media/image-loader.directive';
import { PlayerDirective } from '@kit/media/player.directive';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { LOSES_TEXT } from '@kit/modal/form-care';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { AlertComponent } from '@kit/panels/alert.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { makeFileToSend } from '@messaging/sending/outgoing-message';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';
import { DialogRecording } from './dialog-recording';
import { EmptyFilesNoticeComponent } from './empty-files-notice.component';
import { type AddedFileMessage, hasOwnCaption } from './pending-uploads.service';
import { RecordingViewComponent } from './recording-view.component';
import type { RecordingTarget } from './screen-recorder';

const MAX_FILES = 50;

/** What the dialog needs of the composer that its host projects into it. */
export interface CaptionEditor {
  editorContent: string;
  /** The markdown of a content. */
  getText(content: string): string;
  isMarkdownStyled(text: string): Promise<boolean>;
  replyTarget(): Message['replyTo'];
  focusEnd(): void;
}

/** Collects files with their captions, and hands its host one message for each. It covers its positioned parent. */
@Component({
  selector: 'app-chat-upload',
  imports: [
    AlertComponent,
    ButtonComponent,
    ConvertSizePipe,
    DropHintComponent,
    FileDropDirective,
    IconButtonComponent,
    IconComponent,
    ImageLoaderDirective,
    PlayerDirective,
    RecordingViewComponent,
    TranslatePipe,
    TypeRefIconComponent,
  ],
  templateUrl: './chat-upload.component.html',
  styleUrl: './chat-upload.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(window:beforeunload)': 'onUnload($event)' },
})
export class ChatUploadComponent implements OnInit {
  /** Absent when the messages go to a broadcast list. */
  readonly chat = input<Chat | null>(null);
  /** What screen recordings are for where there is no chat. */
  readonly recordingTarget = input<RecordingTarget | null>(null);
  readonly captionEditor = input.required<CaptionEditor>();
  /** Files that the host collected. The dialog takes them as one batch and empties the list. */
  readonly insertedFiles = model<readonly (File | CloudFile)[]>([]);
  /** The content of the host's composer: the caption of the first file. */
  readonly preEnteredMessage = input('');
  /** Takes the messages when the dialog is gone before they are ready. */
  readonly sendAfterClosing = input.required<(message: Message) => void>();
  readonly onSend = output<Message>();
  readonly onClose = output<void>();
  private readonly outgoingMessages = inject(OutgoingMessageService);
  private readonly quota = inject(Store).selectSignal(selectQuota);
  private readonly dialogs = injectDialogs();
  private readonly injector = inject(Injector);
  private readonly lifetime = inject(DestroyRef);
  protected readonly shell = inject(ShellBridgeService).shellBridge;

  readonly addedFileMessages = signal<readonly AddedFileMessage[]>([]);
  readonly selectedMsg = signal<AddedFileMessage | null>(null);
  protected readonly recording = new DialogRecording((files) => this.dropFiles(files));
  protected readonly isFull = computed(() => this.addedFileMessages().length >= MAX_FILES);
  protected readonly typeRefs = typeRefs;
  protected readonly dropzoneVisible = signal(false);
  /** The kilobytes above the free quota. */
  protected readonly overhead = computed(() => {
    const bytes = this.addedFileMessages().reduce(
      (sum, { file }) => sum + (file.nativeFileObject?.size ?? 0),
      0,
    );
    return Math.max(0, bytes / 1024 - (this.quota()?.freeSize ?? Infinity));
  });
  private readonly dialog = viewChild.required<ElementRef<HTMLElement>>('dialog');
  private readonly addTile = viewChild.required<ElementRef<HTMLElement>>('addTile');
  private readonly strip = viewChild.required<ElementRef<HTMLElement>>('strip');
  /** Its files were sent, or given up. */
  private isOver = false;

  constructor() {
    injectBackLayer(
      () => true,
      () => void this.leave(),
    );
    effect(() => {
      const files = this.insertedFiles();
      if (!files.length) return;
      untracked(() => {
        this.insertedFiles.set([]);
        this.dropFiles(files);
      });
    });
    effect(() => {
      const isRecording = !!this.recording.stream();
      untracked(() => this.followRecording(isRecording));
    });
    this.lifetime.onDestroy(() => {
      // Kept for when the user comes back to this chat.
      this.keepCaption();
      const entries = this.addedFileMessages();
      if (!this.recording.keep(entries, this.isOver)) entries.forEach(releasePreview);
    });
    if (this.shell)
      this.lifetime.onDestroy(this.shell.onScreenshotTaken((data) => this.onTookScreenshot(data)));
  }

  ngOnInit(): void {
    this.addedFileMessages.set(this.recording.open(this.chat(), this.recordingTarget()));
  }

  /** What the messages take out of the host's composer. */
  composerContent(): string {
    const taken = this.addedFileMessages().find(({ caption, composerContent }) => caption && composerContent);
    return taken?.composerContent ?? '';
  }

  /** Adds a batch as a whole, also past the limit: otherwise the user had to find out which files were left out. */
  dropFiles(files: readonly (File | CloudFile)[]): void {
    const held = this.addedFileMessages();
    if (this.isFull() || this.isOver) return;
    const isEmpty = (file: File | CloudFile) =>
      (file instanceof CloudFile ? file.nativeFileObject : file)?.size === 0;
    const added = files
      .filter((file) => !isEmpty(file))
      .map((file, index): AddedFileMessage => {
        const composerContent = held.length || index ? '' : this.preEnteredMessage();
        const taken = file instanceof CloudFile ? file : makeFileToSend(file);
        return { file: taken, caption: composerContent, composerContent };
      });
    this.addedFileMessages.set([...held, ...added]);
    if (!this.selectedMsg() && added.length) this.selectMessage(added[0]);
    this.showNewest();

    const names = files.filter(isEmpty).map(({ name }) => name);
    if (!names.length) return this.focus();
    void this.dialogs.open(async () => EmptyFilesNoticeComponent, { names }).then(() => this.focus());
  }

  protected uploadFileChanged(picker: HTMLInputElement): void {
    this.dropFiles([...(picker.files ?? [])]);
    // Otherwise choosing the same file again would not count as a change.
    picker.value = '';
  }

  protected async leave(): Promise<void> {
    const losesWork = !this.recording.stream() && (this.hasCaptions() || this.recording.hasFinished());
    if (!losesWork || (await this.dialogs.confirm(LOSES_TEXT))) this.close();
  }

  protected onUnload(event: BeforeUnloadEvent): void {
    if (this.hasCaptions()) askToStay(event);
  }

  protected close(): void {
    this.isOver = true;
    this.recording.dropFinished();
    this.onClose.emit();
  }

  protected selectMessage(entry: AddedFileMessage): void {
    if (this.recording.stream()) return;
    this.keepCaption();
    this.selectedMsg.set(entry);
    this.captionEditor().editorContent = entry.caption;
  }

  protected removeMessage(entry: AddedFileMessage): void {
    this.addedFileMessages.update((entries) => entries.filter((other) => other !== entry));
    releasePreview(entry);
    this.recording.drop(entry.file.nativeFileObject);
    if (entry === this.selectedMsg()) {
      this.selectedMsg.set(null);
      const [first] = this.addedFileMessages();
      if (first) this.selectMessage(first);
    }
    this.focus();
  }

  protected async send(): Promise<void> {
    if (this.overhead() || !this.selectedMsg() || this.isOver) return;
    this.isOver = true;
    this.recording.dropFinished();
    this.keepCaption();
    const messages = (
      await Promise.all(this.addedFileMessages().map((entry) => this.messagesOf(entry)))
    ).flat();
    messages[0].replyTo = this.captionEditor().replyTarget();
    // The user may have left the chat while the captions were examined.
    if (this.lifetime.destroyed) return messages.forEach((message) => this.sendAfterClosing()(message));
    for (const message of messages) this.onSend.emit(message);
    this.onClose.emit();
  }

  private onTookScreenshot(data: Uint8Array<ArrayBuffer>): void {
    const name = `screenshot-${dayjs().locale('en').format('YYYY-MM-DD HH-mm-ss')}.jpg`;
    this.dropFiles([new File([data], name, { type: 'image/jpeg' })]);
  }

  private async messagesOf({ file, caption }: AddedFileMessage): Promise<Message[]> {
    const chat = this.chat();
    const editor = this.captionEditor();
    const text = caption && editor.getText(caption);
    // A device-encrypted message holds either a file or a text.
    const isApart = !!text && chat?.isDeviceEncrypted;
    const write = (words: string, attached: CloudFile | null) =>
      this.outgoingMessages.createMessage(words, attached, chat);
    const messages = isApart ? [write('', file), write(text, null)] : [write(text, file)];
    const pairId = isApart ? crypto.randomUUID() : '';
    for (const message of messages) message.pairId = pairId;
    if (text && (await editor.isMarkdownStyled(text))) messages.at(-1)!.setMetainfo(true);
    return messages;
  }

  /** No entry is selected while the screen is recorded. */
  private followRecording(isRecording: boolean): void {
    const [first] = this.addedFileMessages();
    if (isRecording) {
      this.keepCaption();
      this.selectedMsg.set(null);
    } else if (first && !this.selectedMsg()) this.selectMessage(first);
    this.recording.offerFinished(this.addedFileMessages());
    this.focus();
  }

  /** Whether closing the dialog would lose text. Files alone are quickly chosen again. */
  private hasCaptions(): boolean {
    this.keepCaption();
    return this.addedFileMessages().some(hasOwnCaption);
  }

  private keepCaption(): void {
    const selected = this.selectedMsg();
    if (selected) selected.caption = this.captionEditor().editorContent;
  }

  /** Scrolls to the last thumbnail, which may lie outside the strip. */
  private showNewest(): void {
    const options = { behavior: 'smooth', block: 'nearest' } as const;
    afterNextRender(() => this.strip().nativeElement.lastElementChild?.scrollIntoView(options), {
      injector: this.injector,
    });
  }

  /** A press on the preview leaves the cursor in the caption, unless it is on something to use. */
  protected keepCursor(press: MouseEvent): void {
    if (!(press.target as Element).closest('video, audio, button')) press.preventDefault();
  }

  protected focus(): void {
    if (this.lifetime.destroyed) return;
    afterNextRender(
      () => {
        if (this.selectedMsg()) this.captionEditor().focusEnd();
        else this.addTile().nativeElement.focus();
        // The editor may still be loading. It takes the focus from here, but not from a field behind the dialog.
        const dialog = this.dialog().nativeElement;
        if (!dialog.contains(document.activeElement)) dialog.focus();
      },
      { injector: this.injector },
    );
  }
}

const releasePreview = ({ file }: AddedFileMessage): void => URL.revokeObjectURL(file.preview);
