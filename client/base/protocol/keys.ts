import type { KeyFormat, RSAKeyType } from './states';

/** One of a user's own key pairs as it travels. */
export interface KeyPairJson {
  type: `${RSAKeyType}`;
  format: `${KeyFormat}`;
  public_key: string;
  /** JSON text, sealed by the user's key password. */
  private_key: string;
  /** Unix seconds. */
  time: number;
}
