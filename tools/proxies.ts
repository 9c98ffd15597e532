/*
 * Runs two small proxies for tests, one for HTTP that asks for a login and one for SOCKS5 that
 * does not. Both listen on a free local port and resolve to that port with a list that grows as
 * they let connections through. Neither the servers nor the sockets they accept keep the process
 * alive, so a test need not close them.
 */
import { once } from 'node:events';
import { createServer, type IncomingMessage, request as send } from 'node:http';
import { type AddressInfo, connect, createServer as createListener, type Server } from 'node:net';
import type { Duplex } from 'node:stream';

export interface TestProxy {
  port: string;
  /** The addresses that it let through. */
  seen: string[];
}

async function listen(server: Server, seen: string[]): Promise<TestProxy> {
  // Without a listener, an error on a socket, such as a reset by the client, would be thrown and
  // end the process.
  server.on('connection', (socket) => socket.unref().on('error', () => undefined));
  await once(server.listen(0, '127.0.0.1').unref(), 'listening');
  return { port: String((server.address() as AddressInfo).port), seen };
}

function join(near: Duplex, port: number): void {
  // Ties the two ends together: if the far side fails, the near one is destroyed, and when the
  // near one closes, the far one goes too.
  const far = connect(port, '127.0.0.1').on('error', () => near.destroy());
  near
    .on('close', () => far.destroy())
    .pipe(far)
    .pipe(near);
}

export function httpProxy(login: string): Promise<TestProxy> {
  const seen: string[] = [];
  // push() returns the new length, which is at least 1, so the comparison is true and the address
  // is noted only after the login has matched.
  const admits = ({ headers, url }: IncomingMessage) =>
    headers['proxy-authorization'] === `Basic ${btoa(login)}` && seen.push(url!) > 0;
  const server = createServer((request, response) => {
    if (!admits(request)) return void response.writeHead(407, { 'Proxy-Authenticate': 'Basic' }).end();
    const { url, method, headers } = request;
    request
      .pipe(
        send(url!, { method, headers }, (answer) =>
          answer.pipe(response.writeHead(answer.statusCode!, answer.headers)),
        ),
      )
      .on('error', () => response.destroy());
  }).on('connect', (request, socket) => {
    if (!admits(request)) return void socket.end('HTTP/1.1 407 Login\r\n\r\n');
    socket.write('HTTP/1.1 200 OK\r\n\r\n');
    join(socket, Number(request.url!.split(':')[1]));
  });
  return listen(server, seen);
}

/** Without a login. It notes ports, and leads to this machine only. */
export function socksProxy(): Promise<TestProxy> {
  const seen: string[] = [];
  const server = createListener((socket) =>
    socket.once('data', () => {
      // Version 5, no authentication, whatever the greeting offered.
      socket.write(Uint8Array.of(5, 0));
      socket.once('data', (wish) => {
        // The port is the last two bytes of the request, high byte first, whatever kind of address
        // stands before it: 0x01 0xBB is 443.
        const port = wish.readUInt16BE(wish.length - 2);
        seen.push(String(port));
        socket.write(Uint8Array.of(5, 0, 0, 1, 0, 0, 0, 0, 0, 0));
        join(socket, port);
      });
    }),
  );
  return listen(server, seen);
}
