/**
 * Gives the string values for key purposes, encodings, hashes and AES modes; modes go to Web
 * Crypto unchanged, encodings into each CipherResult.
 */
export enum KeyPurpose {
  Encryption = 'encryption',
  Signing = 'signing',
}

export enum DataEncoding {
  BASE64 = 'base64',
  UBASE64 = 'unpadded_base64',
  BASE64URL = 'base64URL',
  HEX = 'hex',
  BIN_STR = 'binary_string',
  ARRAY_BUFFER = 'ARRAY_BUFFER',
}

export enum HashAlgorithm {
  SHA1 = 'SHA-1',
  SHA256 = 'SHA-256',
  SHA512 = 'SHA-512',
  MD5 = 'MD5',
}

export enum AesMode {
  CBC = 'AES-CBC',
  GCM = 'AES-GCM',
  CTR = 'AES-CTR',
}
