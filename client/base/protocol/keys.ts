import type { KeyFormat, RSAKeyType } from './states';

// Keys as they travel. Times are unix seconds.

/** One of the reader's own key pairs. */
export interface KeyPairJson {
  type: `${RSAKeyType}`;
  format: `${KeyFormat}`;
  public_key: string;
  /** JSON text, sealed by the user's key password. */
  private_key: string;
  time: number;
}

/** A public key of some user, with the signature that vouches for it. */
export interface PublicKeyJson extends Pick<KeyPairJson, 'type' | 'format' | 'public_key'> {
  user_id: number;
  /** Of an encryption key, by its owner's signing key. */
  public_key_signature?: string | null;
  /** Of a signing key, by the server. */
  public_key_ca_signature?: string | null;
}

/** A contact whose signing key the reader has compared with them. */
export interface VerifiedKeyJson {
  user_id: number;
  key_fingerprint: string;
  key_signature: string;
  time: number;
}

/** A chat whose key somebody lacks, with the reader's copy of it. */
export interface MissingKeyJson {
  id: number;
  unique_identifier: string;
  key: string | null;
  foreign_user_id: number;
  foreign_public_key: string;
}

/** A backed-up key of one group session, encrypted under its owner's master key. */
export interface SessionKeyJson {
  chat_mx_id: string;
  session_id: string;
  first_message_index: number;
  ciphertext: string;
  iv: string;
  signature: string;
}

export interface DeviceListJson {
  user_id: number;
  mx_user_id: string;
  mx_device_ids: string[];
}

/** The keys of a user's devices. */
export interface DeviceKeysJson {
  user_id: number;
  mx_user_id: string;
  /** As each device signed them. */
  devices: unknown[];
  /** By which the user vouches for each. */
  signatures: { mx_device_id: string; key_signature: string }[];
}

/** Keys that each serve one new session with a device of a user. */
export interface OneTimeKeysJson {
  user_id: unknown;
  onetime_keys: { mx_device_id: string; signed_olm_key_object: object }[];
}

export interface DeviceMessageJson {
  id: number;
  sender: string;
  type: string;
  content: unknown;
}
