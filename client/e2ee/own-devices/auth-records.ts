import type { PassphraseEncryptedJWK } from '@base/crypto/protected-keys';
import type { GeoLocation } from '@core/models/chats/geo-location';

export enum AuthRequestAction {
  Accepted = 'accepted',
  Denied = 'denied',
  Cancelled = 'cancelled',
}

/** A new device's login that waits for approval on this one. */
export interface AuthRequest {
  authType: string;
  authSecret: string;
  devicePublicKey: CryptoKey;
  /** JWK text */
  devicePublicKeyStr: string;
  requestIP: string;
  deviceId: string;
  requestTime: Date;
  appType: string;
  location: GeoLocation | null;
}

/** Only the device that asked is told more than the secret. */
export interface AuthApproval {
  action: AuthRequestAction;
  authSecret: string;
  clientKey: string;
  publicKey: string;
  encCommunicationKey: string;
}

/** The user's private keys as another device sent them: JWK texts. */
export interface ReceivedKeys {
  encKey: string;
  signKey?: string;
}

/** A device of the same user that is logged in but lacks the private key. */
export interface PrivateKeyRequest {
  deviceId: string;
  ip: string;
  location: {
    latitude: number | null;
    longitude: number | null;
    city: string;
    region: string;
    country: string;
  };
}

/** The private key under a code of six digits. Either form may be missing. */
export interface CodeProtectedKey {
  encryptedPrivateKey?: string;
  encryptedPrivateKeyJWK?: PassphraseEncryptedJWK;
}

export interface DeviceAddress {
  deviceId: string;
  ipAddress: string;
}
