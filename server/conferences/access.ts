/*
 * Decides who may enter a chat's conference, and through which organisations. findAccess combines
 * the user's membership of the chat, the voip tool and rights in their organisations, and the
 * invitations still open on the conference. It reads the state anew on each call, so a lost
 * membership or a lapsed invitation counts from the next call on.
 */
import { findOwnChat } from '../chats/access';
import { chatAt, type ChatPlace, type ChatRecord } from '../chats/tables';
import { currentMemberships, hasPermission } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { hasTool } from '../marketplace/access';
import type { UserRecord } from '../people/tables';
import type { ConferenceRecord } from './tables';

export const conferenceOf = (state: State, place: ChatPlace) =>
  state.conferences.find(({ chat }) => chat === place);

/**
 * An invitation whose expires_at equals the present second is already closed; without a conference
 * the list is empty.
 */
export const openInvitations = (conference?: Readonly<ConferenceRecord>) =>
  conference?.invitations.filter(({ expires_at }) => expires_at > unixNow()) ?? [];

/** The organisations through which a user can take part in this chat's conference. */
export const companiesFor = (state: State, chat: Readonly<ChatRecord>, userId: number): number[] =>
  currentMemberships(state, userId)
    .map(({ company_id }) => company_id)
    .filter((id) => hasTool(state, id, 'voip') && (chat.kind !== 'channel' || chat.company_id === id));

/** Hosts are the chat's members who may start calls. Everybody else needs an invitation. */
export function findAccess(state: State, user: Readonly<UserRecord>, place: ChatPlace) {
  const chat = chatAt(state, place);
  if (!chat) return undefined;
  const companies = companiesFor(state, chat, user.id);
  const isMember = !!findOwnChat({ state, user }, place);
  const isHost = isMember && companies.some((id) => hasPermission(state, user.id, id, 'create_voip_calls'));
  // An as_member invitation counts only while the user is still in the chat; the others admit
  // outsiders, too.
  const isInvited = openInvitations(conferenceOf(state, place)).some(
    ({ user_id, as_member }) => user_id === user.id && (isMember || !as_member),
  );
  // A host has an organisation already, because isHost needs one that grants the right; an invited
  // user needs at least one with the tool.
  return isHost || (isInvited && companies.length) ? { chat, companies, isHost } : undefined;
}
