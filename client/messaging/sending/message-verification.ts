import { DataEncoding, HashAlgorithm } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import type { Message } from '@core/models/chats/message';

/**
 * By this hash a client knows its own message again, and the server a message that is sent a second time. The sender
 * adds a random salt: the server knows or can guess everything else, and could test guesses of an encrypted text.
 */
export function verificationOf(
  { text, microTime, location }: Pick<Message, 'text' | 'microTime' | 'location'>,
  deviceId: string,
  fileReference: number | string = '',
  salt = '',
): Promise<string> {
  const [longitude, latitude] = [location?.longitude, location?.latitude].map((degrees) =>
    (degrees ?? '').replace('.', ''),
  );
  return SubtleCryptoWrapper.digest(
    `${text}${deviceId}${microTime}${fileReference}${longitude}${latitude}${salt}`,
    HashAlgorithm.SHA256,
    DataEncoding.HEX,
  );
}

/** Every reader receives a message's verification and could send the same: it identifies a message only with its sender. */
export const sentAs = ({ sender, verification }: Message): string =>
  verification && `${sender.id}/${verification}`;
