import type { MxDeviceKeys } from './key-records';

/** What the user's keys need of the encryption between devices, which a higher layer provides. */
export abstract class DeviceEncryption {
  /** True once this device has its own keys. */
  abstract readonly ready: boolean;
  abstract readonly libraryLoaded: boolean;

  abstract init(
    privateSigningKey: CryptoKey | null,
    publicSigningKey: CryptoKey | null,
    masterKey: CryptoKey | null,
  ): Promise<void>;
  /** To be awaited before the session ends: what was written last may have no copy of its key on the server yet. */
  abstract finishBackup(): Promise<void>;
  abstract isValidDeviceKeys(keys: unknown): keys is MxDeviceKeys;
  abstract verifySignature(
    signed: object,
    mxUserId: string,
    mxDeviceId: string,
    key: string,
  ): Promise<boolean>;
}
