import { DataEncoding, HashAlgorithm } from '@base/crypto/enums';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';

/** Early desktop versions kept the client key as hex text under a key of their own, made of the machine id and "im_iv". */
export async function decryptOldClientSecret(
  secretHex: string,
  ivHex: string,
  machineId: string,
): Promise<string> {
  const iv = SubtleCryptoWrapper.hexStr2Arr(ivHex);
  const { key } = await SubtleCryptoWrapper.deriveAES_Key(
    undefined,
    machineId,
    iv,
    10_000,
    HashAlgorithm.SHA1,
  );
  return SubtleCryptoWrapper.decryptTextAES_CBC(key, secretHex, iv.slice(0, 16), DataEncoding.HEX);
}
