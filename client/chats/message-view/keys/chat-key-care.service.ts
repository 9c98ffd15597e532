import { Injectable, inject } from '@angular/core';
import type { ByteSource } from '@base/crypto/constants';
import { type Chat, ChatTypeEnum, EncryptionType } from '@core/models/chats/chat';
import { encryptsChats } from '@core/models/company/company';
import { TolvarinService } from '@core/session/tolvarin.service';
import { KeySignatureStatusEnum as Status } from '@crypto/encryption-records';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';

/** Opens a chat's key, and keeps its signature valid. Every step leaves the chat as it was on failure. */
@Injectable({ providedIn: 'root' })
export class ChatKeyCareService {
  private readonly session = inject(TolvarinService);
  private readonly encryption = inject(EncryptionService);
  private readonly security = inject(SecurityService);
  private readonly chats = inject(ChatService);

  private readonly signedAhead = new Set<string>();

  /** The chat's key as this user holds it; null when there is none that opens. */
  async openKey(chat: Chat): Promise<ByteSource | null> {
    if (chat.accessKey) return chat.accessKey;
    const accessKey = await this.encryption.decryptSecret(chat.key);
    if (accessKey) this.chats.changeChat(chat, (latest) => (latest.key === chat.key ? { accessKey } : {}));
    return accessKey;
  }

  /** A key that was signed for a while only is signed again by this user. False when its signature does not hold. */
  async checkForSignatureUpdate(chat: Chat): Promise<boolean> {
    if (!usesChatKey(chat) || !encryptsChats(this.session.company) || chat.keyExpiryTimestamp === null)
      return true;
    const { accessKeySignature, failureReason } = await this.encryption.checkAccessKeySignatureForChat(chat);
    if (accessKeySignature === Status.NoSignatureAttached) {
      console.info(
        `[INFO] ChatComponent.checkForSignatureUpdate no chat signature attached on chat ${chat.id}`,
      );
      return true;
    }
    if (accessKeySignature === Status.Valid) {
      await this.updateCheckAccessKeySignature(chat);
      return true;
    }
    console.warn(
      `[WARN] ChatComponent.checkForSignatureUpdate chat access key signature is ${accessKeySignature} because ${failureReason}. Going to warn user.`,
    );
    return false;
  }

  /**
   * Signs the keys of chats that may not be opened soon. Somebody else's signature ends after a month, and with their
   * keys: whoever opened the chat then would be warned of an attacker.
   */
  async signAhead(chats: readonly Chat[]): Promise<void> {
    const now = Date.now() / 1000;
    const due = chats.filter(
      ({ key, keyExpiryTimestamp }) => key && (keyExpiryTimestamp ?? 0) > now && !this.signedAhead.has(key),
    );
    for (const { key } of due) this.signedAhead.add(key);
    for (const chat of due) {
      // With many chats this takes a while, and the user may have opened this one or got a better key for it.
      const latest = this.chats.findChat(chat.id, chat.type) ?? chat;
      if (latest.key === chat.key) await this.checkForSignatureUpdate(latest);
    }
  }

  /** Signs the chat's key as the user's own, without expiry. */
  async updateCheckAccessKeySignature(chat: Chat): Promise<boolean> {
    console.info('[INFO] ChatComponent.updateCheckAccessKeySignature updating chat access key signature');
    const accessKey = chat.accessKey ?? (await this.encryption.decryptSecret(chat.key));
    const self = await this.encryption.getCurrentUserEncryptionInfo();
    const isChannel = chat.type === ChatTypeEnum.Channel;
    const memberIds = isChannel ? null : [self.id, ...chat.members.map(({ id }) => id)];
    if (!accessKey) return false;
    const { encrypted: key, signature } = await this.encryption.encryptAndSignKey({
      receiver: self,
      accessKey,
      uniqueIdentifier: chat.uniqueIdentifier,
      memberIds,
      expiry: null,
    });
    if (!key || !signature) return false;
    const keys = new Map([[chat.id, { key, signature }]]);
    const result = await firstValueFrom(
      this.security.setPersonalAccessKeys(isChannel ? keys : null, isChannel ? null : keys),
    );
    if (result !== true) {
      console.error(
        '[ERROR] ChatComponent.updateCheckAccessKeySignature failed to update chat signature, response from server',
        result,
      );
      return false;
    }
    this.chats.changeChat(chat, () => ({
      key,
      accessKey,
      keySignature: signature,
      keyExpiryTimestamp: null,
      keySenderId: self.id,
      keySender: this.session.userInfo,
      keyRequested: null,
    }));
    return true;
  }

  /** Asks the members for the chat's key. */
  async requestKey(chat: Chat): Promise<boolean> {
    const isChannel = chat.type === ChatTypeEnum.Channel;
    const result = await firstValueFrom(
      this.security.resetKey(isChannel ? chat.id : null, isChannel ? null : chat.id),
    );
    if (result === true) this.chats.changeChat(chat, () => ({ keyRequested: true }));
    return result === true;
  }
}

/** Channels of the device encryption have no key of their own. */
export const usesChatKey = (chat: Chat): boolean =>
  chat.encrypted && chat.cryptoProperties?.encryptionType !== EncryptionType.Megolm;
