import { randomUUID } from 'node:crypto';
import { type ChatPlace, memberOf, placeOf } from '../chats/tables';
import { unixNow } from '../kernel/clock';
import { integer, jsonIntegers, jsonTexts, oneOf, optional, shortText } from '../kernel/fields';
import { type Call, path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { companiesFor, conferenceOf, findAccess, openInvitations } from './access';
import { signToken } from './access-token';
import { takeSeat } from './seats';

/** An invitation is for one meeting, not for all that the chat will ever hold. */
const INVITATION_SECONDS = 4 * 3600;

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
    const endpoint = await state.conferenceServer.endpoint();
    const { identity } = takeSeat(call, id);
    const admission = { identity, name: `${user.first_name} ${user.last_name}`, room };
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
      const added = [...new Set(user_ids)].map((user_id) => ({
        user_id,
        expires_at,
        as_member: !!memberOf(state, conference.chat, user_id),
      }));
      state.conferences.update(conference, { invitations: [...others, ...added] });
    }
    return { invite_url: `${origin}/#/conference/${conference.chat}` };
  },
);
