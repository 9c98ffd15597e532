import assert from 'node:assert/strict';
import { once } from 'node:events';
import { after, before, it } from 'node:test';
import { SignalRequest, SignalResponse } from '@livekit/protocol';
import { WebSocket } from 'ws';
import { demoAccounts } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { createUser } from '../people/create';
import { type RunningServer, startServer } from '../start';
import { Client, silent } from '../testing';
import { readToken, signToken, TOKEN_SECONDS } from './access-token';
import { ConferenceServer } from './conference-server';

const external = { url: 'wss://conferences.example', key: 'key', secret: 'secret' };

let server: RunningServer;
let lene: Client, mara: Client, tobias: Client;

before(async () => {
  server = await startServer({ log: silent, conferenceEndpoint: external });
  [lene, mara, tobias] = await Promise.all(
    demoAccounts.slice(0, 3).map(({ email, password }) => Client.signIn(server, email, password)),
  );
});
after(() => server.close());

it('admits members, and others for as long as a member’s invitation lasts', async () => {
  const { state } = server;
  const chat_id = state.channels.find(({ name }) => name === 'control-room')!.id;
  const create = (client: Client) =>
    client.call('/conference/create', { chat_id, chat_type: 'channel', encryption_type: 'none' });
  const roomOf = async (client: Client) =>
    readToken((await create(client)).payload?.access_token ?? '', external)?.room;
  const { id: room_id, name, room_url } = (await create(lene)).payload.conference_room;
  const invite = (client: Client, ...ids: number[]) =>
    client.call('/conference/invite', { room_id, user_ids: JSON.stringify(ids) });
  const { room } = state.conferences.get(room_id)!;
  assert.deepEqual([name, room_url], ['#control-room', external.url]);
  assert.deepEqual([await roomOf(mara), await roomOf(tobias)], [room, undefined]);

  const stranger = createUser(state, {
    first_name: 'No',
    last_name: 'One',
    email: 'no@one.example',
    password: '',
  });
  assert.equal((await invite(lene, tobias.user.id, stranger.id)).status.short_message, 'no_permission');
  assert.equal(await roomOf(tobias), undefined);

  const { invite_url } = (await invite(lene, tobias.user.id)).payload;
  assert.equal(invite_url, `${server.url}/#/conference/channel/${chat_id}`);
  assert.equal(await roomOf(tobias), room);
  // A guest could otherwise renew their own invitation for ever.
  assert.equal((await invite(tobias, tobias.user.id)).status.short_message, 'no_permission');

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
  const next = (socket: WebSocket, wanted: string) =>
    new Promise<any>((resolve) =>
      socket.on('message', (frame: Buffer) => {
        const { message } = SignalResponse.fromBinary(frame);
        if (message.case === wanted) resolve(message.value);
      }),
    );
  const tokenOf = (name: string, room = 'one') => signToken({ identity: name, name, room }, endpoint);
  const othersSeenBy = async (token: string) =>
    (await next(open(token), 'join')).otherParticipants.map(({ name }: { name: string }) => name);

  const ada = { identity: 'Ada', name: 'Ada', room: 'one' };
  for (const token of ['', signToken(ada, external), signToken(ada, endpoint, unixNow() - TOKEN_SECONDS)])
    assert.match(String(await once(open(token), 'error')), /401/);

  const first = open(tokenOf('Ada'));
  await next(first, 'join');
  assert.deepEqual(await othersSeenBy(tokenOf('Eve', 'two')), []);
  first.terminate();
  const second = open(tokenOf('Ada'), '&reconnect=1');
  await next(second, 'reconnect');
  assert.deepEqual(await othersSeenBy(tokenOf('Ben')), ['Ada']);
  second.send(new SignalRequest({ message: { case: 'leave', value: {} } }).toBinary());
  await once(second, 'close');
  assert.deepEqual(await othersSeenBy(tokenOf('Cy')), ['Ben']);
});
