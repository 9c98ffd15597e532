/*
 * Turns a session's backup data into a signed, encrypted record and back. Writing encrypts the
 * data and then signs the ciphertext; reading verifies, decrypts and compares in the opposite
 * order. Chat, session and index also stand in the record unencrypted, so reading checks them
 * against the encrypted copy.
 */
import { decryptTextAES_CBC, encryptTextAES_CBC } from '@base/crypto/aes';
import { hexStr2Arr } from '@base/crypto/encodings';
import { DataEncoding } from '@base/crypto/enums';
import { signRSASSA, verifyRSASSA } from '@base/crypto/rsa';
import { integer } from '@core/models/reading';
import type { KeyBackupRecord, KeyBackupSessionData } from '@crypto/key-records';

const { BASE64, HEX } = DataEncoding;

export interface BackupKeys {
  /** The user's master key. */
  encryptionKey: CryptoKey;
  privateSigningKey: CryptoKey;
  publicSigningKey: CryptoKey;
}

export async function toBackupRecord(data: KeyBackupSessionData, keys: BackupKeys): Promise<KeyBackupRecord> {
  const { chat_mx_id, session_id, chain_index } = data;
  const { ciphertext, iv } = await encryptTextAES_CBC(JSON.stringify(data), keys.encryptionKey, null, BASE64);
  // The signature covers the Base64 text itself, so reading must verify that same text before
  // decoding it.
  const signature = await signRSASSA(keys.privateSigningKey, ciphertext, HEX);
  return { chat_mx_id, session_id, first_message_index: chain_index, ciphertext, iv, signature };
}

/** Null unless the user has signed the record, for this very chat and session. */
export async function readBackupRecord(
  { session_id, first_message_index, ciphertext, iv, signature }: KeyBackupRecord,
  chatMxId: string,
  keys: BackupKeys,
): Promise<KeyBackupSessionData | null> {
  try {
    if (await verifyRSASSA(keys.publicSigningKey, ciphertext, hexStr2Arr(signature))) {
      const data = JSON.parse(await decryptTextAES_CBC(keys.encryptionKey, ciphertext, iv, BASE64, BASE64));
      // The signature does not cover the outer fields. A record that says index 0 while its
      // encrypted data says 5 is refused here.
      const isSame = data.session_id === session_id && integer(data.chain_index) === first_message_index;
      if (isSame && data.chat_mx_id === chatMxId) return { ...data, chain_index: first_message_index };
    }
  } catch {
    // Not logged: the parser's words would quote the key.
  }
  // A bad signature, a failed decryption and a mismatch all end here, so callers cannot tell them
  // apart.
  console.warn(
    `[WARN] KeystoreService.doRequestKeysForSessions unable to verify session ${chatMxId}:${session_id}`,
  );
  return null;
}
