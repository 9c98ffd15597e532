import { EncryptedLocalStorage } from './encrypted-local-storage';
import { StorageKey } from './storage-keys';

/** Enough of a wrapped key or identifier to tell it from all others: both look random from their first letter on. */
const KEY_PREFIX = 16;
let isWriting = false;

/**
 * Whether something is encrypted, by the server's word and by what this device has seen until its user logged out. There
 * is no way back from encryption, so a server that takes its word back can only want to read along.
 */
export function onceEncrypted(name: string, isSaid: boolean): boolean {
  const known = seen()[name];
  if (isSaid && !known) note(name, 1);
  return isSaid || !!known;
}

/**
 * Whether a wrapped chat key, or the identifier that its signature names, belongs to this chat. It belongs to the chat
 * with which this device saw it first: each copy is wrapped anew, so no two chats of an honest server share one.
 */
export function isKeyOfChat(wrappedKey: string, chat: string): boolean {
  const name = `key ${wrappedKey.replace(/\s/g, '').slice(0, KEY_PREFIX)}`;
  const owner = seen()[name];
  if (!owner) note(name, chat);
  return !owner || owner === chat;
}

const seen = () => EncryptedLocalStorage.CACHE.get(StorageKey.SeenEncryption) ?? {};

function note(name: string, value: string | 1): void {
  EncryptedLocalStorage.CACHE.set(StorageKey.SeenEncryption, Object.assign(seen(), { [name]: value }));
  if (!isWriting) queueMicrotask(write);
  isWriting = true;
}

/** A list of thousands of chats is read in one go, and written once. */
function write(): void {
  isWriting = false;
  const known = EncryptedLocalStorage.CACHE.get(StorageKey.SeenEncryption);
  if (known) void EncryptedLocalStorage.setLSVAr(StorageKey.SeenEncryption, known);
}
