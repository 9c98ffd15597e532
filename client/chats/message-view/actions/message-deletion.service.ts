import { Injectable, inject } from '@angular/core';
import { CloudFileService } from '@api/files/cloud-file.service';
import { MessageService } from '@api/messages/message.service';
import {
  DialogMessageKind,
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { ApiError } from '@core/request/api-error';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom, map } from 'rxjs';
import { deletion, setting } from '../history/message-changes';
import { MessageChangesService } from '../history/message-changes.service';
import { allowedToDeleteFileAlso } from './message-rights';

const { Cancel, Delete, Toggle } = ErrorMessageReaction;

/** Deletes a message after asking, and its file with it if the user wants that. */
@Injectable({ providedIn: 'root' })
export class MessageDeletionService {
  private readonly messages = inject(MessageService);
  private readonly files = inject(CloudFileService);
  private readonly changes = inject(MessageChangesService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly translate = inject(TranslateService);

  async delete(message: Message, chat: Chat | null): Promise<void> {
    const offersFile = allowedToDeleteFileAlso(message, chat);
    const answer = await this.ask(offersFile);
    if (!answer.isConfirmed) return;
    if (answer.deleteFileToo) await this.deleteFileAndMessage(message);
    else await this.deleteMessage(message);
  }

  private ask(offersFile: boolean): Promise<{ isConfirmed: boolean; deleteFileToo: boolean }> {
    const actions = new Map([
      [Cancel, this.text('globalError.action.Cancel')],
      [Delete, this.text('globalError.action.Delete')],
    ]);
    if (offersFile) actions.set(Toggle, this.text('dashboard.chats.chat.deleteDialog.deleteFileToo'));
    const title = this.text('dashboard.chats.chat.deleteDialog.title');
    const question = this.text('dashboard.chats.chat.deleteDialog.description');
    return firstValueFrom(
      this.dialogs.showMessage(DialogMessageKind.dialog, title, question, actions).pipe(
        // Read with the answer: the next dialog in the queue switches the toggle on again.
        map((reaction) => ({
          isConfirmed: reaction === Delete,
          deleteFileToo: offersFile && this.dialogs.toggleValue$.value,
        })),
      ),
    );
  }

  private async deleteFileAndMessage(message: Message): Promise<void> {
    const [file] = message.files;
    const result = await firstValueFrom(this.files.delete(file.id));
    if (result !== true) {
      console.error('[ERROR] ChatMessageComponent.deleteFileAndMessage() Failed to delete file');
      return this.showFailure(result);
    }
    // Other messages may keep the file. Those that lose it, the server names.
    this.changes.publish(setting(message.id, { files: [] }));
    await this.deleteMessage(message);
  }

  private async deleteMessage({ id, ownMessage }: Message): Promise<void> {
    const result = await firstValueFrom(this.messages.delete(id));
    // Only a manager may delete what somebody else wrote.
    if (result === true) return this.changes.publish(deletion(id, !ownMessage));
    console.error(`[ERROR] ChatMessageComponent.delete() failed to delete message : ${result.message}`);
    this.showFailure(result);
  }

  private showFailure({ isUnanswered, shortMessage }: ApiError): void {
    if (isUnanswered) return this.dialogs.showError(GlobalErrorKey.NoAnswer);
    const reason =
      shortMessage === 'no_permission'
        ? 'globalError.DeleteMessageFailed.noPermission.message'
        : 'globalError.DeleteMessageFailed.message';
    void this.dialogs.showNotice(DialogMessageKind.error, 'globalError.DeleteMessageFailed.title', reason);
  }

  private text(key: string): string {
    return this.translate.instant(key) as string;
  }
}
