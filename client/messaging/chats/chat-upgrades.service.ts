import { Injectable, inject } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { ChannelTypeEnum, Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import { encryptsChats } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { RefusedSignatureService } from '@crypto/refused-signature.service';
import { firstValueFrom } from 'rxjs';
import { ChatService } from './chat.service';

/** Gives a new key to chats that have none, or whose key nobody holds any more, where the server offers it. */
@Injectable({ providedIn: 'root' })
export class ChatUpgradesService {
  private readonly session = inject(TolvarinService);
  private readonly chats = inject(ChatService);
  private readonly messages = inject(MessageService);
  private readonly channels = inject(ChannelsService);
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
    this.refused.delete(chatKey(chat));
    const result = await (isChannel
      ? this.upgradeChannel(chat)
      : firstValueFrom(this.messages.upgradeConversationEncryption(chat)));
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

  private async upgradeChannel(chat: Chat): Promise<boolean | ApiError> {
    const members = await this.channels.getAllChannelMembers(chat.id);
    if (members instanceof ApiError) return members;
    const withMembers = Object.assign(new Chat(), chat, { members });
    return firstValueFrom(this.channels.upgradeChannelEncryption(withMembers));
  }

  /** The event that tells of a new key may come later than the next message is sent. */
  private async hasKeyNow({ id, type }: Chat): Promise<boolean> {
    const askedAt = performance.now();
    const record = await firstValueFrom<Chat | null | ApiError>(
      type === ChatTypeEnum.Channel ? this.channels.infos(id) : this.messages.getConversation(id),
    );
    if (!(record instanceof Chat)) return false;
    // One that is not listed stays so.
    if (this.chats.findChat(id, type)) this.chats.takeRecords([record], askedAt);
    return record.encrypted && !!record.key;
  }
}

const isUnanswered = (answer: unknown): boolean => answer instanceof ApiError && answer.isUnanswered;
