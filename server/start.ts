import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import { fileURLToPath } from 'node:url';
import { noteUse } from './auth/sign-in';
import type { TurnServerJson } from '../client/base/protocol/calls';
import { requireMembership } from './company/access';
import { type ConferenceEndpoint, ConferenceServer } from './conferences/conference-server';
import { watchSeats } from './conferences/seats';
import { fillDemo, fillQuickDemo } from './demo/demo';
import * as allDomains from './domains';
import { Dialect } from './kernel/dialect';
import { createState, findRoute } from './kernel/domain';
import { Faults } from './kernel/faults';
import { answerCall, mailPrinter, respond, type Api } from './kernel/http';
import { Lies } from './kernel/lies';
import { LOCAL_ORIGIN, Push, type PushHooks } from './kernel/push';
import { ServerKeys } from './kernel/server-keys';
import type { State } from './kernel/state';
import { InUse, Store } from './kernel/store';
import { watchExpiries } from './notifications/expiry-notices';
import { Page, type PageSettings } from './page';
import { announceDevice, announcePresence } from './people/presence';

const domains = Object.values(allDomains);
const PAGE_FOLDER = fileURLToPath(new URL('../dist/client', import.meta.url));

export type Seed = (state: State, keys: ServerKeys) => void | Promise<void>;

export interface ServerOptions {
  /** The data folder; null (the default) keeps everything in memory. */
  data?: string | null;
  /** 0 (the default) takes any free port. */
  port?: number;
  /** Who can reach it: by default this machine alone, since everybody knows the passwords of the demo accounts. */
  host?: string;
  /** What fills an empty state. By default the demo organisation, in memory with ready-made keys to be quick. */
  seed?: Seed;
  settings?: PageSettings;
  /** The relay for calls between networks that cannot reach each other. */
  turnServer?: TurnServerJson;
  /** A LiveKit server. Without one, conferences use a small relay that only this machine reaches. */
  conferenceEndpoint?: ConferenceEndpoint;
  /** Where refused forms, unknown paths and failures are logged; the console by default. */
  log?: (line: string) => void;
}

export interface RunningServer {
  url: string;
  state: State;
  keys: ServerKeys;
  push: Push;
  faults: Faults;
  lies: Lies;
  dialect: Dialect;
  close(): Promise<void>;
}

/** Starts the page, the API and the push connection at one address. */
export async function startServer(options: ServerOptions = {}): Promise<RunningServer> {
  const { data = null, port = 0, host = '127.0.0.1', log: print = console.warn } = options;
  // A terminal would obey control characters, and anybody can send some.
  const log = (line: string) => print(line.replace(/(?![\n\t])\p{Cc}/gu, ''));
  const { store, state, keys } =
    data === null && !options.seed ? await copyQuickDemo() : await openState(data, options.seed);
  if (options.turnServer) state.turnServer = options.turnServer;
  if (options.conferenceEndpoint) state.conferenceServer = new ConferenceServer(options.conferenceEndpoint);

  const http = createServer((request, response) => {
    answer(request, response).catch((error: unknown) => {
      log(String(error));
      if (!response.headersSent) respond(response, 500, 'text/plain', 'Internal Server Error');
    });
  });
  // A client that was busy for a while would otherwise send its next call into a connection that is just closing.
  http.keepAliveTimeout = 60_000;
  const lies = new Lies();
  const dialect = new Dialect();
  const hooks: PushHooks = {
    userChanged: (...change) => announcePresence(state, ...change),
    deviceChanged: (...change) => announceDevice(state, ...change),
    settle: () => store.flush(),
    log,
  };
  const push = new Push(http, state, hooks, lies, dialect);
  const faults = new Faults(push);
  const admit: Api['admit'] = (path, { user, device }) => {
    requireMembership({ state, user }, path);
    noteUse({ state, push }, path, device);
  };
  const api: Api = { state, push, keys, store, faults, lies, dialect, log, admit };
  const page = new Page(PAGE_FOLDER, keys, options.settings);

  async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
    // In the log, a line break would begin what looks like a line of the server's own.
    const path = decodeURIComponent(new URL(request.url ?? '/', 'http://localhost').pathname).replace(
      /\p{Cc}+/gu,
      ' ',
    );
    const { origin = '' } = request.headers;
    const route = findRoute(domains, request.method ?? '', path);
    const isAsset = !route && ['GET', 'HEAD'].includes(request.method ?? '');
    if (!isAsset) response.setHeader('Vary', 'Origin');
    if (isAsset || LOCAL_ORIGIN.test(origin))
      response.setHeader('Access-Control-Allow-Origin', isAsset ? '*' : origin);
    response.setHeader('X-Content-Type-Options', 'nosniff');
    if (request.method === 'OPTIONS') {
      response.setHeader('Access-Control-Allow-Headers', '*');
      response.writeHead(204).end();
    } else if (route) await route.answer(api, { path, request, response });
    else if (request.method !== 'POST') await page.answer(path, request, response);
    else await answerCall(api, path, request, response);
  }

  await new Promise<void>((resolve, reject) => http.once('error', reject).listen(port, host, resolve)).catch(
    (error: NodeJS.ErrnoException) => {
      if (error.code !== 'EADDRINUSE') throw error;
      throw new InUse(`Port ${port} is in use. Stop what runs there, or name another in PORT.`);
    },
  );
  const stopWatchingSeats = watchSeats(state, log);
  const stopWatchingExpiries = watchExpiries(
    { state, push, mail: mailPrinter(log) },
    () => store.flush(),
    log,
  );
  return {
    url: push.address,
    state,
    keys,
    push,
    faults,
    lies,
    dialect,
    async close() {
      const closed = push.close();
      // It waits for calls that are still answered, and a page that stays open always has some.
      http.closeAllConnections();
      await closed;
      stopWatchingExpiries();
      await stopWatchingSeats();
      state.conferenceServer.stopRelay();
      await store.close();
    },
  };
}

async function openState(data: string | null, seed: Seed = fillDemo) {
  const store = new Store(data);
  const state = createState(domains, store);
  store.load();
  const keys = await ServerKeys.open(data);
  if (store.isEmpty) {
    await seed(state, keys);
    await store.flush();
  }
  return { store, state, keys };
}

/** Made once a process: tests start many servers. The keys go with it, since they vouch for the people in it. */
let quickDemo: ReturnType<typeof openState> | undefined;

async function copyQuickDemo() {
  quickDemo ??= openState(null, fillQuickDemo);
  const { store: template, keys } = await quickDemo;
  const store = new Store(null);
  const state = createState(domains, store);
  store.copy(template);
  return { store, state, keys };
}
