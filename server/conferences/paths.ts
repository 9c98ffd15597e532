/*
 * Opens a chat's conference to a caller and lets its host invite further users. Creating checks
 * access to the chat, reuses or adds its one conference record, takes a seat for the device and
 * returns a token signed for that seat's identity. Inviting works on the same record: it replaces
 * entries in the list of invitations, then mails the users who were not invited just before. Both
 * paths go through requireAccess, so neither does anything for a caller without access to the
 * chat.
 */
import type { ConferenceRoomJson } from '../../client/base/protocol/calls';
import { randomUUID } from 'node:crypto';
import { type ChatPlace, type ChatRecord, memberOf, placeOf, placeOfChat } from '../chats/tables';
import { unixNow } from '../kernel/clock';
import { integer, jsonIntegers, jsonTexts, oneOf, optional, shortText } from '../kernel/fields';
import { type Call, path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { sendMail } from '../mails/send-mail';
import { mayReach } from '../people/reach';
import { companiesFor, conferenceOf, findAccess, openInvitations } from './access';
import { signToken } from './access-token';
import { takeSeat } from './seats';

/** An invitation is for one meeting, not for all that the chat will ever hold. */
const INVITATION_SECONDS = 4 * 3600;
/** Whoever is invited again within this time has the mail already. */
const MAIL_SECONDS = 120;

/**
 * An unknown room gets this same refusal in the invite path, so the answer does not tell whether
 * the room exists.
 */
const noAccess = (): never => refuse('no_permission', 'You have no access to this conference');

const requireAccess = ({ state, user }: Call, place: ChatPlace) =>
  findAccess(state, user, place) ?? noAccess();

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
    // Asked for before the seat is taken, so that a failure here leaves no seat behind.
    const endpoint = await state.conferenceServer.endpoint();
    const { identity } = takeSeat(call, id);
    const admission = { identity, name: `${user.first_name} ${user.last_name}`, room };
    return {
      conference_room: {
        id,
        name: name ?? (chat.kind === 'channel' ? `#${chat.name}` : ''),
        room_url: endpoint.url,
      } satisfies ConferenceRoomJson,
      access_token: signToken(admission, endpoint),
    };
  },
);

const linkTo = (chat: Readonly<ChatRecord>) => `/#/conference/${placeOfChat(chat)}`;

/** In the words of the organisation that the two share. */
function mailInvitation(call: Call, chat: Readonly<ChatRecord>, userId: number, companyId?: number): void {
  const { state, push, user } = call;
  const values = {
    CHANNEL_NAME: chat.kind === 'channel' ? `the conference of #${chat.name}` : 'a conference',
    TEXT: `${user.first_name} ${user.last_name} is waiting for you: ${push.address}${linkTo(chat)}`,
  };
  sendMail(call, state.users.get(userId)!, 'invite_notification', values, companyId);
}

path(
  '/conference/invite',
  { room_id: integer, user_ids: optional(jsonIntegers), emails: optional(jsonTexts) },
  (call, { room_id, user_ids = [], emails = [] }) => {
    const { state, user, origin } = call;
    const conference = state.conferences.get(room_id) ?? noAccess();
    const { chat, companies, isHost } = requireAccess(call, conference.chat);
    if (emails.length) refuse('invalid_parameters', 'Only users with an account can be invited');
    if (user_ids.length) {
      const isMember = (id: number) => !!memberOf(state, conference.chat, id);
      // The first of the invited user's companies for this chat that is also among those of the
      // caller's access, or undefined if they share none.
      const sharedCompany = (id: number) =>
        companiesFor(state, chat, id).find((one) => companies.includes(one));
      const mayInvite = (id: number) =>
        sharedCompany(id) !== undefined && (isMember(id) || mayReach(state, user.id, id));
      // A single user who may not be invited refuses the whole request, before anything is stored
      // or mailed.
      if (!isHost || !user_ids.every(mayInvite)) refuse('no_permission', 'You cannot invite these users');
      const expires_at = unixNow() + INVITATION_SECONDS;
      // Read before the update below, since the old expiry times show who was invited lately.
      const open = openInvitations(conference);
      const others = open.filter(({ user_id }) => !user_ids.includes(user_id));
      const added = user_ids.map((user_id) => ({
        user_id,
        expires_at,
        as_member: isMember(user_id),
      }));
      // New entries replace the older ones of the same users, so a repeated invitation runs for
      // four hours from now.
      state.conferences.update(conference, { invitations: [...others, ...added] });

      // The expiry tells the time of inviting: at 10:00 the new expiry is 14:00, so an entry that
      // expires after 13:58 was made less than two minutes ago.
      const mailed = open.filter((one) => one.expires_at > expires_at - MAIL_SECONDS);
      for (const { user_id: id } of added) {
        if (id === user.id || mailed.some(({ user_id }) => user_id === id)) continue;
        mailInvitation(call, chat, id, sharedCompany(id));
      }
    }
    return { invite_url: `${origin}${linkTo(chat)}` };
  },
);
