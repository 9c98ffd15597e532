import type { AesKeySource } from '@base/crypto/aes';
import { decryptChatText, encryptChatText } from '@base/crypto/chat-keys';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { type GeoLocation, type Message, MessageTypeEnum } from '@core/models/chats/message';
import type { MessageContent } from '../encryption-records';

/** Texts and locations under a chat's key. Nothing here asks a server or the device's storage. */

export type EncryptableMessage = Pick<Message, 'text' | 'iv' | 'type'> & {
  location: Pick<GeoLocation, 'latitude' | 'longitude' | 'encrypted' | 'iv'> | null;
};

const LOCATION_TYPES: readonly string[] = [MessageTypeEnum.Location, MessageTypeEnum.LiveLocation];

/** Null when anything of it cannot be encrypted. */
export async function encryptMessage(
  { text, iv, location }: EncryptableMessage,
  key: AesKeySource | null,
  withLocation = false,
): Promise<MessageContent | null> {
  if (!key || !iv) return null;
  try {
    const content = await encryptChatText(text ?? '', key, iv);
    const { latitude = null, longitude = null } = location ?? {};
    if (!withLocation || !latitude || !longitude) return { text: content, latitude, longitude };
    return {
      text: content,
      latitude: await encryptChatText(latitude, key, iv),
      longitude: await encryptChatText(longitude, key, iv),
    };
  } catch (error) {
    console.error('[ERROR] EncryptionService.encryptMessage failed to encrypt message:', error);
    return null;
  }
}

export async function decryptMessage(
  message: EncryptableMessage,
  accessKey: AesKeySource | null,
): Promise<MessageContent | null> {
  return (await decryptMessages([message], accessKey))[0];
}

/** Many messages of one chat at once, in their order; null stands for one that does not open. */
export async function decryptMessages(
  messages: readonly EncryptableMessage[],
  accessKey: AesKeySource | null,
): Promise<(MessageContent | null)[]> {
  const none = messages.map(() => null);
  if (!accessKey) return none;
  try {
    const key = 'algorithm' in accessKey ? accessKey : await SubtleCryptoWrapper.importAES_Key(accessKey);
    return await Promise.all(messages.map((message) => decryptContent(message, key)));
  } catch (error) {
    console.error('[ERROR] EncryptionService.decryptMessage failed to decrypt AES secret : ', error);
    return none;
  }
}

/** Fails when a coordinate does not open, so that no ciphertext passes for a position. */
export async function decryptLocation(
  longitude: string,
  latitude: string,
  iv: string,
  accessKey: AesKeySource,
): Promise<{ latitude: string; longitude: string }> {
  const open = async (name: string, value: string) => {
    try {
      return await decryptChatText(value, accessKey, iv);
    } catch (error) {
      console.error(`[ERROR] EncryptionService.decryptLocation failed to decrypt ${name}: `, error);
      throw error;
    }
  };
  return { longitude: await open('longitude', longitude), latitude: await open('latitude', latitude) };
}

/** Null when the text cannot be read. Coordinates come in the clear or not at all. */
async function decryptContent(message: EncryptableMessage, key: CryptoKey): Promise<MessageContent | null> {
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
