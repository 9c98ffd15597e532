import type { ServerKeys } from '../kernel/server-keys';
import { addMessage } from '../chats/messages';
import { putMember } from '../chats/membership';
import { memberId, placeOfChat, type ChannelRecord, type ChatRecord } from '../state/chats';
import { createUser, join, randomToken } from '../state/create';
import { unixNow } from '../state/people';
import type { State } from '../state/state';
import { fillQuickDemo } from './demo';

const CHATS = 1000;
const LONG_CHAT = 10_000;
const PEOPLE = 300;
const HOUR = 3600;

const WORDS =
  'line seven is back after the test and the night shift takes over the list of open stations before noon'.split(
    ' ',
  );

/** The demo organisation grown large, for measuring: 1,000 chats, one of them with 10,000 messages. */
export async function fillLargeDemo(state: State, server: ServerKeys): Promise<void> {
  await fillQuickDemo(state, server);
  const [owner] = state.users.all();
  const [company] = state.companies.all();
  const [role] = state.roles.all();
  const now = unixNow();
  const others = Array.from({ length: PEOPLE }, (_, index) => {
    const name = { first_name: `Guest ${index + 1}`, last_name: 'Demo', password: owner.password };
    const user = createUser(state, { ...name, email: `guest${index + 1}@norrvik.example` });
    join(state, company.id, user.id, [role.id]);
    return user.id;
  });
  const common = { encrypted: false, created: now - 90 * 24 * HOUR, last_action: 0, last_activity: 0 };
  const isOpen = ({ type, company_id }: Readonly<ChannelRecord>) =>
    type === 'public' && company_id === company.id;
  const { id: _id, ...template } = state.channels.find(isOpen)!;
  const missing = CHATS - state.chatMembersByUser.count(owner.id);
  for (let index = 0; index < missing; index++) {
    const isChannel = index % 4 === 0;
    const base = { ...common, unique_identifier: randomToken() };
    const chat: Readonly<ChatRecord> = isChannel
      ? state.channels.add({
          ...template,
          ...base,
          name: index === 0 ? 'ten-thousand' : `station-${index}`,
        })
      : state.conversations.add({ kind: 'conversation', ...base });
    const members = isChannel
      ? others.slice(index % 200, (index % 200) + (index === 0 ? 3 : 20))
      : [others[index % PEOPLE], ...(index % 5 === 0 ? [others[(index * 7 + 1) % PEOPLE]] : [])];
    for (const id of new Set([owner.id, ...members])) putMember(state, chat, id);
    const count = index === 0 ? LONG_CHAT : 3 + (index % 5);
    const start = now - (index + 1) * 0.5 * HOUR;
    for (let number = 0; number < count; number++) {
      const sender = number % 3 === 0 ? owner.id : members[number % members.length];
      addMessage(state, chat, sender, { text: textOf(index + number), time: start - (count - number) * 300 });
    }
    const waiting = state.unreadByMember.get(memberId(placeOfChat(chat), owner.id));
    for (const receipt of waiting.slice(0, waiting.length - (index % 3))) {
      state.receipts.update(receipt, { seen: now });
    }
  }
}

const textOf = (seed: number): string =>
  Array.from({ length: 3 + (seed % 24) }, (_, index) => WORDS[(seed * 3 + index * 7) % WORDS.length]).join(
    ' ',
  );
