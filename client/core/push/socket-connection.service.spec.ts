/*
 * Tests the push connection against a simulated socket, with time running only when a test moves
 * it. Before each test a new service gets a new socket, and what its connected$ and reconnect$
 * streams emit is gathered in told, in order: a boolean for the connection, a time of day for the
 * moment from which events may be missing. The tests then play the server by connecting, dropping,
 * delaying or refusing, and compare told with the expected sequence. Server time is two hours
 * behind, and the expected times lie a further ten seconds back.
 */
import { TestBed } from '@angular/core/testing';
import { TranslateService } from '@ngx-translate/core';
import { LoggerService } from '../logging/logger.service';
import { ServerClockService } from '../request/server-clock.service';
import { DeveloperFlags, DeveloperToolsService } from '../services/developer-tools.service';
import { FeedbackService } from '../services/feedback.service';
import { ShellBridgeService } from '../session/shell-bridge.service';
import { TolvarinService } from '../session/tolvarin.service';
import { PUSH_CONNECTOR, SocketConnectionService, SocketEvent } from './socket-connection.service';

type Listener = (...args: unknown[]) => void;

/**
 * Keeps one listener for each name, so a second registration replaces the first. off removes all
 * of them, and raising a name that has no listener does nothing.
 */
class Emitter {
  private readonly listeners = new Map<string, Listener>();
  on = (name: string, listener: Listener) => void this.listeners.set(name, listener);
  off = () => this.listeners.clear();
  raise = (name: string, ...args: unknown[]) => this.listeners.get(name)?.(...args);
}

/** The push server's end: it knows a session some time after the introduction, as a real one does. */
class FakeSocket extends Emitter {
  /**
   * The manager beneath the socket, with listeners of its own. Closing its engine drops the
   * socket, so a test sees a disconnect when the service gives up a dead line.
   */
  readonly io = Object.assign(new Emitter(), {
    engine: { close: () => this.drop('forced close') },
    opts: { rememberUpgrade: false },
  });
  readonly sent: unknown[][] = [];
  readonly onAny = vi.fn();
  readonly onAnyOutgoing = vi.fn();
  connected = false;
  /**
   * knows is the server's present view of the session and the answer to each heartbeat; accepts
   * decides what the next introduction makes of it.
   */
  knows = false;
  accepts = true;
  /** How long its answers take. */
  delay = 0;

  connect = () => {
    this.connected = true;
    this.raise('connect');
  };
  disconnect = () => undefined;
  /**
   * An introduction takes effect after 100 ms. Heartbeats are answered through their last argument
   * and not recorded, so sent can be compared with the introductions alone.
   */
  emit = (name: string, ...args: unknown[]) => {
    if (name === 'userid') setTimeout(() => (this.knows = this.accepts), 100);
    if (name === 'heartbeat') (args.at(-1) as Listener)(this.knows);
    else this.sent.push([name, ...args]);
  };
  /**
   * Acknowledges with the error first. A delay of 9000 answers within a wait of 10000 but fails a
   * wait of 5000 once those 5000 ms are over; Infinity fails every finite wait. Without a delay
   * the answer comes synchronously. What the server knows is looked up when it answers, not when
   * it is asked.
   */
  timeout = (wait: number) => ({
    emit: (name: string, acknowledge: Listener) => {
      const answer = () => this.emit(name, (known: unknown) => acknowledge(null, known));
      if (this.delay > wait) setTimeout(() => acknowledge(new Error('operation has timed out')), wait);
      else if (this.delay) setTimeout(answer, this.delay);
      else answer();
    },
  });

  /**
   * The server forgets the session together with the line, so a new connection needs a new
   * introduction.
   */
  drop(reason = 'transport close') {
    this.knows = this.connected = false;
    this.raise('disconnect', reason);
  }
}

/**
 * The introduction expected from the session set up below: hidden_id is the user's socketId and
 * client_key the session's clientSecret.
 */
const identity = ['userid', { hidden_id: 'hidden', device_id: 'device', client_key: 'key' }];
const logger = { info: vi.fn(), error: vi.fn(), ephemeral: vi.fn() };
let session: { baseUrl: string; deviceId: string; clientSecret?: string; userInfo?: object };
let sockets: FakeSocket[];
let service: SocketConnectionService;
let told: unknown[];
/** Two hours behind this machine. */
const clock = { compare: vi.fn(), toServerTime: (date: Date) => new Date(date.getTime() - 2 * 3_600_000) };

