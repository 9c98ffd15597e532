/*
 * Checks who gets into conferences and who is put out again, on real servers started for the
 * purpose. The first test asks for tokens through the API and reads them locally with the shared
 * secret. The other two open WebSockets to a relay and watch the LiveKit messages that come back.
 * The accounts signed in at the start serve the first test only; the last one starts its own
 * server so that its conferences run on a relay.
 */
import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, it } from 'node:test';
import { DisconnectReason, SignalRequest, SignalResponse } from '@livekit/protocol';
import { WebSocket } from 'ws';
import { dismiss } from '../chats/membership';
import { demoAccounts } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { createUser } from '../people/create';
import { type RunningServer, startServer } from '../start';
import { Client, silent } from '../testing';
import { currentMemberships } from '../company/tables';
import { readToken, signToken, TOKEN_SECONDS } from './access-token';
import { ConferenceServer, REMOVE_PARTICIPANT } from './conference-server';
import { reviewSeats } from './seats';

/**
 * Signing and reading tokens needs only the key and the secret, so the first test can check
 * admission without connecting to this address.
 */
const external = { url: 'wss://conferences.example', key: 'key', secret: 'secret' };

let server: RunningServer;
let lene: Client, mara: Client, tobias: Client;
/**
 * Collects every line that the server logs, mails among them, so a test empties it before
 * counting.
 */
const mails: string[] = [];

before(async () => {
  server = await startServer({ log: (line) => mails.push(line), conferenceEndpoint: external });
  [lene, mara, tobias] = await Promise.all(
    demoAccounts.slice(0, 3).map(({ email, password }) => Client.signIn(server, email, password)),
  );
});
after(() => server.close());

/**
 * Resolves with the first message of the wanted kind that arrives after the call and passes over
 * others. An earlier message is missed, so it has to be called before the awaited one can come. It
 * never rejects.
 */
const next = (socket: WebSocket, wanted: string) =>
  new Promise<any>((resolve) =>
    socket.on('message', (frame: Buffer) => {
      const { message } = SignalResponse.fromBinary(frame);
      if (message.case === wanted) resolve(message.value);
    }),
  );

it('admits members, and others for as long as a member’s invitation lasts', async () => {
  const { state } = server;
  const chat_id = state.channels.find(({ name }) => name === 'control-room')!.id;
  const create = (client: Client) =>
    client.call('/conference/create', { chat_id, chat_type: 'channel', encryption_type: 'none' });
  // A refused call has no token; the empty string then fails the signature check in readToken, and
  // the room is undefined.
  const roomOf = async (client: Client) =>
    readToken((await create(client)).payload?.access_token ?? '', external)?.room;
  const { id: room_id, name, room_url } = (await create(lene)).payload.conference_room;
  const invite = (client: Client, ...ids: number[]) =>
    client.call('/conference/invite', { room_id, user_ids: JSON.stringify(ids) });
  const { room } = state.conferences.get(room_id)!;
  assert.deepEqual([name, room_url], ['#control-room', external.url]);
  // Mara is admitted to Lene's room as a member, while Tobias, not yet invited, gets no token.
  assert.deepEqual([await roomOf(mara), await roomOf(tobias)], [room, undefined]);

  const stranger = createUser(state, {
    first_name: 'No',
    last_name: 'One',
    email: 'no@one.example',
    password: '',
  });
  // One person who cannot be invited makes the whole request fail: Tobias, named in the same call,
  // still gets no token afterwards.
  assert.equal((await invite(lene, tobias.user.id, stranger.id)).status.short_message, 'no_permission');
  assert.equal(await roomOf(tobias), undefined);

  // A group that keeps its members to itself holds for conferences, too.
  const memberships = currentMemberships(state, tobias.user.id);
  // One closed group for each of Tobias's organisations, so that none is left through which Lene
  // could still reach him. His former groups are noted first and put back after the refusal.
  const limits = memberships.map(({ company_id }) =>
    state.groups.add({ company_id, name: 'Closed', description: '', limit_communication: true }),
  );
  const groups = memberships.map(({ group_ids }) => group_ids);
  memberships.forEach(({ id }, at) =>
    state.memberships.update(state.memberships.get(id)!, { group_ids: [limits[at].id] }),
  );
  assert.equal((await invite(lene, tobias.user.id)).status.short_message, 'no_permission');
  memberships.forEach(({ id }, at) =>
    state.memberships.update(state.memberships.get(id)!, { group_ids: groups[at] }),
  );

  mails.length = 0;
  const { invite_url } = (await invite(lene, tobias.user.id)).payload;
  assert.equal(invite_url, `${server.url}/#/conference/channel/${chat_id}`);
  // A client that missed the answer asks again.
  await invite(lene, tobias.user.id, lene.user.id);
  // One mail for two requests: repeating Tobias's invitation sends no second one, and Lene's
  // invitation of herself sends none.
  assert.equal(mails.length, 1);
  assert.ok(
    mails[0].startsWith(`Mail to ${demoAccounts[2].email}: `) && mails[0].includes(invite_url),
    mails[0],
  );
  assert.equal(await roomOf(tobias), room);
  // A guest could otherwise renew their own invitation for ever.
  assert.equal((await invite(tobias, tobias.user.id)).status.short_message, 'no_permission');

  // Ends the invitation without waiting: openInvitations wants expires_at to be later than now, so
  // an equal second is already over.
  const invitations = [{ user_id: tobias.user.id, expires_at: unixNow() }];
  state.conferences.update(state.conferences.get(room_id)!, { invitations });
  assert.equal(await roomOf(tobias), undefined);
});

