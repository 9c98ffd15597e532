import { CryptoConstants } from '@base/crypto/constants';
import { getRandomString } from '@base/crypto/random';

/** Every attempt to log in is made under a new one. */
export const newDeviceId = (): string =>
  getRandomString(CryptoConstants.DEVICE_ID_LENGTH, CryptoConstants.ALPHANUMERIC_CHARS);
