import type { CallJson, TurnServerJson } from '../../client/base/protocol/calls';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import type { Store } from '../kernel/store';
import { randomToken } from '../people/create';

/** Clients ping every 20 seconds. */
const SILENT_SECONDS = 60;

export interface CallRecord extends Pick<CallJson, 'id' | 'verification' | 'type' | 'status' | 'created_at'> {
  caller_id: number;
  callee_id: number;
  conversation_id: number;
  /** When one of the parties was last heard of. */
  alive_at: number;
}

export const callTables = (store: Store) => ({
  calls: store.table<CallRecord>('calls'),
  /** A setting, not stored. Clients connect no call without one; if nothing listens there, they connect directly. */
  turnServer: {
    stun_turn_url: 'turn:127.0.0.1',
    port: 3478,
    username: 'tolvarin',
    password: randomToken(),
  } satisfies TurnServerJson,
});

export function readTurnServer(address: string, environment: NodeJS.ProcessEnv): TurnServerJson {
  const [, stun_turn_url, port] = /^(turns?:.+):(\d+)$/.exec(address) ?? [];
  const { TURN_USER: username, TURN_PASSWORD: password } = environment;
  if (!stun_turn_url || !username || !password)
    throw new Error('--turn is written turn:host:port, and needs TURN_USER and TURN_PASSWORD');
  return { stun_turn_url, port: Number(port), username, password };
}

/** A call whose parties have both vanished is over. */
export function statusOf({ status, alive_at }: Readonly<CallRecord>): CallRecord['status'] {
  if (unixNow() - alive_at <= SILENT_SECONDS) return status;
  return status === 'created' ? 'missed' : status === 'accepted' ? 'ended' : status;
}

export const isOpen = ({ status }: Readonly<CallRecord>): boolean =>
  status === 'created' || status === 'accepted';

export const partiesOf = ({ caller_id, callee_id }: Readonly<CallRecord>): number[] => [caller_id, callee_id];

/** Undefined for everybody but the two parties. */
export function findOwnCall(state: State, userId: number, id: unknown): Readonly<CallRecord> | undefined {
  const call = typeof id === 'number' ? state.calls.get(id) : undefined;
  return call && partiesOf(call).includes(userId) ? call : undefined;
}
