/*
 * Tests the crypto wrapper and the chunked file encryptors by round trips, fixed values and
 * comparison with one-call encryption. One random buffer of 200,000 bytes is shared as input, so
 * no test may change it. The chunked encryptors must produce exactly what the one-call cipher
 * gives for the same key and IV, and then turn it back into the input.
 */
import { CryptoConstants } from './constants';
import { concatBytes } from './encodings';
import { DataEncoding } from './enums';
import { AesCbcFileEncryptor, AesCtrFileEncryptor } from './file-encryptors';
import { SubtleCryptoWrapper as csw } from './subtle-crypto-wrapper';

const { BASE64, UBASE64, BASE64URL, HEX, BIN_STR, ARRAY_BUFFER } = DataEncoding;
const data = csw.getRandomBytes(200_000);
/** Comparing large buffers as text is a hundred times faster than item by item. */
const text = csw.ab2base64;

describe('encodings', () => {
  it('brings every length back from every text form', () => {
    for (const encoding of [BASE64, UBASE64, BASE64URL, HEX, BIN_STR] as const)
      for (const length of [0, 1, 2, 3, 255, data.length]) {
        const encoded = csw.arrayBufferTo(data.subarray(0, length), encoding);
        expect(text(csw.toArrayBuffer(encoded, encoding))).toBe(text(data.subarray(0, length)));
      }
  });

  it('reads and writes the odd cases that stored data relies on', () => {
    // The bits of 251, 255 split into 62, 63 and 60, which are "+", "/" and "8"; the first two are
    // where the alphabets differ.
    expect(csw.arrayBufferTo(new Uint8Array([251, 255]), UBASE64)).toBe('+/8');
    expect(csw.arrayBufferTo(new Uint8Array([251, 255]), BASE64URL)).toBe('-_8');
    expect(csw.toArrayBuffer('-_8=', BASE64URL)).toEqual(new Uint8Array([251, 255]));
    // An odd number of digits reads as if a zero stood in front: "0abc" is 10, 188.
    expect(csw.toArrayBuffer('abc', HEX)).toEqual(new Uint8Array([10, 188]));
    // Only the low byte of a character counts, so 0x141 becomes 0x41.
    expect(csw.toArrayBuffer('\u0141', BIN_STR)).toEqual(new Uint8Array([0x41]));
    expect(csw.toArrayBuffer('abc', ARRAY_BUFFER)).toBeUndefined();
    expect(() => csw.toArrayBuffer('no base64!', BASE64)).toThrow();
    expect(csw.getRandomString(6, CryptoConstants.NUMBERS_CHARS)).toMatch(/^\d{6}$/);
  });

  it('encodes large buffers in pieces to the same text', async () => {
    // Base64 pieces join to the same text only if each piece before the last holds a multiple of
    // three bytes; otherwise padding or split groups would appear inside.
    const large = concatBytes(...Array.from({ length: 15 }, () => data));
    expect(await csw.ab2base64Async(large)).toBe(csw.ab2base64(large));
  });
});

describe('AES without padding', () => {
  const iv = csw.getRandomBytes(16);
  const blocks = data.slice(0, 32);

  it('gives and takes the same blocks as padded encryption', async () => {
    const key = await csw.generateAES_Key();
    const padded = await csw.encryptDataAES_CBC(blocks, key, iv);
    const { ciphertext } = await csw.encryptDataAES_CBC_NoPadding(blocks, key, iv);
    // Padding adds a third block to these 32 bytes. CBC chains forwards only, so the first two
    // blocks stay the same.
    expect(ciphertext).toEqual(padded.ciphertext.slice(0, 32));
    expect(await csw.decryptDataAES_CBC_NoPadding(key, ciphertext, iv)).toEqual(blocks);
    expect(await csw.decryptDataAES_CBC_NoPadding(key, ciphertext.slice(0, 16), iv)).toEqual(
      blocks.slice(0, 16),
    );
    await expect(csw.encryptDataAES_CBC_NoPadding(data.slice(0, 20), key, iv)).rejects.toThrow(
      'multiple of 16',
    );
  });
});

describe('file encryptors', () => {
  const CHUNKS = [10, 10, 1000, 7, 50_000];
  /** The counter's low 64 bits end with this file. */
  const fullCounter = new Uint8Array(16).fill(255);

  async function run(step: (chunk: Uint8Array, last: boolean) => Promise<Uint8Array>, input: Uint8Array) {
    const parts: Uint8Array[] = [];
    let at = 0;
    for (const size of CHUNKS) {
      // The start is evaluated before `at` moves on, so the first two slices are 0 to 10 and 10 to
      // 20.
      parts.push(await step(input.subarray(at, (at += size)), false));
    }
    parts.push(await step(input.subarray(at), true));
    return { parts, all: concatBytes(...parts) };
  }

  it.each([
    ['CBC', AesCbcFileEncryptor, csw.encryptDataAES_CBC, fullCounter],
    ['CTR', AesCtrFileEncryptor, csw.encryptDataAES_CTR, fullCounter],
    ['CBC with an IV of its own', AesCbcFileEncryptor, csw.encryptDataAES_CBC, undefined],
    ['CTR with a counter of its own', AesCtrFileEncryptor, csw.encryptDataAES_CTR, undefined],
  ])('%s: any division into chunks gives the cipher over the whole file', async (_, Encryptor, whole, iv) => {
    const raw = csw.getRandomBytes(32);
    // A Web Crypto key is bound to its algorithm, so CTR needs an import of its own; `whole` gets
    // the raw bytes instead.
    const key = await csw.importAES_Key(
      raw,
      Encryptor === AesCtrFileEncryptor ? ('AES-CTR' as never) : undefined,
    );
    const encryptor = new Encryptor(key, iv);
    const { parts, all } = await run((chunk, last) => encryptor.encryptChunk(chunk, last), data);
    // Only full 16-byte blocks come out: the first 10 bytes are held back, and the next 10 make
    // 20, which gives one block and leaves 4.
    expect(parts.slice(0, 2).map(({ length }) => length)).toEqual([0, 16]);
    // Reads the IV from the encryptor, since two of the rows leave its choice to the encryptor.
    expect(text(all)).toBe(text((await whole(data, raw, encryptor.iv)).ciphertext));

    const decryptor = new Encryptor(key, encryptor.iv);
    const plain = await run((chunk, last) => decryptor.decryptChunk(chunk, last), all);
    expect(text(plain.all)).toBe(text(data));
    // Guards the caller's array: advancing the counter or chaining in place would also spoil
    // `fullCounter` for the other tests.
    if (iv) expect(iv).toEqual(new Uint8Array(16).fill(255));
  });

  it('never passes ciphertext on as content', async () => {
    const key = await csw.generateAES_Key(false, undefined, 'AES-CTR' as never);
    // An IV made up by the decryptor could not match the one used to encrypt, so decrypting
    // without a given IV has to fail.
    await expect(new AesCtrFileEncryptor(key).decryptChunk(data, true)).rejects.toThrow('IV');
    const cbcKey = await csw.generateAES_Key();
    const other = new AesCbcFileEncryptor(await csw.generateAES_Key(), fullCounter);
    const ciphertext = await new AesCbcFileEncryptor(cbcKey, fullCounter).encryptChunk(data, true);
    await expect(other.decryptChunk(ciphertext, true)).rejects.toThrow();
  });
});
