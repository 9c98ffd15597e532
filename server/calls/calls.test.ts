/*
 * Starts a real server with the demo accounts and checks whom signals reach, which status
 * reactions lead to, what stays unread and who can be called. Requests go through the paths,
 * signals through one socket for each client, and some results are read straight from the server's
 * state. All tests share the conversation of lene and mara and the calls left in it, so their
 * order matters.
 */
import assert from 'node:assert/strict';
import { after, before, it } from 'node:test';
import { io, type Socket } from 'socket.io-client';
import { memberIdsOf, memberOf, placeOf, placeOfChat } from '../chats/tables';
import { demoAccounts } from '../demo/demo';
import { type RunningServer, startServer } from '../start';
import { Client, silent } from '../testing';

let server: RunningServer;
/**
 * mara and marasPhone are two sign-ins of one account: they share a user id and are told apart by
 * device id.
 */
let lene: Client, mara: Client, marasPhone: Client, tobias: Client;
let conversationId: number;
const sockets = new Map<Client, Socket>();
/**
 * Every socket's listener adds to this list, and relay empties it after each signal.
 */
const heard: [Client, Record<string, unknown>][] = [];

async function connect(account: number): Promise<Client> {
  const client = await Client.signIn(server, demoAccounts[account].email, demoAccounts[account].password);
  const socket = io(server.url, { transports: ['websocket'], forceNew: true });
  const { user, deviceId, clientKey } = client;
  socket.emit('userid', { hidden_id: user.socket_id, device_id: deviceId, client_key: clientKey });
  socket.on('signal', (signal) => heard.push([client, signal]));
  // Waits until the server has answered on this socket, so that the userid sent before it has
  // arrived when a test begins.
  await socket.emitWithAck('heartbeat');
  sockets.set(client, socket);
  return client;
}

/**
 * The default is evaluated at each call, so it finds the mara that the setup assigns later.
 */
const create = (callee = mara) =>
  lene.call('/call/create', {
    ...{ type: 'audio', target: 'conversation', target_id: conversationId },
    ...{ callee_id: callee.user.id, verification: 'v' },
  });

/** Who gets a signal. An acknowledgement comes after all events before it. */
async function relay(from: Client, to: Client, fields: Record<string, unknown>) {
  // The given fields come last, so a test can replace the signal type or forge the sender.
  sockets.get(from)!.emit('signal', { toUserId: to.user.id, signalType: 'offer', ...fields });
  // The sender's acknowledgement shows that the server has handled the signal; those of all
  // sockets then show that whatever it passed on has arrived. Without both, an empty result could
  // just mean that the signal was still on its way.
  await sockets.get(from)!.emitWithAck('heartbeat');
  for (const socket of sockets.values()) await socket.emitWithAck('heartbeat');
  const signals = heard.splice(0);
  // Each relayed signal must bear the true sender, so forged fields are caught here in every case.
  for (const [, { fromUserId, deviceId }] of signals)
    assert.deepEqual([fromUserId, deviceId], [from.user.id, from.deviceId]);
  return new Set(signals.map(([client]) => client.deviceId));
}

before(async () => {
  server = await startServer({ log: silent });
  [lene, mara, marasPhone, tobias] = await Promise.all([0, 1, 1, 2].map(connect));
  // Both sides are sorted in the same way and joined to text, so the order of members does not
  // matter and a larger conversation cannot match.
  const pair = String([lene.user.id, mara.user.id].sort());
  const { state } = server;
  conversationId = state.conversations.find(
    (one) => String(memberIdsOf(state, placeOfChat(one)).sort()) === pair,
  )!.id;
});
after(() => {
  for (const socket of sockets.values()) socket.close();
  return server.close();
});

