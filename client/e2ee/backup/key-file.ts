/** The published file format for Megolm keys: AES-256-CTR and an HMAC under a passphrase, in base64 between two lines. */
import { decryptDataAES_CTR, encryptDataAES_CTR } from '@base/crypto/aes';
import type { Bytes } from '@base/crypto/constants';
import { ab2base64Async, base64ToAb, concatBytes, utf8 } from '@base/crypto/encodings';
import { HashAlgorithm } from '@base/crypto/enums';
import { deriveBuffer, importHMAC_key, signHMAC, verifyHMAC } from '@base/crypto/hashes';
import { newPassphrase, passphraseForms } from '@base/crypto/passphrase';
import { KeyImportError } from '@core/models/keys/room-keys';
import type { Json } from '@core/models/reading';

/**
 * The line breaks belong to the markers, because unpack cuts both off by their length.
 */
const HEADER = '-----BEGIN MEGOLM SESSION DATA-----\n';
const FOOTER = '\n-----END MEGOLM SESSION DATA-----';
const VERSION = 1;
const ROUNDS = 100_000;
/** A file names its own number of rounds, and could otherwise keep the import busy for hours. */
const MAX_ROUNDS = 5_000_000;
const LINE_LENGTH = 100;
/** Where the fields begin, after the version's byte. */
const [SALT, COUNTER, ROUND_COUNT, CIPHERTEXT] = [1, 17, 33, 37];
/**
 * The HMAC takes up the last 32 bytes of the file.
 */
const MAC_LENGTH = 32;

export async function writeKeyFile(entries: readonly object[], passphrase: string): Promise<string> {
  const { encryption, signing, salt } = await deriveEncAndSignKeyFromPassphrase(
    newPassphrase(passphrase),
    ROUNDS,
  );
  const { ciphertext, iv } = await encryptDataAES_CTR(utf8(JSON.stringify(entries)), encryption);
  const rounds = new DataView(new ArrayBuffer(4));
  // Big-endian by default, as getUint32 reads it: 100,000 becomes the bytes 00 01 86 A0.
  rounds.setUint32(0, ROUNDS);
  const signed = concatBytes(Uint8Array.of(VERSION), salt, iv, rounds.buffer, ciphertext);
  // The HMAC covers all that precedes it, so a change to the version, salt, counter or rounds is
  // noticed as well.
  return megolmPackKeyFile(await ab2base64Async(concatBytes(signed, await signHMAC(signing, signed))));
}

/** The file's entries, unchecked. */
export async function readKeyFile(file: string, passphrase: string): Promise<Json[] | KeyImportError> {
  // The markers are compared exactly, so Windows line breaks are converted, and trimming removes
  // the newline that megolmPackKeyFile puts after the footer.
  const bytes = unpack(file.trim().replace(/\r\n?/g, '\n'));
  if (!bytes?.length) return KeyImportError.InvalidFileFormat;
  if (bytes[0] !== VERSION) return KeyImportError.VersionNotSupported;
  // 37 bytes of fields and 32 of HMAC make 69 the least length; below that, the fixed offsets
  // would overlap or run past the end.
  if (bytes.length < CIPHERTEXT + MAC_LENGTH) return KeyImportError.InvalidFileFormat;
  // The view starts at the beginning of the underlying buffer, so the offset is right only while
  // the array starts there too.
  const rounds = new DataView(bytes.buffer).getUint32(ROUND_COUNT);
  if (rounds > MAX_ROUNDS) return KeyImportError.InvalidFileFormat;

  const signed = bytes.subarray(0, -MAC_LENGTH);
  const salt = bytes.slice(SALT, COUNTER);
  let encryption: Bytes | undefined;
  // One passphrase can have several forms. Each costs a full derivation with the file's salt and
  // rounds, and the first whose HMAC fits supplies the AES key.
  for (const form of passphraseForms(passphrase)) {
    const keys = await deriveEncAndSignKeyFromPassphrase(form, rounds, salt);
    if (await verifyHMAC(keys.signing, signed, bytes.subarray(-MAC_LENGTH))) encryption = keys.encryption;
    if (encryption) break;
  }
  // A wrong passphrase and an altered file look the same here. Nothing has been decrypted yet.
  if (!encryption) return KeyImportError.InvalidSignature;
  const counter = bytes.slice(COUNTER, ROUND_COUNT);
  const plaintext = await decryptDataAES_CTR(encryption, signed.subarray(CIPHERTEXT), counter).catch(
    () => null,
  );
  if (!plaintext) return KeyImportError.DecryptionFailed;
  try {
    const entries: unknown = JSON.parse(new TextDecoder().decode(plaintext));
    return Array.isArray(entries) ? entries : KeyImportError.InvalidFileFormat;
  } catch {
    return KeyImportError.InvalidFileFormat;
  }
}

/**
 * Breaks the text into lines: 250 characters give lines of 100, 100 and 50. Empty text has no
 * match and leaves just the two markers.
 */
export function megolmPackKeyFile(base64: string, lineLength = LINE_LENGTH): string {
  const lines = base64.match(new RegExp(`.{1,${lineLength}}`, 'g')) ?? [];
  return `${HEADER}${lines.join('\n')}${FOOTER}\n`;
}

/**
 * Null when a marker is missing or the Base64 cannot be decoded; readKeyFile reports both as an
 * invalid format.
 */
function unpack(text: string): Bytes | null {
  if (!text.startsWith(HEADER) || !text.endsWith(FOOTER)) return null;
  try {
    return base64ToAb(text.slice(HEADER.length, -FOOTER.length).replaceAll('\n', ''));
  } catch {
    return null;
  }
}

async function deriveEncAndSignKeyFromPassphrase(passphrase: string, rounds: number, givenSalt?: Bytes) {
  // The 512 bits are 64 bytes: the first 32 encrypt and the rest sign. Writing gives no salt and
  // must store the one returned, or the keys could not be derived again.
  const { buffer, salt } = await deriveBuffer(passphrase, givenSalt, rounds, 512, HashAlgorithm.SHA512);
  return { encryption: buffer.slice(0, 32), signing: await importHMAC_key(buffer.slice(32)), salt };
}
