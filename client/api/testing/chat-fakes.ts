/*
 * Builds chats and users for tests and replaces encryption and message building with predictable
 * versions. The providers from chatFakes go into a test's injector; a test that passes its own
 * FakeEncryption can read afterwards which keys were signed, and in which order.
 */
import type { Provider } from '@angular/core';
import { ChannelTypeEnum, Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import type { KeyToSign } from '@crypto/chat-keys/chat-keys';
import { EncryptionService } from '@crypto/encryption.service';
import { NEVER, of } from 'rxjs';
import { MessageFactory } from '../messages/message-factory';

/**
 * The given values are assigned last, so they also override the id 7 and the type.
 */
export const chat = (type: ChatTypeEnum, values: Partial<Chat> = {}): Chat =>
  Object.assign(new Chat(), { id: 7, type }, values);
/**
 * One object is shared by everything that imports it, so a test that changes it affects the tests
 * after it.
 */
export const conversation = chat(ChatTypeEnum.Conversation);
export const channel = chat(ChatTypeEnum.Channel);
/**
 * The key text must stay 'own copy', the one text that decryptSecret turns into a key.
 */
export const closedChannel = (values: Partial<Chat> = {}): Chat =>
  chat(ChatTypeEnum.Channel, {
    channelType: ChannelTypeEnum.Closed,
    encrypted: true,
    key: 'own copy',
    uniqueIdentifier: 'uid',
    ...values,
  });

export const user = (id: number, publicKey = `public ${id}`): User =>
  Object.assign(new User(), { id, publicKey });

/** Keys as readable texts, so that a test sees what was signed. User 66 has keys nobody vouched for, user 99 none. */
export class FakeEncryption {
  readonly initialized = true;
  signed: string[] = [];

  getCurrentUserEncryptionInfo = () => Promise.resolve({ id: 1, publicKey: 'public 1' });
  decryptSecret = (copy: string) => Promise.resolve(copy === 'own copy' ? new Uint8Array(32) : null);
  /**
   * Receiver 5, identifier 'uid', no members and expiry 100 are noted as '5 uid - 100'.
   * Identifiers longer than three characters are noted as 'new', so a test need not know a
   * generated one. The note is made even for user 99, who gets no copy.
   */
  encryptAndSignKey = ({ receiver: { id }, uniqueIdentifier, memberIds, expiry }: KeyToSign) => {
    const chat = uniqueIdentifier!.length > 3 ? 'new' : uniqueIdentifier;
    this.signed.push([id, chat, memberIds ?? '-', expiry].join(' '));
    const hasKey = id !== 99;
    return Promise.resolve({
      encrypted: hasKey ? `copy ${id}` : null,
      signature: hasKey ? 'sig' : null,
      expiryTimestamp: expiry,
      verified: hasKey && id !== 66,
    });
  };
}

/**
 * A record without a sender gives null, which lets a test play a message that cannot be built.
 */
const build = (record: { id: number; sender?: unknown }) =>
  record.sender ? Object.assign(new Message(), { id: record.id }) : null;

export const chatFakes = (encryption = new FakeEncryption()): Provider[] => [
  { provide: EncryptionService, useValue: encryption },
  {
    provide: MessageFactory,
    useValue: {
      messageDecrypted$: NEVER,
      create: (record: { id: number }) => of(build(record)),
      createAll: (records: { id: number }[]) => of(records.map(build)),
    },
  },
];
