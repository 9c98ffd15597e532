import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { InternalCallState } from '@core/models/calls/call-state';
import { Message, MessageKindEnum, MessageTypeEnum } from '@core/models/chats/message';
import { SocketEvent } from '@core/push/socket-connection.service';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import {
  ChannelAction,
  ChannelActionType,
  ConversationAction,
  ConversationActionType,
} from '@core/store/chats';
import {
  CompanyAction,
  CompanyActionType,
  SetActiveCompanyAction,
  selectCompanies,
} from '@core/store/companies';
import { SetCurrentlyEditingFormAction } from '@core/store/currently-editing-form';
import { selectActiveSidebarType } from '@core/store/active-sidebar';
import { Store } from '@ngrx/store';
import { Subject, firstValueFrom } from 'rxjs';
import { userEvent } from 'vitest/browser';
import { ChatService } from '../chats/chat.service';
import { messagesRead } from '../chats/chat-changes';
import { MessageQueueService } from '../sending/message-queue.service';
import { MessageNoticeService } from './message-notice.service';
import { NotificationCounterService } from './notification-counter.service';
import { PushService } from './push.service';
import { SocketService } from '../events/socket.service';
import { MessagingHarness, channel, company, conversation } from '../testing/messaging-harness';

const picture = 'data:image/svg+xml,<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 9 9"/>';
const about = (id: number, type = MessageTypeEnum.Text) =>
  Object.assign(new Message(), { id, type, chat: conversation(5, { name: 'Mara' }), text: 'hello' });

function open({ inShell = true } = {}) {
  const shell = {
    showNotification: vi.fn(),
    closeNotification: vi.fn(),
    focusWindow: vi.fn(),
    onNotificationClicked: vi.fn(),
    onNotificationReply: vi.fn(),
    setBadgeCount: vi.fn(),
    updateBadgeCount: vi.fn(),
  };
  const replied = new Subject<Message>();
  const news = new Subject<Message>();
  const harness = new MessagingHarness([
    PushService,
    { provide: ShellBridgeService, useValue: { shellBridge: inShell ? shell : undefined } },
    { provide: MessageQueueService, useValue: { add: () => ({ onProcessed: replied }) } },
    { provide: SocketService, useValue: { notifications$: news } },
  ]);
  const navigate = vi.fn(() => Promise.resolve(true));
  Object.assign(harness.router, { navigate });
  Object.assign(harness.session, {
    desktopNotifications: true,
    muteNotificationsDuringCall: true,
    callState: InternalCallState.Idle,
  });
  const push = harness.inject(PushService);
  const notices = () => shell.showNotification.mock.calls;
  const raised = async (count: number) => {
    await vi.waitFor(() => expect(notices()).toHaveLength(count));
    return notices()[count - 1][3] as string;
  };
  return {
    harness,
    navigate,
    shell,
    push,
    store: harness.inject<Store>(Store),
    replied,
    news,
    notices,
    raised,
  };
}

