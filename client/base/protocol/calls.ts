import type { UserJson } from './people';
import type { CallType } from './states';

// Calls as they travel. Times are unix seconds.

export interface CallJson {
  id: number;
  /** Made by the caller's client for this call. */
  verification: string;
  caller: UserJson | undefined;
  callee: UserJson | undefined;
  target: 'conversation';
  target_id: number;
  type: `${CallType}`;
  status: 'created' | 'accepted' | 'declined' | 'canceled' | 'missed' | 'ended';
  created_at: number;
  turn_server: TurnServerJson;
}

export interface TurnServerJson {
  /** With its scheme, without a port. */
  stun_turn_url: string;
  port: number;
  username: string;
  password: string;
}

export interface ConferenceRoomJson {
  id: number;
  name: string;
  /** The address of the conference server. */
  room_url: string;
}
