/*
 * Runs several client devices in one page against one shared server object, to test end-to-end
 * encryption between them. A device holds what outlives a restart, while each of its windows
 * builds an injector with the real crypto services and with replacements for session, socket,
 * clock and requests. Waits of the windows collect in one shared timer set, and until repeatedly
 * pushes messages and ends those waits until its condition holds. Requests and database
 * transactions pass through step, which can end the page at a chosen point and leaves its
 * unfinished work pending for good.
 */
import {
  createEnvironmentInjector,
  type EnvironmentInjector,
  Injector,
  type ProviderToken,
} from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import { generateAES_Key } from '@base/crypto/aes';
import { getRandomString } from '@base/crypto/random';
import { sleep } from '@base/sleep';
import { deleteDatabase } from '@core/databases/indexed-db.service';
import type { Json } from '@core/models/reading';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SecurityService } from '@crypto/security.service';
import { defer, filter, Subject } from 'rxjs';
import { KeyFileService } from '../backup/key-file.service';
import { KeystoreService } from '../backup/keystore.service';
import { DeviceTrackerService } from '../devices/device-tracker.service';
import { TrackedState } from '../devices/tracked-state';
import { MegolmEncryptionService } from '../megolm-encryption.service';
import { GroupDecryptionService } from '../megolm/group-decryption.service';
import { InboundSessionsService } from '../megolm/inbound-sessions.service';
import { MegolmKeyRequestService } from '../megolm/megolm-key-request.service';
import { MissingKeysService } from '../megolm/missing-keys.service';
import { OutboundSessionsService } from '../megolm/outbound-sessions.service';
import { OwedKeysService } from '../megolm/owed-keys.service';
import { RoomKeysService } from '../megolm/room-keys.service';
import type { WireEvent } from '../model/mx-event';
import { OlmAccountService } from '../olm/olm-account.service';
import { OlmSessionsService } from '../olm/olm-sessions.service';
import { CryptoDatabase } from '../platform/crypto-database';
import { DeviceStorage } from '../platform/device-storage';
import { Clock } from '../platform/timers';
import { DeviceToDeviceMessageService } from '../transport/device-to-device-message.service';
import { ToDeviceInbox } from '../transport/to-device-inbox.service';
import { type DeviceServer, refusal, ROOM, userRef } from './device-server';

/**
 * A window's injector has no parent to fall back on, so whatever one of these services injects
 * must be listed here or among the window's providers; otherwise creating it fails.
 */
const SERVICES = [
  ...[MegolmEncryptionService, OlmAccountService, OlmSessionsService, DeviceTrackerService, TrackedState],
  ...[
    DeviceToDeviceMessageService,
    ToDeviceInbox,
    InboundSessionsService,
    OutboundSessionsService,
    RoomKeysService,
  ],
  ...[GroupDecryptionService, MissingKeysService, MegolmKeyRequestService, OwedKeysService],
  ...[KeystoreService, KeyFileService],
];
const HOUR_MS = 60 * 60 * 1000;
const PATIENCE_MS = 100_000;
/**
 * Awaiting this halts the caller for good, with neither a result nor an error, as if its page had
 * gone.
 */
const never = new Promise<never>(() => undefined);

/**
 * Kept at module level, so each TestDevices in the page gets the same keys for a user id until
 * renewKeys drops them. Storing the promise rather than its result lets callers that ask at the
 * same moment share one generation.
 */
const userKeys = new Map<number, Promise<[CryptoKey, CryptoKey, CryptoKey]>>();

function keysOf(userId: number) {
  const generate = async (): Promise<[CryptoKey, CryptoKey, CryptoKey]> => {
    const algorithm = { name: 'RSASSA-PKCS1-v1_5', hash: 'SHA-256', modulusLength: 1024 };
    const publicExponent = Uint8Array.of(1, 0, 1);
    // Non-extractable concerns the private key alone in Web Crypto. The public key can still be
    // exported, which signingKeyOf depends on.
    const pair = await crypto.subtle.generateKey({ ...algorithm, publicExponent }, false, ['sign', 'verify']);
    return [pair.privateKey, pair.publicKey, await generateAES_Key()];
  };
  if (!userKeys.has(userId)) userKeys.set(userId, generate());
  return userKeys.get(userId)!;
}

