import { decryptTextAES_CBC, encryptTextAES_CBC } from '@base/crypto/aes';
import type { Bytes } from '@base/crypto/constants';
import type { Chat, ChatReference } from '@core/models/chats/chat';
import { GeoLocation, LinkPreview, Message } from '@core/models/chats/message';
import { CloudFile, FileKey } from '@core/models/files/cloud-file';
import { User } from '@core/models/people/user';
import type { Json } from '@core/models/reading';

/** Only what the indexes need is readable. */
export interface MessageRecord extends Pick<Message, 'id' | 'channel_id' | 'conversation_id' | 'time'> {
  ciphertext: Bytes;
  iv: Bytes;
}

/** How far a chat's history is cached. Its newest cached message cannot tell: live messages may follow a gap. */
export interface SyncProgress {
  /** Server time in milliseconds up to which the history has been fetched. */
  until: number;
  /** The encrypted chat key that it was read with. */
  key: string;
  /** Some messages could not be decrypted with that key, and are missing. */
  hasGaps: boolean;
}

export type ChatRecord = ChatReference & { progress?: SyncProgress };

export type UserRecord = Pick<User, 'id' | 'name' | 'firstName' | 'lastName' | 'image'> & {
  organizationId: number;
};

/** Chat records are not encrypted, so they hold neither the unwrapped key nor a message. */
export function toChatRecord(chat: Chat, progress?: SyncProgress): ChatRecord {
  const record = { ...chat, progress, threadStart: null };
  delete record.accessKey;
  return record;
}

/** Without the registration key, which would let a reader finish that user's registration. */
export function toUserRecord(user: User, organizationId: number): UserRecord {
  const record = { ...user, key: '', organizationId };
  return record;
}

export async function encryptMessage(message: Message, key: CryptoKey): Promise<MessageRecord> {
  const { id, channel_id, conversation_id } = message;
  const files = message.files.map((file) => ({
    ...file,
    iv: file.iv && [...file.iv],
    decryptedKey: undefined,
    nativeFileObject: undefined,
  }));
  const json = JSON.stringify({ ...message, files, chat: undefined, thread: null, shouldUploadFiles: [] });
  const { ciphertext, iv } = await encryptTextAES_CBC(json, key);
  return { id, channel_id, conversation_id, time: new Date(message.time), ciphertext, iv };
}

export async function decryptMessage({ ciphertext, iv }: MessageRecord, key: CryptoKey): Promise<Message> {
  const json = JSON.parse(await decryptTextAES_CBC(key, ciphertext, iv)) as Json;
  const { time, sender, files, links, location } = json;
  return Object.assign(new Message(), json as Partial<Message>, {
    time: new Date(time),
    sender: toUser(sender),
    files: (files as Json[]).map(toFile),
    links: (links as object[]).map((link) => Object.assign(new LinkPreview(), link)),
    location: location && Object.assign(new GeoLocation(), location, { user: toUser(location.user) }),
  });
}

const userDates = [
  'registeredAt',
  'active',
  'deactivated',
  'emailValidated',
  'lastLogin',
  'joined',
  'membershipExpiry',
] as const;

/** A model again, from a record or from its JSON form. */
export function toUser(record: object): User {
  const user = Object.assign(new User(), record);
  for (const field of userDates) user[field] &&= new Date(user[field]);
  return user;
}

const toFile = (json: Json): CloudFile =>
  Object.assign(new CloudFile(), json as Partial<CloudFile>, {
    owner: toUser(json.owner),
    keys: (json.keys as object[]).map((key) => Object.assign(new FileKey(), key)),
    iv: json.iv && Uint8Array.from(json.iv as number[]),
  });
