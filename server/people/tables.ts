import type { RegisterLinkJson } from '../../client/base/protocol/companies';
import type {
  DeviceJson,
  StoredUserJson,
  UserSettingsJson,
  UserStatusJson,
} from '../../client/base/protocol/people';
import type { WrongGuesses } from '../kernel/guesses';
import type { Store } from '../kernel/store';

// Records bear the names that the client reads, so that most of them travel as they are stored.
// Times are unix seconds.

export interface UserRecord extends StoredUserJson {
  /** Lower case; people sign in with it. */
  email: string;
  /** bcrypt; empty until one is chosen. The user's own client compares it, so that nobody takes the account's password for their keys. */
  password: string;
  /** Names the user on the push connection. */
  socket_id: string;
  registered_at: number;
  email_validated: number | null;
  /** The address that the user wants instead, until they have proved that it is theirs. */
  new_email?: string | null;
  server_admin: boolean;
  settings: UserSettingsJson;
  /** What the user says they are doing: one of their organisation's suggestions or their own words. */
  status: UserStatusJson | null;
  /** The secret is sealed (see `ServerKeys.seal`), the recovery codes are hashed. */
  totp: {
    sealed_secret: string;
    verified: boolean;
    recovery: string[];
    /** The time step of the code that was used last: none counts twice. */
    last_step?: number;
  } | null;
  /** When the second factor was set up or removed. The logout of a session from before ends all such sessions. */
  totp_changed?: number | null;
}

/** One signed-in client of a user. */
export interface DeviceRecord extends Omit<DeviceJson, 'connected' | 'lease' | 'socket_id'> {
  /** SHA-256 of the client key: the data folder alone lets nobody in. */
  client_key_hash: string;
  /** Signed in, but not used yet. */
  is_new?: boolean;
}

/** An address with which people register into an organisation. */
export interface RegisterLinkRecord extends Omit<RegisterLinkJson, 'user' | 'role' | 'company' | 'deleted'> {
  /** How many people may use it; null: any number. */
  count: number | null;
  registered_user_ids: number[];
}

/** A mailed link that proves to whom an address belongs. */
export interface AddressProofRecord {
  /** SHA-256 of the link's secret. */
  id: string;
  user_id: number;
  email: string;
  expiry: number;
}

/** A mailed link with which whoever had an address takes the account back from somebody who replaced it. */
export interface WayBackRecord {
  id: number;
  secret_hash: string;
  user_id: number;
  email: string;
  expiry: number;
}

export function peopleTables(store: Store) {
  const users = store.table<UserRecord>('users');
  const devices = store.table<DeviceRecord>('devices');
  return {
    users,
    usersByEmail: users.index((user) => (user.deleted ? null : user.email || null)),
    devices,
    devicesById: devices.index((device) => device.device_id),
    devicesByUser: devices.index((device) => device.user_id),
    registerLinks: store.table<RegisterLinkRecord>('register_links'),
    addressProofs: store.table<AddressProofRecord>('address_proofs'),
    waysBack: store.table<WayBackRecord>('ways_back'),
    /** Wrong passwords by user and network, wrong codes by user, until a session is opened. */
    signInFailures: store.table<WrongGuesses<string>>('sign_in_failures'),
  };
}
