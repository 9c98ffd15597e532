import type { DeviceMessageJson, MissingKeyJson } from '@base/protocol/keys';
import { integer, integerOrZero, modelOf, text } from '@core/models/reading';

export type { SessionKeyJson as KeyBackupRecord } from '@base/protocol/keys';

// What the key API of the server gives and takes, beside the records of `@base/crypto/user-keys`.

export interface UserPublicKey {
  userId: number;
  format: string;
  type: 'encryption' | 'signing';
  /** PEM or JWK text, by format. */
  publicKey: string;
  /** On encryption keys: made by the user. */
  publicKeySignature?: string;
  /** On signing keys: made by the server. */
  publicKeyCASignature?: string;
}

/** A chat whose key another member lacks. */
export class MissingKey extends modelOf<MissingKeyJson>()({
  id: integerOrZero,
  unique_identifier: text,
  /** The signed-in user's own wrapped copy. */
  key: text,
  foreign_user_id: integer,
  /** PEM; vouched for by nobody. */
  foreign_public_key: text,
}) {}

export interface MissingKeys {
  channels: MissingKey[];
  conversations: MissingKey[];
}

export interface PersonalAccessKey {
  key: string;
  signature: string;
}

/** What a `KeyBackupRecord` holds under the master key. */
export interface KeyBackupSessionData {
  chat_mx_id: string;
  session_id: string;
  chain_index: number;
  key: string;
  shared_history: boolean;
  sender_key: string;
}

export interface MxUser {
  id: number | null;
  mxId: string | null;
}

export enum MxKeyUploadType {
  Device = 'device',
  OneTime = 'onetime',
  Fallback = 'fallback',
}

/** The public keys of one device, as its owner uploaded them. */
export interface MxDeviceKeys {
  user_id: string;
  device_id: string;
  algorithms: string[];
  keys: Record<string, string>;
  signatures: Record<string, Record<string, string>>;
  unsigned?: Record<string, unknown>;
}

export interface D2DMessage extends DeviceMessageJson {
  content: Record<string, any>;
}
