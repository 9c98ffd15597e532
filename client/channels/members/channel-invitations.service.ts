import { Injectable, inject } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { type Chat, ChatHistorySharingTypes } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { MegolmEncryption } from '@messaging/sending/megolm-encryption';
import { Subject, firstValueFrom } from 'rxjs';

/** Sends invitations and reports them, since the push server has no event for an invitation that was sent. */
@Injectable({ providedIn: 'root' })
export class ChannelInvitationsService {
  private readonly channels = inject(ChannelsService);
  private readonly megolm = inject(MegolmEncryption);

  private readonly sent = new Subject<number>();
  /** The id of a channel into which this client has just invited somebody. */
  readonly sent$ = this.sent.asObservable();

  /** False when the user cancels the warning about unverified keys. */
  async send(chat: Chat, users: readonly User[], text: string): Promise<boolean | ApiError> {
    const result = await firstValueFrom(this.channels.createChannelInvite(chat, users, text));
    if (result !== true) return result;
    this.sent.next(chat.id);
    if (chat.cryptoProperties?.shareHistory === ChatHistorySharingTypes.All)
      this.megolm
        .megolmShareHistoryWithUsers(chat, users)
        .catch((error: unknown) =>
          console.error('[ERROR] ChannelInvitationsService.send failed to share the history', error),
        );
    return true;
  }
}