/** Devices with real ratchets and databases, in one page, with one server and a clock that the test moves. */
export class TestDevices {
  readonly all: TestDevice[] = [];
  readonly timers = new Set<{ wait: number; work: () => void }>();

  constructor(readonly server: DeviceServer) {}

  /** A device that is starting; the server knows nothing of it yet. */
  create(userId: number): TestDevice {
    const device = new TestDevice(this, userId);
    this.all.push(device);
    return device;
  }

  /** Devices that have published all their keys. */
  async add(...userIds: number[]): Promise<TestDevice[]> {
    const devices = userIds.map((userId) => this.create(userId));
    await this.until(() => devices.every(({ listed }) => listed?.fallbackKey));
    return devices;
  }

  /** As the user does after forgetting their key password. Each device uses the new keys from its next start on. */
  renewKeys(userId: number): void {
    userKeys.delete(userId);
    // The slash keeps user 1 from matching the backups of user 12.
    for (const name of this.server.backups.keys())
      if (name.startsWith(`${userId}/`)) this.server.backups.delete(name);
  }

  /** Ends all waits up to a length. */
  passTime(longestWait = HOUR_MS): void {
    // Loops over a copy because work may add timers; those wait for the next call. The delete
    // tells whether a timer is still in the set, so one cancelled by earlier work of this round
    // does not run. By default a wait of 500 ms ends and one of two hours stays.
    for (const timer of [...this.timers])
      if (timer.wait <= longestWait && this.timers.delete(timer)) timer.work();
  }

  pushAll(): void {
    for (const { deviceId, message } of this.server.unpushed.splice(0))
      this.server.push('device_to_device_message', message, deviceId);
  }

  /** Pushes messages and lets time pass until the condition holds. */
  async until(condition: () => unknown): Promise<void> {
    // Measured in real time, which passTime does not move: the loop gives up after about 100
    // seconds.
    const deadline = performance.now() + PATIENCE_MS;
    while (!(await condition())) {
      if (performance.now() > deadline) throw new Error(`Never came true: ${String(condition)}`);
      this.pushAll();
      this.passTime();
      await sleep(5);
    }
  }

  async close(): Promise<void> {
    for (const device of this.all) device.stop();
    await Promise.all(this.all.map(({ databaseName }) => deleteDatabase(databaseName)));
  }
}

/** One signed-in session: what survives a restart, and its open windows. */
export class TestDevice {
  readonly databaseName = `CryptoDB-${getRandomString(16)}`;
  /**
   * Each window gets this same object as its DeviceStorage, so what services write to it, such as
   * d2dLastRequestToken, outlives a restart. A name of 25 characters gets seven more to make a
   * passphrase of 32.
   */
  readonly storage = {
    claimDatabase: async () => ({ name: this.databaseName, passphrase: this.databaseName.padEnd(32, 'x') }),
  };
  readonly windows: TestWindow[] = [];
  /** The browser releases the locks of a closed page; here each start takes locks of other names. */
  starts = 0;
  private storedId = '';

  constructor(
    readonly devices: TestDevices,
    readonly userId: number,
  ) {
    this.openWindow();
  }

  get mxDeviceId(): string {
    return (this.storedId ||= getRandomString(10));
  }
  set mxDeviceId(id: string) {
    this.storedId = id;
  }

  get listed() {
    return this.devices.server.devices.get(this.mxDeviceId);
  }

  get window(): TestWindow {
    return this.windows[0];
  }

  openWindow(): TestWindow {
    const window = new TestWindow(this);
    this.windows.push(window);
    return window;
  }

  stop(): void {
    // The windows leave the list before they are closed, so each is closed once; destroying an
    // Angular injector a second time throws.
    for (const window of this.windows.splice(0)) window.close();
    this.starts++;
  }

  restart(): TestWindow {
    this.stop();
    return this.openWindow();
  }

  logOut(): void {
    this.stop();
    this.devices.server.removeDevice(this.mxDeviceId);
  }

  write(text: string): Promise<WireEvent> {
    return this.window.write(text);
  }

