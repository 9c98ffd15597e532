import { TestBed } from '@angular/core/testing';
import type { ConversationListing } from '@api/messages/message.service';
import { sleep } from '@base/sleep';
import { Store } from '@ngrx/store';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { StorageQuota } from '@core/models/files/storage-quota';
import { User } from '@core/models/people/user';
import { UserSettings } from '@core/models/people/user-settings';
import { ApiError } from '@core/request/api-error';
import { EncryptedLocalStorage } from '@core/storage/encrypted-local-storage';
import { StorageKey } from '@core/storage/storage-keys';
import { SetActiveCompanyAction } from '@core/store/companies';
import { SetQuotaAction, selectQuota } from '@core/store/quota';
import { ChatService } from '../chats/chat.service';
import { LiveUpdatesService } from './live-updates.service';
import { ObjectChangeSocketService } from '../events/object-change-socket.service';
import { SocketService } from '../events/socket.service';
import { makeOutgoingMessage } from '../sending/outgoing-message';
import { UnsentMessagesService } from '../sending/unsent-messages.service';
import { MessagingHarness, channel, company, conversation } from '../testing/messaging-harness';

const { Channel, Conversation } = ChatTypeEnum;

describe('what follows the push server', () => {
  let harness: MessagingHarness;
  let chats: ChatService;
  const change = (event: string, type: string, object: object) =>
    harness.raise('object_change', { event, type, object, time: 1_700_000_000 });
  const pass = (milliseconds = 300) => vi.advanceTimersByTimeAsync(milliseconds);

  beforeEach(() => {
    vi.useFakeTimers();
    harness = new MessagingHarness();
    harness.inject(LiveUpdatesService).start();
    chats = harness.inject(ChatService);
    harness.list(
      channel(5, { name: 'old', isFavorite: true, unreadMessages: 3 }),
      conversation(5, { members: [new User()], unreadMessages: 1 }),
    );
  });
  afterEach(() => vi.useRealTimers());

  it('does not count a message again that a fresh record of its chat includes', async () => {
    harness.server.getConversation = () =>
      conversation(5, { unreadMessages: 2, lastAction: new Date(1_700_000_000_000) });
    harness.raise('notification', { message: { conversation_id: 5, hash: 'new', time: 1_700_000_000 } });
    await pass(0);
    change('unarchived', 'conversation', { id: 5 });
    await pass();
    expect(chats.findChat(5, Conversation)?.unreadMessages).toBe(2);
  });

  it('keeps a message in the count that comes while the record of its chat is on its way', async () => {
    const lastAction = new Date(1_700_000_000_000);
    harness.server.getConversation = async () => {
      harness.raise('notification', { message: { conversation_id: 5, hash: 'new', time: 1_700_000_000.5 } });
      await sleep(100);
      return conversation(5, { unreadMessages: 1, lastAction });
    };
    change('unarchived', 'conversation', { id: 5 });
    await pass();
    expect(chats.findChat(5, Conversation)?.unreadMessages).toBe(2);
  });

  it('takes the key of a chat that somebody has encrypted, once the server answers, and lists none for that', async () => {
    harness.server.getConversation = harness.server.infos = () => new ApiError();
    for (const id of [5, 9]) change('encrypted', 'conversation', { id });
    harness.raise('channel_encrypted', { channel: { id: 5 } });
    await pass();
    harness.server.getConversation = (id: number) => conversation(id, { key: 'sealed' });
    harness.server.infos = () => [channel(5, { key: 'sealed' })];
    await pass(6000);
    expect(chats.conversations).toMatchObject([{ id: 5, key: 'sealed' }]);
    expect(chats.findChat(5, Channel)).toMatchObject({ key: 'sealed' });
  });

  it('takes the new name, picture and status of a colleague from their message into all conversations', async () => {
    const [mara, ilse] = [2, 3].map((id) =>
      Object.assign(new User(), { id, firstName: 'old', image: 'old.png' }),
    );
    harness.list(conversation(6, { members: [mara, ilse] }));
    const news = { firstName: 'new', image: 'new.png', status: 'In a meeting' };
    const sender = Object.assign(new User(), { id: 2, ...news });
    harness.server.hash = () => Object.assign(new Message(), { sender });
    await pass();
    harness.raise('notification', { message: { channel_id: 5, hash: 'new' } });
    await pass();
    expect(chats.findChat(6, Conversation)).toMatchObject({
      name: 'new, old',
      members: [
        { id: 2, ...news },
        { id: 3, firstName: 'old', image: 'old.png' },
      ],
    });
  });

  it('counts each message down once that was read on another device, and never below zero', async () => {
    for (const id of [1, 2]) change('read', 'message', { id, conversation_id: 5, channel_id: 0 });
    harness.inject(SocketService).emitMessageRead(4);
    for (const id of [3, 3, 4]) change('read', 'message', { id, conversation_id: 0, channel_id: 5 });
    await pass();
    expect(chats.findChat(5, Conversation)?.unreadMessages).toBe(0);
    expect(chats.findChat(5, Channel)?.unreadMessages).toBe(2);
    harness.raise('channel_unread_count_changed', { channel: { id: '5' } });
    await pass();
    expect(chats.findChat(5, Channel)?.unreadMessages).toBe(0);
  });

  it('counts no message that was deleted before it was read', async () => {
    harness.server.infos = () => [channel(5, { unreadMessages: 2 })];
    change('deleted', 'message', { id: 1, conversation_id: 0, channel_id: 5 });
    await pass();
    expect(chats.findChat(5, Channel)?.unreadMessages).toBe(2);
  });

  it('takes from a changed chat only what the event says', async () => {
    change('unread_count_changed', 'conversation', { id: 5, unread: 4, last_action: 9, muted: 2e9 });
    change('unread_count_changed', 'channel', { id: 5, type: 'public', unread: 9 });
    change('favorite_changed', 'channel', { id: 5, type: 'public', name: 'new', unread: 2, favorite: false });
    change('favorite_changed', 'conversation', { id: 40, favorite: true });
    await pass();
    expect(chats.findChat(40, Conversation)).toBeDefined();
    expect(chats.findChat(5, Conversation)).toMatchObject({
      unreadMessages: 4,
      muted: new Date(2e12),
      members: [{}],
    });
    expect(chats.findChat(5, Channel)).toMatchObject({ name: 'new', isFavorite: false, unreadMessages: 2 });
  });

  it('fetches channels that change together in one request, and drops one that the user lost', async () => {
    harness.server.infos = () => [channel(6), channel(7)];
    for (const event of ['channel_created', 'channel_members_joined', 'channel_members_left'])
      harness.raise(event, { channel: { id: 6 }, users: [] });
    harness.raise('channel_modified', { channel: { id: 7 } });
    chats.setActiveChat(chats.findChat(5, Channel)!);
    harness.raise('channel_membership_lost', { channel: { id: 5 } });
    await pass();
    expect(harness.calls).toEqual(['infos [6,7,5]']);
    expect(chats.channels.map(({ id }) => id)).toEqual([6, 7]);
    expect(harness.navigated).toHaveBeenCalledWith('/chats');

    harness.navigated.mockClear();
    harness.router.url = '/client-settings/email';
    chats.setActiveChat(chats.findChat(6, Channel)!);
    harness.raise('channel_deleted', { channel: { id: 6 } });
    expect([chats.activeChat, harness.navigated.mock.calls]).toEqual([null, []]);
  });

  it('looks for the many conversations that a broadcast begins in the list, page by page', async () => {
    const listed = Array.from({ length: 90 }, (_, at) => conversation(100 + at));
    harness.server.getConversations = ({ offset, limit }: Required<ConversationListing>) => {
      const items = listed.slice(offset, offset + Math.min(limit, 20));
      return { items, received: items.length };
    };
    for (let id = 100; id < 150; id++) change('created', 'conversation', { id });
    await pass();
    expect(harness.calls.map((call) => call.split(' ')[0])).toEqual([
      'getConversation',
      ...Array.from({ length: 3 }, () => 'getConversations'),
    ]);
    expect(chats.conversations.filter(({ id }) => id >= 100 && id < 150)).toHaveLength(50);
  });

  it('asks after a disconnect about the channels that are missing, and drops those that are gone, not what waited there', async () => {
    TestBed.inject(Store).dispatch(new SetActiveCompanyAction(company(1)));
    const listed = (id: number, companyId = 1) => channel(id, { companyId });
    harness.list(listed(6), listed(7), listed(8), listed(9, 2));
    const left = listed(7);
    left.membership.isMember = false;
    const asked = listed(10);
    asked.membership.isMember = false;
    chats.setActiveChat(asked);
    harness.server.channelsSubscripted = () => [listed(6)];
    harness.server.getConversations = () => new ApiError();
    harness.server.infos = () => [left];
    const unsent = harness.inject(UnsentMessagesService);
    for (const chat of [left, listed(8)]) {
      const message = makeOutgoingMessage(harness.user, 'Hello', null, chat, {});
      unsent.keep(Object.assign(message, { localId: `${chat.id}` }), chat);
    }
    harness.reconnect$.next(new Date());
    await pass();
    expect(harness.questions.map(({ key }) => key)).toEqual(
      Array.from({ length: 2 }, () => 'dashboard.chats.returnedText.message'),
    );
    for (const { answer } of harness.questions) answer.next('');
    await pass();
    expect(unsent.count()).toBe(0);
    expect(harness.calls).toContain('infos [7,8,10]');
    expect(harness.navigated).toHaveBeenCalledWith('/chats');
    expect(chats.channels.map(({ id, membership }) => [id, membership.isMember])).toEqual([
      [5, true],
      [6, true],
      [7, false],
      [9, true],
    ]);
  });

  it('drops after a disconnect the conversations that were archived meanwhile, but not older ones', async () => {
    harness.list(...[6, 7, 8, 9].map((id) => conversation(id)));
    const others = Array.from({ length: 100 }, (_, n) => conversation(100 + n));
    const archive = [...others, conversation(7), conversation(8), conversation(9)];
    harness.server.getConversations = ({ limit, offset, ...wanted }: Required<ConversationListing>) => {
      const items = wanted.archive ? archive.slice(offset, offset + limit) : [conversation(5)];
      return { items, received: wanted.archive ? items.length : limit };
    };
    const listed = () => chats.conversations.map(({ id }) => id);
    const reconnectIn = async (id: number) => {
      chats.setActiveChat(chats.findChat(id, Conversation)!);
      harness.reconnect$.next(new Date());
      await pass();
    };
    await reconnectIn(8);
    expect(listed()).toEqual([5, 6, 8]);
    // The chats page would return there, and bring it back.
    const { CACHE } = EncryptedLocalStorage;
    CACHE.set(StorageKey.LastUrl, '/chats/messages/conversation/8');
    chats.setActiveChat(null);
    expect([listed(), CACHE.get(StorageKey.LastUrl)]).toEqual([[5, 6], undefined]);

    harness.list(conversation(9));
    await reconnectIn(9);
    change('unarchived', 'conversation', { id: 9 });
    CACHE.set(StorageKey.LastUrl, '/chats/messages/conversation/5');
    chats.setActiveChat(null);
    expect([listed(), CACHE.get(StorageKey.LastUrl)]).toEqual([[5, 6, 9], '/chats/messages/conversation/5']);
  });

  it('believes the archive alone, however short the fresh list is, and keeps what comes back meanwhile', async () => {
    harness.list(...[6, 7, 8].map((id) => conversation(id)));
    harness.server.getConversations = async ({ archive }: ConversationListing) => {
      await sleep(100);
      const items = archive ? [conversation(6), conversation(7)] : [conversation(5)];
      return { items, received: items.length };
    };
    harness.reconnect$.next(new Date());
    await pass(50);
    change('unarchived', 'conversation', { id: 7 });
    await pass();
    expect(chats.conversations.map(({ id }) => id)).toEqual([5, 7, 8]);
  });

  it('hears after a disconnect of all listed conversations, however few the server sends at once', async () => {
    for (let id = 100; id < 150; id++) harness.list(conversation(id, { unreadMessages: 1 }));
    // The first 25 are new, the next 25 archived.
    const ids = (first: number, count: number) =>
      Array.from({ length: count }, (_, at) => conversation(first + at));
    const lists = { current: [...ids(200, 25), ...ids(125, 25), conversation(5)], archive: ids(100, 25) };
    harness.server.getConversations = ({ offset, limit, archive }: Required<ConversationListing>) => {
      const items = lists[archive ? 'archive' : 'current'].slice(offset, offset + Math.min(limit, 20));
      return { items, received: items.length };
    };
    harness.reconnect$.next(new Date());
    await pass();
    const { conversations } = chats;
    expect(new Set(conversations.map(({ id }) => id))).toEqual(new Set(lists.current.map(({ id }) => id)));
    expect(conversations.filter(({ unreadMessages }) => unreadMessages)).toEqual([]);
  });

  it('believes no list of conversations from before a further disconnect', async () => {
    const unread = [2, 0];
    harness.server.getConversations = async () => {
      const items = [conversation(5, { unreadMessages: unread.shift() })];
      await sleep(unread.length * 100);
      return { items, received: 1 };
    };
    for (let time = 0; time < 2; time++) harness.reconnect$.next(new Date());
    await pass();
    expect(chats.findChat(5, Conversation)?.unreadMessages).toBe(0);
  });

  it('announces what came during a disconnect although more was read elsewhere, and withdraws what was read', async () => {
    const chat = (id: number, unreadMessages: number, at: number) =>
      conversation(id, { unreadMessages, lastAction: new Date(at) });
    const about = (id: number) =>
      Object.assign(new Message(), {
        id,
        text: `${id}`,
        unread: true,
        sender: harness.user,
        chat: chat(id, 1, 1),
      });
    harness.list(...[6, 7, 8].map((id) => chat(id, 2, 1)));
    harness.server.getConversations = () => ({
      items: [chat(6, 1, 2), chat(7, 1, 1), chat(8, 0, 2)],
      received: 3,
    });
    harness.server.getMessages = ({ id }: Chat) => ({ items: [about(id)], received: 1 });
    harness.reconnect$.next(new Date());
    await pass();
    expect(harness.notices.mock.calls.map(([, body]) => body)).toEqual(['6']);
    const isWithdrawn = (id: number) =>
      harness.withdrawNotices.mock.calls.some(([isOver]) => isOver(about(id)));
    expect([6, 7, 8].filter(isWithdrawn)).toEqual([8]);

    change('read', 'message', { id: 3, conversation_id: 7 });
    expect(harness.closedNotices).toHaveBeenCalledWith(3);
    harness.raise('channel_unread_count_changed', { channel: { id: 5 } });
    const inChannel = Object.assign(about(1), { chat: channel(5) });
    expect(harness.withdrawNotices.mock.calls.at(-1)?.[0](inChannel)).toBe(true);
  });

  it('counts an own file at once, and asks the server when the burst is over', async () => {
    const store = TestBed.inject(Store);
    const used = () => store.selectSignal(selectQuota)()?.usedSize;
    store.dispatch(new SetQuotaAction(Object.assign(new StorageQuota(), { usedSize: 10, maxSize: 100 })));
    harness.server.quota = () => Object.assign(new StorageQuota(), { usedSize: 50 });
    const own = { size_byte: 1024, owner_id: harness.session.userInfo!.id };
    for (const id of [1, 2]) change('created', 'file', { ...own, id });
    change('moved', 'file', { ...own, id: 3 });
    change('deleted', 'file', { ...own, id: 4, owner_id: 99 });
    expect(used()).toBe(12);
    await pass(10_300);
    expect(used()).toBe(12);
    await pass(100);
    expect([used(), harness.calls]).toEqual([50, ['quota']]);
  });

  it('learns after a disconnect what another device has set and deleted', async () => {
    harness.server.status = () => Object.assign(new UserSettings(), { enterIsNewline: true });
    harness.server.quota = () => Object.assign(new StorageQuota(), { usedSize: 5 });
    harness.reconnect$.next(new Date());
    await pass();
    expect(harness.session.userSettings).toMatchObject({ enterIsNewline: true });
    expect(TestBed.inject(Store).selectSignal(selectQuota)()?.usedSize).toBe(5);

    // What is set here while the server answers is newer.
    harness.server.status = async () => {
      await sleep(100);
      return new UserSettings();
    };
    harness.reconnect$.next(new Date());
    const chosen = Object.assign(new UserSettings(), { enterIsNewline: true });
    harness.session.userSettings = chosen;
    harness.session.userSettings$.next(chosen);
    await pass();
    expect(harness.session.userSettings).toBe(chosen);
  });

  it('asks for the first quota until it comes', async () => {
    harness.server.quota = () => new ApiError();
    harness.inject(LiveUpdatesService).loadQuota();
    harness.server.quota = () => new StorageQuota();
    await pass(60_000);
    expect(TestBed.inject(Store).selectSignal(selectQuota)()).toBeInstanceOf(StorageQuota);
    expect(harness.calls).toEqual(['quota', 'quota']);
  });

  it('announces appointments of others, unless all their channels are muted', async () => {
    const events: number[] = [];
    const source = harness.inject(ObjectChangeSocketService);
    source.eventInviteCreated$.subscribe(({ event }) => events.push(event.channelInvites[0]?.id));
    const event = { id: 1, name: 'Lunch', type: 'channel', create_notification: true, creator: { id: 2 } };
    harness.list(channel(8, { muted: new Date(Date.now() + 1e6) }));
    change('invite_created', 'event', { ...event, channel_invites: [{ channel_id: 8 }] });
    await pass();
    expect([events, harness.notices.mock.calls.length]).toEqual([[8], 0]);
    change('invite_created', 'event', { ...event, channel_invites: [{ channel_id: 8 }, { channel_id: 5 }] });
    change('created', 'event', event);
    change('created', 'event', { ...event, creator: { id: 1 } });
    await pass();
    expect(harness.notices.mock.calls.map(([title]) => title)).toEqual([
      'pushNotification.event.title',
      'Lunch',
    ]);
    change('deleted', 'event', event);
    const [isOver] = harness.withdrawNotices.mock.lastCall!;
    expect(harness.notices.mock.calls.map(([, , , source]) => isOver(source))).toEqual([true, true]);
  });

  it('shows no chat as muted after its time', async () => {
    harness.list(channel(8, { muted: new Date(Date.now() + 90_000) }));
    const muted = () => chats.findChat(8, Channel)?.muted;
    await pass(60_100);
    expect(muted()).toBeInstanceOf(Date);
    await pass(60_100);
    expect(muted()).toBeNull();
  });

  it('names the chat of a bookmarked message, and takes back the notice of a deleted one', async () => {
    const told: unknown[] = [];
    const source = harness.inject(ObjectChangeSocketService);
    source.messageFlagChange$.subscribe(({ message }) => told.push([message.chat?.type, message.chat?.id]));
    source.messageDeleted$.subscribe(({ id, deletedByManager }) => told.push([id, deletedByManager]));
    change('flagged', 'message', { id: 1, sender: { id: 2 }, channel_id: 99 });
    change('deleted', 'message', { id: 4, sender: { id: 2 }, kind: 'message', is_deleted_by_manager: 1 });
    await pass();
    expect(told).toEqual(
      expect.arrayContaining([
        ['channel', 99],
        [4, true],
      ]),
    );
    expect(harness.closedNotices).toHaveBeenCalledWith(4);
  });
});
