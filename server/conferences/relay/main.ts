// A small stand-in for a LiveKit server, for trying conferences out on one machine. It decodes every track and
// encodes it again for each receiver, so it suits a handful of people.
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { json } from 'node:stream/consumers';
import { WebSocketServer } from 'ws';
import { type Credentials, readAdminToken, readToken } from '../access-token';
import { REMOVE_PARTICIPANT } from '../conference-server';
import { Room } from './room';

// A normal exit would crash in the native library.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));

const [credentials] = (await once(process, 'message')) as [Credentials];
const rooms = new Map<string, Room>();
/** Identities whose tokens count no more. */
const removed = new Set<string>();

function read({ url = '' }: IncomingMessage) {
  const [path, query] = url.split('?');
  const parameters = new URLSearchParams(query);
  const admission = readToken(parameters.get('access_token') ?? '', credentials);
  return {
    path,
    parameters,
    admission: admission && !removed.has(admission.identity) ? admission : undefined,
  };
}

/** Yields the status of the answer. */
async function removeParticipant(request: IncomingMessage): Promise<number> {
  const room = readAdminToken(request.headers.authorization?.replace('Bearer ', '') ?? '', credentials);
  if (!room) return 401;
  const { identity } = (await json(request)) as { identity: string };
  removed.add(identity);
  rooms.get(room)?.expel(identity);
  return 200;
}

// Not finding "/rtc/v1" makes the client fall back to "/rtc", with one peer connection for each direction.
const http = createServer(async (request, response) => {
  const { path, admission } = read(request);
  if (path === REMOVE_PARTICIPANT)
    return void response.writeHead(await removeParticipant(request).catch(() => 400)).end();
  const status = path !== '/rtc/validate' ? 404 : admission ? 200 : 401;
  response.writeHead(status, { 'Access-Control-Allow-Origin': '*' }).end();
});

new WebSocketServer({
  server: http,
  path: '/rtc',
  maxPayload: 1024 * 1024,
  verifyClient: ({ req }: { req: IncomingMessage }) => !!read(req).admission,
}).on('connection', (socket, request) => {
  socket.on('error', () => socket.terminate());
  const { parameters, admission } = read(request);
  if (!admission) return socket.terminate();
  const room = rooms.get(admission.room) ?? new Room(admission.room, credentials);
  rooms.set(admission.room, room);
  if (parameters.get('reconnect') === '1') room.resume(admission, socket);
  else room.join(admission, socket);
});

http.listen(0, '127.0.0.1', () => process.send?.((http.address() as AddressInfo).port));
