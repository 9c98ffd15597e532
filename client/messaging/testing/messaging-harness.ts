/*
 * Sets up Angular's TestBed so that messaging code runs against a real store while the server, the
 * push connection, the router and the dialogs are plain objects that a test controls. Calls to the
 * server pass through one proxy that records them and answers from a table by method name. Push
 * events enter through raise, and events sent out, notices and questions to the user are collected
 * in fields for a test to inspect. Construct the harness first, adjust its fields as needed, and
 * then inject the service under test.
 */
import type { Provider, Type } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { AccountService } from '@api/account/account.service';
import { ChannelsService } from '@api/channels/channels.service';
import { CloudFolderService } from '@api/files/cloud-folder.service';
import { MembershipsService } from '@api/company/memberships.service';
import { GeoLocationService } from '@api/account/geo-location.service';
import { MessageFactory } from '@api/messages/message-factory';
import { MessageService } from '@api/messages/message.service';
import { UsersService } from '@api/users/users.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { LoggerService } from '@core/logging/logger.service';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { Company } from '@core/models/company/company';
import { Message } from '@core/models/chats/message';
import type { Json } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { SocketConnectionService, type SocketEventRecord } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { ServerClockService } from '@core/request/server-clock.service';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { WindowFocusService } from '@core/services/window-focus.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideAppStore } from '@core/store/app-state';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { TranslateService } from '@ngx-translate/core';
import { BehaviorSubject, NEVER, Subject, defer, firstValueFrom, of } from 'rxjs';
import { vi } from 'vitest';
import { ChatService } from '../chats/chat.service';
import { PushService } from '../notifications/push.service';

/**
 * Membership and countedUntil are set after the given properties and so win over them. A chat made
 * with a lastAction counts as read up to that moment, whatever countedUntil was passed.
 */
export const chat = (type: ChatTypeEnum, id: number, more: Partial<Chat> = {}): Chat => {
  const made = Object.assign(new Chat(), { type, id, ...more });
  made.membership.isMember = true;
  made.countedUntil = made.lastAction;
  return made;
};
export const channel = (id: number, more?: Partial<Chat>): Chat => chat(ChatTypeEnum.Channel, id, more);
export const conversation = (id: number, more?: Partial<Chat>): Chat =>
  chat(ChatTypeEnum.Conversation, id, more);
export const company = (id: number): Company => Object.assign(new Company(), { id, name: `Company ${id}` });

type Answers = Record<string, (...args: any[]) => unknown>;

/** The messaging core with a real store, between a fake server and a fake push connection. */
export class MessagingHarness {
  /**
   * The same object serves as the session's user, as the sender of messages found by hash and as
   * the answer to info, so a change to it shows in all three.
   */
  readonly user = Object.assign(new User(), { id: 1, firstName: 'Ada', lastName: 'Own' });
  /**
   * Injected as TolvarinService itself, not as a copy, so a test can assign to its fields at any
   * time. No company is chosen at first.
   */
  readonly session = {
    userInfo: this.user,
    deviceId: 'device',
    clientSecret: 'key',
    company: null as Company | null,
    sendLocation: false,
    encryptionSupport: true,
    encryptionEnabled: true,
    userSettings: {},
    userSettings$: new BehaviorSubject({}),
    userLanguage$: new BehaviorSubject('en'),
    ended$: new Subject<void>(),
  };
  /** Every call to the server, as "name argument". */
  readonly calls: string[] = [];
  readonly notices = vi.fn();
  readonly closedNotices = vi.fn();
  readonly withdrawNotices = vi.fn<PushService['withdraw']>();
  readonly navigated = vi.fn(() => Promise.resolve(true));
  readonly sentEvents: unknown[][] = [];
  readonly connected$ = new Subject<boolean>();
  readonly reconnect$ = new Subject<Date>();
  private readonly socketEvents$ = new Subject<SocketEventRecord>();
  readonly encryption = {
    initialized: true,
    initialized$: new BehaviorSubject(false),
    init: vi.fn(() => Promise.resolve(true)),
    isReplaced: () => Promise.resolve(false),
    getPublicSigningKey: () => Promise.resolve(null),
    signUsersPublicKey: () => Promise.resolve({ fingerprint: 'f', signatureHex: 's' }),
  };
  /** Whether the page has the focus, and can be seen. */
  readonly page = {
    hasWindowFocus$: new BehaviorSubject(true),
    isWindowVisible$: new BehaviorSubject(true),
    // Derived from the subject, so a test changes the focus in one place with hasWindowFocus$.next
    // and both forms agree.
    get hasWindowFocus(): boolean {
      return this.hasWindowFocus$.value;
    },
  };
  /**
   * Reads the navigated spy while the fields are being initialised, so that field has to stay
   * declared above this one.
   */
  readonly router = {
    url: '/chats',
    events: NEVER,
    navigateByUrl: this.navigated,
    lastSuccessfulNavigation: () => null,
  };
  /** Each question to the user by its key; a test answers with `next`. */
  readonly questions: { key: string; answer: Subject<string> }[] = [];

  /** The server's side by the names of the calls; a test replaces what it needs. */
  readonly server: Answers = {
    getConversation: (id: number) => conversation(id),
    getConversations: () => ({ items: [], received: 0 }),
    // Mirrors the shape of the question: infos(4) gives channel 4, infos([4, 5]) gives a list of
    // two. The table knows only method names, so every service behind the proxy gets channels from
    // infos unless a test replaces it.
    infos: (ids: number | number[]) => (Array.isArray(ids) ? ids.map((id) => channel(id)) : channel(ids)),
    channelsSubscripted: () => [],
    companyMember: () => [company(3)],
    hash: (hash: string) => Object.assign(new Message(), { hash, sender: this.user, text: hash }),
    info: () => this.user,
    status: () => ({}),
    // A refusal is an emitted ApiError and not an exception, the form in which the client's code
    // checks for it.
    quota: () => new ApiError(),
    getVerifiedKeys: () => [],
    getLocation: () => null,
  };

