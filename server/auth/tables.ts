import type { PushEvent } from '../../client/base/protocol/push-events';
import type { AuthRequestType } from '../../client/base/protocol/states';
import { unixNow } from '../kernel/clock';
import { networkOf } from '../kernel/network';
import type { NewDevice } from './sign-in';

/** Anybody can file these, so there must be an end to them. */
const MAX_ENTRIES = 10_000;
export const REQUEST_SECONDS = 600;

/** A device that asks to be let in without a password. */
export interface LoginRequest {
  secret: string;
  type: `${AuthRequestType}`;
  /** None for an address that cannot sign in this way, and for a QR code that nobody has scanned yet. */
  userId?: number;
  device: NewDevice;
  publicKey: string;
  status: 'open' | 'accepted' | 'denied';
  /** The connection on which the device waits, and what it is still to be told. */
  socketId?: string;
  undelivered: [event: PushEvent, payload: unknown][];
  /** Tells both sides when the time is up. */
  timer?: NodeJS.Timeout;
  expiry: number;
}

/** A visit to the identity provider. */
export interface SignOn {
  email: string;
  device: NewDevice;
  /** Once the password was right: what the desktop client trades for a session. */
  grant?: { code: string; userId: number };
  expiry: number;
}

export class ExpiringMap<T extends { expiry: number; timer?: NodeJS.Timeout }> {
  private readonly entries = new Map<string, { entry: T; network: string }>();

  get(key: string): T | undefined {
    const entry = this.entries.get(key)?.entry;
    return entry && entry.expiry > unixNow() ? entry : undefined;
  }

  all(): T[] {
    for (const key of this.entries.keys()) if (!this.get(key)) this.entries.delete(key);
    return Array.from(this.entries.values(), ({ entry }) => entry);
  }

  /** When there is no room, the network with the most entries loses its oldest: a flood must keep nobody else out. */
  set(key: string, entry: T, ipAddress: string): void {
    if (this.entries.size >= MAX_ENTRIES && this.all().length >= MAX_ENTRIES) this.dropOneOfLargestNetwork();
    this.entries.set(key, { entry, network: networkOf(ipAddress) });
  }

  delete(key: string): void {
    this.entries.delete(key);
  }

  deleteAll(isMeant: (entry: T) => boolean): void {
    for (const [key, { entry }] of this.entries) if (isMeant(entry)) this.entries.delete(key);
  }

  private dropOneOfLargestNetwork(): void {
    const oldest = new Map<string, { key: string; count: number }>();
    for (const [key, { network }] of this.entries) {
      const known = oldest.get(network);
      if (known) known.count++;
      else oldest.set(network, { key, count: 1 });
    }
    const { key } = [...oldest.values()].reduce((most, one) => (one.count > most.count ? one : most));
    clearTimeout(this.entries.get(key)?.entry.timer);
    this.entries.delete(key);
  }
}

/** All of it is short-lived and holds secrets, so none of it reaches the disk. */
export const signInTables = () => ({
  /** By device id. */
  loginRequests: new ExpiringMap<LoginRequest>(),
  loginRequestPauses: new ExpiringMap<{ expiry: number }>(),
  /** By the value "state" of the provider's address. */
  signOns: new ExpiringMap<SignOn>(),
  /** By user: the device that asks the others for the private key. */
  keyAskers: new Map<number, string>(),
});