it('relays signals between the parties of an open call only, under the true sender', async () => {
  const call_id = (await create()).payload.call.id;
  const expectRelay = async (from: Client, to: Client, fields: object, receivers: Client[]) =>
    assert.deepEqual(
      await relay(from, to, { call_id, ...fields }),
      new Set(receivers.map(({ deviceId }) => deviceId)),
    );
  await expectRelay(lene, mara, { fromUserId: tobias.user.id, deviceId: 'forged' }, [mara, marasPhone]);
  // A signal to oneself reaches the other devices of the user, but not the one that sent it.
  await expectRelay(mara, mara, { signalType: 'accept' }, [marasPhone]);
  await expectRelay(tobias, mara, { fromUserId: lene.user.id }, []);
  await expectRelay(lene, tobias, {}, []);
  await expectRelay(lene, mara, { call_id: undefined }, []);
  await lene.call('/call/react', { call_id, reaction: 'hangup' });
  await expectRelay(lene, mara, {}, []);
  // The call is canceled by now, so the offer above is dropped, while "quit" still passes as a
  // parting signal.
  await expectRelay(mara, lene, { signalType: 'quit' }, [lene]);
});

// Each case gives the final status and then the reactions in order. In the third, mara's accept
// leads to "accepted", lene's hangup to "ended", and mara's later hangup changes nothing. An
// accept by the caller is refused, so that call stays "created".
it('keeps the status that the reactions lead to', async () => {
  // prettier-ignore
  const cases: [string, ...[Client, string][]][] = [
    ['accepted', [mara, 'accept'], [mara, 'accept']],
    ['created', [lene, 'accept']],
    ['ended', [mara, 'accept'], [lene, 'hangup'], [mara, 'hangup']],
    ['canceled', [lene, 'hangup'], [mara, 'accept']],
    ['declined', [mara, 'hangup']],
    ['declined', [lene, 'decline']],
  ];
  for (const [status, ...reactions] of cases) {
    const call_id = (await create()).payload.call.id;
    for (const [client, reaction] of reactions) await client.call('/call/react', { call_id, reaction });
    assert.equal((await mara.call('/call/get', { call_id })).payload.call.status, status);
  }
});

it('leaves the callee a line to read of each call that they neither took nor declined', async () => {
  const place = placeOf('conversation', conversationId);
  const { state } = server;
  // Counts mara's unread "call_start" lines over all calls, so the numbers carry over between
  // cases. Her accept clears the earlier ones, two calls that she misses then make 1 and 2, and
  // her own hangup brings the count back to 0.
  const missed = () =>
    state.unreadByMember
      .get(memberOf(state, place, mara.user.id)!.id)
      .filter(({ message_id }) => state.messages.get(message_id)!.kind === 'call_start').length;
  // prettier-ignore
  const cases: [string, number, ...[Client, string][]][] = [
    ['taken', 0, [mara, 'accept'], [lene, 'hangup']],
    ['given up', 1, [lene, 'hangup'], [mara, 'hangup']],
    ['while busy', 2, [lene, 'decline']],
    ['declined', 0, [mara, 'hangup']],
  ];
  for (const [name, count, ...reactions] of cases) {
    const call_id = (await create()).payload.call.id;
    for (const [client, reaction] of reactions) await client.call('/call/react', { call_id, reaction });
    assert.equal(missed(), count, name);
    // Newest first. Accepting adds no line, so a call that was taken also leaves just its start
    // and its end.
    const [last, first] = state.messagesByChat.get(place).slice(-2).reverse();
    assert.deepEqual([first.kind, last.kind], ['call_start', 'call_ended'], name);
  }
});

it('calls nobody outside the conversation, and nobody who wants no calls', async () => {
  // tobias is not a member of the conversation, and lene is the caller herself.
  for (const callee of [tobias, lene])
    assert.equal((await create(callee)).status.short_message, 'no_permission');
  // Nothing turns this back on, so a test that needs to call mara has to come before this one.
  await mara.call('/account/toggle_allows_voip_calls', { status: false });
  assert.equal((await create()).status.message, 'callee does not want voip calls');
});
