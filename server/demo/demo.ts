/*
 * Builds the sample organisation in an empty state: people, keys, companies with roles and groups,
 * chats, messages, verified contacts and whatever the domains add. `fillWith` runs the steps in an
 * order where each finds what it needs, passing on `ids` and `keys`, both by the short names of
 * people. `fillDemo` and `fillQuickDemo` differ in where the keys come from, and the first also
 * adds a notice. The list of accounts to print is built from the same people when the module
 * loads.
 */
import { hashSync } from 'bcryptjs';
import type { ChatRecord } from '../chats/tables';
import * as domains from '../domains';
import type { ServerKeys } from '../kernel/server-keys';
import { addNotice } from '../notices/tables';
import { createUser } from '../people/create';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import { createCompany, createRole, join } from '../company/create';
import { ChatWriter } from './chat-writer';
import { drawFace } from './faces';
import { freshKeys } from './key-maker';
import { KEY_PASSWORD, storeKeySet, type KeySource, type OpenKeys } from './key-sets';
import {
  companies,
  FEATURES,
  FURTHER_ROLES,
  MANAGER_PERMISSIONS,
  MEMBER_PERMISSIONS,
  STATUSES,
  TOOLS,
  VERIFIED_CONTACTS,
  type DemoCompany,
} from './organisation';
import { people } from './people';
import { signUserKey } from '../../client/base/crypto/user-keys';
import { storeDrawing } from '../pictures/pictures';

export interface DemoAccount {
  email: string;
  password: string;
  /** Opens the account's private keys; absent where the keys are still to be made. */
  keyPassword?: string;
  note?: string;
}

/** What a domain builds its sample data on. People go by the short names of `people.ts`, such as "lene". */
export interface Demo {
  state: State;
  userIds: ReadonlyMap<string, number>;
  /** Of those people who have keys. */
  keys: ReadonlyMap<string, OpenKeys>;
  /** The access key of an encrypted chat. */
  accessKeyOf(chat: Readonly<ChatRecord>): Uint8Array | undefined;
}

const PASSWORD = 'Sunny-Harbour-7';
const DAY = 24 * 3600;

/** The accounts that the start prints. All others have the same passwords. */
export const demoAccounts: DemoAccount[] = [
  { ...accountOf('lene'), note: 'manages the organisation' },
  accountOf('mara'),
  { ...accountOf('tobias'), note: 'no keys yet: the client makes them' },
];

/**
 * Called while the module loads, which works because function declarations are hoisted; `PASSWORD`
 * has to be set above that list. A name missing from `people` throws at once.
 */
function accountOf(name: string): DemoAccount {
  const person = people.find((one) => one.name === name)!;
  return {
    email: emailOf(person),
    password: PASSWORD,
    ...(person.keys ? { keyPassword: KEY_PASSWORD } : {}),
  };
}

function emailOf({ first, last }: { first: string; last: string }): string {
  return `${first}.${last}@norrvik.example`.toLowerCase();
}

/** Fills an empty server with an organisation to look around in, its history written up to this minute. */
export async function fillDemo(state: State, server: ServerKeys): Promise<void> {
  await fillWith(state, server, freshKeys);
  // From tomorrow on: its dialog would interrupt the first login. Not in the quick demo, where it would interrupt tests.
  addNotice(
    state,
    'The server is being maintained next Sunday from 02:00 to 03:00.\nMessages written in that hour are sent afterwards.',
    7,
    1,
  );
}

/** The same organisation in a fraction of a second, with keys that everybody can read: for tests. */
export async function fillQuickDemo(state: State, server: ServerKeys): Promise<void> {
  // Imported on demand, so the test keys are not loaded from here unless the quick demo is wanted.
  const { readyKeys } = await import('./test-keys');
  await fillWith(state, server, readyKeys);
}

/** Yields the keys of its people, for those who let them go on writing. */
export async function fillWith(
  state: State,
  server: ServerKeys,
  keySource: KeySource,
): Promise<Map<string, OpenKeys>> {
  // User ids come first, since keys, memberships and chats refer to them.
  const ids = addPeople(state);
  const keys = await makeKeys(state, server, ids, keySource);
  const writer = new ChatWriter(state, ids, keys, new Date());
  for (const company of companies) {
    const { id } = addCompany(state, company, ids);
    // The company's groups must be there before its channels, which look up group ids.
    for (const channel of company.channels) await writer.addChannel(id, channel, namesOf(company));
  }
  await writer.addConversations();
  // One call for all chats, once they exist, so that messages are stored in order of time across
  // them.
  await writer.writeMessages();
  await verifyContacts(state, keys);
  const demo: Demo = { state, userIds: ids, keys, accessKeyOf: (chat) => writer.accessKeyOf(chat) };
  // The domains come last and find people, chats and messages in place; one without a `demo`
  // function is skipped.
  for (const domain of Object.values(domains)) await domain.demo?.(demo);
  return keys;
}

