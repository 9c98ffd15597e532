import { sleep } from '@base/sleep';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { Message, MessageTypeEnum } from '@core/models/chats/message';
import { RTCSignal } from '@core/models/calls/rtc-signal';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { WindowFocusService } from '@core/services/window-focus.service';
import { merge } from 'rxjs';
import { ChatService } from '../chats/chat.service';
import { ReadingPlaceService } from '../chats/reading-place.service';
import { SocketService } from './socket.service';
import { MessagingHarness, channel, conversation } from '../testing/messaging-harness';

const sender = Object.assign(new User(), { id: 2, firstName: 'Ben', lastName: 'Else', image: 'ben.png' });
const inTalk = { hash: 'a', conversation_id: 5 };

describe('SocketService', () => {
  let harness: MessagingHarness;
  let chats: ChatService;
  let heard: Message[];
  let answer: Partial<Message>;

  const arrive = async (record: object, count = heard.length + 1) => {
    harness.raise('notification', { message: record });
    await vi.waitFor(() => expect(heard).toHaveLength(count));
    await vi.advanceTimersByTimeAsync(60); // the store changes in batches
  };
  const unread = (type = ChatTypeEnum.Conversation) => chats.findChat(5, type)?.unreadMessages;

  beforeEach(() => {
    vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval'] });
    harness = new MessagingHarness();
    chats = harness.inject(ChatService);
    heard = [];
    answer = { text: 'Hello' };
    harness.server.hash = (hash: string) => Object.assign(new Message(), { hash, sender, ...answer });
    harness.inject(SocketService).notifications$.subscribe((message) => heard.push(message));
  });

  afterEach(() => void vi.useRealTimers());

  it('counts a message where it is not being read', async () => {
    // The server counted it already.
    harness.server.getConversation = () => conversation(5, { unreadMessages: 1, lastAction: new Date(1000) });
    await arrive({ ...inTalk, time: 1 });
    expect([unread(), harness.notices.mock.calls.length]).toEqual([1, 1]);
    await arrive(inTalk);
    expect([unread(), harness.notices.mock.calls.length]).toEqual([2, 2]);

    const view = { chat: conversation(5), isOnScreen: false, unread: null as number | null };
    harness.inject(ReadingPlaceService).add(view);
    await arrive(inTalk);
    expect([unread(), harness.notices.mock.calls.length]).toEqual([3, 3]);
    Object.assign(view, { isOnScreen: true, unread: 3 });
    await arrive(inTalk);
    expect([unread(), harness.notices.mock.calls.length]).toEqual([3, 3]);
    harness.page.hasWindowFocus$.next(false);
    await arrive(inTalk);
    expect([unread(), harness.notices.mock.calls.length]).toEqual([3, 4]);

    await arrive({ hash: 'a', channel_id: 5 });
    expect([unread(), unread(ChatTypeEnum.Channel)]).toEqual([3, 1]);
    expect(heard.at(-1)?.chat).toMatchObject({ type: ChatTypeEnum.Channel, id: 5 });

    // Some servers announce a message twice.
    for (const id of [8, 8]) harness.raise('notification', { message: { hash: 'a', channel_id: 5, id } });
    await arrive({ hash: 'a', channel_id: 5, id: 9 }, heard.length + 2);
    expect(unread(ChatTypeEnum.Channel)).toBe(3);
  });

  it('says in a notice who wrote what', async () => {
    const tomorrow = new Date(Date.now() + 86_400_000);
    harness.list(conversation(5), channel(6, { name: 'news' }), channel(7, { muted: tomorrow }));
    const said = async (message: Partial<Message>, record: object = inTalk) => {
      answer = message;
      harness.notices.mockClear();
      await arrive(record);
      return harness.notices.mock.calls[0]?.slice(0, 3);
    };
    const file = { name: 'plan.pdf' } as CloudFile;
    expect(await said({ text: 'Hello' })).toEqual(['Ben Else', 'Hello', 'ben.png']);
    expect(await said({ text: 'Look', files: [file] })).toEqual(['Ben Else', '[plan.pdf]', 'ben.png']);
    expect((await said({ type: MessageTypeEnum.Sticker, text: '17' }))![1]).toBe('pushNotification.sticker');
    expect((await said({ type: MessageTypeEnum.Location }))![1]).toBe('pushNotification.location');
    const closed = await said({ text: 'c1f0', encrypted: true });
    expect(closed![1]).toBe('dashboard.chats.chat.encryptedContent');
    expect((await said({ text: 'Hi' }, { hash: 'a', channel_id: 6 }))![0]).toBe('Ben Else @ news');
    expect(await said({ text: 'Hi' }, { hash: 'a', channel_id: 7 })).toBeUndefined();

    // The maker of a webhook counts as its sender, and their other messages come the same way.
    harness.raise('message_sync', { hash: 'a', channel_id: 6 });
    harness.raise('message_sync', { hash: 'a', channel_id: 6, webhook: { id: 1, name: 'Pumps' } });
    await vi.waitFor(() => expect(harness.notices).toHaveBeenCalledOnce());
  });

  it('publishes the messages of a chat in their order, and the event itself when the server is not heard', async () => {
    harness.list(conversation(5));
    harness.server.hash = async (hash: string) => {
      if (hash === 'slow') await sleep(30);
      return hash === 'lost' ? new ApiError() : Object.assign(new Message(), { sender, text: hash });
    };
    for (const hash of ['slow', 'lost'])
      harness.raise('notification', { message: { ...inTalk, hash, text: 'as announced' } });
    await arrive({ ...inTalk, hash: 'fast' }, 3);
    expect(heard.map(({ text }) => text)).toEqual(['slow', 'as announced', 'fast']);
  });

  it('gives a message whose answer is late the name that its sender has in their newer ones', async () => {
    harness.server.hash = async (hash: string) => {
      if (hash === 'old') await sleep(30);
      const named = Object.assign(new User(), { id: 2, firstName: hash });
      // The server's clock was ahead when the chat of the old one began.
      return Object.assign(new Message(), { sender: named, text: hash, microTime: hash === 'old' ? 2 : 1 });
    };
    harness.raise('notification', { message: { ...inTalk, hash: 'old' } });
    await arrive({ hash: 'new', channel_id: 5 }, 2);
    expect(heard.map(({ text, sender: { firstName } }) => [text, firstName])).toEqual([
      ['new', 'new'],
      ['old', 'new'],
    ]);
  });

  describe('with a burst of messages', () => {
    const signed = (id: number, hash = `h${id}`) =>
      Object.assign(new Message(), { id, hash, sender, text: `signed ${id}` });
    const announce = (ids: number[], chat: object = inTalk) => {
      for (const id of ids)
        harness.raise('notification', {
          message: { ...chat, id, hash: `h${id}`, time: id, text: 'as announced' },
        });
    };
    const asked = (name: string) => harness.calls.filter((call) => call.startsWith(`${name} `));
    const refusal = new ApiError().deserialize({ value: 'FAILED', short_message: 'no_permission' });

    beforeEach(() => {
      harness.list(conversation(5));
      harness.server.hash = (hash: string) => (hash === 'h3' ? refusal : signed(Number(hash.slice(1))));
    });

    it('fetches the first by its hash and the others in pages, in order, and apart from those of the open chat', async () => {
      harness.list(channel(5), channel(6));
      chats.setActiveChat(chats.findChat(5, ChatTypeEnum.Conversation)!);
      harness.server.getMessagesByIds = async (ids: number[]) => {
        if (ids.length === 100) await sleep(30);
        return ids.map((id) => signed(id)).reverse();
      };
      const ids = Array.from({ length: 150 }, (_, at) => at + 10);
      announce([901, 902], { channel_id: 5 });
      announce([903], { channel_id: 6 });
      announce(ids);
      await vi.waitFor(() => expect(heard).toHaveLength(153));
      const heardIn = (type: ChatTypeEnum, chatId = 5) =>
        heard.filter(({ chat }) => chat?.is({ type, id: chatId })).map(({ id }) => id);
      expect(heardIn(ChatTypeEnum.Conversation)).toEqual(ids);
      expect([heardIn(ChatTypeEnum.Channel), heardIn(ChatTypeEnum.Channel, 6)]).toEqual([[901, 902], [903]]);
      expect(asked('hash')).toEqual(['hash "h901"', 'hash "h10"']);
      expect(asked('getMessagesByIds')).toHaveLength(3);
      await vi.waitFor(() => expect([unread(), unread(ChatTypeEnum.Channel)]).toEqual([150, 2]));
    });

    it('shows no message in a chat to which it does not belong', async () => {
      harness.list(conversation(6));
      const foreign = (id: number) => Object.assign(signed(id), { conversation_id: id % 2 ? 6 : 5 });
      harness.server.hash = (hash: string) => foreign(Number(hash.slice(1)));
      harness.server.getMessagesByIds = (ids: number[]) => ids.map(foreign);
      announce([1, 2, 3, 4]);
      await vi.waitFor(() => expect(heard.at(-1)?.id).toBe(4));
      expect(heard.map(({ id }) => id)).toEqual([2, 4]);
    });

    it('waits for no timer in a hidden window, where one can take a minute', async () => {
      harness.server.getMessagesByIds = (ids: number[]) => ids.map((id) => signed(id));
      harness.inject(WindowFocusService).isWindowVisible$.next(false);
      announce([4, 5, 6]);
      await vi.advanceTimersByTimeAsync(0);
      expect(heard.map(({ id }) => id)).toEqual([4, 5, 6]);
    });

    it('hides the text of a message that is deleted on its way, and announces neither this one nor one that is read', async () => {
      harness.server.getMessagesByIds = (ids: number[]) => {
        harness.server.hash = () => Object.assign(signed(5), { deleted: true, text: '' });
        const object = { id: 5, ...inTalk, sender: { id: 2 } };
        harness.raise('object_change', { event: 'deleted', type: 'message', object, time: 1 });
        harness.inject(SocketService).emitMessageRead(6);
        // On another device.
        harness.raise('object_change', { event: 'read', type: 'message', object: { id: 8 }, time: 1 });
        return ids.map((id) => signed(id));
      };
      // Where no timer holds the page back.
      harness.inject(WindowFocusService).isWindowVisible$.next(false);
      announce([4, 5, 6, 8, 7]);
      await vi.waitFor(() => expect(heard).toHaveLength(5));
      expect(heard.map(({ text }) => text)).toEqual(['signed 4', '', 'signed 6', 'signed 8', 'signed 7']);
      await vi.waitFor(() =>
        expect(harness.notices.mock.calls.map(([, body]) => body)).toEqual(['signed 4', 'signed 7']),
      );
    });

    it.each([
      ['leaves some out', () => [signed(4)]],
      ['brings another message under an announced id', () => [signed(2), signed(3, 'other'), signed(4)]],
      ['is refused', () => refusal],
      ['is lost or not signed', () => new ApiError()],
    ])('shows only what the server confirms when the page %s', async (_, page) => {
      harness.server.getMessagesByIds = page;
      announce([1, 2, 3, 4]);
      await vi.waitFor(() => expect(heard.at(-1)?.id).toBe(4));
      expect(heard.map(({ text }) => text)).toEqual(['signed 1', 'signed 2', 'signed 4']);
    });
  });

  it('reads keys, typing, logins and signals', () => {
    const service = harness.inject(SocketService);
    const told: unknown[] = [];
    merge(service.keyReceived$, service.typing$, service.newDeviceLogin$).subscribe((value) =>
      told.push(value),
    );
    harness.raise('recieving_key', { channel_id: '17', key: 'k', signature: 's' });
    harness.raise('recieving_key', { conversation_id: 17, key: 'k', signature: 's' });
    harness.raise('user-started-typing', 'channel', 5, 1);
    harness.raise('user-started-typing', 'channel', 5, 2);
    harness.raise('new_login', { device_id: 'device' });
    expect(harness.notices).not.toHaveBeenCalled();
    harness.raise('new_login', { device_id: 'another' });
    expect(harness.notices).toHaveBeenCalledTimes(1);
    expect(told).toMatchObject([
      { id: 17, type: 'channel' },
      { id: 17, type: 'conversation' },
      { chatType: 'channel', chatId: 5, memberId: 2 },
      { deviceId: 'device' },
      { deviceId: 'another' },
    ]);

    const candidate = { candidate: 'c' };
    const signal = RTCSignal.deserialize({ call_id: 3, sdp: 'v=0', candidates: { a: candidate } });
    service.emitCallSignal(signal);
    service.emitCallSignal(signal, false);
    expect(harness.sentEvents.map(([, sent]) => sent)).toMatchObject([
      { call_id: 3, sdp: 'v=0', candidates: { a: candidate } },
      { call_id: 3, sdp: null, candidates: null, receivedCandidates: null },
    ]);
  });

  it('tells what was read before the server knew the session, or as the line was about to break', () => {
    const connection = harness.inject(SocketConnectionService);
    const service = harness.inject(SocketService);
    const connect = (isConnected: boolean) => {
      connection.connected = isConnected;
      harness.connected$.next(isConnected);
    };
    connection.connected = false;
    service.emitMessageRead(4);
    expect(harness.sentEvents).toEqual([]);
    connect(true);
    expect(harness.sentEvents).toEqual([['message_read', 4]]);
    service.emitMessageRead(5);
    connect(false);
    service.emitMessageRead(6);
    harness.sentEvents.length = 0;
    connect(true);
    expect(harness.sentEvents.map(([, id]) => id)).toEqual([4, 5, 6]);

    // A line that drops every five minutes.
    const fiveMinutesLater = performance.now() + 5 * 60_000;
    for (const [time, told] of [
      [fiveMinutesLater, [4, 5, 6]],
      [fiveMinutesLater + 5 * 60_000, []],
    ] as const) {
      vi.spyOn(performance, 'now').mockReturnValue(time);
      harness.sentEvents.length = 0;
      connect(true);
      expect(harness.sentEvents.map(([, id]) => id)).toEqual(told);
    }
    service.emitMessageRead(4);
    expect(harness.sentEvents).toEqual([['message_read', 4]]);
    vi.restoreAllMocks();
  });

  it('marks a chat as unread by its type and id', async () => {
    harness.list(conversation(5), channel(5));
    harness.raise('chat_marked_as_read_changed', { chatId: 5, chatType: 'channel', isMarkedAsUnread: true });
    const marks = ({ isMarkedAsUnread, membership }: Chat) => [isMarkedAsUnread, membership.isMarkedAsUnread];
    await vi.waitFor(() => expect(marks(chats.findChat(5, ChatTypeEnum.Channel)!)).toEqual([false, true]));
    expect(marks(chats.findChat(5, ChatTypeEnum.Conversation)!)).toEqual([false, false]);
  });
});
