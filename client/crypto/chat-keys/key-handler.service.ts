import { Injectable, inject } from '@angular/core';
import type { Bytes } from '@base/crypto/constants';
import { ab2HexString } from '@base/crypto/encodings';
import { type Chat, chatKey, ChatTypeEnum } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { isKeyOfChat } from '@core/storage/seen-encryption';
import { firstValueFrom } from 'rxjs';
import { ChatFinder } from './chat-finder';
import { EncryptionService } from '../encryption.service';
import type { MissingKey, MissingKeys } from '../key-records';
import { SecurityService } from '../security.service';

/** Hands the keys of the user's chats to members who do not have them yet. */
@Injectable({ providedIn: 'root' })
export class KeyHandlerService {
  private readonly security = inject(SecurityService);
  private readonly encryption = inject(EncryptionService);
  private readonly chats = inject(ChatFinder);

  /** The chats whose key this member lacks. The server may name others with them, whom nobody has agreed to. */
  async getMissingKeys(userId: number): Promise<MissingKeys | ApiError> {
    const missing = await firstValueFrom(this.security.getMissingKeys(userId));
    if (missing instanceof ApiError) {
      console.error(
        '[ERROR] KeyHandlerService.getMissingKeys failed to get missing keys, server responsed with this error to /get_missing_keys',
        missing,
      );
      return missing;
    }
    const ofMember = (entries: MissingKey[]) => entries.filter((entry) => entry.foreign_user_id === userId);
    return { channels: ofMember(missing.channels), conversations: ofMember(missing.conversations) };
  }

  /** Yields whether all of them have arrived. */
  async sendMissingKeys({ channels, conversations }: MissingKeys): Promise<boolean> {
    const handedOver = await Promise.all([
      ...channels.map((entry) => this.sendKeys(entry, ChatTypeEnum.Channel)),
      ...conversations.map((entry) => this.sendKeys(entry, ChatTypeEnum.Conversation)),
    ]);
    return handedOver.every(Boolean);
  }

  /** Never fails; what must not be handed over is left. Yields whether the member has the key now. */
  async sendKeys(entry: MissingKey, chatType: ChatTypeEnum): Promise<boolean> {
    const { id, key, foreign_user_id: userId, unique_identifier: uniqueIdentifier } = entry;
    if (!userId) return false;
    try {
      const chat = await this.chats.forceFindChat(id, chatType);
      // Another identifier means that the entry belongs to an earlier key of the chat.
      if (chat instanceof ApiError || !chat) return false;
      if (chat.uniqueIdentifier && chat.uniqueIdentifier !== uniqueIdentifier) return false;
      const memberIds =
        chatType === ChatTypeEnum.Conversation ? chat.members.map((member) => member.id) : null;
      if (memberIds && !memberIds.includes(userId)) {
        console.error(`[ERROR] KeyHandlerService.sendKeys user ${userId} is not in conversation ${id}`);
        return false;
      }
      const accessKey = await this.encryption.decryptSecret(key);
      if (!accessKey || !isKeyOfChat(key, chatKey(chat)) || !(await this.isKeyOf(chat, accessKey)))
        return false;
      return await this.security.setMissingKey({
        userId,
        chatType,
        chatId: id,
        uniqueIdentifier,
        fallbackPublicKey: entry.foreign_public_key,
        accessKey,
        memberIds,
      });
    } catch (error) {
      console.error(`[ERROR] KeyHandlerService.sendKeys failed for ${chatType} ${id}`, error);
      return false;
    }
  }

  /** The entry names chat and key apart: a member of one chat must not get the key of another through it. */
  private async isKeyOf(chat: Chat, accessKey: Bytes): Promise<boolean> {
    const own = chat.accessKey ?? (chat.key ? await this.encryption.decryptSecret(chat.key) : accessKey);
    const isSame = !!own && ab2HexString(own) === ab2HexString(accessKey);
    if (!isSame)
      console.error(`[ERROR] KeyHandlerService.sendKeys this is not the key of ${chat.type} ${chat.id}`);
    return isSame;
  }
}
