import { once } from 'node:events';
import { readFile } from 'node:fs/promises';
import { createServer, type IncomingHttpHeaders, type IncomingMessage, type ServerResponse } from 'node:http';
import { type AddressInfo, createServer as createListener, type Socket } from 'node:net';
import { endianness } from 'node:os';
import type { Duplex } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import type { LocalFile, ProxyLogin } from '../desktop-runtime';
import { Upstream } from '../../upstream';

const LOOKS_FOR_OWNER = 10;
const ESTABLISHED = '01';
const OF_ONE_CONNECTION = /^(connection|keep-alive|proxy-.*)$/;
const passedOn = (headers: IncomingHttpHeaders) =>
  Object.fromEntries(Object.entries(headers).filter(([name]) => !OF_ONE_CONNECTION.test(name)));

/**
 * The proxy that the browser always talks to, as it takes its proxy at its start only. It answers local addresses
 * itself and hands all else to the upstream of the moment.
 */
export class Forwarder {
  askForLogin: () => ProxyLogin | undefined = () => undefined;
  upstream = new Upstream('', () => undefined);
  private readonly tunnels = new Set<Duplex>();

  /** `answerLocally` yields nothing for an address of the network. */
  constructor(private readonly answerLocally: (url: URL) => Promise<LocalFile> | undefined) {}

  /** Yields the port. */
  async listen(): Promise<number> {
    // A request that fails must look like a network failure to the page, not like an answer.
    const http = createServer({ keepAliveTimeout: 0, maxHeaderSize: 256 * 1024 })
      .on('request', (request, response) => this.forward(request, response).catch(() => response.destroy()))
      .on('connect', (request, socket) => this.tunnel(request, socket).catch(() => socket.destroy()));
    const listener = createListener({ noDelay: true, pauseOnConnect: true }, async (socket) => {
      socket.on('error', () => undefined);
      if (!(await isOfThisUser(socket))) return void socket.destroy();
      http.emit('connection', socket);
      socket.resume();
    });
    await once(listener.listen(0, '127.0.0.1').unref(), 'listening');
    return (listener.address() as AddressInfo).port;
  }

  setRule(rule: string): void {
    const isAnother = rule !== this.upstream.rule;
    // Also for the same rule: the login may be another.
    this.upstream = new Upstream(rule, () => this.askForLogin());
    if (isAnother) for (const tunnel of this.tunnels) tunnel.destroy();
  }

  private async forward(request: IncomingMessage, response: ServerResponse): Promise<void> {
    const url = new URL(request.url!);
    const local = await this.answerLocally(url);
    if (local) return void response.writeHead(local.status, local.headers).end(local.body);

    const abort = new AbortController();
    response.once('close', () => response.writableFinished || abort.abort());
    const outgoing = {
      method: request.method!,
      headers: passedOn(request.headers),
      body: request,
      signal: abort.signal,
      // Otherwise the browser repeats a form whose connection breaks before the answer.
      onProcessing: () => response.writeProcessing(),
    };
    const answer = await this.upstream.request(url, outgoing);
    await pipeline(answer, response.writeHead(answer.statusCode!, passedOn(answer.headers)));
  }

  private async tunnel(request: IncomingMessage, socket: Duplex): Promise<void> {
    this.tunnels.add(socket.once('close', () => this.tunnels.delete(socket)));
    const [, host, port] = /^\[?(.+?)\]?:(\d+)$/.exec(request.url!)!;
    const far = await this.upstream.tunnel(host, Number(port));
    try {
      socket.write('HTTP/1.1 200 Connection established\r\n\r\n');
      await Promise.all([pipeline(socket, far), pipeline(far, socket)]);
    } finally {
      far.destroy();
    }
  }
}

/** Anybody on this machine can reach the port, and would get out with this user's proxy login. */
async function isOfThisUser({ remoteAddress, remotePort, localPort }: Socket): Promise<boolean> {
  // From another loopback address, a stranger could use the same port as a connection of ours.
  if (remoteAddress !== '127.0.0.1') return false;
  const loopback = endianness() === 'LE' ? '0100007F' : '7F000001';
  const [near, far] = [localPort, remotePort].map(
    (port = 0) => `${loopback}:${port.toString(16).toUpperCase().padStart(4, '0')}`,
  );
  // The table is no snapshot: a row can be missed while other connections come and go.
  for (let look = 0; look < LOOKS_FOR_OWNER; look++) {
    const row = (await readFile('/proc/net/tcp', 'utf8').catch(() => ''))
      .split('\n')
      .map((line) => line.trim().split(/\s+/))
      .find(([, from, to, state]) => from === far && to === near && state === ESTABLISHED);
    if (row) return Number(row[7]) === process.getuid!();
  }
  return false;
}
