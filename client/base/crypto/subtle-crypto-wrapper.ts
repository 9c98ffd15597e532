import * as aes from './aes';
import * as encodings from './encodings';
import * as hashes from './hashes';
import * as keyFormats from './key-formats';
import * as protectedKeys from './protected-keys';
import { getRandomBytes, getRandomString } from './random';
import * as rsa from './rsa';
import { createSHA256Digest } from './sha256-digest';

/** Every cryptographic operation of the client; the functions themselves are in the files imported above. */
export const SubtleCryptoWrapper = {
  encrypt: aes.encrypt,
  decrypt: aes.decrypt,
  generateKey: aes.generateKey,

  generateAES_Key: aes.generateAES_Key,
  importAES_Key: aes.importAES_Key,
  importAES_KeyFromJWK: aes.importAES_KeyFromJWK,
  exportAES_Key: aes.exportAES_Key,
  exportKeyRaw: aes.exportKeyRaw,
  getAESKeySignature: aes.getAESKeySignature,
  deriveAES_Key: aes.deriveAES_Key,
  encryptDataAES_CBC: aes.encryptDataAES_CBC,
  encryptTextAES_CBC: aes.encryptTextAES_CBC,
  encryptDataAES_CBC_NoPadding: aes.encryptDataAES_CBC_NoPadding,
  decryptDataAES_CBC: aes.decryptDataAES_CBC,
  decryptDataAES_CBC_NoPadding: aes.decryptDataAES_CBC_NoPadding,
  decryptTextAES_CBC: aes.decryptTextAES_CBC,
  encryptDataAES_CTR: aes.encryptDataAES_CTR,
  decryptDataAES_CTR: aes.decryptDataAES_CTR,
  encryptTextAES_GCM: aes.encryptTextAES_GCM,

  generateRSA_KeyPair: rsa.generateRSA_KeyPair,
  encryptRSA_OAEP: rsa.encryptRSA_OAEP,
  decryptRSA_OAEP: rsa.decryptRSA_OAEP,
  signRSASSA: rsa.signRSASSA,
  verifyRSASSA: rsa.verifyRSASSA,

  digest: hashes.digest,
  createSHA256Digest,
  deriveBuffer: hashes.deriveBuffer,
  importHMAC_key: hashes.importHMAC_key,
  signHMAC: hashes.signHMAC,
  verifyHMAC: hashes.verifyHMAC,

  getRandomBytes,
  getRandomString,

  arrayBufferTo: encodings.arrayBufferTo,
  toArrayBuffer: encodings.toArrayBuffer,
  ab2base64: encodings.ab2base64,
  ab2base64Async: encodings.ab2base64Async,
  base64ToAb: encodings.base64ToAb,
  ab2Ubase64: encodings.ab2Ubase64,
  ubase64ToAb: encodings.ubase64ToAb,
  base64Url2ab: encodings.base64Url2ab,
  ab2HexString: encodings.ab2HexString,
  hexStr2Arr: encodings.hexStr2Arr,
  ab2binStr: encodings.ab2binStr,
  binStr2ab: encodings.binStr2ab,
  binStr2HexStr: encodings.binStr2HexStr,
  isAbv: encodings.isAbv,

  binarDerFromPem: keyFormats.binarDerFromPem,
  RSA_OAEP_publicKeyFromPem: keyFormats.RSA_OAEP_publicKeyFromPem,
  RSA_SSA_PublicKeyFromPem: keyFormats.RSA_SSA_PublicKeyFromPem,
  RSA_OAEP_privateKeyFromPem: keyFormats.RSA_OAEP_privateKeyFromPem,
  RSA_OAEP_PublicKeyFromJWK: keyFormats.RSA_OAEP_PublicKeyFromJWK,
  RSA_OAEP_PrivateKeyFromJWK: keyFormats.RSA_OAEP_PrivateKeyFromJWK,
  RSA_SSA_PrivateKeyFromJWK: keyFormats.RSA_SSA_PrivateKeyFromJWK,
  RSA_SSA_PublicKeyFromJWK: keyFormats.RSA_SSA_PublicKeyFromJWK,
  RSA_OAEP_publicKeyFromPrivateKey: keyFormats.RSA_OAEP_publicKeyFromPrivateKey,
  RSA_SSA_publicKeyFromPrivateKey: keyFormats.RSA_SSA_publicKeyFromPrivateKey,
  exportKeyAsJWK: keyFormats.exportKeyAsJWK,
  exportKeyAsStrJWK: keyFormats.exportKeyAsStrJWK,
  exportRSAKeyAsPem: keyFormats.exportRSAKeyAsPem,
  exportRSAPublicKeyAsSPKI: keyFormats.exportRSAPublicKeyAsSPKI,
  generateDifferentRSAFormats: keyFormats.generateDifferentRSAFormats,
  compareRSA_PublicKeys: keyFormats.compareRSA_PublicKeys,
  getRSAKeyFingerprint: keyFormats.getRSAKeyFingerprint,

  encryptRSAPrivateKeyAsPem: protectedKeys.encryptRSAPrivateKeyAsPem,
  encryptRSAPrivateKeyAsJWKWithPassphrase: protectedKeys.encryptRSAPrivateKeyAsJWKWithPassphrase,
  encryptRSAPrivateKeyAsJWKWithPublicKey: protectedKeys.encryptRSAPrivateKeyAsJWKWithPublicKey,
  RSA_OAEP_privateKeyFromEncryptedPem: protectedKeys.RSA_OAEP_privateKeyFromEncryptedPem,
  RSA_OAEP_privateKeyFromEncryptedJWK: protectedKeys.RSA_OAEP_privateKeyFromEncryptedJWK,
  RSA_SSA_privateKeyFromEncryptedJWK: protectedKeys.RSA_SSA_privateKeyFromEncryptedJWK,
};