it('lets only valid tokens onto the relay, keeps rooms apart and gives a broken socket its seat back', async (t) => {
  const relay = new ConferenceServer();
  t.after(() => relay.stopRelay());
  const endpoint = await relay.endpoint();
  const open = (token: string, query = '') =>
    new WebSocket(`${endpoint.url}/rtc?access_token=${token}${query}`).on('error', silent);
  // The name doubles as the identity, so two tokens for Ada stand for the same participant.
  const tokenOf = (name: string, room = 'one') => signToken({ identity: name, name, room }, endpoint);
  const othersSeenBy = async (token: string) =>
    (await next(open(token), 'join')).otherParticipants.map(({ name }: { name: string }) => name);

  const ada = { identity: 'Ada', name: 'Ada', room: 'one' };
  // Three tokens that must fail: none at all, one signed with another secret, and an expired one.
  // The last is signed as if 600 seconds ago and lives for 600, so its exp equals now, which
  // readToken no longer accepts.
  for (const token of ['', signToken(ada, external), signToken(ada, endpoint, unixNow() - TOKEN_SECONDS)])
    assert.match(String(await once(open(token), 'error')), /401/);

  const first = open(tokenOf('Ada'));
  await next(first, 'join');
  // Ada is connected in room one at this moment, yet Eve in room two sees nobody.
  assert.deepEqual(await othersSeenBy(tokenOf('Eve', 'two')), []);
  // Cuts the connection without a closing handshake or a leave message, as a network failure
  // would.
  first.terminate();
  // The answer is reconnect instead of join, which shows that the relay resumed Ada's seat.
  const second = open(tokenOf('Ada'), '&reconnect=1');
  await next(second, 'reconnect');
  // Ada appears once, so the broken connection has left no second seat behind.
  assert.deepEqual(await othersSeenBy(tokenOf('Ben')), ['Ada']);
  second.send(new SignalRequest({ message: { case: 'leave', value: {} } }).toBinary());
  await once(second, 'close');
  // After a proper leave Ada's seat is gone at once. Ben is still there because othersSeenBy
  // leaves its sockets open.
  assert.deepEqual(await othersSeenBy(tokenOf('Cy')), ['Ben']);
});

it('takes out whoever loses access, and their token lets them in no more', async (t) => {
  const own = await startServer({ log: silent });
  t.after(() => own.close());
  const { state } = own;
  const channel = state.channels.find(({ name }) => name === 'control-room')!;
  const form = { chat_id: channel.id, chat_type: 'channel', encryption_type: 'none' };
  // The order matters, since both rounds use the same account: after signing out it can sign in
  // again, but after its dismissal from the channel it could not enter for another round.
  const losses: Record<string, (client: Client) => unknown> = {
    'signed out': (client) => client.call('/auth/logout'),
    'removed from the channel': ({ user }) => dismiss(own, channel, user.id),
  };
  // Returns open as well, so that a test can try the same token again after the loss.
  async function enter({ email, password }: (typeof demoAccounts)[number]) {
    const client = await Client.signIn(own, email, password);
    const { conference_room: room, access_token: token } = (await client.call('/conference/create', form))
      .payload;
    const open = () => new WebSocket(`${room.room_url}/rtc?access_token=${token}`).on('error', silent);
    const socket = open();
    await next(socket, 'join');
    return { client, room, token, open, socket };
  }

  const host = await enter(demoAccounts[0]);
  const headers = { Authorization: `Bearer ${host.token}` };
  const address = host.room.room_url.replace('ws', 'http') + REMOVE_PARTICIPANT;
  // The host's own token lets its bearer join but lacks roomAdmin, so it cannot be used to remove
  // participants.
  assert.equal((await fetch(address, { method: 'POST', headers, body: '{}' })).status, 401);

  for (const [loss, lose] of Object.entries(losses)) {
    const { client, room, open, socket } = await enter(demoAccounts[1]);
    // Inviting oneself beforehand is no way around it.
    await client.call('/conference/invite', { room_id: room.id, user_ids: `[${client.user.id}]` });
    // Starts listening before the loss, because the leave message may arrive while the next steps
    // are still running.
    const left = next(socket, 'leave');
    await lose(client);
    // Awaiting the review here makes the following checks independent of when the server would run
    // it by itself.
    await reviewSeats(state);
    // The remaining seat is the host's.
    assert.equal(state.conferenceSeats.size, 1, loss);
    assert.equal((await left).reason, DisconnectReason.PARTICIPANT_REMOVED);
    // The token is the one that worked a moment ago and its 600 seconds are not over, so the
    // refusal comes from the lost access and not from expiry.
    assert.match(String(await once(open(), 'error')), /401/);
    assert.equal((await client.call('/conference/create', form)).payload?.access_token, undefined, loss);
  }
  // Neither removal has touched the host's connection in the same room.
  assert.equal(host.socket.readyState, WebSocket.OPEN);
});
