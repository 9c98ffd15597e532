import type { State } from './state';
import type { Fields, Values } from './fields';
import type { Push } from './push';
import type { ServerKeys } from './server-keys';
import type { Session } from './session';

/** What every handler gets besides its fields. */
export interface OpenCall {
  state: State;
  push: Push;
  keys: ServerKeys;
  /** The files of a multipart form, by the names of their parts. */
  fileParts: ReadonlyMap<string, Blob>;
  /** The address at which this server was asked, such as "http://localhost:4201". */
  origin: string;
  ipAddress: string;
  /**
   * There is no mail on this machine: the server's log shows what would be sent. A link in it starts with
   * `push.address`. With `origin`, a caller could name their own host and be handed its secret.
   */
  mail(to: string, text: string): void;
}

/** A call within a session: whose it is has been checked. */
export interface Call extends OpenCall, Session {}

/** The payload. It is sent with status "OK"; the client takes an empty record for a failure. */
type Payload = object;
type Handler<C, F extends Fields> = (call: C, values: Values<F>) => Payload | Promise<Payload>;

export interface Path {
  session: boolean;
  fields: Fields;
  handler: Handler<Call, Fields>;
}

const paths = new Map<string, Path>();

/**
 * Registers a path of the API that needs a session:
 * `path('/users/info', { user_id: integer, withkey: optional(boolean) }, ({ state }, { user_id }) => ({ … }))`.
 *
 * "client_key" and "device_id" are checked before the handler runs and are not declared.
 * A handler first checks and refuses (`refuse(code, message)`), then changes the state, then returns its payload.
 * What it changes without an `await` in between is kept as a whole, or not at all if the server dies.
 */
export function path<F extends Fields>(name: string, fields: F, handler: Handler<Call, F>): void {
  register(name, { session: true, fields, handler: handler as unknown as Path['handler'] });
}

/** Registers a path that needs no session. All its fields are declared, "device_id" too. */
export function openPath<F extends Fields>(name: string, fields: F, handler: Handler<OpenCall, F>): void {
  register(name, { session: false, fields, handler: handler as unknown as Path['handler'] });
}

export const findPath = (name: string): Path | undefined => paths.get(name);

export const allPaths = (): ReadonlyMap<string, Path> => paths;

function register(name: string, entry: Path): void {
  if (paths.has(name)) throw new Error(`${name} is registered twice`);
  paths.set(name, entry);
}
