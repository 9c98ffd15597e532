import type { Store } from '../kernel/store';

/** The mailed key that opens an account which an organisation has prepared. */
export interface ActivationKeyRecord {
  /** The user's id: a new key replaces the one before. */
  id: number;
  key_hash: string;
  /** Administrators read it again, to print it on a letter; see `ServerKeys.seal`. */
  sealed_key: string;
  company_id: number;
  /** Where the key was sent. */
  email: string;
  expiry: number;
}

/** A mailed link with which a forgotten password is replaced. */
export interface PasswordResetRecord {
  /** The user's id: a new link replaces the one before. */
  id: number;
  token_hash: string;
  expiry: number;
}

export function registrationTables(store: Store) {
  const activationKeys = store.table<ActivationKeyRecord>('activation_keys');
  const passwordResets = store.table<PasswordResetRecord>('password_resets');
  return {
    activationKeys,
    activationKeysByHash: activationKeys.index(({ key_hash }) => key_hash),
    passwordResets,
    passwordResetsByHash: passwordResets.index(({ token_hash }) => token_hash),
  };
}
