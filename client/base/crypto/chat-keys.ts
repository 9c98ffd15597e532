import { decryptTextAES_CBC, encryptTextAES_CBC, type AesKeySource } from './aes';
import type { ByteSource } from './constants';
import { hexStr2Arr } from './encodings';
import { DataEncoding } from './enums';
import { encryptRSA_OAEP, signRSASSA } from './rsa';

/** What binds a chat key's signature to its chat. */
export interface ChatKeyTerms {
  uniqueIdentifier: string | null | undefined;
  /** All members of a conversation, the signer included. Null for a channel. */
  memberIds: readonly number[] | null;
  /** Unix seconds; null when the signature never expires. */
  expiresAt: number | null;
}

/** One member's copy of a chat key: wrapped (base64) and signed (hex). */
export interface SealedChatKey {
  encrypted: string;
  signature: string | null;
}

/** The text that a chat key's signature covers. */
export function getChatKeySignedContent(wrappedKey: string, terms: ChatKeyTerms): string {
  const memberIds = [...new Set(terms.memberIds ?? [])].sort((a, b) => a - b);
  const expiry = terms.expiresAt === null ? [] : [terms.expiresAt];
  return [wrappedKey, terms.uniqueIdentifier ?? '', ...expiry, ...memberIds].join('$');
}

/** Wraps a chat key for one member. Without a signing key the copy stays unsigned. */
export async function sealChatKey(
  accessKey: ByteSource,
  receiverPublicKey: CryptoKey,
  signingKey: CryptoKey | null,
  terms: ChatKeyTerms,
): Promise<SealedChatKey> {
  const encrypted = await encryptRSA_OAEP(receiverPublicKey, accessKey, DataEncoding.BASE64);
  const signature =
    signingKey && (await signRSASSA(signingKey, getChatKeySignedContent(encrypted, terms), DataEncoding.HEX));
  return { encrypted, signature };
}

/** Texts and coordinates travel as hex; `iv` is the message's own, also hex. */
export async function encryptChatText(text: string, key: AesKeySource, iv: string): Promise<string> {
  return (await encryptTextAES_CBC(text, key, hexStr2Arr(iv), DataEncoding.HEX)).ciphertext;
}

export function decryptChatText(ciphertext: string, key: AesKeySource, iv: string): Promise<string> {
  return decryptTextAES_CBC(key, ciphertext, iv, DataEncoding.HEX, DataEncoding.HEX);
}
