/*
 * Checks the analytics route on a started server with demo data. It adds four messages around
 * month borders at +09:00, then asks for the same three months with and without an organisation.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { placeOfChat } from '../chats/tables';
import { demoAccounts } from '../demo/demo';
import { startServer } from '../start';
import { Client } from '../testing';

const secondsOf = (time: string) => Date.parse(time) / 1000;

it("counts an organisation's own messages by the caller's months", async (test) => {
  const server = await startServer();
  test.after(() => server.close());
  const { state } = server;
  const lene = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
  // The id is dropped so that each copy is added as a new message.
  const { id: _, ...sample } = state.messages.find(({ kind }) => kind === 'message')!;
  // The first is one second too early for the period. The next two fall on either side of the
  // border between January and February, and the last shows up only in the figures of the whole
  // server.
  for (const [companyId, time] of [
    [1, '2019-12-31T23:59:59+09:00'],
    [1, '2020-01-31T23:59:59+09:00'],
    [1, '2020-02-01T00:00:00+09:00'],
    [2, '2020-02-10T00:00:00+09:00'],
  ] as const) {
    const chat = placeOfChat(state.channelsByCompany.first(companyId)!);
    state.messages.add({ ...sample, chat, sender_id: lene.user.id, time: secondsOf(time) });
  }
  const sentIn = async (scope: Record<string, number>) => {
    const [begin, end] = ['2020-01-01T00:00:00+09:00', '2020-03-31T23:59:59+09:00'].map(secondsOf);
    const { payload } = await lene.call('/server/analytics', { timespan: 'month', begin, end, ...scope });
    return payload.analytics.sent.map(({ number }: { number: number }) => number);
  };

  assert.deepEqual(await sentIn({ company_id: 1 }), [1, 1, 0]);
  assert.deepEqual(await sentIn({}), [1, 2, 0]);
});
