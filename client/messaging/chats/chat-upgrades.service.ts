import { Injectable, inject } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { ChannelTypeEnum, Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import { encryptsChats } from '@core/models/company/company';
import { ApiError, isUnanswered } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { RefusedSignatureService } from '@crypto/refused-signature.service';
import { firstValueFrom } from 'rxjs';
import { ChatService } from './chat.service';

const MINUTE = 60_000;

/** Gives a new key to chats that have none, or whose key nobody holds any more, where the server offers it. */
@Injectable({ providedIn: 'root' })
export class ChatUpgradesService {
  private readonly session = inject(TolvarinService);
  private readonly chats = inject(ChatService);
  private readonly messages = inject(MessageService);
  private readonly channels = inject(ChannelsService);
  private readonly refusedSignature = inject(RefusedSignatureService);

  /** By `chatKey`, as all here. */
  private readonly running = new Map<string, Promise<number>>();
  /** Until then, messages go out without another question, which would hold each of them up. */
  private readonly settledUntil = new Map<string, number>();

  /** False when nobody knows yet whether the chat gets a key: the server did not answer. */
  async checkForEncryptionUpgrade(chat: Chat): Promise<boolean> {
    if (!encryptsChats(this.session.company)) return true;
    const key = chatKey(chat);
    const run = this.running.get(key) ?? this.run(chat).finally(() => this.running.delete(key));
    this.running.set(key, run);
    const settledFor = await run;
    this.settledUntil.set(key, performance.now() + settledFor);
    return settledFor > 0;
  }

  /**
   * Encrypts the chat before a message goes out, if members have got keys since it was opened. False when the message
   * has to wait.
   */
  async upgradeBeforeSending(chat: Chat): Promise<boolean> {
    const key = chatKey(chat);
    const mayGetKey = chat.type !== ChatTypeEnum.Channel || chat.channelType === ChannelTypeEnum.Closed;
    const isSettled = !mayGetKey || chat.encrypted || performance.now() < (this.settledUntil.get(key) ?? 0);
    return (isSettled && !this.running.has(key)) || this.checkForEncryptionUpgrade(chat);
  }

  /** Yields for how long its outcome holds: not at all when the server did not answer, or not with the new key. */
  private async run(chat: Chat): Promise<number> {
    const isChannel = chat.type === ChatTypeEnum.Channel;
    const isOffered = await firstValueFrom(
      isChannel
        ? this.channels.checkChannelForUpgrade(chat.id)
        : this.messages.checkConversationForUpgrade(chat.id),
    );
    if (isOffered !== true) return isUnanswered(isOffered) ? 0 : MINUTE;
    const members = isChannel ? await this.channels.getAllChannelMembers(chat.id) : chat.members;
    if (members instanceof ApiError) return isUnanswered(members) ? 0 : MINUTE;
    const result = await firstValueFrom(
      isChannel
        ? this.channels.upgradeChannelEncryption(Object.assign(new Chat(), chat, { members }))
        : this.messages.upgradeConversationEncryption(chat),
    );
    // Also after an error: another member may have been faster.
    const hasKey = result !== false && (await this.hasKeyNow(chat));
    if (hasKey) return MINUTE;
    if (result === true || isUnanswered(result)) return 0;
    if (result instanceof ApiError && !chat.encrypted) this.tell(result, isChannel);
    // What the user or the server refused is tried again when the chat is opened, not while somebody writes.
    return Infinity;
  }

  private tell(refusal: ApiError, isChannel: boolean): void {
    if (isChannel) this.refusedSignature.explain(refusal);
    else void this.refusedSignature.tell();
  }

  /** The event that tells of a new key may come later than the next message is sent. */
  private async hasKeyNow(chat: Chat): Promise<boolean> {
    const record = await this.chats.refresh(chat);
    return record instanceof Chat && record.encrypted && !!record.key;
  }
}