  read(message: WireEvent): Promise<string | null> {
    return this.window.read(message);
  }
}

/**
 * One page of a device. The constructor registers the listener and subscribes to late decryptions
 * before it unlocks the service, so nothing is missed, and write and read wait for started. Work
 * that is halted by the closing never settles, so a test that waits for such work should race it
 * with closed.
 */
export class TestWindow {
  readonly service: MegolmEncryptionService;
  readonly started: Promise<void>;
  readonly closed: Promise<null>;
  /** Texts that were published as decrypted, by message id. */
  readonly shown = new Map<number, string>();
  /** From when on events only come with the line's answer, or neither comes any more; nobody has noticed yet. */
  line: 'sound' | 'late' | 'dead' = 'sound';
  /** The page is restarted after so many more requests and transactions. */
  stepsToLive = Infinity;
  private readonly injector: EnvironmentInjector;
  private isClosed = false;
  private markClosed!: (nothing: null) => void;
  private readonly events$ = new Subject<[string, Json]>();
  private readonly lateEvents: [string, Json][] = [];

  constructor(private readonly device: TestDevice) {
    const { server, timers } = device.devices;
    const { security, channels } = server.callsOf(device);
    this.closed = new Promise((resolve) => (this.markClosed = resolve));
    const session = Object.assign(Object.create(null), {
      userInfo: userRef(device.userId),
      makeTxnId: () => `m${server.nextId()}`,
    });
    // An accessor, because Object.assign would copy a getter's value just once. An id set by a
    // service thus reaches the device, where other windows and later starts find it.
    Object.defineProperty(session, 'mxDeviceId', {
      get: () => device.mxDeviceId,
      set: (id: string) => (device.mxDeviceId = id),
    });
    const push = {
      connected: true,
      connected$: new Subject<boolean>(),
      isUpToDate: async () => {
        // On a late line the held events go out before the answer, so the caller has them by the
        // time it hears that it is up to date. On a dead line they stay held.
        if (this.line === 'late') for (const event of this.lateEvents.splice(0)) this.events$.next(event);
        return this.line !== 'dead';
      },
      on: (name: string, handler: (payload: Json) => void) =>
        this.events$.pipe(filter(([event]) => event === name)).subscribe(([, payload]) => handler(payload)),
    };
    const signingKeyOf = async (userId: number) => {
      const [, publicSigningKey] = await keysOf(userId);
      return { userId, publicKey: JSON.stringify(await crypto.subtle.exportKey('jwk', publicSigningKey)) };
    };
    const getPrivateKey = () => signingKeyOf(device.userId);
    const getPublicKeys = (userIds: number[]) => Promise.all(userIds.map(signingKeyOf));
    const getMessages = (_: unknown, { offset }: { offset: number }) => this.readPage(offset);
    const clock = {
      after: (wait: number, work: () => void) => {
        // Timers of a closed window stay in the shared set but do nothing when passTime runs them.
        const timer = { wait, work: () => this.isClosed || work() };
        timers.add(timer);
        return () => timers.delete(timer);
      },
    };
    // Angular runs the CryptoDatabase factory in this injector's context, so the database can
    // inject what is listed here. Only the services wrapped in remote can meet a server fault.
    const providers = [
      ...SERVICES,
      { provide: TolvarinService, useValue: session },
      { provide: DeviceStorage, useValue: device.storage },
      { provide: CryptoDatabase, useFactory: () => this.mortal(new CryptoDatabase()) },
      { provide: Clock, useValue: clock },
      { provide: SocketConnectionService, useValue: push },
      { provide: SecurityService, useValue: this.remote({ ...security, getPrivateKey, getPublicKeys }) },
      { provide: ChannelsService, useValue: this.remote(channels) },
      { provide: MessageService, useValue: this.remote({ getMessages }) },
    ];
    this.injector = createEnvironmentInjector(providers, Injector.NULL as EnvironmentInjector);
    server.listeners.add(this.listener);
    this.service = this.get(MegolmEncryptionService);
    this.service.megolmPendingEventDecrypted$.subscribe(({ originalEvent, decrypted }) =>
      this.shown.set(originalEvent.getId(), decrypted.clearEvent.content.body),
    );
    this.started = this.unlock();
  }

