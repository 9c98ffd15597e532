import { Injectable } from '@angular/core';
import type { MxDeviceKeys } from './key-records';

/** What the user's keys need of the encryption between devices. Until a higher layer provides one, there is none. */
@Injectable({ providedIn: 'root', useFactory: () => new NoDeviceEncryption() })
export abstract class DeviceEncryption {
  /** True once this device has its own keys. */
  abstract readonly ready: boolean;
  abstract readonly libraryLoaded: boolean;

  abstract init(
    privateSigningKey: CryptoKey | null,
    publicSigningKey: CryptoKey | null,
    masterKey: CryptoKey | null,
  ): Promise<void>;
  /** Fetches the messages that other devices have left for this one. Never fails. */
  abstract retrieveD2DMessages(): Promise<void>;
  abstract sendQueuedKeyRequests(): void;
  abstract isValidDeviceKeys(keys: unknown): keys is MxDeviceKeys;
  abstract verifySignature(
    signed: object,
    mxUserId: string,
    mxDeviceId: string,
    key: string,
  ): Promise<boolean>;
}

class NoDeviceEncryption extends DeviceEncryption {
  readonly ready = false;
  readonly libraryLoaded = false;

  async init(): Promise<void> {}
  async retrieveD2DMessages(): Promise<void> {}
  sendQueuedKeyRequests(): void {}

  isValidDeviceKeys(_keys: unknown): _keys is MxDeviceKeys {
    return false;
  }

  async verifySignature(): Promise<boolean> {
    return false;
  }
}
