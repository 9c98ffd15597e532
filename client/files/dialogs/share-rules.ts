import { Chat } from '@core/models/chats/chat';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import type { ChatTarget } from '@widgets/chat-targets/chat-target';

/** Why files cannot go to a target: the key of the message's title. */
export enum ShareRefusal {
  UnencryptedChat = 'dashboard.chats.chat.chatUpload.fileShareEncryError',
  EncryptedChat = 'dashboard.chats.chat.chatUpload.fileShareUnencryError',
  OtherEncryption = 'dashboard.chats.chat.chatUpload.fileShareKindError',
}

const isDeviceEncrypted = (target: ChatTarget): boolean => target instanceof Chat && target.isDeviceEncrypted;

const countsAsEncrypted = (target: ChatTarget): boolean =>
  target instanceof Chat ? target.encrypted || isDeviceEncrypted(target) : !!target.publicKey;

export function refusalFor(
  files: readonly CloudFile[],
  target: ChatTarget,
  allowsPlainInEncrypted: boolean,
): ShareRefusal | null {
  const isEncrypted = countsAsEncrypted(target);
  if (!isEncrypted && files.some((file) => file.encrypted)) return ShareRefusal.UnencryptedChat;
  if (isEncrypted && !allowsPlainInEncrypted && files.some((file) => !file.encrypted))
    return ShareRefusal.EncryptedChat;
  // Channels with device encryption read only their own kind of file, and no other chat reads that kind.
  const isUnreadable = (file: CloudFile) =>
    (file.encryptionMethod === FileEncryptionMethod.Megolm) !== isDeviceEncrypted(target);
  return files.some(isUnreadable) ? ShareRefusal.OtherEncryption : null;
}

/** Such a chat can be chosen, as its key may still arrive. */
export const lacksKeyFor = (files: readonly CloudFile[], target: ChatTarget): boolean =>
  target instanceof Chat && !isDeviceEncrypted(target) && !target.key && files.some((file) => file.encrypted);