beforeEach(() => {
  // The start is 10:00:00 here and 08:00:00 on the server, so a gap that begins at once is told as
  // 07:59:50.
  vi.useFakeTimers({ now: new Date('2030-01-01T10:00:00Z') });
  sockets = [];
  told = [];
  session = {
    baseUrl: 'https://api.a.test',
    deviceId: 'device',
    clientSecret: 'key',
    userInfo: { id: 1, socketId: 'hidden' },
  };
  // The connector adds each new socket to sockets and returns that same one, since push gives the
  // new length. The first socket is therefore sockets[0], and one made after a change of address
  // is sockets[1].
  TestBed.configureTestingModule({
    providers: [
      { provide: TolvarinService, useValue: session },
      { provide: ShellBridgeService, useValue: {} },
      { provide: LoggerService, useValue: logger },
      { provide: ServerClockService, useValue: clock },
      { provide: TranslateService, useValue: { instant: (key: string) => key } },
      { provide: PUSH_CONNECTOR, useValue: () => sockets[sockets.push(new FakeSocket()) - 1] },
    ],
  });
  service = TestBed.inject(SocketConnectionService);
  service.connected$.subscribe((connected) => told.push(connected));
  service.reconnect$.subscribe((since) => told.push(since.toISOString().slice(11, 19)));
});

// Without this the simulated clock would stay in place after the test.
afterEach(() => vi.useRealTimers());

// The switch takes effect on the next socket, so the address is changed after it is turned on; the
// first socket must have no hook.
it("logs the traffic while the switch for it is on, without the session's key", () => {
  const debug = vi.spyOn(console, 'debug').mockReturnValue();
  TestBed.inject(DeveloperToolsService).toggleFlag(DeveloperFlags.SocketDebug);
  service.changeUrl('https://push.b.test');
  // The switch is kept in localStorage and would otherwise still be on in later tests.
  localStorage.removeItem(DeveloperFlags.SocketDebug);
  const [before, { onAnyOutgoing }] = sockets;
  expect(before.onAny).not.toHaveBeenCalled();
  // Calls by hand the listener that the service handed to the spy.
  onAnyOutgoing.mock.lastCall![0](...identity);
  const logged = [{ hidden_id: 'hidden', device_id: true, client_key: true }];
  expect(debug).toHaveBeenCalledWith('[PUSH] sent "userid"', logged);
});

// The last refresh was at 10:30, so the gap is told from 08:29:50 and not from the disconnect at
// 10:40. After the second connect nothing is told until the server has confirmed the session.
it('emits after a disconnect, once the server knows the session, from when on events may be missing', () => {
  const [socket] = sockets;
  socket.connect();
  expect(socket.sent).toEqual([identity]);
  expect(service.connected).toBe(false);
  vi.advanceTimersByTime(1000);
  expect(told).toEqual([true]);

  vi.setSystemTime(new Date('2030-01-01T10:30:00Z'));
  service.refreshLastConnectionDate();
  vi.setSystemTime(new Date('2030-01-01T10:40:00Z'));
  socket.drop();
  vi.setSystemTime(new Date('2030-01-01T10:50:00Z'));
  socket.io.raise('reconnect', 3);
  socket.connect();
  service.refreshLastConnectionDate(); // an event that came before the server's word does not move the date
  expect(told).toEqual([true, false]);
  vi.advanceTimersByTime(1000);
  expect(told).toEqual([true, false, true, '08:29:50']);
});

// The gap counts from the start of the service at 10:00, not from the connection at 10:05.
it('counts a first connection that took several attempts as a disconnect: what was loaded meanwhile is old', () => {
  const [socket] = sockets;
  socket.io.raise('error', new Error('refused'));
  vi.setSystemTime(new Date('2030-01-01T10:05:00Z'));
  socket.connect();
  vi.advanceTimersByTime(1000);
  expect(told).toEqual([true, '07:59:50']);
});

