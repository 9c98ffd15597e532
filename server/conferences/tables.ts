import type { ChatPlace } from '../chats/tables';
import type { Store } from '../kernel/store';
import { ConferenceServer } from './conference-server';

/** The one conference room of a chat. */
export interface ConferenceRecord {
  id: number;
  chat: ChatPlace;
  /** Its name on the conference server. Random, since several installations may share that server. */
  room: string;
  invitations: Invitation[];
}

interface Invitation {
  user_id: number;
  expires_at: number;
  /** A member's invitation ends with the membership, or members could invite themselves against their removal. */
  as_member?: boolean;
}

/** A device that was admitted to a conference. */
export interface SeatRecord {
  id: string;
  conference_id: number;
  /** The id of the device's record. */
  device: number;
  /** Its name on the conference server, which all participants see. Never used again once the seat is cleared. */
  identity: string;
}

export const conferenceTables = (store: Store) => ({
  conferences: store.table<ConferenceRecord>('conferences'),
  conferenceSeats: store.table<SeatRecord>('conferenceSeats'),
  /** A setting, not stored. */
  conferenceServer: new ConferenceServer(),
});
