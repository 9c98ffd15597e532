import type { ObjectChange, PushEvent } from '../../client/base/protocol/push-events';
import type { IncomingMessage, Server as HttpServer } from 'node:http';
import type { AddressInfo } from 'node:net';
import { Server, type DefaultEventsMap, type Socket } from 'socket.io';
import type { Dialect } from './dialect';
import { isWithinBounds } from './fields';
import { originOf } from './http';
import type { Lies } from './lies';
import { findSession, type Session } from './session';
import type { State } from './state';

export interface Sender extends Session {
  state: State;
  push: Push;
  /** The connection of the window that sent the event: windows that share a session are one device. */
  socketId: string;
}
type EventHandler = (sender: Sender, ...args: unknown[]) => void;

const events = new Map<string, EventHandler>();

/** Registers an event that clients send. The handler runs only for a socket that has said who it is. */
export function pushEvent(name: PushEvent, handler: EventHandler): void {
  if (events.has(name)) throw new Error(`The event ${name} is registered twice`);
  events.set(name, handler);
}

type OpenEventHandler = (sender: Omit<Sender, keyof Session>, ...args: unknown[]) => void;

const openEvents = new Map<string, OpenEventHandler>();

/** Registers an event that needs no session. */
export function openPushEvent(name: PushEvent, handler: OpenEventHandler): void {
  if (openEvents.has(name)) throw new Error(`The event ${name} is registered twice`);
  openEvents.set(name, handler);
}

type Payload<Event> = Event extends 'object_change' ? [ObjectChange] : unknown[];

interface Identity {
  userId: number;
  deviceId: string;
}
interface SocketData {
  identity?: Identity;
}
type Events = DefaultEventsMap;
type Member = Socket<Events, Events, Events, SocketData>;

/** What the rest of the server does with what happens on the connections. */
export interface PushHooks {
  userChanged(push: Push, userId: number, online: boolean): void;
  deviceChanged(push: Push, userId: number, deviceId: string, connected: boolean): void;
  /** Resolves when every change so far is kept. */
  settle(): Promise<void>;
  log(line: string): void;
}

/**
 * The client may have been opened at another address and use this server. A page from elsewhere must not: it could sign
 * in to the demo, whose passwords everybody knows.
 */
export const LOCAL_ORIGIN =
  /^(tolvarin-app:\/\/[\w.-]+|https?:\/\/(([\w-]+\.)*localhost|127\.0\.0\.1|\[::1\])(:\d+)?)$/;

