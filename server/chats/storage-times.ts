import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { companiesOf, membershipOf, type CompanyRecord } from '../people/tables';
import { membersOf, placeOfChat, type ChatRecord, type MessageRecord } from './tables';

type Chat = Readonly<ChatRecord>;
type Message = Readonly<MessageRecord>;

export const hasStorageTime = (state: State, chat: Chat): boolean =>
  storageTimes(state, chat).normal < Infinity;

/** Those of a chat's messages, given oldest first, whose time is over. */
export function expiredAmong(state: State, chat: Chat, messages: readonly Message[]): Message[] {
  const { normal, marked } = storageTimes(state, chat);
  const now = unixNow();
  const young = messages.findIndex(({ time }) => time >= now - normal);
  const old = young === -1 ? messages : messages.slice(0, young);
  if (!old.length) return [];
  const bookmarks = membersOf(state, placeOfChat(chat)).flatMap(({ id }) => state.bookmarksByMember.get(id));
  const markedIds = new Set(bookmarks.map(({ message_id }) => message_id));
  return old.filter(({ id, time }) => !markedIds.has(id) || time < now - marked);
}

/** Seconds. A channel's own time goes before those of its organisation; nothing outlasts the server's. */
function storageTimes(state: State, chat: Chat): { normal: number; marked: number } {
  const companies = companiesOfChat(state, chat);
  const shortest = (key: string) =>
    Math.min(...companies.map(({ settings }) => Number(settings[key]) || Infinity));
  const own = chat.kind === 'channel' ? chat.message_ttl : 0;
  const longest = shortest('ttl_server_content');
  return {
    normal: Math.min(own || shortest('ttl_content'), longest),
    marked: Math.min(own || shortest('ttl_marked_content'), longest),
  };
}

/** A conversation is under the rules of the organisations that all its members belong to. */
function companiesOfChat(state: State, chat: Chat): Readonly<CompanyRecord>[] {
  if (chat.kind === 'channel') return [state.companies.get(chat.company_id)!];
  const [first, ...others] = membersOf(state, placeOfChat(chat));
  const companies = first ? companiesOf(state, first.user_id) : [];
  return companies.filter(({ id }) => others.every(({ user_id }) => membershipOf(state, user_id, id)));
}
