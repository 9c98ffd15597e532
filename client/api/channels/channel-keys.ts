import { inject } from '@angular/core';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import { encryptsChats } from '@core/models/company/company';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from '@crypto/encryption.service';
import { ChatKeysService, type ChatKeyEntry } from '../messages/chat-keys.service';

/** Copies of a channel's key that may be sent; false when the user cancels. */
type Copies = ChatKeyEntry[] | ApiError | false;

/** The copies of a channel's key, for all who are to read it. */
export class ChannelKeys {
  private readonly session = inject(TolvarinService);
  private readonly encryption = inject(EncryptionService);
  private readonly chatKeys = inject(ChatKeysService);

  newUniqueIdentifier(): string {
    return this.chatKeys.newUniqueIdentifier();
  }

  /** Null for a channel without a key. Everybody else gets their copy with the invitation. */
  async forCreator(type: ChannelTypeEnum, uniqueIdentifier: string): Promise<ChatKeyEntry | null> {
    if (type !== ChannelTypeEnum.Closed || !encryptsChats(this.session.company)) return null;
    const self = await this.encryption.getCurrentUserEncryptionInfo();
    return self.publicKey
      ? this.chatKeys.generateKeyObject(self, this.chatKeys.newKey(), uniqueIdentifier, null)
      : null;
  }

  /** A fresh key for a channel whose complete member list is loaded. */
  async forAllAnew(chat: Chat, lifetime: number): Promise<Copies> {
    const self = await this.encryption.getCurrentUserEncryptionInfo();
    const others = chat.members.filter(({ id }) => id !== self.id);
    const users = others.length ? await this.chatKeys.getUsersArr(others) : [];
    if (users instanceof ApiError) return users;
    const key = this.chatKeys.newKey();
    return this.complete(
      await Promise.all(
        [...users, self].map((one) =>
          this.chatKeys.generateKeyObject(one, key, chat.uniqueIdentifier, lifetime),
        ),
      ),
      users,
    );
  }

  async forInvited(chat: Chat, people: readonly User[], lifetime: number): Promise<Copies> {
    if (!chat.encrypted || chat.isDeviceEncrypted)
      return people.map(({ id }) => ({ id, key: null, expiry: null, userVerified: true }));
    const key = chat.key ? await this.encryption.decryptSecret(chat.key) : null;
    if (!key) return keysMissing();
    const users = await this.chatKeys.getUsersArr(people);
    if (users instanceof ApiError) return users;
    const copies = await Promise.all(
      users.map((user) => this.chatKeys.generateKeyObject(user, key, chat.uniqueIdentifier, lifetime)),
    );
    const withoutKey = users.filter((_, at) => !copies[at].key);
    if (withoutKey.length) return keysMissing(withoutKey.length < users.length ? withoutKey : []);
    return this.complete(copies, users);
  }

  /** For somebody who asked to be let in. */
  async forAdmitted(
    user: User,
    wrappedKey: string,
    uniqueIdentifier: string,
  ): Promise<ChatKeyEntry | ApiError | false> {
    const key = await this.encryption.decryptSecret(wrappedKey);
    const users = await this.chatKeys.getUsersArr([user]);
    if (users instanceof ApiError) return users;
    // The request carries no expiry, so a signature that covers one could never be checked.
    const copy = await this.chatKeys.generateKeyObject(users[0], key, uniqueIdentifier, null);
    return (await this.chatKeys.mayHandOut([copy], users)) && copy;
  }

  /** All or none: whoever lacked theirs could not read the channel. */
  private async complete(copies: ChatKeyEntry[], users: readonly User[]): Promise<Copies> {
    // Before the user is asked, as no answer would help people who have no keys at all.
    if (copies.some(({ key }) => !key)) return keysMissing();
    return (await this.chatKeys.mayHandOut(copies, users)) && copies;
  }
}

const KEYS_MISSING = "Couldn't encrypt secret for all members.";

/** True if the client sent nothing because somebody would have been left without the channel's key. */
export const isKeysMissing = ({ message }: ApiError): boolean => message === KEYS_MISSING;

/** Those who were in the way of others. */
export const peopleWithoutKey = (error: ApiError | null): readonly User[] =>
  error !== null && isKeysMissing(error) ? error.data : [];

export const keysMissing = (people: readonly User[] = []): ApiError =>
  Object.assign(
    new ApiError().deserialize({
      value: 'FAILED',
      short_message: ServerErrorCode.OperationFailed,
      message: KEYS_MISSING,
    }),
    { data: people },
  );
