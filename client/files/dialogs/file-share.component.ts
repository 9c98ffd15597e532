/*
 * Sends files, either given directly or taken from an existing message, to the targets picked in
 * the dialog. Targets that the share rules refuse are rejected on picking. On sending, encrypted
 * files without a usable key are left out, the text is checked for Markdown once, and
 * SendToTargetsService receives a function that builds the messages for a chat. Targets that
 * failed stay selected for another attempt; without failures the dialog closes.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import {
  DialogMessageKind,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { CloudFile } from '@core/models/files/cloud-file';
import { typeRefs } from '@core/models/files/file-types';
import { selectCompanies } from '@core/store/companies';
import { EncryptionService } from '@crypto/encryption.service';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { Store } from '@ngrx/store';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import type { ChatTarget } from '@widgets/chat-targets/chat-target';
import { ChatTargetPickerComponent } from '@widgets/chat-targets/chat-target-picker.component';
import { SendToTargetsService } from '@widgets/chat-targets/send-to-targets.service';
import { MarkdownCheck } from '../entries/markdown-check';
import { lacksKeyFor, refusalFor } from './share-rules';

/** Sends stored files to chosen chats and people, each file as a message of its own. */
@Component({
  selector: 'app-file-share',
  imports: [
    ChatTargetPickerComponent,
    ConvertSizePipe,
    DIALOG_PARTS,
    FormRedirectionGuardComponent,
    FormsModule,
    TypeRefIconComponent,
  ],
  templateUrl: './file-share.component.html',
  styleUrl: './file-share.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FileShareComponent {
  readonly filesToShare = input<readonly CloudFile[]>([]);
  /** Its files are sent in place of `filesToShare`, and its text is proposed. */
  readonly message = input<Message | null>();
  /** The chat of `message`. */
  readonly chat = input<Chat | null>();
  readonly closed = output<void>();
  private readonly outgoingMessages = inject(OutgoingMessageService);
  private readonly sender = inject(SendToTargetsService);
  private readonly encryption = inject(EncryptionService);
  private readonly markdown = inject(MarkdownCheck);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly companies = inject(Store).selectSignal(selectCompanies);
  private readonly lifetime = inject(DestroyRef);

  protected readonly typeRefs = typeRefs;
  /**
   * A message replaces filesToShare even when its own file list is empty, because only a missing
   * list falls through.
   */
  protected readonly files = computed(() => [...(this.message()?.files ?? this.filesToShare())]);
  /**
   * Can be edited, but starts afresh from the text when another message is set.
   */
  protected readonly messageInput = linkedSignal(() => this.message()?.text ?? '');
  protected readonly selectedItems = signal<readonly ChatTarget[]>([]);
  protected readonly failed = signal<readonly ChatTarget[]>([]);
  protected readonly isSending = signal(false);
  /** Not if one of the user's organisations forbids it. */
  private readonly canShareUnencryInEncryContext = computed(() =>
    this.companies().every(({ settings }) => settings?.share_unencrypted_files_into_encrypted_chats),
  );

  /**
   * Wider than accepts: a target that only lacks a key is dimmed yet not turned down there.
   */
  protected readonly isDimmed = (target: ChatTarget): boolean =>
    !!this.refusalFor(target) || lacksKeyFor(this.files(), target);

  /**
   * Has a side effect, as a refused target brings up a notice that says why.
   */
  protected readonly accepts = (target: ChatTarget): boolean => {
    const refusal = this.refusalFor(target);
    if (refusal) void this.messages.showNotice(DialogMessageKind.warning, refusal, `${refusal}.message`);
    return !refusal;
  };

  protected async send(): Promise<void> {
    if (this.isSending()) return;
    this.isSending.set(true);
    this.failed.set([]);
    const files = await this.filesWithKey();
    // filesWithKey has already shown the error, so the dialog just becomes usable again.
    if (!files.length) return this.isSending.set(false);

    const text = this.messageInput();
    const isStyled = await this.markdown.isMessageMarkdownStyled(text);
    const write = (chat: Chat) => this.messagesFor(chat, files, text, isStyled);
    const failed = await this.sender.send(this.selectedItems(), write, this.lifetime);
    // Past this point only the dialog's own state changes, which no longer matters once it is
    // gone.
    if (this.lifetime.destroyed) return;
    if (!failed.length) return this.closed.emit();
    this.isSending.set(false);
    this.failed.set(failed);
    // The next attempt starts from these alone, so that targets already served do not get the
    // files twice.
    this.selectedItems.set(failed);
  }

  private refusalFor(target: ChatTarget) {
    return refusalFor(this.files(), target, this.canShareUnencryInEncryContext());
  }

  /** A file whose key cannot be handed on would arrive unreadable. */
  private async filesWithKey(): Promise<CloudFile[]> {
    const chat = this.chat();
    const usable: CloudFile[] = [];
    for (const file of this.files())
      if (!file.encrypted || (await this.encryption.decryptFileKey(file, chat))) usable.push(file);
    // Tells the user about the gap, but the rest is still sent: of three files with one unusable
    // key, two go out.
    if (usable.length < this.files().length)
      this.messages.showError(
        chat?.encrypted && !chat.accessKey
          ? GlobalErrorKey.FileCryptoCouldShareFileFormChatWithoutKey
          : GlobalErrorKey.FileCryptoCouldShareFileWithMatchingKey,
      );
    return usable;
  }

  private messagesFor(chat: Chat, files: CloudFile[], text: string, isStyled: boolean): Message[] {
    // Only a message written by someone else counts as forwarded; plain files and own messages do
    // not.
    const isForwarded = !!this.message() && !this.message()!.ownMessage;
    const write = (caption: string, file?: CloudFile) => {
      const message = this.outgoingMessages.createMessage(caption, file, chat, { isForwarded });
      // Messages without a caption, such as the separate file messages below, are not marked as
      // styled.
      if (caption && isStyled) message.setMetainfo(true);
      return message;
    };
    // With the text hi and two files, this gives two messages that both say hi. In a
    // device-encrypted chat it becomes three: the text, then each file. A blank text leaves two
    // there.
    if (!chat.isDeviceEncrypted) return files.map((file) => write(text, file));
    // A message there holds either a text or a file.
    return [...(text.trim() ? [write(text)] : []), ...files.map((file) => write('', file))];
  }
}
