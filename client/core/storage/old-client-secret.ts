import { DataEncoding, HashAlgorithm } from '@base/crypto/enums';
import { decryptTextAES_CBC, deriveAES_Key } from '@base/crypto/aes';
import { hexStr2Arr } from '@base/crypto/encodings';

/** Early desktop versions kept the client key as hex text under a key of their own, made of the machine id and "im_iv". */
export async function decryptOldClientSecret(
  secretHex: string,
  ivHex: string,
  machineId: string,
): Promise<string> {
  const iv = hexStr2Arr(ivHex);
  const { key } = await deriveAES_Key(undefined, machineId, iv, 10_000, HashAlgorithm.SHA1);
  return decryptTextAES_CBC(key, secretHex, iv.slice(0, 16), DataEncoding.HEX);
}
