import { Injectable, inject } from '@angular/core';
import { MessageService } from '@api/messages/message.service';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { ApiError } from '@core/request/api-error';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { SetThreadAction } from '@core/store/message-panels';
import { injectDialogs } from '@kit/modal/dialogs';
import { Store } from '@ngrx/store';
import { type Observable, firstValueFrom } from 'rxjs';
import { type MessageChange, liking, locationEnd, setting } from '../history/message-changes';
import { MessageChangesService } from '../history/message-changes.service';
import { MessageSelectionService } from './message-selection.service';

/**
 * What the user can do with a message. Results are published to every list, so they apply even when the bubble is gone.
 * A screen whose bubbles have menus provides its own instance: the dialogs then close with that screen.
 */
@Injectable({ providedIn: 'root' })
export class MessageActionsService {
  private readonly messages = inject(MessageService);
  private readonly store = inject(Store);
  private readonly changes = inject(MessageChangesService);
  private readonly selection = inject(MessageSelectionService);
  private readonly notices = inject(GlobalDialogMessageService);
  private readonly dialogs = injectDialogs();

  /** The number of likes changes with the server's event. */
  like({ id }: Message): Promise<boolean> {
    return this.request(this.messages.like(id), liking(id, { liked: true }));
  }

  unlike({ id }: Message): Promise<boolean> {
    return this.request(this.messages.unlike(id), liking(id, { liked: false }));
  }

  flagMessage({ id }: Message): Promise<boolean> {
    return this.request(this.messages.flag(id), setting(id, { flagged: true }), {
      limit_reached: GlobalErrorKey.FlaggedMessagesLimitReached,
    });
  }

  unflagMessage({ id }: Message): Promise<boolean> {
    return this.request(this.messages.unflag(id), setting(id, { flagged: false }));
  }

  async cancelSharingLocation(id: number): Promise<void> {
    if (await this.request(this.messages.cancelLiveLocation(id), locationEnd(id, null))) return;
    console.error(
      '[ERROR] ChatMessageComponent.cancelSharingLocation request /message/cancel_live_location failed',
    );
  }

  info(message: Message, chat: Chat | null): void {
    this.selection.select(message, chat);
    this.selection.openPanel(ActiveSidebarTypeEnum.MessageInfo);
  }

  openLikesList(message: Message, chat: Chat | null): void {
    if (!this.selection.showsReactions) return;
    this.selection.select(message, chat);
    this.selection.openPanel(ActiveSidebarTypeEnum.MessageReactions);
  }

  /** No menu offers this yet: the server keeps no threads, so nothing could be written into one. */
  openThread(message: Message, chat: Chat): void {
    this.selection.openPanel(ActiveSidebarTypeEnum.Threads);
    this.store.dispatch(new SetThreadAction(message.thread ?? createDummyThread(message, chat)));
  }

  forward(message: Message): void {
    void this.dialogs.open(() => import('./msg-share.component').then((m) => m.MsgShareComponent), {
      message,
    });
  }

  forwardFiles(message: Message, chat: Chat | null): void {
    void this.dialogs.open(() => import('@files/entries/file-share').then((m) => m.FileShareComponent), {
      message,
      chat,
    });
  }

  /** `explained` names the refusals that have a dialog of their own. */
  private async request(
    call$: Observable<true | ApiError>,
    change: MessageChange,
    explained: Partial<Record<string, GlobalErrorKey>> = {},
  ): Promise<boolean> {
    const result = await firstValueFrom(call$);
    if (result === true) {
      this.changes.publish(change);
      return true;
    }
    const reason = explained[result.shortMessage ?? ''];
    if (reason) this.notices.showError(reason);
    else this.notices.showToastFailure(result);
    return false;
  }
}

/** A thread as a chat of its own, without type. */
export function createDummyThread(threadStart: Message, chat: Chat): Chat {
  const { key, accessKey, members, userCount, membership, companyId } = chat;
  const thread = { key, accessKey, members, userCount, membership, companyId, threadStart };
  return Object.assign(new Chat(), thread);
}
