/*
 * Runs the start-up loader against a scripted server and checks what reaches the store, the
 * dialogs and the router. A test first replaces server answers or session values, then calls
 * initialize, and lets pending work run with settle before it reads the results. Answers can be
 * swapped or held back midway, which is how failures, reconnections and late replies are staged.
 * The set-up before each test gives organisations 3 and 4, one channel for each and a single
 * conversation.
 */
import { TestBed } from '@angular/core/testing';
import { Store } from '@ngrx/store';
import { ApiError } from '@core/request/api-error';
import { ChatTypeEnum } from '@core/models/chats/chat';
import { Permissions } from '@core/models/company/permissions';
import { OnlineStatusService } from '@core/services/online-status.service';
import { selectPermissions } from '@core/store/permissions';
import { selectVerifiedUsers } from '@core/store/verified-users';
import { CacheService } from '../cache/cache.service';
import { ChatService } from '../chats/chat.service';
import { DataManagerService } from './data-manager.service';
import { SplashScreenService } from './splash-screen.service';
import { MessagingHarness, channel, company, conversation } from '../testing/messaging-harness';

describe('DataManagerService', () => {
  let harness: MessagingHarness;
  let data: DataManagerService;
  let chats: ChatService;
  /** Whatever the machine is busy with: everything that was due by then has run. */
  const settle = () => vi.advanceTimersByTimeAsync(10);
  // Matches by prefix, so a call whose name merely begins with the given one is counted too.
  const count = (name: string) => harness.calls.filter((call) => call.startsWith(name)).length;

  beforeEach(() => {
    // Only timers are faked. Date and performance.now stay real, and the service stamps its list
    // requests with the latter.
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
    harness = new MessagingHarness();
    // With true, initializeEncryption would return early and init would not be called.
    harness.encryption.initialized = false;
    harness.server.companyMember = () => [company(3), company(4)];
    // A channel's id is ten times that of its organisation, so 40 in an expectation means a
    // channel of organisation 4.
    harness.server.channelsSubscripted = (id: number) => [channel(id * 10, { companyId: id })];
    harness.server.getConversations = () => ({ items: [conversation(1)], received: 1 });
    data = harness.inject(DataManagerService);
    chats = harness.inject(ChatService);
  });

  afterEach(() => void vi.useRealTimers());

  it('loads the unread conversations of the last weeks, though the list shows fewer', async () => {
    // Indexes 0 to 69 are unread. The pages at offsets 0 and 30 end with an unread entry, so
    // loading goes on; the page at 60 ends with index 89, which is read, and stops it. That makes
    // 3 × 30 = 90.
    harness.server.getConversations = ({ offset }: { offset: number }) => ({
      items: Array.from({ length: 30 }, (_, at) =>
        conversation(offset + at + 1, { unreadMessages: offset + at < 70 ? 1 : 0 }),
      ),
      received: 30,
    });
    await data.initialize();
    await settle();
    expect(chats.conversations).toHaveLength(90);
  });

  it('fills the store, and loads nothing twice when it is called again', async () => {
    const splash: boolean[] = [];
    // Subscribed before the load, so that the initial true is recorded as well as the false sent
    // on completion.
    harness.inject(SplashScreenService).isLoading$.subscribe((loading) => splash.push(loading));
    // Has to be set before initialize: the channels of the session's organisation are requested
    // early, and loadCompanies prefers it to the first one listed, which is 3.
    harness.session.company = company(4);
    await data.initialize();
    await settle();
    expect(data).toMatchObject({ initialized: true, activeCompany: { id: 4 } });
    expect(data.channels.map(({ id }) => id)).toEqual([40]);
    expect(data.conversations.map(({ id }) => id)).toEqual([1]);
    expect(splash).toEqual([true, false]);

    // The flag and the event do different work: the flag keeps the second initialize from calling
    // init again, while the event sets off the one load of verified users.
    harness.encryption.initialized = true;
    harness.encryption.initialized$.next(true);
    await data.initialize();
    await settle();
    const counts = ['companyMember', 'channelsSubscripted', 'getConversations', 'getVerifiedKeys'].map(count);
    expect(counts).toEqual([1, 1, 1, 1]);
    expect(harness.encryption.init).toHaveBeenCalledTimes(1);
    expect(TestBed.inject(Store).selectSignal(selectVerifiedUsers)()).toMatchObject([{ userId: 1 }]);

    chats.changeChat(conversation(1), () => ({ unreadMessages: 5 }));
    const read = { event: 'read', type: 'message', time: 1, object: { id: 7, conversation_id: 1 } };
    harness.raise('object_change', read);
    await vi.waitFor(() => expect(chats.findChat(1, ChatTypeEnum.Conversation)?.unreadMessages).toBe(4));
  });

  it('counts and announces what arrives while the first lists load, each message once', async () => {
    let answer!: (page: unknown) => void;
    // Each request overwrites the resolver, so answer belongs to the latest one. That is why
    // settle has to run before it is used, here and after the reconnection.
    harness.server.getConversations = () => new Promise((resolve) => (answer = resolve));
    const loaded = data.initialize();
    await settle();
    for (const time of [100, 101, 102])
      harness.raise('notification', { message: { conversation_id: 1, hash: `at ${time}`, time } });
    // The list was made after the second message.
    answer({ items: [conversation(1, { unreadMessages: 2, lastAction: new Date(101_000) })], received: 1 });
    await loaded;
    await vi.waitFor(() => expect(harness.notices).toHaveBeenCalledTimes(3));
    await vi.waitFor(() => expect(data.conversations[0].lastAction.getTime()).toBe(102_000));
    // The list's count of 2 already covers the messages at 100 and 101. Only the one at 102 is
    // newer than its lastAction of 101 seconds, so the result is 3, not 5.
    expect(data.conversations[0].unreadMessages).toBe(3);

    // The list after a reconnect may be older than what was written meanwhile.
    harness.reconnect$.next(new Date());
    await settle();
    answer({ items: [conversation(1, { name: 'new', lastAction: new Date(50_000) })], received: 1 });
    await vi.waitFor(() => expect(data.conversations[0].name).toBe('new'));
    expect(data.conversations[0].lastAction.getTime()).toBe(102_000);
  });

  it('asks once when first requests fail, and goes on with a retry', async () => {
    const { info, companyMember, getConversations } = harness.server;
    Object.assign(harness.server, {
      info: () => new ApiError(),
      companyMember: () => new ApiError(),
      getConversations: () => new ApiError(),
    });
    const loaded = data.initialize();
    await settle();
    // Three requests have failed, but they share the pending retryQuestion and so wait for the
    // same reaction.
    expect(harness.questions.map(({ key }) => key)).toEqual(['TimeoutError']);
    // The working answers must be back before Retry is given, as that repeats the requests at
    // once.
    Object.assign(harness.server, { info, companyMember, getConversations });
    harness.questions[0].answer.next('Retry');
    await loaded;
    await settle();
    expect(data.initialized).toBe(true);
    expect(harness.navigated).not.toHaveBeenCalled();
  });

  it('repeats without a question what failed while the session was still being checked', async () => {
    const { getConversations } = harness.server;
    harness.server.getConversations = () => new ApiError();
    let accept!: (isValid: boolean) => void;
    const loaded = data.initialize(new Promise((resolve) => (accept = resolve)));
    await settle();
    harness.server.getConversations = getConversations;
    // Accepting ends the wait in untilLoaded, which then repeats the request. Until then
    // checkCompletion refuses to finish, whatever has been loaded.
    accept(true);
    await loaded;
    await settle();
    expect(harness.questions).toEqual([]);
    expect(data.initialized).toBe(true);
  });

  it('logs out when the server lists no organisation, and sends users without keys to set them up', async () => {
    harness.server.companyMember = () => [];
    harness.encryption.init.mockResolvedValue(false);
    await data.initialize();
    // The two navigations come from loads that run side by side, so sorting keeps their order out
    // of the test.
    expect(harness.navigated.mock.calls.flat().sort()).toEqual(['/logout', '/start/set-private-key']);
  });

  it('stops quietly when the session has ended', async () => {
    // The null from untilLoaded ends loadUserAndKeys before userReady is set, so completion cannot
    // be reached even though the other lists load.
    harness.server.info = () => Object.assign(new ApiError(), { sessionEnded: true });
    await data.initialize();
    expect(harness.questions).toEqual([]);
    expect(data.initialized).toBe(false);
  });

  it('starts the cache at the next reconnection when the line dropped before', async () => {
    // The replaced CacheService needs a fresh test module. The data and chats of the common set-up
    // belong to the old one and are not used here.
    TestBed.resetTestingModule();
    const start = vi.fn().mockRejectedValueOnce(new Error('no code')).mockResolvedValue(undefined);
    harness = new MessagingHarness([{ provide: CacheService, useValue: { start } }]);
    Object.assign(harness.session, { stayLoggedIn: true, serverConfig: {} });
    harness.encryption.initialized$.next(true);
    const error = vi.spyOn(console, 'error').mockReturnValue();
    await harness.inject(DataManagerService).initialize();
    await vi.waitFor(() => expect(error).toHaveBeenCalledOnce());
    // Must follow the logged error, because the handler that logs it is also what subscribes to
    // reconnect$ for the next attempt.
    harness.reconnect$.next(new Date());
    await vi.waitFor(() => expect(start).toHaveBeenCalledTimes(2));
    error.mockRestore();
  });

  it('gives each organisation its permissions and channels', async () => {
    const permissions = Object.assign(new Permissions(), { listUsers: true });
    harness.server.companyMember = () => [company(3), Object.assign(company(4), { permissions })];
    await data.initialize();
    chats.setActiveCompany(4);
    await settle();
    expect(TestBed.inject(Store).selectSignal(selectPermissions)()?.listUsers).toBe(true);
    expect(data.channels.map(({ id }) => id)).toEqual([40]);
    chats.setActiveCompany(3);
    chats.setActiveCompany(3);
    await settle();
    expect(data.channels.map(({ id }) => id)).toEqual([30]);

    // Lost while offline and in another organisation.
    harness.server.channelsSubscripted = () => [];
    harness.server.infos = () => [];
    chats.setActiveCompany(4);
    await vi.waitFor(() => expect(data.channels).toEqual([]));
    // The empty answer was for organisation 4 only, so the channel of organisation 3 stays in the
    // store.
    expect(chats.channels.map(({ id }) => id)).toEqual([30]);
  });

  it('tells unknown channels from those that only could not be loaded again', async () => {
    await data.initialize();
    await settle();
    harness.server.channelsSubscripted = () => new ApiError();
    // The order matters: 3 is already active, so choosing it first would load nothing.
    // Organisation 4 has never been loaded and becomes failed, while 3 keeps the done of its first
    // load. Inside the loop, company is an id and hides the imported helper.
    for (const [company, load] of [
      [4, 'failed'],
      [3, 'done'],
    ] as const) {
      chats.setActiveCompany(company);
      await settle();
      harness.questions.at(-1)!.answer.next('Cancel');
      await settle();
      expect(data.channelLoad()).toBe(load);
    }
  });

  it('tells once that the active organisation is lost, and then switches', async () => {
    await data.initialize();
    await settle();
    // Losing the organisation leads to /chats only if a channel is open.
    chats.setActiveChat(data.channels[0]);
    const askedWhoIsOnline = vi.spyOn(harness.inject(OnlineStatusService), 'updateStatus');
    harness.server.companyMember = () => new ApiError();
    // A failed update returns silently and keeps the known organisations; it does not go through
    // untilLoaded, which would ask.
    await data.updateCompanies();
    expect(harness.questions).toEqual([]);

    harness.server.companyMember = () => [company(4), company(5)];
    // Two changes in a row must give one notice: an outdated answer is dropped, and activeCompany
    // is null once the loss has been told.
    harness.raise('object_change', {
      event: 'changed',
      type: 'company_membership',
      object: { company_id: 3 },
    });
    harness.raise('object_change', {
      event: 'changed',
      type: 'company_membership',
      object: { company_id: 3 },
    });
    await settle();
    expect(harness.questions.map(({ key }) => key)).toEqual([
      'dashboard.companyMembershipExpired.description',
    ]);
    expect(harness.navigated).toHaveBeenCalledWith('/chats');
    expect(askedWhoIsOnline).toHaveBeenCalledTimes(1);
    expect(chats.activeCompany).toBeNull();
    let answer!: (companies: unknown) => void;
    harness.server.companyMember = () => new Promise((resolve) => (answer = resolve));
    // Sends its request while the held-back answer is in place. The update after it is newer, so
    // the late list with 4 and 5 is ignored.
    const early = data.updateCompanies();
    harness.server.companyMember = () => [company(5)];
    await data.updateCompanies();
    answer([company(4), company(5)]);
    await early;
    // The notice named 4 as the next organisation, but the switch reads the list only after the
    // answer, when just 5 is left.
    harness.questions[0].answer.next('Ok');
    await settle();
    expect(chats.activeCompany?.id).toBe(5);
  });
});
