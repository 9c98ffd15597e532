import type { AesKeySource } from '@base/crypto/aes';
import { decryptChatText, encryptChatText } from '@base/crypto/chat-keys';
import { type Bytes, type ByteSource, CryptoConstants } from '@base/crypto/constants';
import { DataEncoding } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { type GeoLocation, type Message, MessageTypeEnum } from '@core/models/chats/message';
import type { MessageContent } from '../encryption-records';

/** Texts, locations and file keys under a chat's access key. Nothing here asks a server or the device's storage. */

export type EncryptableMessage = Pick<Message, 'text' | 'iv' | 'type'> & {
  location: Pick<GeoLocation, 'latitude' | 'longitude' | 'encrypted' | 'iv'> | null;
};

const LOCATION_TYPES: readonly string[] = [MessageTypeEnum.Location, MessageTypeEnum.LiveLocation];

/** Fails when anything of the content cannot be encrypted. */
export async function encryptContent(
  { text, iv, location }: EncryptableMessage,
  key: AesKeySource,
  withLocation: boolean,
): Promise<MessageContent> {
  const content = await encryptChatText(text ?? '', key, iv);
  const { latitude = null, longitude = null } = location ?? {};
  if (!withLocation || !latitude || !longitude) return { text: content, latitude, longitude };
  return {
    text: content,
    latitude: await encryptChatText(latitude, key, iv),
    longitude: await encryptChatText(longitude, key, iv),
  };
}

/** Null when the text cannot be read. Coordinates come in the clear or not at all. */
export async function decryptContent(
  message: EncryptableMessage,
  key: CryptoKey,
): Promise<MessageContent | null> {
  const { text, iv, type, location } = message;
  if (!iv) return null;
  let plain: string | null = null;
  if (text || !location) {
    try {
      plain = await decryptChatText(text, key, iv);
    } catch {
      console.error('[ERROR] EncryptionService.decryptMessage failed to decrypt message text');
      return null;
    }
  }
  if (!text && LOCATION_TYPES.includes(type)) plain = null;
  const isEncrypted = location?.encrypted && location.latitude && location.longitude && location.iv;
  const point = isEncrypted ? await decryptPoint(location, key, iv) : null;
  return { text: plain, latitude: point?.latitude ?? null, longitude: point?.longitude ?? null };
}

/** Half a position is none: a location that does not open as a whole stays as it came. */
async function decryptPoint(
  { latitude, longitude }: { latitude: string; longitude: string },
  key: CryptoKey,
  iv: string,
): Promise<{ latitude: string; longitude: string } | null> {
  try {
    return {
      longitude: await decryptChatText(longitude, key, iv),
      latitude: await decryptChatText(latitude, key, iv),
    };
  } catch (error) {
    console.error(
      '[ERROR] EncryptionService.decryptMessage Fehler beim Entschlüsseln der Nachricht (location): ',
      error,
    );
    return null;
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
