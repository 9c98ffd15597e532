import { DataEncoding } from './enums';

/** What the cryptographic functions accept as bytes. */
export type ByteSource = ArrayBuffer | ArrayBufferView;
/** What they return as bytes. */
export type Bytes = Uint8Array<ArrayBuffer>;
/** Bytes in the asked encoding: text, or the bytes themselves without one. */
export type Encoded<E> = E extends Exclude<DataEncoding, DataEncoding.ARRAY_BUFFER> ? string : Bytes;

export class CryptoConstants {
  static readonly CHAT_ACCESS_KEY_LENGTH_BY = 32;
  static readonly CHAT_ACCESS_KEY_LENGTH_BI = CryptoConstants.CHAT_ACCESS_KEY_LENGTH_BY * 8;
  static readonly FILE_ACCESS_KEY_LENGTH_BY = 32;
  static readonly FILE_ACCESS_KEY_LENGTH_BI = CryptoConstants.FILE_ACCESS_KEY_LENGTH_BY * 8;
  static readonly IV_LENGTH_BY = 16;
  static readonly ALPHANUMERIC_CHARS = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';
  static readonly NUMBERS_CHARS = '0123456789';
  static readonly DEVICE_ID_LENGTH = 32;
}

/** One encryption. Callers store it whole, so names, order and encoding values are part of stored data. */
export interface CipherResult<E = DataEncoding.ARRAY_BUFFER> {
  ciphertext: Encoded<E>;
  /** For counter mode the initial counter block. */
  iv: Encoded<E>;
  cipherTextEnc: DataEncoding;
  ivEnc: DataEncoding;
}