const namesOf = ({ members }: Pick<DemoCompany, 'members'>): string[] =>
  members === 'everybody' ? people.map(({ name }) => name) : members;

function addPeople(state: State): Map<string, number> {
  // One hash serves everybody, because bcrypt is slow on purpose and the password is the same.
  const password = hashSync(PASSWORD, 8);
  const joined = unixNow() - 400 * DAY;
  return new Map(
    people.map((person, index) => {
      // The person at index 5 was registered 395 days ago; the one at index 0 is the server admin.
      // The status id is the place in `STATUSES` plus one, as in `addCompany`.
      const { first, last, language, face, status } = person;
      const { id } = createUser(state, {
        first_name: first,
        last_name: last,
        email: emailOf(person),
        password,
        language,
        image: face ? storeDrawing(state, drawFace(face), person.name) : '',
        registered_at: joined + index * DAY,
        server_admin: index === 0,
        status: status ? { id: STATUSES.indexOf(status) + 1, name: status, notifications: '1' } : null,
      });
      return [person.name, id];
    }),
  );
}

const drawLogo = ({ ground, line }: DemoCompany['logo']): string =>
  `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 40 40"><rect width="40" height="40" fill="${ground}"/><path d="${line}" fill="none" stroke="#fff" stroke-width="3.4" stroke-linecap="round" stroke-linejoin="round"/></svg>`;

async function makeKeys(
  state: State,
  server: ServerKeys,
  ids: Map<string, number>,
  keySource: KeySource,
): Promise<Map<string, OpenKeys>> {
  // The key source gets the owners as one list and must return the sets in the same order, because
  // they are matched by index.
  const owners = people.filter((person) => person.keys).map(({ name }) => ({ name, id: ids.get(name)! }));
  const sets = await keySource(owners);
  const keys = new Map<string, OpenKeys>();
  for (const [index, { id, name }] of owners.entries()) {
    keys.set(name, await storeKeySet(state, server, id, sets[index]));
  }
  return keys;
}

function addCompany(state: State, company: DemoCompany, ids: Map<string, number>) {
  // The attribute ids 1 and 2 are the ones under which each member's team and extension are stored
  // below. A name such as `North Grid` turns into `north-grid` for the drawing.
  const stored = createCompany(state, {
    name: company.name,
    logo_url: storeDrawing(state, drawLogo(company.logo), company.name.toLowerCase().replaceAll(' ', '-')),
    manager_id: ids.get(company.manager)!,
    created: unixNow() - 400 * DAY,
    features: FEATURES,
    marketplace_modules: TOOLS,
    user_attributes: ['Team', 'Extension'].map((name, index) => ({ id: index + 1, name, is_visible: true })),
    statuses: STATUSES.map((name, index) => ({
      id: index + 1,
      name,
      notifications: index === 3 ? '0' : '1',
    })),
  });
  const member = createRole(state, stored.id, 'Member', MEMBER_PERMISSIONS);
  const manager = createRole(state, stored.id, 'Manager', MANAGER_PERMISSIONS);
  for (const { name, permissions, editable } of FURTHER_ROLES)
    state.roles.update(createRole(state, stored.id, name, permissions), { editable });
  // Gives the company's roles its own founding time, so it has to follow the last `createRole`.
  for (const role of state.rolesByCompany.get(stored.id)) state.roles.update(role, { time: stored.created });
  const members = people.filter(({ name }) => namesOf(company).includes(name));
  // The set makes one group of a name that several members share.
  const groupIds = new Map(
    [...new Set(members.flatMap(({ groups }) => groups))].map((name) => [
      name,
      state.groups.add({ company_id: stored.id, name, description: '' }).id,
    ]),
  );
  // The member at index 2 of company 1 joined 397 days ago and gets extension 100 + 110 + 2 = 212.
  // For someone without groups the team is an empty string.
  for (const [index, { name, groups }] of members.entries()) {
    const isManager = name === company.manager;
    join(state, stored.id, ids.get(name)!, [isManager ? manager.id : member.id], {
      manager: isManager,
      time_joined: unixNow() - (399 - index) * DAY,
      group_ids: groups.map((group) => groupIds.get(group)!),
      attributes: { 1: groups[0] ?? '', 2: String(100 * stored.id + 110 + index) },
    });
  }
  return stored;
}

async function verifyContacts(state: State, keys: Map<string, OpenKeys>): Promise<void> {
  const [ownerName, contacts] = VERIFIED_CONTACTS;
  // The owner and every contact must have keys, as the lookups have no fallback.
  const owner = keys.get(ownerName)!;
  for (const name of contacts) {
    const { userId, fingerprint } = keys.get(name)!;
    state.verifiedKeys.put({
      id: `${owner.userId}/${userId}`,
      owner_id: owner.userId,
      user_id: userId,
      key_fingerprint: fingerprint,
      key_signature: await signUserKey(userId, fingerprint, owner.signingKey),
      time: unixNow() - 30 * DAY,
    });
  }
}
