import type { ChatPlace } from '../chats/tables';
import type { Store } from '../kernel/store';
import { ConferenceServer } from './conference-server';

/** The one conference room of a chat. */
export interface ConferenceRecord {
  id: number;
  chat: ChatPlace;
  /** Its name on the conference server. Random, since several installations may share that server. */
  room: string;
  invitations: { user_id: number; expires_at: number }[];
}

export const conferenceTables = (store: Store) => ({
  conferences: store.table<ConferenceRecord>('conferences'),
  /** A setting, not stored. */
  conferenceServer: new ConferenceServer(),
});
