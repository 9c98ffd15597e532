import { expect, test } from '@playwright/test';
import { putMember } from '../../server/chats/membership';
import { join } from '../../server/company/create';
import { demoAccounts, fillQuickDemo } from '../../server/demo/demo';
import type { Fault } from '../../server/kernel/faults';
import type { ServerKeys } from '../../server/kernel/server-keys';
import { type ChatPlace, memberId } from '../../server/chats/tables';
import { type RunningServer, startServer } from '../../server/start';
import { createUser } from '../../server/people/create';
import type { State } from '../../server/kernel/state';
import { HeadlessClient } from '../support/headless-client';

const [lene] = demoAccounts;
const MEMBERS = 237;
const MESSAGES = 500;

let server: RunningServer;
let crowded: number;

/** The demo organisation with a channel of many members, the user among them. */
async function fillCrowd(state: State, keys: ServerKeys): Promise<void> {
  await fillQuickDemo(state, keys);
  const owner = state.users.find(({ email }) => email === lene.email)!;
  const { id: _id, ...template } = state.channels.find(({ type }) => type === 'public')!;
  const channel = state.channels.add({ ...template, name: 'everybody', unique_identifier: 'everybody' });
  crowded = channel.id;
  putMember(state, channel, owner.id);
  for (let number = 1; number <= MEMBERS; number++) {
    const name = {
      first_name: `Guest ${number}`,
      last_name: 'Demo',
      email: `guest${number}@norrvik.example`,
    };
    const { id } = createUser(state, { ...name, password: owner.password });
    join(state, template.company_id, id, []);
    putMember(state, channel, id);
  }
}

test.beforeEach(async () => {
  server = await startServer({ seed: fillCrowd });
});
test.afterEach(() => server.close());

test('a session lists what there is, and pages through people and messages without losing one', async ({
  browser,
}) => {
  const client = await HeadlessClient.signIn(browser, server.url, lene);
  const lists = await client.call<Record<string, string[]>>('lists');
  const ilse = server.state.users.find(({ first_name }) => first_name === 'Ilse')!;
  expect(lists).toMatchObject({
    companies: expect.arrayContaining(['Norrvik Grid']),
    channels: expect.arrayContaining(['everybody']),
    conversations: expect.arrayContaining([expect.stringContaining('Mara')]),
    users: expect.arrayContaining([expect.stringContaining('Mara'), 'Guest 237 Demo']),
  });

  const ids = await client.call<number[]>('memberIds', crowded);
  expect(new Set(ids).size).toBe(MEMBERS);
  expect(ids).toHaveLength(MEMBERS);

  server.faults.isSparse = true;
  const chat = await client.call<ChatPlace>('converse', ilse.id);
  expect(server.state.chatMembers.get(memberId(chat, ilse.id))!.key).toBeTruthy();
  const texts = Array.from({ length: MESSAGES }, (_, at) => `line ${at + 1}`);
  await client.write(chat, texts);
  // The server adds a note of its own that the chat is encrypted.
  const stored = () => server.state.messages.all().filter((one) => one.chat === chat && one.text);
  await expect.poll(() => stored().length, { timeout: 240_000 }).toBe(MESSAGES);
  expect(stored().every(({ encrypted, text }) => encrypted && !text?.includes('line'))).toBe(true);
  expect(await client.call('wholeHistory', chat)).toEqual(['', ...texts]);
});

test('each failure is an error that the caller can see, and the log for support holds no secret', async ({
  browser,
}) => {
  const client = await HeadlessClient.signIn(browser, server.url, lene);
  const secrets = await client.call<string[]>('secrets', lene.email, lene.password);

  const faults: Fault[] = [
    { refuse: 'no_permission' },
    'lost answer',
    'gone',
    'wrong signature',
    'no signature',
    'html',
    'unavailable',
    'session rejected',
  ];
  for (const fault of faults) {
    server.faults.every('*', fault);
    const outcomes = await client.call<Record<string, string>>('outcomes', 'conversation/1');
    expect({ fault, outcomes }).toEqual({
      fault,
      outcomes: Object.fromEntries(Object.keys(outcomes).map((call) => [call, 'ApiError'])),
    });
  }

  const keys = server.state.chatMembers.all().flatMap(({ key }) => key ?? []);
  const log = () => client.call<string>('exportedLog');
  await expect.poll(log, { timeout: 60_000 }).toContain('/users/create_register_link');
  const text = await log();
  expect([lene.password, lene.keyPassword!, ...secrets, ...keys].filter((one) => text.includes(one))).toEqual(
    [],
  );
});
