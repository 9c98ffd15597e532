import type { Push } from './push';

/** What can go wrong on purpose, so that a client's behaviour in trouble can be tried. */
export type Fault =
  /** A signed refusal; the call is not carried out. */
  | { refuse: string; message?: string }
  /** The answer comes that many milliseconds late. */
  | { late: number }
  /** Carried out, but answered only once the promise has resolved. */
  | { heldUntil: Promise<unknown> }
  /** Carried out, but the answer never comes and the connection stays open. */
  | 'never'
  /** Carried out, but the connection breaks before the answer. */
  | 'lost answer'
  /** As if no server were there; the call is not carried out. */
  | 'gone'
  /** Carried out and answered with a signature of another text, or with none. */
  | 'wrong signature'
  | 'no signature'
  /** A page instead of JSON, or HTTP 503; the call is not carried out. */
  | 'html'
  | 'unavailable'
  /** The session counts as ended. */
  | 'session rejected';

const MATRIX_ID = 'mx_user_id';
const PUBLIC_KEYS = ['public_key', 'public_key_signature', 'public_signing_key', 'public_key_ca_signature'];

/** Faults by path; "*" stands for every path. One set for a single call goes before a lasting one. */
export class Faults {
  private readonly once = new Map<string, Fault[]>();
  private readonly lasting = new Map<string, Fault>();

  /** Answers hold of each person only what a client may count on, as from a server that sends no more than it must. */
  isSparse = false;

  constructor(private readonly push: Push) {}

  /** The next call of the path meets this fault; more than one wait in line. */
  next(path: string, fault: Fault): void {
    this.once.set(path, [...(this.once.get(path) ?? []), fault]);
  }

  /** Every call of the path meets this fault until `clear`. */
  every(path: string, fault: Fault): void {
    this.lasting.set(path, fault);
  }

  /** Ends the faults of one path, or all. */
  clear(path?: string): void {
    for (const faults of [this.once, this.lasting]) {
      if (path) faults.delete(path);
      else faults.clear();
    }
  }

  /** Breaks all push connections and takes no new one until `restorePush`. */
  disconnectPush(): void {
    this.push.dropConnections();
  }

  restorePush(): void {
    this.push.restore();
  }

  /** People come without their keys unless the form asks for them, and others without their Matrix id. */
  trim(payload: unknown, form: URLSearchParams): unknown {
    if (!this.isSparse) return payload;
    const keys = form.get('withkey') === 'true' ? [] : PUBLIC_KEYS;
    const ids = form.get('fields')?.includes(MATRIX_ID) ? [] : [MATRIX_ID];
    return JSON.parse(JSON.stringify(payload), function (this: object, name: string, value: unknown) {
      const isOwn = 'socket_id' in this;
      const isExtra = keys.includes(name) || (!isOwn && ids.includes(name));
      return isExtra && 'first_name' in this ? undefined : value;
    });
  }

  take(path: string): Fault | undefined {
    for (const key of [path, '*']) {
      const fault = this.once.get(key)?.shift() ?? this.lasting.get(key);
      if (fault) return fault;
    }
    return undefined;
  }
}
