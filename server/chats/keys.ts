import type { WrappedKeyJson } from '../../client/base/protocol/chats';
import { refuse } from '../kernel/refusal';
import type { ChatRecord } from './tables';
import { isLocked, keyPairId, type SentKey } from '../keys/tables';
import type { State } from '../kernel/state';

/** One member's copy of a chat key in a form: `{id, key, signature, expiry, userVerified}`. */
export interface KeyEntry extends SentKey {
  id: number;
}

const isKeyText = (value: unknown): boolean => value == null || typeof value === 'string';

/** The entries of a form's list, each for another user. */
export function readKeyEntries(list: Record<string, unknown>[]): KeyEntry[] {
  const entries = list.map(({ id, key, signature, expiry }) => {
    const isWritten =
      Number.isSafeInteger(id) &&
      isKeyText(key) &&
      isKeyText(signature) &&
      (expiry == null || Number.isSafeInteger(expiry));
    return isWritten
      ? ({ id, key, signature, expiry } as KeyEntry)
      : refuse('invalid_parameters', 'An entry needs an id, a key, a signature and an expiry');
  });
  if (new Set(entries.map(({ id }) => id)).size !== entries.length) {
    refuse('invalid_parameters', 'A user was named twice');
  }
  return entries;
}

/** While somebody stores new keys, a chat key for them would be dropped. */
export const hasKeys = (state: State, userId: number): boolean =>
  state.keyPairs.get(keyPairId(userId, 'encryption', 'pem')) !== undefined && !isLocked(state, userId);

/** What a member's record keeps when a new copy replaces their old one. */
export const withNewKey = (copy: WrappedKeyJson) => ({ ...copy, key_requested: null });

/** Whether the chat has one key of which every member holds a copy. Device encryption works without. */
export const hasChatKey = (chat: Readonly<ChatRecord>): boolean =>
  chat.encrypted && !(chat.kind === 'channel' && chat.type === 'encrypted');
