/*
 * Puts the sending of messages under strain: the server refuses, delays, loses answers, drops the
 * push connection and restarts, while headless clients go on writing. Each test gets a fresh data
 * directory and server in two shared variables. What the server stored is compared with what the
 * clients read back, so that losses, duplicates, wrong order and readable text in the encrypted
 * chat all show.
 */
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, test } from '@playwright/test';
import { demoAccounts, fillQuickDemo } from '../../server/demo/demo';
import { type RunningServer, startServer } from '../../server/start';
import { HeadlessClient } from '../support/headless-client';

const [lene, mara] = demoAccounts;
/** Both belong to both chats. The conversation is encrypted, the channel is not. */
const CONVERSATION = 'conversation/1';
const CHANNEL = 'channel/1';

const texts = (word: string, count: number) => Array.from({ length: count }, (_, at) => `${word} ${at + 1}`);

let data: string;
/**
 * Replaced by a restart, so helpers read it when called and keep no copy.
 */
let server: RunningServer;

test.beforeEach(async () => {
  data = await mkdtemp(join(tmpdir(), 'sending-'));
  server = await startServer({ data, seed: fillQuickDemo });
});
test.afterEach(async () => {
  await server.close();
  await rm(data, { recursive: true });
});

/**
 * The port is read before closing and used again, so that signed-in clients find the server at the
 * same address. No seed is passed: the server goes on from the data directory.
 */
const restart = async () => {
  const port = Number(new URL(server.url).port);
  await server.close();
  server = await startServer({ data, port });
};
/** What the server stored of a chat since the start, as it holds it. */
const storedIn = (chat: string) =>
  server.state.messages
    .all()
    .filter((message) => message.chat === chat)
    .map(({ text }) => text);

test('messages written quickly arrive once, in order and readable, whatever the server does', async ({
  browser,
}) => {
  const [a, b] = await Promise.all(
    [lene, mara].map((account) => HeadlessClient.signIn(browser, server.url, account)),
  );
  const before = { [CONVERSATION]: storedIn(CONVERSATION).length, [CHANNEL]: storedIn(CHANNEL).length };

  // After a lost answer the message is stored although its sender hears nothing, so the repeated
  // sending must not store it twice.
  for (const fault of [{ refuse: 'try_again' }, { late: 1500 }, 'lost answer'] as const)
    server.faults.next('/message/send', fault);
  await a.write(CONVERSATION, texts('secret', 6));
  await a.write(CHANNEL, texts('open', 6));
  // Waits for at least three of the six, so that the connection breaks while messages are under
  // way.
  await expect.poll(() => storedIn(CHANNEL).length - before[CHANNEL]).toBeGreaterThan(2);
  server.faults.disconnectPush();
  await b.write(CONVERSATION, texts('answer', 3));
  server.faults.restorePush();
  await a.write(CONVERSATION, texts('late', 3));
  await restart();

  // The two writers may interleave, so order is demanded only among texts with the same word.
  const inConversation = (word: string) => async () =>
    (await b.history(CONVERSATION)).filter((text) => text.startsWith(word));
  for (const [word, count] of [
    ['secret', 6],
    ['answer', 3],
    ['late', 3],
  ] as const)
    await expect.poll(inConversation(word), { timeout: 60_000 }).toEqual(texts(word, count));
  await expect.poll(async () => (await b.history(CHANNEL)).slice(-6)).toEqual(texts('open', 6));
  // 6 secret, 3 answer and 3 late make 12; a message stored twice would make 13.
  expect(storedIn(CONVERSATION).length - before[CONVERSATION]).toBe(12);
  expect(storedIn(CHANNEL).length - before[CHANNEL]).toBe(6);
  expect(storedIn(CONVERSATION).join()).not.toMatch(/secret|answer|late/);
  expect(await a.pending(CONVERSATION)).toEqual([]);

  for (const chat of [CONVERSATION, CHANNEL]) {
    await a.write(chat, [`to ${chat}`]);
    await expect.poll(async () => (await b.received())[chat]?.at(-1)).toBe(`to ${chat}`);
  }
  expect((await b.received())[CONVERSATION].join()).not.toMatch(/open|channel/);
  expect((await b.received())[CHANNEL].join()).not.toMatch(/secret|late|conversation/);
});

test('what could not be sent is still there after a reload, and goes out only when asked', async ({
  browser,
}) => {
  const client = await HeadlessClient.signIn(browser, server.url, lene);
  const before = storedIn(CONVERSATION).length;
  // Only the first message meets the lost answer and is stored; the later ones find the server
  // unavailable.
  server.faults.next('/message/send', 'lost answer');
  server.faults.every('/message/send', 'unavailable');
  await client.write(CONVERSATION, ['arrived', 'first', 'second']);
  await expect.poll(() => storedIn(CONVERSATION).length).toBe(before + 1);
  await client.write(CHANNEL, ['elsewhere']);
  await client.reload();
  server.faults.clear();

  expect(await client.pending(CHANNEL)).toEqual([['elsewhere', true]]);
  expect(await client.pending(CONVERSATION)).toEqual([
    ['first', true],
    ['second', true],
  ]);
  // A new message does not take the waiting ones along; they follow it once they are resent.
  await client.write(CONVERSATION, ['new']);
  const last = async (count: number) => (await client.history(CONVERSATION)).slice(-count);
  await expect.poll(() => last(2)).toEqual(['arrived', 'new']);
  await client.resend(CONVERSATION);
  await expect.poll(() => last(4)).toEqual(['arrived', 'new', 'first', 'second']);
  await client.reload();
  expect(await client.pending(CONVERSATION)).toEqual([]);
  expect(await client.pending(CHANNEL)).toEqual([['elsewhere', true]]);
});