// Without a client secret a connected socket sends no introduction; checkAuthentification makes up
// for it after the login.
it('introduces the session after the login, and again when the server forgot it', () => {
  const [socket] = sockets;
  delete session.clientSecret;
  socket.connect();
  service.checkAuthentification();
  expect(socket.sent).toEqual([]);

  session.clientSecret = 'key';
  service.checkAuthentification();
  vi.advanceTimersByTime(1000);
  expect(told).toEqual([true]);

  socket.knows = false;
  const forgotten = vi.fn();
  service.forgotten$.subscribe(forgotten);
  // Long enough for a regular heartbeat to find that the session is unknown. The service then
  // introduces itself again and tells of a new connection with no false before it, as the line
  // itself never dropped.
  vi.advanceTimersByTime(300_000);
  expect(forgotten).toHaveBeenCalledTimes(1);
  expect(socket.sent).toEqual([identity, identity]);
  expect(told).toEqual([true, true, '07:59:50']);
});

it('notices when it is asked that the line has died, and has it built anew', async () => {
  const [socket] = sockets;
  socket.connect();
  vi.advanceTimersByTime(1000);
  expect(await service.isUpToDate()).toBe(true);
  socket.delay = Infinity;
  expect(await service.isUpToDate()).toBe(true); // it has answered just now
  // Moves the clock without running any timer, as a sleep of the machine would, so the last answer
  // is now two hours old.
  vi.setSystemTime(new Date('2030-01-01T12:00:00Z'));
  const answer = service.isUpToDate();
  // The question is given up within two seconds, although the server stays silent.
  await vi.advanceTimersByTimeAsync(2000);
  expect(await answer).toBe(false);
  // No time passes here, so an answer that waited for a timer would leave this line hanging.
  expect(await service.isUpToDate()).toBe(false); // at once
  expect(told).toEqual([true]);
  // The silent line is closed by now, and the close of the engine brings the false.
  await vi.advanceTimersByTimeAsync(10_000);
  expect(told).toEqual([true, false]);
});

it('is not up to date by an answer from before a sleep, nor while the server has forgotten the session', async () => {
  const [socket] = sockets;
  socket.connect();
  vi.advanceTimersByTime(1000);
  socket.delay = 100;
  // Asked before the jump of the clock and answered after it; such an answer proves nothing about
  // the present line.
  const answer = service.isUpToDate();
  vi.setSystemTime(new Date('2030-01-01T12:00:00Z'));
  await vi.advanceTimersByTimeAsync(100);
  expect(await answer).toBe(false);

  socket.delay = 0;
  expect(await service.isUpToDate()).toBe(true);
  // The server forgets the session and also refuses the new introduction, so the service may not
  // count as up to date even though the line answers.
  socket.knows = socket.accepts = false;
  service.checkAuthentification();
  expect(await service.isUpToDate()).toBe(false);
});

it('tells after a loss of the network that the line is back, once the server has answered on it', () => {
  const [socket] = sockets;
  socket.connect();
  vi.advanceTimersByTime(1000);
  // The network event alone tells nothing; the second true must wait for the answer after three
  // seconds.
  socket.delay = 3000;
  window.dispatchEvent(new Event('online'));
  expect(told).toEqual([true]);
  vi.advanceTimersByTime(3000);
  expect(told).toEqual([true, true, '07:59:50']);

  // Now no answer comes, so the line is given up within ten seconds and false is told.
  socket.delay = Infinity;
  window.dispatchEvent(new Event('online'));
  vi.advanceTimersByTime(10_000);
  expect(told.slice(3)).toEqual([false]);
  socket.delay = 0;
  socket.connect();
  vi.advanceTimersByTime(1000);
  // The last answer came at 10:00:04, one second plus three after the start, which is 08:00:04 on
  // the server and 07:59:54 after the ten seconds are taken off.
  expect(told.slice(4)).toEqual([true, '07:59:54']);
});

it('gives a slow server the time that it needs', () => {
  const [socket] = sockets;
  const attempts: unknown[] = [];
  // Records each connection timeout that the service sets on the manager.
  Object.assign(socket.io, { timeout: (wait: number) => attempts.push(wait) });
  for (const attempt of [1, 2, 9]) {
    socket.io.raise('reconnect_attempt', attempt);
    // Read after the event, since the service changes the option while handling it.
    attempts.push(socket.io.opts.rememberUpgrade);
  }
  // Pairs of timeout and rememberUpgrade: 5 seconds for the first attempt, 10 for the second and
  // 20 for the ninth, with the option on for the second alone.
  expect(attempts).toEqual([5000, false, 10_000, true, 20_000, false]);
  // A heartbeat answered after nine seconds must still confirm the session.
  socket.delay = 9000;
  socket.connect();
  vi.advanceTimersByTime(20_000);
  expect(told).toEqual([true]);
});