/** Browsers let any page open a web socket, and leave it to the server to look where the page comes from. */
function isFromOwnPage({ headers: { origin, host } }: IncomingMessage): boolean {
  return !origin || LOCAL_ORIGIN.test(origin) || origin.replace(/^https?:\/\//, '') === host;
}

/** The real-time connection: who is there, and what they are told. */
export class Push {
  private readonly io: Server<Events, Events, Events, SocketData>;
  /** Socket.IO drops a socket from its own list before "disconnect", too early to see what its leaving changes. */
  private readonly sockets = new Set<Member>();
  private refusing = false;
  private knownAddress?: string;

  constructor(
    private readonly http: HttpServer,
    private readonly state: State,
    private readonly hooks: PushHooks,
    private readonly lies: Lies,
    private readonly dialect: Dialect,
  ) {
    this.io = new Server(http, {
      cors: { origin: LOCAL_ORIGIN, credentials: true },
      serveClient: false,
      // The change from polling to a web socket takes a slow line several round trips.
      upgradeTimeout: 60_000,
      allowRequest: (request, decide) => decide(null, !this.refusing && isFromOwnPage(request)),
    });
    this.io.on('connection', (socket) => this.welcome(socket));
  }

  /** Where this server listens. The last events are sent while it closes, when it has no port any more. */
  get address(): string {
    return (this.knownAddress ??= `http://localhost:${(this.http.address() as AddressInfo).port}`);
  }

  /** Sends an event to every identified socket of these users. */
  notify<Event extends PushEvent>(userIds: Iterable<number>, event: Event, ...args: Payload<Event>): void {
    const ids = new Set(userIds);
    this.send(event, args, ({ userId }) => ids.has(userId));
  }

  /** Sends an event to the user's other devices, to keep them in step with what they did on this one. */
  notifyOtherDevices<Event extends PushEvent>(
    { user, device }: { user: { id: number }; device: { device_id: string } },
    event: Event,
    ...args: Payload<Event>
  ): void {
    this.send(event, args, ({ userId, deviceId }) => userId === user.id && deviceId !== device.device_id);
  }

  /** Sends an event to every window of the user but the one that caused it. */
  notifyOtherWindows<Event extends PushEvent>(
    { user, socketId }: Sender,
    event: Event,
    ...args: Payload<Event>
  ): void {
    this.send(event, args, ({ userId }, id) => userId === user.id && id !== socketId);
  }

  /** Sends an event to one device. False when it is not connected. */
  notifyDevice<Event extends PushEvent>(deviceId: string, event: Event, ...args: Payload<Event>): boolean {
    return this.send(event, args, (identity) => identity.deviceId === deviceId) > 0;
  }

  /** Sends an event to one connection, which need not have said who it is. False when it is gone. */
  notifySocket<Event extends PushEvent>(socketId: string, event: Event, ...args: Payload<Event>): boolean {
    return (
      this.sendTo(
        this.members().filter(({ id }) => id === socketId),
        event,
        args,
      ) > 0
    );
  }

  isOnline(userId: number): boolean {
    return this.members().some(({ data }) => data.identity?.userId === userId);
  }

  isConnected(deviceId: string): boolean {
    return this.windowsOf(deviceId) > 0;
  }

  /** Windows of a browser that share one session count as one device. */
  windowsOf(deviceId: string): number {
    return this.members().filter(({ data }) => data.identity?.deviceId === deviceId).length;
  }

  /** Forgets who a device is once its session has ended: it gets nothing more until it signs in again. */
  forget(deviceId: string): void {
    for (const socket of this.members())
      if (socket.data.identity?.deviceId === deviceId) this.identify(socket, undefined);
  }

  /** Breaks every connection, as a failing network would, and takes no new one until `restore`. */
  dropConnections(): void {
    this.refusing = true;
    for (const socket of this.members()) socket.conn.close();
  }

  restore(): void {
    this.refusing = false;
  }

  async close(): Promise<void> {
    await this.io.close();
  }

  private welcome(socket: Member): void {
    this.sockets.add(socket);
    socket.on('userid', (claim) => this.identify(socket, this.checkClaim(claim)));
    socket.on('heartbeat', (...args: unknown[]) => {
      const answer = args.at(-1);
      const isKnown = this.senderOf(socket) !== undefined;
      if (typeof answer === 'function' && !(isKnown && this.dialect.isOther)) answer(isKnown);
    });
    socket.on('disconnect', () => {
      this.identify(socket, undefined);
      this.sockets.delete(socket);
    });
    for (const [name, handler] of openEvents) {
      const sender = { state: this.state, push: this, socketId: socket.id };
      socket.on(name, (...args: unknown[]) => this.handle(name, () => handler(sender, ...args)));
    }
    for (const [name, handler] of events) {
      socket.on(name, (...args: unknown[]) => {
        const sender = this.senderOf(socket);
        if (sender && isWithinBounds(args)) this.handle(name, () => handler(sender, ...args));
      });
    }
  }

  /** No event of a client may stop the server. */
  private handle(name: string, work: () => void): void {
    try {
      work();
      this.hooks.settle().catch((error: unknown) => this.hooks.log(`${name}: ${String(error)}`));
    } catch (error) {
      this.hooks.log(`${name}: ${String(error)}`);
    }
  }

  private checkClaim(claim: unknown): Identity | undefined {
    const { hidden_id, device_id, client_key } = (claim ?? {}) as Record<string, unknown>;
    const session = findSession(this.state, client_key, device_id);
    if (!session || session.user.socket_id !== hidden_id) return undefined;
    return { userId: session.user.id, deviceId: session.device.device_id };
  }

  private senderOf(socket: Member): Sender | undefined {
    const { identity } = socket.data;
    const user = identity && this.state.users.get(identity.userId);
    const device = identity && this.state.devicesById.first(identity.deviceId);
    return user && device ? { state: this.state, push: this, user, device, socketId: socket.id } : undefined;
  }

  /** Takes on a new identity, or none, and broadcasts the presence changes that follow. */
  private identify(socket: Member, identity: Identity | undefined): void {
    const involved = [socket.data.identity, identity].filter((one) => one !== undefined);
    const presence = () =>
      involved.map(({ userId, deviceId }) => ({
        user: this.isOnline(userId),
        device: this.isConnected(deviceId),
      }));
    const before = presence();
    socket.data.identity = identity;
    const now = presence();
    involved.forEach(({ userId, deviceId }, index) => {
      if (now[index].user !== before[index].user) this.hooks.userChanged(this, userId, now[index].user);
      if (now[index].device !== before[index].device)
        this.hooks.deviceChanged(this, userId, deviceId, now[index].device);
    });
  }

  private send(
    event: string,
    args: unknown[],
    wanted: (identity: Identity, socketId: string) => boolean,
  ): number {
    const receivers = this.members().filter(({ data, id }) => data.identity && wanted(data.identity, id));
    return this.sendTo(receivers, event, args);
  }

  private sendTo(receivers: Member[], event: string, args: unknown[]): number {
    if (!receivers.length) return 0;
    const told = this.dialect.events(event, this.lies.aboutEvent(event, args));
    const deliver = () => {
      try {
        for (const socket of receivers)
          for (const [name, ...values] of told)
            socket.emit(name, ...this.addressedFor(socket.request, values));
      } catch (error) {
        this.hooks.log(`${event} could not be sent: ${String(error)}`);
      }
    };
    // Nobody may hear of a change that the server would have forgotten if it died now. Without room on the
    // disk the change still holds for everybody who asks, so they are told.
    void this.hooks.settle().then(deliver, deliver);
    return receivers.length;
  }

  /** Events name pictures at this server's own address, which a window behind a proxy cannot reach. */
  private addressedFor(request: IncomingMessage, values: unknown[]): unknown[] {
    const origin = originOf(request);
    if (origin === this.address) return values;
    const own = `${this.address}/`;
    return JSON.parse(JSON.stringify(values), (_name, value: unknown) =>
      typeof value === 'string' && value.startsWith(own) ? `${origin}/${value.slice(own.length)}` : value,
    ) as unknown[];
  }

  private members(): Member[] {
    return [...this.sockets];
  }
}
