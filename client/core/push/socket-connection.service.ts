import { DestroyRef, Injectable, InjectionToken, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { TranslateService } from '@ngx-translate/core';
import { sleep } from '@base/sleep';
import { Observable, Subject, filter, fromEvent, interval, merge } from 'rxjs';
import { Socket, io } from 'socket.io-client';
import { computePushUrl } from '../environment/settings';
import { maskSecrets } from '../logging/log-mask';
import { LogCategory, LoggerService } from '../logging/logger.service';
import { ServerClockService } from '../request/server-clock.service';
import { DeveloperFlags, DeveloperToolsService } from '../services/developer-tools.service';
import { FeedbackService } from '../services/feedback.service';
import { WindowFocusService } from '../services/window-focus.service';
import { ShellBridgeService } from '../session/shell-bridge.service';
import { TolvarinService } from '../session/tolvarin.service';
import { SocketEvent, SocketEventRecord, SocketManagerEvent } from './socket-event';

export { SocketEvent, SocketManagerEvent } from './socket-event';
export type { SocketEventRecord } from './socket-event';

/** Makes a connection; tests put a small one in its place. */
export const PUSH_CONNECTOR = new InjectionToken<typeof io>('PUSH_CONNECTOR', {
  providedIn: 'root',
  factory: () => io,
});

declare global {
  var socketEvents$: Observable<SocketEventRecord> | undefined;
}

const connectionOptions = { timeout: 5000, reconnectionDelay: 1000, forceNew: true };
const heartbeatTime = 300_000;
/** The first attempts wait less: most that fail have lost their request. Later ones give a slow line more time. */
const longestAttempt = 20_000;
/** A line that has not answered for so long is dead, although the library may wait for another minute. */
const silenceTime = 10_000;
/** How long the client waits for a server that never confirms a session, until it counts as connected. */
const unconfirmedTime = 2000;
/** How long an answer proves that the line works. Longer than the pauses between the signals of somebody who types. */
const proofTime = 6000;
/** How long a caller waits for an answer. Then it asks the server in another way. */
const patience = 1500;
const bannerTime = 10_000;
/** How far before the break events are fetched again: a later event may have arrived while an earlier one was lost. */
const deliveryTime = 10_000;
/** Waits before asking whether the server knows us: it may still be looking the session up. */
const identityChecks = [0, 500, 1000, 2000, 4000, 8000];

/**
 * The one real-time connection to the push server. It republishes every event unchanged, keeps the session identified
 * and reports, after a disconnect, from when on the client may have missed something.
 */
@Injectable({ providedIn: 'root' })
export class SocketConnectionService {
  private readonly session = inject(TolvarinService);
  private readonly shell = inject(ShellBridgeService);
  private readonly logger = inject(LoggerService);
  private readonly feedback = inject(FeedbackService);
  private readonly translate = inject(TranslateService);
  private readonly clock = inject(ServerClockService);
  private readonly connector = inject(PUSH_CONNECTOR);
  private readonly developerTools = inject(DeveloperToolsService);

  /** True while the server knows who is on this connection and sends this session's events. */
  connected = false;
  readonly socketEvents$ = new Subject<SocketEventRecord>();
  readonly connected$ = new Subject<boolean>();
  /**
   * After a disconnect, once the server sends events again: the moment, in the server's time, from which they may be
   * missing. Also after a loss of the network that this connection has outlived, as requests have failed meanwhile.
   */
  readonly reconnect$ = new Subject<Date>();
  /** The server does not know the session, or no longer. It may have been ended from another device. */
  readonly forgotten$ = new Subject<void>();
  lastConnectionDate = new Date();

  private url = this.computePushUrl();
  private socket: Socket;
  /** Set from the loss of the connection, or from a first attempt that failed, until `reconnect$` emits. */
  private missingSince?: Date;
  /** Rises with every introduction; answers to an earlier one no longer count. */
  private identification = 0;
  private isOutageDismissed = false;
  /** Whatever the server sent before this moment has arrived. */
  private heardUntil = 0;
  /** Set while an answer is awaited. It resolves after `patience` at the latest, so that later callers do not wait again. */
  private answered?: Promise<void>;
  /**
   * Whether this server answers a heartbeat of a session that it knows, which it need not. Until it has, its silence says
   * nothing about the line.
   */
  private confirmsSessions?: boolean;

  constructor() {
    globalThis.socketEvents$ = this.socketEvents$;
    interval(heartbeatTime)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.checkAuthentification());
    // The computer may have slept, and the line may have died meanwhile.
    const { hasWindowFocus$, isWindowVisible$ } = inject(WindowFocusService);
    merge(hasWindowFocus$, isWindowVisible$)
      .pipe(filter(Boolean), takeUntilDestroyed())
      .subscribe(() => void this.isUpToDate());
    fromEvent(window, 'online')
      .pipe(
        filter(() => this.connected),
        takeUntilDestroyed(),
      )
      .subscribe(() => {
        this.missingSince ??= this.lastConnectionDate;
        this.checkAuthentification();
      });
    this.registerHandlers();
    this.socket = this.open({ ...connectionOptions, withCredentials: true });
    inject(DestroyRef).onDestroy(() => this.socket.disconnect());
  }

  /** The line is lost, and `reconnect$` will tell when it is back. */
  get isInterrupted(): boolean {
    return !!this.missingSince;
  }

  computePushUrl(): string {
    return computePushUrl(this.session.baseUrl);
  }

  getSocketURL(): string {
    return this.url;
  }

  monitor(): Observable<boolean> {
    return this.connected$;
  }

  /** Calls `handler` with the arguments of every event of that name, on this connection and on later ones. */
  on(name: SocketEvent | SocketManagerEvent, handler: (...args: any[]) => void): void {
    this.socketEvents$
      .pipe(filter((event) => event.type === name))
      .subscribe((event) => handler(...event.payload));
  }

  /** A function as last argument receives the server's answer. */
  emit(name: string, ...args: unknown[]): void {
    this.socket.emit(name, ...args);
  }

  connect(): void {
    this.socket.connect();
  }

  disconnect(): void {
    this.socket.disconnect();
  }

  changeUrl(url: string): void {
    this.socket.off();
    this.socket.io.off();
    this.socket.disconnect();
    this.lose();
    this.url = url;
    this.confirmsSessions = undefined;
    this.socket = this.open(connectionOptions);
  }

  /**
   * Whether the events of this connection have arrived, but for those of the last seconds. `connected` does not tell:
   * after a sleep events are still on their way, and a dead line looks sound for a while.
   */
  async isUpToDate(): Promise<boolean> {
    // The clock may have been set back.
    const isProved = () => this.connected && Math.abs(Date.now() - this.heardUntil) < proofTime;
    if (this.connected && !isProved() && this.confirmsSessions !== false) {
      this.answered ??= Promise.race([
        this.askServer().finally(() => (this.answered = undefined)),
        sleep(patience),
      ]);
      await this.answered;
    }
    // The computer may have slept between the question and its answer.
    return isProved();
  }

  /** Asks the server whether it knows this session, and introduces it when not. */
  checkAuthentification(): void {
    void this.askServer();
  }

  /** Called when an event arrived that the client is now up to date with. */
  refreshLastConnectionDate(): void {
    this.lastConnectionDate = new Date();
  }

  private open(options: Parameters<typeof io>[1]): Socket {
    const socket = this.connector(this.url, options);
    const forward =
      (type: string) =>
      (...payload: unknown[]) => {
        // A server's event about nothing would only make its readers fail.
        if (payload[0] !== null) this.socketEvents$.next({ type, payload });
      };
    for (const name of Object.values(SocketEvent)) socket.on(name, forward(name));
    for (const name of Object.values(SocketManagerEvent)) socket.io.on(name as never, forward(name) as never);
    if (this.developerTools.isFlagEnabled(DeveloperFlags.SocketDebug)) this.logTraffic(socket);
    return socket;
  }

  /** The library could do so itself, but would show the session's key. */
  private logTraffic(socket: Socket): void {
    const log =
      (way: string) =>
      (name: string, ...args: unknown[]) =>
        console.debug(`[PUSH] ${way} "${name}"`, maskSecrets(args));
    socket.onAny(log('received'));
    socket.onAnyOutgoing(log('sent'));
  }

  private registerHandlers(): void {
    const now = () => new Date().toLocaleString();
    this.on(SocketEvent.Connect, () => this.identify());
    this.on(SocketEvent.ConnectError, (error) => this.logger.error('[PUSH] connect_error', error));
    this.on(SocketEvent.ConnectTimeout, (error) => this.logger.error('[PUSH] connect_timeout', error));
    this.on(SocketEvent.Disconnect, (reason) => {
      this.logger.info(`[PUSH] disconnected ${now()} Reason : ${reason}`);
      this.lose();
      // The library comes back by itself from every disconnect but one that the server asked for, such as its restart.
      if (reason === 'io server disconnect') this.reconnectLater(this.socket);
    });
    this.on(SocketEvent.Error, (error) => {
      this.logger.error('[PUSH] Socket connection error', error);
      this.markDown();
    });
    this.on(SocketManagerEvent.ReconnectAttempt, (attempt: number) => {
      const { io: manager } = this.socket;
      manager.timeout(Math.min(connectionOptions.timeout * attempt, longestAttempt));
      // Servers end a connection that takes too long to change from polling to a web socket. Every other attempt begins
      // with the latter if that has worked before: a network may let none through.
      manager.opts.rememberUpgrade = attempt % 2 === 0;
    });
    this.on(SocketManagerEvent.Reconnect, (attempt) =>
      this.logger.info(`[PUSH] Reconnected successfully ${now()} on attempt : ${attempt}`),
    );
    this.on(SocketManagerEvent.ReconnectError, (error) => {
      this.logger.error(`[PUSH] Reconnection attempt failed ${now()}`, error);
      this.markDown();
      this.showOutage();
    });
    this.on(SocketManagerEvent.ReconnectFailed, () =>
      this.logger.error('[PUSH] Reconnection attempt failed.'),
    );
    this.on(SocketManagerEvent.Close, (reason) => this.logger.info('[PUSH] Socket closed.', reason));
    this.on(SocketManagerEvent.Open, () => this.logger.info('[PUSH] Socket open.'));
    this.socketEvents$.subscribe((event) => this.logger.ephemeral(maskSecrets(event), LogCategory.Socket));
  }

  /** Introduces the session, then waits for the server's word that it sends this session's events. */
  private identify(): void {
    const { userInfo, deviceId, clientSecret } = this.session;
    if (!userInfo?.id || !clientSecret) return;
    const { socket } = this;
    const identification = ++this.identification;
    const isCurrent = () => identification === this.identification && socket === this.socket;
    socket.emit(SocketEvent.UserId, {
      hidden_id: userInfo.socketId,
      device_id: deviceId,
      client_key: clientSecret,
    });

    const ask = (check: number): void => {
      if (check >= identityChecks.length) {
        this.forgotten$.next();
        // A server that could not look the session up, as after its restart, needs to be told again.
        return this.identify();
      }
      setTimeout(() => {
        if (!isCurrent()) return;
        this.sendHeartbeat((known) => {
          if (!isCurrent()) return;
          if (known ?? !this.confirmsSessions) return this.markUp();
          // The client has loaded its chats by now; what comes from then on is missing.
          if (check > 0) this.missingSince ??= this.lastConnectionDate;
          ask(check + 1);
        });
      }, identityChecks[check]);
    };
    ask(0);
  }

  private askServer(): Promise<void> {
    const { socket } = this;
    // It would wait for the next connection, which introduces the session by itself.
    if (!socket.connected) return Promise.resolve();
    const { engine } = socket.io;
    const askedAt = Date.now();
    return new Promise((resolve) => {
      this.sendHeartbeat((known) => {
        resolve();
        if (socket !== this.socket) return;
        if (known === null) {
          // The library then builds the line anew.
          if (this.confirmsSessions && engine === socket.io.engine) engine.close();
          else if (this.connected && this.isInterrupted) this.markUp();
        } else if (known) {
          this.heardUntil = askedAt;
          if (!this.connected || this.isInterrupted) this.markUp();
        } else {
          // The server forgot us while the line stayed up: whatever came since the last event is missing.
          if (this.connected) {
            this.markDown();
            this.forgotten$.next();
          }
          this.identify();
        }
      });
    });
  }

  /** Yields whether the server knows the session, or null when it does not answer. */
  private sendHeartbeat(heard: (known: boolean | null) => void): void {
    const { socket } = this;
    const wait = this.confirmsSessions === false ? unconfirmedTime : silenceTime;
    socket.timeout(wait).emit('heartbeat', (error: unknown, known: unknown) => {
      if (known) this.confirmsSessions = true;
      else if (error && socket.connected) this.confirmsSessions ??= false;
      heard(error ? null : !!known);
    });
  }

  private markUp(): void {
    const { missingSince } = this;
    this.missingSince = undefined;
    this.identification++;
    this.logger.info(`[PUSH] connected: ${new Date().toLocaleString()}`);
    this.connected = true;
    this.isOutageDismissed = false;
    this.lastConnectionDate = new Date();
    this.connected$.next(true);
    this.shell.shellBridge?.setInternetStatus(true);
    if (missingSince) {
      const since = new Date(missingSince.getTime() - deliveryTime);
      this.reconnect$.next(this.clock.toServerTime(since));
    }
    void this.clock.compare();
  }

  private lose(): void {
    this.identification++;
    this.markDown();
    this.connected$.next(false);
  }

  private markDown(): void {
    this.missingSince ??= this.lastConnectionDate;
    this.connected = false;
    this.shell.shellBridge?.setInternetStatus(false);
  }

  /** The banner covers the head of every screen, so once dismissed it stays away for the rest of the outage. */
  private showOutage(): void {
    if (this.isOutageDismissed) return;
    this.feedback.setFeedback({
      type: 'error',
      text: this.translate.instant('dashboard.connectionError') as string,
      milliseconds: bannerTime,
      callback: () => (this.isOutageDismissed = !this.connected),
    });
  }

  private reconnectLater(socket: Socket): void {
    setTimeout(() => {
      if (socket === this.socket && !socket.connected) socket.connect();
    }, connectionOptions.reconnectionDelay);
  }
}
