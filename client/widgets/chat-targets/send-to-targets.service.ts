import { type DestroyRef, Injectable, inject } from '@angular/core';
import { Router } from '@angular/router';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Chat, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { firstValueFrom } from 'rxjs';
import type { ChatTarget } from './chat-target';

/** Sends the same content to several chats and people, each through the queue of its chat. */
@Injectable({ providedIn: 'root' })
export class SendToTargetsService {
  private readonly chatActions = inject(ChatActionsService);
  private readonly queue = inject(MessageQueueService);
  private readonly router = inject(Router);
  private readonly notices = inject(GlobalDialogMessageService);

  /**
   * Resolves to the people with whom no conversation could be made; all other targets get their messages. Without
   * such a failure it waits until the queues are done, and opens a single target unless `dialog` is gone by then. The
   * user is told of the chats that did not get everything.
   */
  async send(
    targets: readonly ChatTarget[],
    write: (chat: Chat) => readonly Message[],
    dialog: Pick<DestroyRef, 'destroyed'>,
  ): Promise<ChatTarget[]> {
    const found = await Promise.all(targets.map((target) => this.chatOf(target)));
    // A person and the conversation with them are one target.
    const chats = [...new Map(found.filter((chat) => !!chat).map((chat) => [chatKey(chat), chat])).values()];
    const processed = Promise.all(chats.map((chat) => this.sendTo(chat, write(chat)))).then((arrived) =>
      this.tellUnsent(chats.filter((_, at) => !arrived[at])),
    );
    const failed = targets.filter((_, at) => !found[at]);
    if (failed.length) return failed;
    await processed;
    if (chats.length === 1 && !dialog.destroyed)
      void this.router.navigate(['/chats/messages', chats[0].type, chats[0].id]);
    return [];
  }

  private async chatOf(target: ChatTarget): Promise<Chat | null> {
    if (target instanceof Chat) return target;
    return firstValueFrom(this.chatActions.createConversation([target])).catch((error: unknown) => {
      console.error('[ERROR] SendToTargetsService.send failed to create a conversation', error);
      return null;
    });
  }

  /** Yields whether everything arrived. */
  private async sendTo(chat: Chat, messages: readonly Message[]): Promise<boolean> {
    const processed = await Promise.all(
      messages.map((message) => firstValueFrom(this.queue.add(message).onProcessed)),
    );
    this.chatActions.noteWriting(chat);
    return !processed.some(({ sendingError }) => sendingError);
  }

  private tellUnsent(chats: readonly Chat[]): void {
    if (!chats.length) return;
    const title = 'shared.components.chatTargets.unsent';
    void this.notices.showNotice(DialogMessageKind.warning, title, `${title}.message`, {
      names: chats.map(({ name }) => name).join(', '),
    });
  }
}
