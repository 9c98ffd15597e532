// A small stand-in for a LiveKit server, for trying conferences out on one machine. It decodes every track and
// encodes it again for each receiver, so it suits a handful of people.
import { once } from 'node:events';
import { createServer, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { WebSocketServer } from 'ws';
import { type Credentials, readToken } from '../access-token';
import { Room } from './room';

// A normal exit would crash in the native library.
process.on('disconnect', () => process.kill(process.pid, 'SIGKILL'));

const [credentials] = (await once(process, 'message')) as [Credentials];
const rooms = new Map<string, Room>();

function read({ url = '' }: IncomingMessage) {
  const [path, query] = url.split('?');
  const parameters = new URLSearchParams(query);
  return { path, parameters, admission: readToken(parameters.get('access_token') ?? '', credentials) };
}

// Not finding "/rtc/v1" makes the client fall back to "/rtc", with one peer connection for each direction.
const http = createServer((request, response) => {
  const { path, admission } = read(request);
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