  /**
   * A list for each event name, because several services may listen to the same event.
   */
  private readonly handlers = new Map<string, ((...args: any[]) => void)[]>();

  /**
   * The given providers come last in the module, and as the last provider for a token wins in
   * Angular, a test can replace any of the defaults below.
   */
  constructor(providers: Provider[] = []) {
    // One object stands behind all the services listed below. A method exists only if the table
    // has an entry of that name when it is read; otherwise the property is undefined and calling
    // it throws a TypeError. The work is deferred: nothing is recorded or answered before a
    // subscription, and each further subscription counts as another call. The answer always
    // arrives asynchronously, and an exception in it becomes an error of the observable.
    const api = new Proxy(
      {},
      {
        get: (_, name: string) =>
          this.server[name] &&
          ((...args: any[]) =>
            defer(async () => {
              // Keeps the name and the first argument only: infos([4, 5], true) is recorded as
              // "infos [4,5]", and a call without arguments as the bare name.
              this.calls.push([name, ...args.slice(0, 1).map((arg) => JSON.stringify(arg))].join(' '));
              // Looked up again at this point, so an answer replaced between the call and the
              // subscription takes effect.
              return this.server[name](...args);
            })),
      },
    );
    // Records the question upon subscription and hands back its answer. Since push returns the new
    // length, the entry just added sits at that length minus one: the first push returns 1 and the
    // index is 0.
    const ask = (key: string) =>
      defer(() => this.questions[this.questions.push({ key, answer: new Subject() }) - 1].answer);
    const services = [
      AccountService,
      ChannelsService,
      CloudFolderService,
      GeoLocationService,
      MembershipsService,
      MessageService,
      SecurityService,
      UsersService,
    ];
    TestBed.configureTestingModule({
      providers: [
        provideAppStore(),
        ...services.map((provide) => ({ provide, useValue: api })),
        { provide: TolvarinService, useValue: this.session },
        { provide: EncryptionService, useValue: this.encryption },
        { provide: WindowFocusService, useValue: this.page },
        { provide: Router, useValue: this.router },
        { provide: ServerClockService, useValue: { toServerTime: (date: Date) => date } },
        { provide: BrowserSupportService, useValue: { browser: 'chrome' } },
        { provide: LoggerService, useValue: { ephemeral: vi.fn() } },
        { provide: TranslateService, useValue: { instant: (key: string) => key } },
        {
          provide: PushService,
          useValue: {
            emit: this.notices,
            msgDeleted: this.closedNotices,
            withdraw: this.withdrawNotices,
          },
        },
        {
          provide: MessageFactory,
          useValue: {
            create: (record: Json) => of(Object.assign(new Message(), { id: record.id, text: record.text })),
          },
        },
        {
          provide: GlobalDialogMessageService,
          useValue: {
            // These variants subscribe on their own, because their callers get no answer to wait
            // for, and the question would otherwise never be recorded.
            showError: (key: string) => ask(key).subscribe(),
            showFailure: (_failure: unknown, key: string) => ask(key).subscribe(),
            showToastError: (key: string) => ask(key).subscribe(),
            showToastFailure: () => ask('RequestFailed').subscribe(),
            // Returned without a subscription, so the question appears in the list only if the
            // caller subscribes, as with the real dialogs' observables.
            showToastWithHtml: (_kind: unknown, key: string) => ask(key),
            showErrorWithCustomReactions: ask,
            // Yields a promise and therefore asks at once. It resolves with the first answer, and
            // rejects if the test completes the subject without one.
            showNotice: (_kind: unknown, _title: string, text: string) => firstValueFrom(ask(text)),
            showMessage: (_kind: unknown, _title: string, text: string) => ask(text),
          },
        },
        {
          provide: SocketConnectionService,
          useValue: {
            // Stores a new array instead of pushing, so a handler that registers another one while
            // raise is running does not change the list being walked.
            on: (name: string, handler: () => void) =>
              this.handlers.set(name, [...(this.handlers.get(name) ?? []), handler]),
            emit: (...event: unknown[]) => this.sentEvents.push(event),
            refreshLastConnectionDate: () => undefined,
            checkAuthentification: () => undefined,
            monitor: () => NEVER,
            connected: true,
            connected$: this.connected$,
            reconnect$: this.reconnect$,
            forgotten$: NEVER,
            socketEvents$: this.socketEvents$,
          },
        },
        ...providers,
      ],
    });
  }

  /**
   * The first call creates the injector, after which TestBed refuses further configuration.
   * Providers must therefore go to the constructor.
   */
  inject<S>(service: Type<S>): S {
    return TestBed.inject(service);
  }

  /** The client knows these chats. */
  list(...chats: Chat[]): void {
    this.inject(ChatService).takeRecords(chats, performance.now());
  }

  /** An event of the push server. */
  raise(name: string, ...args: unknown[]): void {
    // Handlers run first, one after the other in order of registration, and the stream of all
    // events follows. An event that nobody registered for still reaches the stream.
    for (const handler of this.handlers.get(name) ?? []) handler(...args);
    this.socketEvents$.next({ type: name, payload: args });
  }
}
