import { Chat, ChatMembership, ChatTypeEnum } from '@core/models/chats/chat';
import type { EncryptionService } from '@crypto/encryption.service';

/** Yields the changed fields. `isRepeated` when it changes a record of the server that may know of it already. */
export type ChatChange = (latest: Chat, isRepeated?: boolean) => Partial<Chat>;

export const changed = (chat: Chat, changes: Partial<Chat>) => Object.assign(new Chat(), chat, changes);

/** The chat with its key opened, if this user's keys do that. */
export const withAccessKey = async (chat: Chat, encryption: EncryptionService) =>
  changed(chat, { accessKey: chat.accessKey ?? (await encryption.decryptSecret(chat.key)) ?? undefined });

const valueOf = (field: unknown): unknown => (field instanceof Date ? field.getTime() : field);

/** False when a chat has all these values already. */
export const isNews = (chat: Chat, changes: Partial<Chat>): boolean =>
  Object.entries(changes).some(
    ([name, value]) => !Object.is(valueOf(chat[name as keyof Chat]), valueOf(value)),
  );

/**
 * A record of the server in place of the known one. What was changed here after the server had been asked for it is
 * changed again, as the answer may be from before.
 */
export function mergeRecord(known: Chat | undefined, fresh: Chat, since: readonly ChatChange[] = []): Chat {
  let merged = changed(fresh, {});
  // Only this client can decrypt it.
  if (known?.key === fresh.key) merged.accessKey ??= known.accessKey;
  for (const change of since) {
    const fields = change(merged, true);
    merged = changed(merged, fields);
    // The chat was read. Whatever is counted from here on came later, also if the record has it.
    if (fields.unreadMessages === 0) merged.countedUntil = new Date(NaN);
  }
  // The server may not have the message yet that the user just wrote there.
  for (const { lastAction } of [fresh, known ?? fresh])
    if (lastAction > merged.lastAction) merged.lastAction = lastAction;
  return merged;
}

/** What the list of the open chat still holds unread. Whatever comes later is not in it. */
export const unreadInList = (unreadMessages: number): Partial<Chat> => ({
  unreadMessages,
  countedUntil: new Date(NaN),
});

/** A record of the server may know of it already, and one too many is better than a message unseen. */
export const messagesRead =
  (count: number): ChatChange =>
  ({ unreadMessages }, isRepeated) =>
    isRepeated ? {} : { unreadMessages: Math.max(unreadMessages - count, 0) };

/** A new message of others, with its time on the server. A record that has it counts it already. */
export const newMessage =
  (time: Date): ChatChange =>
  ({ unreadMessages, countedUntil }) => {
    if (time <= countedUntil) return { unreadMessages: Math.max(unreadMessages, 1), lastAction: time };
    return { unreadMessages: unreadMessages + 1, lastAction: time };
  };

/** Marks a chat as unread or read: conversations and channels keep the mark in different places. */
export const unreadMark =
  (isMarkedAsUnread: boolean): ChatChange =>
  ({ type, membership }) =>
    type === ChatTypeEnum.Channel
      ? { membership: Object.assign(new ChatMembership(), membership, { isMarkedAsUnread }) }
      : { isMarkedAsUnread };
