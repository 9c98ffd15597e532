import { Injectable, inject } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { ChannelTypeEnum, Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import { encryptsChats } from '@core/models/company/company';
import type { User } from '@core/models/people/user';
import { ApiError, isUnanswered } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { RefusedSignatureService } from '@crypto/refused-signature.service';
import { SecurityService } from '@crypto/security.service';
import { firstValueFrom } from 'rxjs';
import { ChatService } from './chat.service';

/** Gives a new key to chats that have none, or whose key nobody holds any more, where the server offers it. */
@Injectable({ providedIn: 'root' })
export class ChatUpgradesService {
  private readonly session = inject(TolvarinService);
  private readonly chats = inject(ChatService);
  private readonly messages = inject(MessageService);
  private readonly channels = inject(ChannelsService);
  private readonly security = inject(SecurityService);
  private readonly refusedSignature = inject(RefusedSignatureService);

  private readonly running = new Map<string, Promise<boolean>>();
  /** By `chatKey`: what the user or the server refused is tried again when the chat is opened, not with every message. */
  private readonly refused = new Set<string>();

  /** False when nobody knows yet whether the chat gets a key: the server did not answer. */
  async upgrade(chat: Chat): Promise<boolean> {
    if (!encryptsChats(this.session.company)) return true;
    const key = chatKey(chat);
    let run = this.running.get(key);
    if (!run) {
      run = this.run(chat).finally(() => this.running.delete(key));
      this.running.set(key, run);
    }
    return run;
  }

  /**
   * What is written would go out readable: the other members may have got their keys since the chat was opened. False
   * when it has to wait.
   */
  async upgradeBeforeSending(chat: Chat): Promise<boolean> {
    const mayGetKey = chat.type !== ChatTypeEnum.Channel || chat.channelType === ChannelTypeEnum.Closed;
    if (mayGetKey && !chat.encrypted && !this.refused.has(chatKey(chat))) return this.upgrade(chat);
    await this.running.get(chatKey(chat));
    return true;
  }

  private async run(chat: Chat): Promise<boolean> {
    const isChannel = chat.type === ChatTypeEnum.Channel;
    const isOffered = await firstValueFrom(
      isChannel
        ? this.channels.checkChannelForUpgrade(chat.id)
        : this.messages.checkConversationForUpgrade(chat.id),
    );
    if (isOffered !== true) return !isUnanswered(isOffered);
    const members = isChannel ? await this.channels.getAllChannelMembers(chat.id) : chat.members;
    const isDue = members instanceof ApiError ? members : await this.haveAllKeys(members);
    if (members instanceof ApiError || isDue !== true) return !isUnanswered(isDue);
    this.refused.delete(chatKey(chat));
    const result = await firstValueFrom(
      isChannel
        ? this.channels.upgradeChannelEncryption(Object.assign(new Chat(), chat, { members }))
        : this.messages.upgradeConversationEncryption(chat),
    );
    // Also after an error: another member may have been faster.
    const hasKey = result !== false && (await this.hasKeyNow(chat));
    if (hasKey || result === true) return true;
    if (isUnanswered(result)) return false;
    this.refused.add(chatKey(chat));
    if (result instanceof ApiError && !chat.encrypted) this.tell(result, isChannel);
    return true;
  }

  private tell(refusal: ApiError, isChannel: boolean): void {
    if (isChannel) this.refusedSignature.explain(refusal);
    else void this.refusedSignature.tell();
  }

  /** Some servers offer the upgrade while a newcomer still stores their keys, of which the signing key comes later. */
  private async haveAllKeys(members: readonly User[]): Promise<boolean | ApiError> {
    const others = members.flatMap(({ id }) => (id === this.session.userInfo?.id ? [] : id));
    const keys = await firstValueFrom(this.security.getPublicKeys(others, 'signing'));
    if (keys instanceof ApiError) return keys;
    const owners = new Set(keys.map(({ userId }) => userId));
    return others.every((id) => owners.has(id));
  }

  /** The event that tells of a new key may come later than the next message is sent. */
  private async hasKeyNow(chat: Chat): Promise<boolean> {
    const record = await this.chats.refresh(chat);
    return record instanceof Chat && record.encrypted && !!record.key;
  }
}