describe('desktop notices', () => {
  it('appear unless the user switched them off, silent in a call, and also without a picture', async () => {
    const { harness, push, notices, raised } = open();
    push.emit('Mara', 'hello', picture, about(1));
    await raised(1);
    const png = expect.stringMatching(/^iVBORw0KGgo/) as string;
    expect(notices()[0]).toEqual([png, 'Mara', 'hello', expect.any(String), false]);

    Object.assign(harness.session, { callState: InternalCallState.Connected });
    vi.spyOn(window, 'fetch').mockImplementation(async (address) =>
      String(address).includes('notice.png')
        ? new Response('default', { headers: { 'content-type': 'image/png' } })
        : new Response('gone', { status: 404 }),
    );
    push.emit('Mara', 'hello', '/gone.png', about(2));
    await raised(2);
    expect(notices()[1]).toEqual([btoa('default'), 'Mara', 'hello', expect.any(String), true]);

    Object.assign(harness.session, { desktopNotifications: false });
    push.emit('Mara', 'hello', picture, about(3));
    expect(await push.getLog()).toMatchObject({ pushSourceMap: 2 });
  });

  it('lead to what they are about, after a question while a form is open', async () => {
    const { navigate, push, store, shell, raised } = open();
    push.emit('', '', picture, about(1, MessageTypeEnum.Location));
    push.onClick(await raised(1));
    expect(navigate).toHaveBeenCalledWith(['/chats/messages', 'conversation', 5]);
    expect(shell.focusWindow).toHaveBeenCalledOnce();

    const requests: (() => void)[] = [];
    push.navigationRequest$.subscribe((open) => requests.push(open));
    store.dispatch(new SetCurrentlyEditingFormAction(true));
    push.emit('', '', picture, { id: 2, type: 'call' });
    push.onClick(await raised(2));
    const panel = store.selectSignal(selectActiveSidebarType);
    push.onClick('from before a reload');
    expect([requests.length, panel()]).toEqual([1, null]);
    requests[0]();
    expect(panel()).toBe('notifications');
  });

  it('go when their message was read, also before they were shown', async () => {
    const { push, shell, notices, raised } = open();
    push.emit('', '', picture, about(1));
    const key = await raised(1);
    push.msgDeleted(1);
    expect(shell.closeNotification).toHaveBeenCalledWith(key);
    push.emit('', '', picture, about(2));
    push.msgDeleted(2);
    push.emit('', '', picture, about(3));
    await raised(2);
    expect(notices()).toHaveLength(2);
  });

  it('of a missed call goes when its conversation was read', async () => {
    const { harness, shell, raised } = open();
    const chat = conversation(5, { name: 'Mara', unreadMessages: 2 });
    harness.list(chat);
    const call = Object.assign(new Message(), {
      kind: MessageKindEnum.CallStarted,
      sender: harness.user,
      chat,
    });
    void harness.inject(MessageNoticeService).announce(call, chat);
    const key = await raised(1);
    const chats = harness.inject(ChatService);
    chats.changeChat(chat, messagesRead(1));
    expect(shell.closeNotification).not.toHaveBeenCalled();
    chats.changeChat(chat, messagesRead(1));
    expect(shell.closeNotification).toHaveBeenCalledWith(key);
  });

  it('are raised in the order of their messages, whichever text is ready first', async () => {
    const harness = new MessagingHarness();
    const service = harness.inject(MessageNoticeService);
    const formatted = new Subject<string>();
    service.toPlainText = (text) => (text === '**1**' ? firstValueFrom(formatted) : Promise.resolve(text));
    const announced = ['**1**', '2'].map((text) =>
      service.announce(Object.assign(about(1), { text, sender: harness.user }), null),
    );
    formatted.next('1');
    await Promise.all(announced);
    expect(harness.notices.mock.calls.map(([, body]) => body)).toEqual(['1', '2']);
  });

  it('tell after a disconnect of the latest chats with news, and of no muted one', async () => {
    const harness = new MessagingHarness();
    harness.server.getMessages = ({ id }: Chat, { limit = 15 }) => {
      const newest = Object.assign(about(id), { text: `${id}`, unread: id !== 4, sender: harness.user });
      const line = Object.assign(new Message(), { kind: 'joined' });
      return { items: [newest, line, line].slice(-limit), received: 3 };
    };
    const chats = [6, 3, 1, 4, 2, 5].map((id) =>
      conversation(id, { lastAction: new Date(id), muted: id === 6 ? new Date(2100, 0) : null }),
    );
    await harness.inject(MessageNoticeService).announceMissed(chats);
    await vi.waitFor(() => expect(harness.notices).toHaveBeenCalledTimes(2));
    expect(harness.notices.mock.calls.map(([, body]) => body)).toEqual(['3', '5']);
  });

  it('keep their order when a picture is slow', async () => {
    const { push, notices, raised } = open();
    const slow = new Subject<Response>();
    const headers = new Headers({ 'content-type': 'image/png' });
    const blob = async () => new Blob([], { type: 'image/png' });
    const loaded = { ok: true, headers, blob } as Response;
    vi.spyOn(window, 'fetch').mockImplementation((address) =>
      address === '/slow.png' ? firstValueFrom(slow) : Promise.resolve(loaded),
    );
    push.emit('', '1', '/slow.png', about(1));
    push.emit('', '2', '/fast.png', about(2));
    // By the next task, the second one has all that it needs.
    await new Promise((resolve) => setTimeout(resolve));
    slow.next(loaded);
    await raised(2);
    expect(notices().map(([, , body]) => body)).toEqual(['1', '2']);
  });

  it('wait in a browser for a permission that is asked for once, in answer to the user', async () => {
    vi.spyOn(Notification, 'permission', 'get').mockReturnValue('default');
    const asked = vi.spyOn(Notification, 'requestPermission').mockResolvedValue('default');
    const { push } = open({ inShell: false });
    push.emit('', '', '', about(1));
    expect(asked).not.toHaveBeenCalled();
    await userEvent.keyboard('a');
    push.emit('', '', '', about(2));
    await userEvent.keyboard('b');
    expect(asked).toHaveBeenCalledOnce();
    expect(await push.getLog()).toMatchObject({ pushSourceMap: 0 });
  });

  it('go with the logout', async () => {
    const { harness, push, shell, raised } = open();
    push.emit('', '', picture, about(1));
    const key = await raised(1);
    harness.session.ended$.next();
    expect(shell.closeNotification).toHaveBeenCalledWith(key);
  });

  it('tell when an answer typed into one could not be sent', async () => {
    const { push, shell, replied, notices, raised } = open();
    push.emit('', '', picture, about(1));
    const reply = shell.onNotificationReply.mock.calls[0][0] as (reply: unknown) => void;
    reply({ chatId: await raised(1), text: 'soon' });
    replied.next(Object.assign(about(0), { sendingError: true }));
    await raised(2);
    expect(notices()[1][1]).toBe('pushNotification.replyFailed.title');
  });
});

