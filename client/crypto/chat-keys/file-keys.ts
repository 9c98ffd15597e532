import type { Bytes, ByteSource } from '@base/crypto/constants';
import { CryptoConstants } from '@base/crypto/constants';
import { DataEncoding } from '@base/crypto/enums';
import { AesCbcFileEncryptor, AesCtrFileEncryptor, type FileEncryptor } from '@base/crypto/file-encryptors';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import type { Chat } from '@core/models/chats/chat';
import { type CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import type { ChatKeys } from './chat-keys';

/** A file has a key of its own, wrapped under the key of each chat that may read it. */
export class FileKeys {
  constructor(private readonly chatKeys: ChatKeys) {}

  /** Opens the key of a file for this chat, or for any chat that the user can read, and keeps it with the file. */
  async decryptFileKey(file: CloudFile | null | undefined, chat?: Chat | null): Promise<boolean> {
    if (!file) {
      console.warn(`[WARN] EncryptionService.decryptFileKey called with a ${file} file parameter.`);
      return false;
    }
    if (file.decryptedKey) return true;
    try {
      const keys = file.keys ?? [];
      const record = chat?.accessKey
        ? keys.find(
            ({ chatId, folderType }) => chatId === chat.id && (!folderType || `${folderType}` === chat.type),
          )
        : keys.find(({ chatKey }) => chatKey);
      const accessKey = chat?.accessKey ?? (record && (await this.chatKeys.decryptSecret(record.chatKey)));
      if (!record || !accessKey) return false;
      const iv = SubtleCryptoWrapper.hexStr2Arr(record.iv);
      const raw = await SubtleCryptoWrapper.decryptDataAES_CBC(accessKey, record.key, iv, DataEncoding.HEX);
      file.decryptedKey = await SubtleCryptoWrapper.importAES_Key(raw);
      return true;
    } catch {
      const details = `file ${file.id}, key set: ${!!file.decryptedKey}, records: ${file.keys?.length}`;
      console.error(`[ERROR] EncryptionService.decryptFileKey failed to decrypt file key ${details}`);
      return false;
    }
  }

  /** What decrypts a download; null for a plain file and for one whose key does not open. */
  async getFileEncryptor(file: CloudFile, chat?: Chat | null): Promise<FileEncryptor | null> {
    try {
      if (file.encryptionMethod === FileEncryptionMethod.Old) {
        return (await this.decryptFileKey(file, chat))
          ? new AesCbcFileEncryptor(file.decryptedKey!, file.iv)
          : null;
      }
      return file.encryptionMethod === FileEncryptionMethod.Megolm
        ? new AesCtrFileEncryptor(file.decryptedKey!, file.iv)
        : null;
    } catch (error) {
      const failure = `failed to create file encryptor for file ${file?.id}, see error below`;
      console.error(`[ERROR] EncryptionService.getFileEncryptor ${failure}`, error);
      return null;
    }
  }
}

export interface WrappedFileKey {
  fileEncryptionKey: Bytes;
  fileEncryptionKeyCK: CryptoKey;
  fileIv: Bytes;
  /** Hex. */
  encryptedFileAccessKey: string;
  fileAccessIv: Bytes;
}

/** Wraps a file's key for one chat; without a key a new one is made, and the file's content IV with it. */
export async function wrapFileKey(
  chatAccessKey: CryptoKey,
  fileKey?: ByteSource | CryptoKey | null,
  fileIv?: ByteSource | null,
): Promise<WrappedFileKey> {
  const csw = SubtleCryptoWrapper;
  const given = fileKey && 'algorithm' in fileKey ? fileKey : null;
  const raw = given
    ? await csw.exportAES_Key(given)
    : csw.arrayBufferTo(
        (fileKey as ByteSource | null | undefined) ??
          csw.getRandomBytes(CryptoConstants.FILE_ACCESS_KEY_LENGTH_BY),
      );
  const fileAccessIv = csw.getRandomBytes(CryptoConstants.IV_LENGTH_BY);
  const { ciphertext } = await csw.encryptDataAES_CBC(raw, chatAccessKey, fileAccessIv, DataEncoding.HEX);
  return {
    fileEncryptionKey: raw,
    fileEncryptionKeyCK: given ?? (await csw.importAES_Key(raw)),
    fileIv: csw.arrayBufferTo(fileIv ?? csw.getRandomBytes(CryptoConstants.IV_LENGTH_BY)),
    encryptedFileAccessKey: ciphertext,
    fileAccessIv,
  };
}