  /** Takes the user's present keys. */
  async unlock(): Promise<void> {
    const keys = await keysOf(this.device.userId);
    // A window that was closed while its keys were being generated halts here and does not start a
    // destroyed service.
    await (this.isClosed ? never : this.service.init(...keys));
  }

  get<T>(token: ProviderToken<T>): T {
    return this.injector.get(token);
  }

  async write(body: string): Promise<WireEvent> {
    const { devices, userId } = this.device;
    await this.started;
    const content = await this.service.megolmEncryptMessage(
      devices.server.chatFor(userId),
      'm.room.message',
      { body },
    );
    const sender = userRef(userId).mxId;
    const id = devices.server.nextId();
    const message = { message_id: id, room_id: ROOM, type: 'm.room.message', sender, content };
    devices.server.messages.push(message);
    return message;
  }

  async read(message: WireEvent): Promise<string | null> {
    await this.started;
    return (await this.service.megolmDecryptEvent(message))?.clearEvent.content.body ?? null;
  }

  /** As the messaging services do with a page of the history, of which this server sends few messages at once. */
  private async readPage(offset: number): Promise<{ received: number }> {
    // Pages run from newest to oldest, on a copy that leaves the history in order. With 12
    // messages, offset 10 yields the two oldest and offset 15 yields none.
    const page = this.device.devices.server.messages.toReversed().slice(offset, offset + 5);
    await Promise.all(page.map((message) => this.read(message)));
    return { received: page.length };
  }

  close(): void {
    // Set before the injector is destroyed, so that a step set off by the destruction finds the
    // page closed.
    this.isClosed = true;
    this.device.devices.server.listeners.delete(this.listener);
    this.injector.destroy();
    this.markClosed(null);
  }

  /**
   * An arrow field, so that close removes the very function the constructor added. Events without
   * a deviceId reach the windows of each device.
   */
  private readonly listener = (event: string, payload: Json, deviceId?: string): void => {
    if (deviceId && deviceId !== this.device.mxDeviceId) return;
    if (this.line === 'sound') this.events$.next([event, payload]);
    else this.lateEvents.push([event, payload]);
  };

  /** The page may end before a step or after it; whatever it was doing then never goes on. */
  private async step<T>(work: () => T | Promise<T>): Promise<T> {
    // Runs before and after the work, and takes one from stepsToLive each time. If steps do not
    // overlap, 0 ends the page before the next step, 1 ends it when the work is done but its
    // result not yet seen, and 2 lets one step complete and stops the following one. A closed
    // window no longer counts, so it cannot restart the device again.
    const survive = () => {
      if (!this.isClosed && this.stepsToLive-- <= 0) this.device.restart();
      return !this.isClosed;
    };
    if (!survive()) return never;
    const result = await work();
    return survive() ? result : never;
  }

  private mortal(database: CryptoDatabase): CryptoDatabase {
    // Read once, so the window keeps its lock names when the device moves on. Work halted inside
    // exclusive does not give its lock back; without this number in the name, the next start would
    // wait for it endlessly.
    const { starts } = this.device;
    const [open, transaction, exclusive] = [
      database.open.bind(database),
      database.transaction.bind(database),
      database.exclusive.bind(database),
    ];
    database.open = () => this.step(open);
    database.transaction = (...details) => this.step(() => transaction(...details));
    database.exclusive = (name, work) => exclusive(`${starts} ${name}`, work);
    return database;
  }

  private remote(calls: Record<string, (...details: Json[]) => unknown>): object {
    // With a lost answer the call is carried out and the caller still gets a refusal; with another
    // fault the call is not made at all.
    const ask = (name: string, details: Json[]) => {
      const fault = this.device.devices.server.fault(name, this.device);
      if (fault && fault !== 'lost answer') return refusal(fault);
      const answer = calls[name](...details);
      return fault ? refusal(fault) : answer;
    };
    // defer makes the request on subscription, and once more for each further subscription.
    return Object.fromEntries(
      Object.keys(calls).map((name) => [
        name,
        (...details: Json[]) => defer(() => this.step(() => ask(name, details))),
      ]),
    );
  }
}
