import type { Call } from '../kernel/path';
import { matchesSearch, page, sortByKeys } from '../listing';
import { userView } from '../people/views';
import {
  membersOf,
  placeOfChat,
  requestsOf,
  type ChannelRecord,
  type ChatMemberRecord,
} from '../state/chats';
import { channelMemberView } from './views';

/** Somebody in a list of a channel's people: what the list shows, and what it is sorted by. */
export interface Listed {
  id: number;
  first_name: string;
  last_name: string;
  joined: number;
  view: () => Record<string, unknown>;
}

export interface PeopleListing {
  sorting?: string | string[] | null;
  search?: string;
  offset?: number;
  limit?: number;
}

const collator = new Intl.Collator('en', { sensitivity: 'base' });

export function listPeople(people: Listed[], { sorting, search, offset, limit }: PeopleListing) {
  const found = people.filter(({ first_name, last_name }) =>
    matchesSearch(`${first_name} ${last_name}`, search),
  );
  const sorted = sortByKeys(found, [sorting ?? ['first_name_asc']].flat(), {
    id: (a, b) => a.id - b.id,
    first_name: (a, b) => collator.compare(a.first_name, b.first_name),
    last_name: (a, b) => collator.compare(a.last_name, b.last_name),
    time_joined: (a, b) => a.joined - b.joined,
  });
  return page(sorted, offset, limit).map(({ view }) => view());
}

export function listed({ state }: Call, userId: number, joined: number, view: Listed['view']): Listed {
  const user = state.users.get(userId);
  return { id: userId, first_name: user?.first_name ?? '', last_name: user?.last_name ?? '', joined, view };
}

export const MEMBER_KINDS = [
  'members',
  'members_only',
  'managers',
  'membership_requested',
  'membership_pending',
] as const;

/** A page of a channel's people of one kind; "members" are the managers too. */
export function listChannelMembers(
  call: Call,
  chat: Readonly<ChannelRecord>,
  kind: (typeof MEMBER_KINDS)[number],
  listing: PeopleListing,
) {
  const { state } = call;
  const place = placeOfChat(chat);
  const shown = (members: Readonly<ChatMemberRecord>[]) =>
    members.map((member) =>
      listed(call, member.user_id, member.joined, () => channelMemberView(call, chat, member)),
    );
  const people = {
    members: () => shown(membersOf(state, place)),
    members_only: () => shown(membersOf(state, place).filter(({ manager }) => !manager)),
    managers: () => shown(membersOf(state, place).filter(({ manager }) => manager)),
    membership_requested: () => shown(requestsOf(state, place)),
    membership_pending: () =>
      state.invitesByChannel.get(chat.id).map(({ recipient_id, time }) =>
        listed(call, recipient_id, time, () => ({
          ...userView(call, state.users.get(recipient_id)!),
          membership_pending: true,
        })),
      ),
  }[kind]();
  return listPeople(people, listing);
}
