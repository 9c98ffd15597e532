import { DataEncoding, HashAlgorithm } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import type { Message } from '@core/models/chats/message';

/**
 * By this hash a client knows its own message again, and the server a message that is sent a second time. The sender
 * adds the current time, as two equal messages may be written in one moment.
 */
export function verificationOf(
  { text, microTime, location }: Pick<Message, 'text' | 'microTime' | 'location'>,
  deviceId: string,
  fileReference: number | string = '',
  now: number | '' = '',
): Promise<string> {
  const [longitude, latitude] = [location?.longitude, location?.latitude].map((degrees) =>
    (degrees ?? '').replace('.', ''),
  );
  return SubtleCryptoWrapper.digest(
    `${text}${deviceId}${microTime}${fileReference}${longitude}${latitude}${now}`,
    HashAlgorithm.SHA256,
    DataEncoding.HEX,
  );
}
