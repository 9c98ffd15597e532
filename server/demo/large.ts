/*
 * Fills the ordinary demo first and then grows it around its first user, the owner. Guests join,
 * some of them receive keys, and chats are added until the owner is in a thousand, each with
 * members, messages and read receipts. Staff and the long lists come last. The order matters: chat
 * keys can be sealed only for people whose keys are stored, staff numbering starts from the number
 * of members so far, and the long lists take their people from the staff.
 */
import { randomBytes } from 'node:crypto';
import { importAES_Key } from '../../client/base/crypto/aes';
import { encryptChatText } from '../../client/base/crypto/chat-keys';
import { putMember } from '../chats/membership';
import { addMessage } from '../chats/messages';
import type { ServerKeys } from '../kernel/server-keys';
import { memberId, placeOfChat, type ChannelRecord, type ChatRecord } from '../chats/tables';
import { createUser, randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { join } from '../company/create';
import { sealedKey } from './chat-writer';
import { fillWith } from './demo';
import { storeKeySet, type OpenKeys } from './key-sets';
import { addLongLists } from './long-lists';
import { people } from './people';
import { readyKeys } from './test-keys';

/**
 * Counts the owner's chats, including those the ordinary demo has already given them.
 */
const CHATS = 1000;
const LONG_CHAT = 10_000;
/** Chats that fill a screen. */
const BUSY_CHATS = 100;
const PEOPLE = 300;
/** The others have not made their keys yet, and meet people in open channels only. */
const PEOPLE_WITH_KEYS = 48;
/** With those who only fill the directory. */
const ALL_PEOPLE = 10_000;
const HOUR = 3600;
export const LONG_CHAT_NAME = 'ten-thousand';

const WORDS =
  'line seven is back after the test and the night shift takes over the list of open stations before noon'.split(
    ' ',
  );

/** What people write besides plain words, each now and then. */
const EXTRAS: Record<number, (words: string) => string> = {
  // The numbers are remainders of a seed divided by 40, as textOf looks them up. Seeds 5 and 45
  // both give bold text; a remainder without an entry leaves the words plain.
  5: (words) => `**Done:** ${words}`,
  11: (words) => `${words} 👍`,
  17: (words) => `${words}\n- station 4\n- station 9`,
  23: (words) => `${words} https://norrvik.example/stations/9`,
  37: (words) => `${words}\n\`\`\`json\n{ "station": 9, "load": 0.82 }\n\`\`\``,
};

/**
 * The demo organisation grown large, for measuring: 10,000 people and 1,000 chats, one of them with 10,000 messages, and
 * a long list of each kind.
 */
export async function fillLargeDemo(state: State, server: ServerKeys): Promise<void> {
  // The map goes from a person's short name to their opened keys. The values serve to find the
  // owner's keys, the names to choose key sets for the guests.
  const keys = await fillWith(state, server, readyKeys);
  const [owner] = state.users.all();
  const ownerKeys = [...keys.values()].find(({ userId }) => userId === owner.id)!;
  const guests = addGuests(state);
  // The owner has to stand first, because pickColleagues takes the first entry into each chat and
  // rotates through the rest.
  const colleagues = [ownerKeys, ...(await giveKeys(state, server, guests, [...keys.keys()]))];
  const missing = CHATS - state.chatMembersByUser.count(owner.id);
  for (let index = 0; index < missing; index++) {
    const chat = addChat(state, index);
    // 32 random bytes make an AES key of 256 bits, a new one for each encrypted chat. An open
    // channel has none, and that alone decides below how members are added and whether messages
    // are encrypted.
    const accessKey = chat.encrypted ? new Uint8Array(randomBytes(32)) : undefined;
    // An open channel takes the owner and twenty guests in a row, with or without keys. The window
    // starts at 199 at the latest and so ends within the 300 guests; index 204 takes the guests at
    // positions 4 to 23.
    const members = accessKey
      ? await addSealedMembers(state, chat, accessKey, pickColleagues(colleagues, chat, index))
      : addMembers(state, chat, [owner.id, ...guests.slice(index % 200, (index % 200) + 20)]);
    // The messages must exist before the owner's unread receipts are looked up, otherwise there
    // would be nothing to mark as seen.
    await writeHistory(state, chat, index, members, accessKey);
    // Up to two messages are still unread.
    const waiting = state.unreadByMember.get(memberId(placeOfChat(chat), owner.id));
    // The remainder is the number left unread: index 3 leaves none, index 5 the last two. As slice
    // copies the list, the updates cannot disturb the loop.
    for (const receipt of waiting.slice(0, waiting.length - (index % 3)))
      state.receipts.update(receipt, { seen: unixNow() });
  }
  const mara = state.users.find(({ first_name }) => first_name === 'Mara')!;
  addLongLists(state, owner.id, mara.id, addStaff(state));
}

/**
 * Password, company and role are taken from the first record of each table, so the ordinary demo
 * must be in place. The ids come back in the order of creation, and giveKeys relies on that when
 * it serves the first ones.
 */
function addGuests(state: State): number[] {
  const { password } = state.users.all()[0];
  const [company] = state.companies.all();
  const [role] = state.roles.all();
  return Array.from({ length: PEOPLE }, (_, index) => {
    const name = { first_name: `Guest ${index + 1}`, last_name: 'Demo' };
    const { id } = createUser(state, { ...name, password, email: `guest${index + 1}@norrvik.example` });
    join(state, company.id, id, [role.id]);
    return id;
  });
}

/** People without keys or chats, as an import leaves them: each with an external ID and a group. */
function addStaff(state: State): number[] {
  const { password } = state.users.all()[0];
  const [company] = state.companies.all();
  const [role] = state.roles.all();
  const groups = Array.from({ length: 20 }, (_, index) =>
    state.groups.add({ company_id: company.id, name: `Region ${index + 1}`, description: '' }),
  );
  const ids: number[] = [];
  // Counting starts at the present number of members and each round adds one, so the company ends
  // at ALL_PEOPLE. The same number goes into last name, e-mail address and tag, which keeps them
  // distinct although the names from the people list repeat.
  for (let number = state.membershipsByCompany.count(company.id); number < ALL_PEOPLE; number++) {
    const first_name = people[number % people.length].first;
    const last_name = `${people[Math.floor(number / people.length) % people.length].last} ${number}`;
    const { id } = createUser(state, {
      first_name,
      last_name,
      password,
      email: `staff${number}@norrvik.example`,
    });
    // Groups are handed out in turn: number 345 leaves 5 when divided by 20 and lands in "Region
    // 6".
    const group_ids = [groups[number % groups.length].id];
    join(state, company.id, id, [role.id], { tag: `ST-${number}`, group_ids });
    ids.push(id);
  }
  return ids;
}

/** Several people share a key pair: making one for each would take a minute, and nobody here has secrets. */
async function giveKeys(state: State, server: ServerKeys, guests: number[], names: string[]) {
  // The name is not the guest's own. It tells readyKeys whose stored key set to use, and the names
  // start over when there are more guests than names.
  const owners = guests
    .slice(0, PEOPLE_WITH_KEYS)
    .map((id, index) => ({ id, name: names[index % names.length] }));
  // The sets come back in the order of the owners, so the same index joins a set to its user
  // below.
  const sets = await readyKeys(owners);
  return Promise.all(owners.map(({ id }, index) => storeKeySet(state, server, id, sets[index])));
}

/** Every fourth chat is a channel, half of these are closed. */
function addChat(state: State, index: number): Readonly<ChatRecord> {
  // Ninety days lie before every message written here: even the long chat, with 10,000 messages
  // five minutes apart, reaches back only about 35 days.
  const created = unixNow() - 90 * 24 * HOUR;
  const common = { created, last_action: 0, last_activity: 0, unique_identifier: randomToken() };
  if (index % 4) return state.conversations.add({ kind: 'conversation', ...common, encrypted: true });
  const [company] = state.companies.all();
  const isClosed = index % 8 === 0;
  const isTemplate = ({ type, company_id }: Readonly<ChannelRecord>) =>
    type === (isClosed ? 'closed' : 'public') && company_id === company.id;
  // An existing channel of the wanted type lends its settings, so the first company needs at least
  // one closed and one public channel; without it the destructuring throws. The id is dropped to
  // let the table give a new one, and the common fields replace the template's dates and
  // identifier.
  const { id: _id, ...template } = state.channels.find(isTemplate)!;
  const name = index === 0 ? LONG_CHAT_NAME : `station-${index}`;
  return state.channels.add({ ...template, ...common, name, encrypted: isClosed });
}

/** The owner and one to six others. */
function pickColleagues([owner, ...others]: OpenKeys[], chat: Readonly<ChatRecord>, index: number) {
  const count = chat.kind === 'channel' ? 6 : index % 5 ? 1 : 2;
  // The others are neighbours in the list and wrap at its end. With 48 of them, index 50 is a
  // conversation with two others, at positions 2 and 3. At most six are taken, so nobody appears
  // twice.
  return [owner, ...Array.from({ length: count }, (_, at) => others[(index + at) % others.length])];
}

/**
 * Every member gets a copy of the same access key, sealed for them. All copies are made before the
 * first member is stored, so a failure in sealing leaves the chat without members rather than with
 * some of them.
 */
async function addSealedMembers(
  state: State,
  chat: Readonly<ChatRecord>,
  accessKey: Uint8Array<ArrayBuffer>,
  members: OpenKeys[],
): Promise<number[]> {
  const ids = members.map(({ userId }) => userId);
  const signed = chat.kind === 'conversation' ? ids : null;
  // The first colleague after the owner acts as creator for all copies. There is one in any case,
  // since pickColleagues adds at least one person.
  const creator = members[1];
  const copies = await Promise.all(members.map((one) => sealedKey(accessKey, chat, signed, one, creator)));
  ids.forEach((id, at) => putMember(state, chat, id, copies[at]));
  return ids;
}

function addMembers(state: State, chat: Readonly<ChatRecord>, ids: number[]): number[] {
  for (const id of ids) putMember(state, chat, id);
  return ids;
}

/** The latest messages are the first chats'. */
async function writeHistory(
  state: State,
  chat: Readonly<ChatRecord>,
  index: number,
  members: number[],
  accessKey?: Uint8Array<ArrayBuffer>,
): Promise<void> {
  // Index 0 gets 10,000 messages, index 7 gets 32 + 2 = 34 and index 252 gets 3 + 2 = 5.
  const count = index === 0 ? LONG_CHAT : (index < BUSY_CHATS ? 32 : 3) + (index % 5);
  // Each chat ends half an hour before the one preceding it. Index 3 ends two hours ago, and its
  // last message lies another five minutes earlier.
  const end = unixNow() - (index + 1) * 0.5 * HOUR;
  const key = accessKey && (await importAES_Key(accessKey));
  for (let number = 0; number < count; number++) {
    const text = textOf(index + number);
    // Each encrypted message needs an IV of its own, since all messages of a chat share one key.
    // Null marks plain text, and the encrypted flag is derived from it.
    const iv = key ? randomBytes(16).toString('hex') : null;
    addMessage(state, chat, members[number % members.length], {
      text: key && iv ? await encryptChatText(text, key, iv) : text,
      iv,
      encrypted: iv !== null,
      verification: randomToken(),
      metainfo: JSON.stringify({ v: 1, style: 'md' }),
      time: end - (count - number) * 300,
    });
  }
}

/**
 * The same seed gives the same text, so runs can be compared. Seed 5 makes eight words: it starts
 * at position 15 of the 20 words, moves on by 7 to position 22, which wraps to 2, and so on. As 7
 * and 20 share no divisor, all 20 words come up before one position repeats.
 */
function textOf(seed: number): string {
  const length = 3 + (seed % 24);
  const words = Array.from({ length }, (_, at) => WORDS[(seed * 3 + at * 7) % WORDS.length]).join(' ');
  return EXTRAS[seed % 40]?.(words) ?? words;
}
