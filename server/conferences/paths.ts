import { createHash, randomUUID } from 'node:crypto';
import { findOwnChat } from '../chats/access';
import { chatAt, type ChatPlace, type ChatRecord, placeOf } from '../chats/tables';
import { unixNow } from '../kernel/clock';
import { integer, jsonIntegers, jsonTexts, oneOf, optional, shortText } from '../kernel/fields';
import { type Call, path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { hasTool } from '../marketplace/access';
import { currentMemberships, hasPermission } from '../people/tables';
import { signToken } from './access-token';
import type { ConferenceRecord } from './tables';

/** An invitation is for one meeting, not for all that the chat will ever hold. */
const INVITATION_SECONDS = 4 * 3600;

const noAccess = (): never => refuse('no_permission', 'You have no access to this conference');

const conferenceOf = (state: State, place: ChatPlace) => state.conferences.find(({ chat }) => chat === place);

const openInvitations = (conference?: Readonly<ConferenceRecord>) =>
  conference?.invitations.filter(({ expires_at }) => expires_at > unixNow()) ?? [];

/** The organisations through which a user can take part in this chat's conference. */
const companiesFor = (state: State, chat: Readonly<ChatRecord>, userId: number): number[] =>
  currentMemberships(state, userId)
    .map(({ company_id }) => company_id)
    .filter((id) => hasTool(state, id, 'voip') && (chat.kind !== 'channel' || chat.company_id === id));

/** Hosts are the chat's members who may start calls. Everybody else needs an invitation. */
function requireAccess(call: Call, place: ChatPlace) {
  const { state, user } = call;
  const chat = chatAt(state, place) ?? noAccess();
  const companies = companiesFor(state, chat, user.id);
  const isHost =
    !!findOwnChat(call, place) &&
    companies.some((id) => hasPermission(state, user.id, id, 'create_voip_calls'));
  const isInvited = openInvitations(conferenceOf(state, place)).some(({ user_id }) => user_id === user.id);
  return isHost || (isInvited && companies.length) ? { chat, companies, isHost } : noAccess();
}

path(
  '/conference/create',
  {
    chat_id: integer,
    chat_type: oneOf('channel', 'conversation'),
    name: optional(shortText),
    encryption_type: oneOf('none'),
  },
  async (call, { chat_id, chat_type, name }) => {
    const { state, user } = call;
    const place = placeOf(chat_type, chat_id);
    const { chat } = requireAccess(call, place);
    const { id, room } =
      conferenceOf(state, place) ??
      state.conferences.add({ chat: place, room: randomUUID(), invitations: [] });
    const endpoint = await state.conferenceServer.endpoint();
    // One seat for each device. All participants see the identity, so it must not give the device's id away.
    const seat = createHash('sha256').update(`${room} ${call.device.id}`).digest('hex').slice(0, 12);
    const admission = { identity: `${user.id}-${seat}`, name: `${user.first_name} ${user.last_name}`, room };
    return {
      conference_room: {
        id,
        name: name ?? (chat.kind === 'channel' ? `#${chat.name}` : ''),
        room_url: endpoint.url,
      },
      access_token: signToken(admission, endpoint),
    };
  },
);

path(
  '/conference/invite',
  { room_id: integer, user_ids: optional(jsonIntegers), emails: optional(jsonTexts) },
  (call, { room_id, user_ids = [], emails = [] }) => {
    const { state, origin } = call;
    const conference = state.conferences.get(room_id) ?? noAccess();
    const { chat, companies, isHost } = requireAccess(call, conference.chat);
    if (emails.length) refuse('invalid_parameters', 'Only users with an account can be invited');
    if (user_ids.length) {
      const isColleague = (id: number) =>
        companiesFor(state, chat, id).some((one) => companies.includes(one));
      if (!isHost || !user_ids.every(isColleague)) refuse('no_permission', 'You cannot invite these users');
      const expires_at = unixNow() + INVITATION_SECONDS;
      const others = openInvitations(conference).filter(({ user_id }) => !user_ids.includes(user_id));
      const added = [...new Set(user_ids)].map((user_id) => ({ user_id, expires_at }));
      state.conferences.update(conference, { invitations: [...others, ...added] });
    }
    return { invite_url: `${origin}/#/conference/${conference.chat}` };
  },
);
