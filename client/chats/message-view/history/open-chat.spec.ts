/*
 * Runs OpenChat against a mocked message API and send queue, with the chat list, sockets, window
 * focus and server answers supplied by a MessagingHarness. Tests put a page into the API mock,
 * open a chat, then push socket events or report what is in sight, and compare the listed
 * messages, the message_read events sent and the unread count of the chat. The two mocks and their
 * subjects are shared by the whole suite, while the harness is made anew for each test. Where an
 * answer is still on its way, the assertions wait with vi.waitFor.
 */
import { Injector, runInInjectionContext } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { MessageService } from '@api/messages/message.service';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { PerformanceMonitorService } from '@core/services/performance-monitor.service';
import { ChatService } from '@messaging/chats/chat.service';
import { PeopleService } from '@messaging/chats/people.service';
import { MessageQueueItem, MessageQueueService } from '@messaging/sending/message-queue.service';
import { ObjectChangeEvent, ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { SocketService } from '@messaging/events/socket.service';
import { MessagingHarness, channel, conversation } from '@messaging/testing/messaging-harness';
import { Subject, of } from 'rxjs';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { createDummyThread } from '../actions/message-actions.service';
import { EarlyMessagesService } from './early-messages.service';
import { OpenChat } from './open-chat';

const notice = { time: new Date(), change: ObjectChangeEvent.Changed };
const other = Object.assign(new User(), { id: 2 });
/**
 * Has the id of the usual sender, so it stands for the same person under a newer name.
 */
const renamed = Object.assign(new User(), { id: 2, firstName: 'new' });
/**
 * The fields in `more` are applied last and override the defaults. Hash, verification, microTime
 * and text follow from the id, so message(3) has hash 'h3' and text '3', and a list of texts shows
 * which messages are there and in what order.
 */
const message = (id: number, more: Partial<Message> = {}): Message =>
  Object.assign(
    new Message(),
    {
      id,
      hash: `h${id}`,
      verification: `v${id}`,
      microTime: id,
      text: `${id}`,
      sender: other,
      decrypted: true,
    },
    more,
  );

describe('OpenChat', () => {
  const api = {
    getMessages: vi.fn(),
    // The one source of `liked: true` in these tests. The test of likes expects it although the
    // change it pushes carries `likes: 3` alone.
    hash: () => of(message(1, { liked: true })),
    messageDecrypted: new Subject(),
  };
  const queue = {
    added$: new Subject(),
    messageSent$: new Subject(),
    add: vi.fn(),
    resend: vi.fn(),
    discard: vi.fn(),
    getChatPendingMessages: vi.fn(),
  };
  let harness: MessagingHarness;

  beforeEach(() => {
    harness = new MessagingHarness([
      { provide: MessageService, useValue: api },
      { provide: MessageQueueService, useValue: queue },
      { provide: PerformanceMonitorService, useValue: { endTrackingInteraction: () => undefined } },
    ]);
    // Replaces whatever answer the test before has set, but keeps the calls recorded so far. Tests
    // that count calls therefore use mockClear first.
    api.getMessages.mockReturnValue(of({ items: [message(1), message(2, { unread: true })], received: 2 }));
    queue.add.mockImplementation((written: Message) => new MessageQueueItem(written));
    queue.getChatPendingMessages.mockReturnValue(of([]));
  });

  // OpenChat injects services in its fields and its constructor, hence the injection context. Once
  // this resolves, the first page is listed and the unread messages have been counted.
  async function open(chat: Chat): Promise<OpenChat> {
    harness.inject(ChatService).setActiveChat(chat);
    const opened = runInInjectionContext(TestBed.inject(Injector), () => new OpenChat(chat));
    await opened.load();
    return opened;
  }
  // Ids in the order they were told to the server, gathered since the harness was made, so
  // expected lists grow in the course of a test.
  const read = () => harness.sentEvents.filter(([name]) => name === 'message_read').map(([, id]) => id);
  const texts = (opened: OpenChat) => opened.history.messages().map(({ text }) => text);

  it('passes over an unread message that no list can show', async () => {
    const chat = conversation(5, { unreadMessages: 2 });
    const chats = harness.inject(ChatService);
    harness.list(chat);
    // Ids 2 to 31, of which 31 alone is unread.
    const items = Array.from({ length: 30 }, (_, at) => message(at + 2, { unread: at === 29 }));
    // The first request gets the 30 messages plus the id of a hidden one, which makes 31 received.
    // Later requests find nothing more.
    api.getMessages
      .mockReturnValue(of({ items: [], received: 0 }))
      .mockReturnValueOnce(of({ items, received: 31, hiddenUnread: [1] }));
    const opened = await open(chat);
    opened.noteSight({ messages: items, showsNext: true });
    chats.applyChanges();
    // Of the 2 unread messages, 1 is told as read while the page is loaded, as it can never come
    // into sight, and 31 once it is seen.
    expect([read(), chats.findChat(5, ChatTypeEnum.Conversation)?.unreadMessages]).toEqual([[1, 31], 0]);
  });

  it('marks as read what the user has before them, and counts the rest', async () => {
    const { hasWindowFocus$ } = harness.page;
    const { notifications$ } = harness.inject(SocketService);
    const chat = conversation(5, { unreadMessages: 7 });
    const chats = harness.inject(ChatService);
    harness.list(chat);
    const unread = () => {
      chats.applyChanges();
      return chats.findChat(5, ChatTypeEnum.Conversation)?.unreadMessages;
    };
    const arrive = (id: number) => notifications$.next(message(id, { chat, unread: true }));
    const opened = await open(chat);
    const look = (ids: number[], showsNext = false) =>
      opened.noteSight({
        messages: opened.history.messages().filter(({ id }) => ids.includes(id)),
        showsNext,
      });
    // Nothing counts as read by being fetched.
    expect(api.getMessages).toHaveBeenLastCalledWith(chat, expect.objectContaining({ preview: true }));
    // The chat came with a count of 7, but the list holds all unread messages, so its own count
    // replaces that: message 2 is the one unread.
    expect([read(), unread(), opened.history.firstUnread()?.id]).toEqual([[], 1, 2]);

    hasWindowFocus$.next(false);
    look([1, 2], true);
    arrive(3);
    // Without focus nothing in sight is read, and the arrival of 3 raises the count from 1 to 2.
    expect([read(), unread()]).toEqual([[], 2]);
    // Regaining focus reads what was last reported in sight, here 1 and 2. The second round shows
    // that 2 is not told again, and 3 stays unread because no sight has included it yet.
    for (const hasFocus of [true, false, true]) hasWindowFocus$.next(hasFocus);
    expect([read(), unread()]).toEqual([[2], 1]);

    look([2, 3], true);
    arrive(4);
    // Message 4 arrives while the end is in sight and the user is looking, so it never enters the
    // count. It is told as read only when a sight includes it. The line above 2 stays where it
    // was.
    expect([read(), unread(), opened.history.firstUnread()?.id]).toEqual([[2, 3], 0, 2]);
    look([3, 4], true);
    expect([read(), unread(), opened.history.firstUnread()?.id]).toEqual([[2, 3, 4], 0, 2]);
    // With the end out of sight, 5, 6 and 7 count as unread, and the line moves from 2 to 5.
    look([1]);
    for (const id of [5, 6, 7]) arrive(id);
    expect([read(), unread(), opened.history.firstUnread()?.id]).toEqual([[2, 3, 4], 3, 5]);

    // Such a record may be older than what the user sees.
    chats.takeRecords([conversation(5, { unreadMessages: 9 })], performance.now());
    // The record says 9, yet the 3 unread messages in the list decide.
    expect(unread()).toBe(3);

    // On another device.
    const object = { id: 6, conversation_id: 5 };
    harness.raise('object_change', { event: 'read', type: 'message', object });
    // Message 6 leaves the count, and no message_read is sent for it from here.
    expect(unread()).toBe(2);
    opened.close();
    // Closing reads nothing: 5 and 7 stay unread, and the count outlives the open chat.
    expect([read(), unread()]).toEqual([[2, 3, 4], 2]);
  });

  it('has all read for whoever goes to the end, once the server knows, and counts what comes later', async () => {
    const chats = harness.inject(ChatService);
    const chat = conversation(5, { unreadMessages: 200 });
    harness.list(chat);
    const page = Array.from({ length: 30 }, (_, at) => message(at + 1, { unread: true }));
    api.getMessages.mockImplementation(() => of({ items: page, received: 30 }));
    const opened = await open(chat);
    const state = () => [
      chats.findChat(5, ChatTypeEnum.Conversation)?.unreadMessages,
      opened.hasEarlierNews(),
    ];
    // The page holds 30 of 200 unread messages, so the count of the chat is kept and the user is
    // told that there is earlier news.
    expect(state()).toEqual([200, true]);
    api.getMessages.mockImplementation(() => of(new ApiError()));
    opened.reachEnd();
    // The 30 listed messages are told one by one, which leaves 200 - 30 = 170. The request for the
    // rest fails, so the earlier news is announced again.
    await vi.waitFor(() => expect(state()).toEqual([170, true]));

    api.getMessages.mockImplementation(() => of({ items: [], received: 0 }));
    opened.reachEnd();
    await vi.waitFor(() => expect(state()).toEqual([0, false]));
    // Reading the rest goes through getMessages with a limit of 0, which asks for no messages.
    expect(api.getMessages).toHaveBeenLastCalledWith(chat, { limit: 0, offset: 0 });
    harness.page.hasWindowFocus$.next(false);
    harness.inject(SocketService).notifications$.next(message(31, { chat, unread: true }));
    // Has no effect without focus, so the arrival remains unread.
    opened.reachEnd();
    expect(state()).toEqual([1, false]);
  });

  it('shows an arrival once, however often it is announced, and none of a chat with the same id', async () => {
    const opened = await open(conversation(5));
    const { notifications$ } = harness.inject(SocketService);
    // A channel and a conversation may share an id, so the type has to match too.
    notifications$.next(message(3, { chat: channel(5) }));
    notifications$.next(message(4, { chat: conversation(5) }));
    notifications$.next(message(4, { chat: conversation(5) }));
    expect(texts(opened)).toEqual(['1', '2', '4']);
    opened.close();
    notifications$.next(message(6, { chat: conversation(5) }));
    // Closing empties the list and ends the subscriptions, so 6 is not added.
    expect(texts(opened)).toEqual([]);
  });

  it('shows what is written at once, and what becomes of it', async () => {
    const opened = await open(conversation(5));
    const written = message(0, { localId: 'mine', text: 'new', ownMessage: true, newMessage: true });
    const item = new MessageQueueItem(written);
    queue.add.mockReturnValue(item);
    opened.noteSight({ messages: opened.history.messages(), showsNext: true });
    opened.send(written);
    expect(texts(opened)).toEqual(['1', '2', 'new']);
    // Sending reads everything before it and then moves the line, which vanishes as nothing is
    // unread.
    expect(opened.history.firstUnread()).toBeNull();
    item.emitError();
    expect(opened.history.messages()[2].sendingError).toBe(true);

    const again = new MessageQueueItem(written);
    queue.resend.mockReturnValue(again);
    opened.resend(opened.history.messages()[2]);
    again.emitSend(message(9, { localId: 'mine', text: 'new', ownMessage: true }));
    // The sent message carries the same localId as the one that failed, so it takes its place
    // instead of becoming a fourth entry.
    expect(opened.history.messages().map(({ id }) => id)).toEqual([1, 2, 9]);
  });

  it('shows a message that is sent from among old ones together with the newest', async () => {
    const opened = await open(conversation(5));
    // Puts the list in the state it has around an older message, where send() has to load the end
    // first.
    opened.history.hasNewest.set(false);
    const written = message(0, { localId: 'mine', text: 'new' });
    queue.getChatPendingMessages.mockReturnValue(of([new MessageQueueItem(written)]));
    opened.send(written);
    await vi.waitFor(() => expect(texts(opened)).toEqual(['1', '2', 'new']));
    // The end is in sight, and not the line before what is unread.
    expect(opened.history.firstUnread()).toBeNull();
  });

  it('shows what waits to be sent before the server answers, and what is written meanwhile after it', async () => {
    const [waiting, written] = ['waiting', 'written'].map((text) =>
      message(0, { localId: text, text, verification: '' }),
    );
    // Offers the waiting message only to an empty list, so that later calls do not add it again.
    queue.getChatPendingMessages.mockImplementation((_, listed: Message[]) =>
      of(listed.length ? [] : [new MessageQueueItem(waiting)]),
    );
    const page$ = new Subject();
    api.getMessages.mockReturnValue(page$);
    const chat = conversation(5);
    // The helper open() would wait for the page, which this test holds back until both messages
    // have been checked.
    const opened = runInInjectionContext(TestBed.inject(Injector), () => new OpenChat(chat));
    const loaded = opened.load();
    opened.send(written);
    // load() lists the waiting message before it first awaits, so a message sent right after it
    // comes second.
    expect(texts(opened)).toEqual(['waiting', 'written']);
    page$.next({ items: [message(1)], received: 1 });
    await loaded;
    expect(texts(opened)).toEqual(['1', 'waiting', 'written']);
  });

  it('fetches the lines about members who came or left, and keeps what it shows', async () => {
    const opened = await open(channel(5));
    api.getMessages.mockClear().mockReturnValue(of({ items: [message(3)], received: 1 }));
    harness.raise('channel_members_joined', { channel: { id: 6 } });
    harness.raise('channel_members_joined', { channel: { id: 5 } });
    await vi.waitFor(() => expect(texts(opened)).toEqual(['1', '2', '3']));
    // The event of channel 6 is filtered out. The catch-up itself is what throttles the events, so
    // one event makes one request.
    expect(api.getMessages).toHaveBeenCalledOnce();
  });

  it('takes the page that was asked for in the click, unless something has happened since', async () => {
    const early = harness.inject(EarlyMessagesService);
    const click = new MouseEvent('click', { cancelable: true });
    click.preventDefault();
    // Returns the number of page requests. 1 means that load() took the page asked for in the
    // click, 2 that this page was dropped and load() asked anew.
    const openAfter = async (happens: () => void) => {
      harness.inject(ChatService).setActiveChat(null);
      api.getMessages.mockClear();
      early.start(conversation(5), click);
      happens();
      expect(texts(await open(conversation(5)))).toEqual(['1', '2']);
      return api.getMessages.mock.calls.length;
    };
    expect(await openAfter(() => undefined)).toBe(1);
    expect(await openAfter(() => harness.raise('online_status_change', {}))).toBe(1);
    // Channel 5 is not conversation 5, so the early page stays valid.
    expect(await openAfter(() => harness.raise('notification', { message: { channel_id: 5 } }))).toBe(1);
    expect(await openAfter(() => harness.raise('notification', { message: { conversation_id: 5 } }))).toBe(2);
    expect(await openAfter(() => harness.raise('disconnect'))).toBe(2);
    expect(await openAfter(() => queue.messageSent$.next(message(3)))).toBe(2);
  });

  it('shows the first message of a new thread without asking the server', async () => {
    api.getMessages.mockClear();
    const opened = await open(createDummyThread(message(7), channel(5)));
    expect(texts(opened)).toEqual(['7']);
    // A thread with a first message but no id yet gets its page from that message.
    expect(api.getMessages).not.toHaveBeenCalled();
  });

  it('follows deletions, likes and bookmarks', async () => {
    const opened = await open(conversation(5));
    const { messageFlagChange$, messageLikeChange$, messageDeleted$ } =
      harness.inject(ObjectChangeSocketService);
    messageFlagChange$.next({ ...notice, message: message(1, { flagged: true }) });
    messageLikeChange$.next({ ...notice, message: message(1, { likes: 3 }) });
    messageDeleted$.next({ ...notice, id: 2, deletedByManager: false, chat: conversation(5) });
    // The second change says nothing of the bookmark, which must survive it. A deleted message
    // keeps its place but loses its text.
    expect(opened.history.messages()).toMatchObject([
      { flagged: true, liked: true, likes: 3 },
      { deleted: true, text: '' },
    ]);
  });

  // The new name comes from one source at a time: in the first case the request for people fails,
  // in the second no message was missed. Either way it must reach message 1, which was listed
  // before.
  it.each([
    ['in a message that was missed', [message(3, { sender: renamed })], new ApiError()],
    ['when asked, though they wrote nothing since', [], [renamed]],
  ])('learns after a disconnect the new name of a sender %s', async (_, missed, infos) => {
    const opened = await open(conversation(5));
    api.getMessages.mockReturnValue(of({ items: missed, received: missed.length }));
    harness.server.infos = () => infos;
    // Later than the page, also by a coarse clock.
    const loadedAt = performance.now();
    // Names are learnt together with the time they were asked for, and two readings of the clock
    // can be equal.
    await vi.waitFor(() => expect(performance.now()).toBeGreaterThan(loadedAt));
    harness.reconnect$.next(new Date());
    await vi.waitFor(() => expect(opened.history.messages()[0].sender.firstName).toBe('new'));
    // Both listed messages have sender 2, who is asked for once.
    expect(harness.calls).toEqual(['infos [2]']);
  });

  it('shows the new name of a sender on their older messages, whichever chat they write in', async () => {
    const opened = await open(conversation(5));
    // Later than the page, also by a coarse clock.
    harness.inject(PeopleService).learn([renamed], performance.now() + 1);
    expect(opened.history.messages().map((shown) => shown.sender.firstName)).toEqual(['new', 'new']);
  });

  it('follows a like of a missed message that is still on its way', async () => {
    const opened = await open(conversation(5));
    const missed$ = new Subject();
    api.getMessages.mockReturnValue(missed$);
    harness.reconnect$.next(new Date());
    const { messageLikeChange$ } = harness.inject(ObjectChangeSocketService);
    // Message 3 is not listed yet. The change has to be kept until the page arrives, whose own
    // copy knows nothing of the likes.
    messageLikeChange$.next({ ...notice, message: message(3, { likes: 3 }) });
    missed$.next({ items: [message(3)], received: 1 });
    await vi.waitFor(() => expect(opened.history.messages()[2]).toMatchObject({ id: 3, likes: 3 }));
  });
});
