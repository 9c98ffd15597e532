import { once } from 'node:events';
import http, { type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import https from 'node:https';
import { connect, isIP, type Socket } from 'node:net';
import type { Duplex, Readable } from 'node:stream';
import { buffer } from 'node:stream/consumers';
import tls from 'node:tls';
import type { ProxyLogin } from './runtime/desktop-runtime';

const LOGIN_REQUIRED = 407;

export interface Outgoing {
  method: string;
  headers: OutgoingHttpHeaders;
  body: Buffer | Readable;
  signal?: AbortSignal;
  /** The server has the whole request and works on it. */
  onProcessing?: () => void;
}

class LoginRequired extends Error {
  override message = 'The proxy wants another login.';
}

const hostOf = ({ hostname }: URL) => hostname.replace(/^\[|\]$/g, '');
const basic = (login?: ProxyLogin) =>
  login && {
    'Proxy-Authorization': `Basic ${Buffer.from(`${login.user}:${login.pass}`).toString('base64')}`,
  };

/** Only newer runtimes have them. */
interface Authorities {
  getCACertificates?(from: 'default' | 'system'): string[];
  setDefaultCACertificates?(certificates: string[]): void;
}

let trustsInstalled = false;

/** An organisation may install an authority of its own on its computers. Reading them all would hold up the start. */
function trustInstalledAuthorities(): void {
  if (trustsInstalled) return;
  trustsInstalled = true;
  const { getCACertificates: list, setDefaultCACertificates: trust } = tls as Authorities;
  if (list) trust?.([...list('default'), ...list('system')]);
}

/** One way into the network: direct, or through one HTTP or SOCKS proxy. */
export class Upstream {
  private readonly proxy?: { scheme: string; host: string; port: number };
  private login?: ProxyLogin;

  /** An empty rule is a direct connection. */
  constructor(
    readonly rule: string,
    private readonly askForLogin: () => ProxyLogin | undefined,
  ) {
    if (!rule) return;
    const [, scheme = 'http', host, port] =
      /^(?:(socks[45]):\/\/)?\[?([\w.:-]+)\]?:(\d{1,5})$/.exec(rule) ?? [];
    if (!host || Number(port) > 65535) throw new Error(`"${rule}" names no proxy.`);
    this.proxy = { scheme, host, port: Number(port) };
  }

  async tunnel(host: string, port: number): Promise<Duplex> {
    const { proxy } = this;
    if (!proxy) {
      const socket = connect({ host, port, noDelay: true });
      await once(socket, 'connect');
      return socket;
    }
    return this.withLogin((login) =>
      proxy.scheme === 'http' ? this.httpTunnel(host, port, login) : this.socksTunnel(host, port, login),
    );
  }

  async request(url: URL, { body, onProcessing, ...options }: Outgoing): Promise<IncomingMessage> {
    const isSecure = url.protocol === 'https:';
    const client = isSecure ? https : http;
    if (isSecure) trustInstalledAuthorities();
    const send = (request: http.ClientRequest, content: Buffer | Readable) =>
      answerTo(onProcessing ? request.on('information', onProcessing) : request, content);
    if (!this.proxy) return send(client.request(url, options), body);

    const headers = { ...options.headers, host: url.host };
    if (isSecure || this.proxy.scheme !== 'http') {
      const host = hostOf(url);
      const socket = await this.tunnel(host, Number(url.port) || (isSecure ? 443 : 80));
      const line = isSecure
        ? tls.connect({ socket, host, servername: isIP(host) ? undefined : host })
        : socket;
      return send(client.request(url, { ...options, headers, createConnection: () => line as Socket }), body);
    }

    // Kept whole, since a proxy that wants a login gets it a second time.
    const bytes = Buffer.isBuffer(body) ? body : await buffer(body);
    const { host, port } = this.proxy;
    return this.withLogin(async (login) => {
      const request = http.request({
        ...options,
        host,
        port,
        path: url.href,
        headers: { ...headers, ...basic(login) },
      });
      const answer = await send(request, bytes);
      if (answer.statusCode !== LOGIN_REQUIRED) return answer;
      answer.destroy();
      throw new LoginRequired();
    });
  }

  private async withLogin<T>(attempt: (login?: ProxyLogin) => Promise<T>): Promise<T> {
    for (;;) {
      const { login } = this;
      try {
        return await attempt(login);
      } catch (error) {
        if (!(error instanceof LoginRequired)) throw error;
        // Of many requests that are refused together, only the first asks.
        if (this.login === login) this.login = this.askForLogin();
        if (!this.login) throw error;
      }
    }
  }

  private async httpTunnel(host: string, port: number, login?: ProxyLogin): Promise<Duplex> {
    const path = `${isIP(host) === 6 ? `[${host}]` : host}:${port}`;
    const headers = { host: path, ...basic(login) };
    const request = http.request({
      host: this.proxy!.host,
      port: this.proxy!.port,
      method: 'CONNECT',
      path,
      headers,
      agent: false,
    });
    const [{ statusCode }, socket, head] = (await once(request.end(), 'connect')) as [
      IncomingMessage,
      Duplex,
      Buffer,
    ];
    if (statusCode === 200) {
      if (head.length) socket.unshift(head);
      return socket;
    }
    socket.destroy();
    throw statusCode === LOGIN_REQUIRED ? new LoginRequired() : new Error(`The proxy answers ${statusCode}.`);
  }

  private async socksTunnel(host: string, port: number, login?: ProxyLogin): Promise<Duplex> {
    const { SocksClient } = await import('socks');
    const { scheme, ...address } = this.proxy!;
    const proxy = {
      ...address,
      type: scheme === 'socks4' ? (4 as const) : (5 as const),
      userId: login?.user,
      password: login?.pass,
    };
    try {
      return (await SocksClient.createConnection({ command: 'connect', proxy, destination: { host, port } }))
        .socket;
    } catch (error) {
      throw /authentication/i.test(String(error)) ? new LoginRequired() : error;
    }
  }
}

function answerTo(request: http.ClientRequest, body: Buffer | Readable): Promise<IncomingMessage> {
  if (Buffer.isBuffer(body)) request.end(body);
  else body.pipe(request);
  return new Promise((resolve, reject) => request.on('response', resolve).on('error', reject));
}