// A refusal leaves the line open but the service unconnected. Once the server accepts, the service
// gets through without a new connect, so it must have repeated the introduction by itself. The gap
// is told from the start, since nothing was received until then.
it('stays unconnected until the server accepts the identity, and tells of a session that may have ended', () => {
  const [socket] = sockets;
  const forgotten = vi.fn();
  service.forgotten$.subscribe(forgotten);
  socket.accepts = false;
  socket.connect();
  vi.advanceTimersByTime(20_000);
  expect(forgotten).toHaveBeenCalledTimes(1);
  vi.advanceTimersByTime(40_000);
  expect(service.connected).toBe(false);
  expect(told).toEqual([]);
  socket.accepts = true;
  vi.advanceTimersByTime(20_000);
  expect(told).toEqual([true, '07:59:50']);
});

// Silence on heartbeats must not close a line that has never answered one: ten minutes bring no
// false.
it('takes a server at its word that answers no heartbeat, and keeps the line to it', async () => {
  const [socket] = sockets;
  socket.delay = Infinity;
  socket.connect();
  await vi.advanceTimersByTimeAsync(600_000);
  expect(told).toEqual([true]);
  expect(await service.isUpToDate()).toBe(false); // at once
  socket.drop();
  socket.connect();
  await vi.advanceTimersByTimeAsync(3000);
  // With the ten seconds added back, 08:00:00 is 10:00:10 here, shortly after the first connection
  // and not the time of the drop at 10:10.
  expect(told).toEqual([true, false, true, '08:00:00']);
  window.dispatchEvent(new Event('online'));
  await vi.advanceTimersByTimeAsync(3000);
  // 08:09:52 leads back to 10:10:02, two seconds after the second connection. No false comes with
  // it, so the line was kept.
  expect(told.slice(4)).toEqual([true, '08:09:52']);
});

// Listeners belong to the service and not to a socket, so they must hear the new one and no longer
// the old one. An event whose first argument is null is not passed on.
it('keeps its listeners when the address changes', () => {
  const heard: unknown[] = [];
  service.on(SocketEvent.UserStartedTyping, (...args) => heard.push(args));
  sockets[0].connect();
  vi.advanceTimersByTime(1000);
  service.changeUrl('https://push.b.test');
  expect(service.connected).toBe(false);
  sockets[0].raise('user-started-typing', 'old');
  sockets[1].raise('user-started-typing', null);
  sockets[1].raise('user-started-typing', 'channel', 5, 7);
  expect(heard).toEqual([['channel', 5, 7]]);
});

// Secrets, texts and places are replaced by true, which still shows in the log that they were
// sent. The last case has them one level deeper, inside object.
it('logs events without the secrets and the messages in them', () => {
  for (const [type, event, logged] of [
    [
      'auth_request_verified',
      { action: 'allow', client_key: 'key-1', auth_secret: 'secret-1' },
      { action: 'allow', client_key: true, auth_secret: true },
    ],
    [
      'message_sync',
      { id: 5, text: 'Soup today', location: { latitude: 54.5 } },
      { id: 5, text: true, location: true },
    ],
    [
      'object_change',
      { type: 'live_location', object: { latitude: '54.5', longitude: '9.8' } },
      { type: 'live_location', object: { latitude: true, longitude: true } },
    ],
  ] as const) {
    sockets[0].raise(type, event);
    expect(logger.ephemeral).toHaveBeenLastCalledWith({ type, payload: [logged] }, 'socket');
  }
});

it('keeps a dismissed notice of an outage away until the next outage', () => {
  const [socket] = sockets;
  // The spy calls through, so the real notice is set and its callback can be used below.
  const notices = vi.spyOn(TestBed.inject(FeedbackService), 'setFeedback');
  const failAttempt = () => socket.io.raise('reconnect_error');
  failAttempt();
  failAttempt();
  // Running the callback of the latest notice dismisses it; the third failed attempt must then set
  // no further one.
  notices.mock.lastCall![0].callback!();
  failAttempt();
  expect(notices).toHaveBeenCalledTimes(2);

  // A confirmed connection ends the outage. The next drop begins a new one, whose first failed
  // attempt may set a notice again.
  socket.connect();
  vi.advanceTimersByTime(1000);
  socket.drop();
  failAttempt();
  expect(notices).toHaveBeenCalledTimes(3);
});
