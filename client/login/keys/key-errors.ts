import type { KeyOutcome } from '@crypto/stored-keys.service';

/** Translation keys. Any other outcome has a text of its own for each way in which the keys come. */
export const KEY_ERRORS: Readonly<Partial<Record<KeyOutcome, string>>> = {
  noAnswer: 'encryptInit.noConnection',
  foreignSigningKey: 'encryptInit.foreignSigningKey',
  differentKey: 'login.setPrivateKey.import.differentPrivateKeyError',
};