it('counts unread chats of the active organisation, conversations, and news from elsewhere', () => {
  const { harness, shell, store, news } = open();
  harness.inject(NotificationCounterService);
  const total = () => shell.setBadgeCount.mock.lastCall?.[0] as number;
  const unread = () =>
    store
      .selectSignal(selectCompanies)()
      .map(({ unreadMessages }) => unreadMessages);
  store.dispatch(new CompanyAction(CompanyActionType.SET_COMPANIES, [company(3), company(4)]));
  store.dispatch(new SetActiveCompanyAction(company(3)));
  store.dispatch(
    new ChannelAction(ChannelActionType.ADD_CHANNELS, [
      channel(5, { companyId: 3, unreadMessages: 2 }),
      channel(6, { companyId: 4, unreadMessages: 7 }),
    ]),
  );
  store.dispatch(
    new ConversationAction(ConversationActionType.ADD_CONVERSATIONS, [
      conversation(5, { unreadMessages: 3 }),
      conversation(6, { isMarkedAsUnread: true }),
      conversation(7),
    ]),
  );
  expect([total(), unread()]).toEqual([6, [2, 0]]);

  const chat = channel(6, { type: ChatTypeEnum.Channel, companyId: 4 });
  news.next(Object.assign(new Message(), { chat }));
  expect([total(), unread()]).toEqual([7, [2, 1]]);
  const [there, here] = [channel(6, { companyId: 4, unreadMessages: 8 }), channel(5, { companyId: 3 })];
  store.dispatch(new ChannelAction(ChannelActionType.ADD_CHANNELS, [there, here]));
  expect([total(), unread()]).toEqual([5, [0, 1]]);
  store.dispatch(new CompanyAction(CompanyActionType.SET_COMPANIES, [company(3), company(4)]));
  expect(total()).toBe(4);

  harness.session.ended$.next();
  expect(total()).toBe(0);
});

it.each([
  [SocketEvent.ChannelUnreadCountChanged, { channel: { id: 6 } }],
  [SocketEvent.ObjectChange, { event: 'read', type: 'message', object: { id: 1, channel_id: 6 } }],
  [SocketEvent.ObjectChange, { event: 'deleted', type: 'message', object: { id: 1, channel_id: 6 } }],
])('takes news of another organisation out of the badge at "%s" %j', async (event, details) => {
  vi.useFakeTimers();
  const { harness, shell, store, news } = open();
  harness.inject(NotificationCounterService);
  store.dispatch(new CompanyAction(CompanyActionType.SET_COMPANIES, [company(3), company(4)]));
  store.dispatch(new SetActiveCompanyAction(company(3)));
  news.next(Object.assign(new Message(), { chat: channel(6, { companyId: 4 }) }));
  expect(shell.setBadgeCount).toHaveBeenLastCalledWith(1);
  harness.server.companyMember = () => [company(3), company(4)];
  harness.raise(event, details);
  await vi.advanceTimersByTimeAsync(2000);
  vi.useRealTimers();
  expect(shell.setBadgeCount).toHaveBeenLastCalledWith(0);
});
