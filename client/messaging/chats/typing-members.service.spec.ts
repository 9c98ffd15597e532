import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { TypingMembersService } from './typing-members.service';
import { SocketService } from '../events/socket.service';
import { MessagingHarness } from '../testing/messaging-harness';

describe('TypingMembersService', () => {
  let harness: MessagingHarness;
  let lists: string[];
  const type = (chatType: string, chatId: number, memberId: number) =>
    harness.raise('user-started-typing', chatType, chatId, memberId);

  beforeEach(() => {
    vi.useFakeTimers();
    harness = new MessagingHarness();
    harness.server.info = (id: number) =>
      id === 9 ? new ApiError() : Object.assign(new User(), { id, firstName: `user ${id}` });
    lists = [];
    harness
      .inject(TypingMembersService)
      .select(5, ChatTypeEnum.Channel)
      .subscribe((users) => lists.push(users.map(({ firstName }) => firstName).join()));
  });
  afterEach(() => vi.useRealTimers());

  it('lists who types in this chat until six seconds after their last sign', async () => {
    const service = harness.inject(TypingMembersService);
    const typedIn = () =>
      Object.values(ChatTypeEnum).filter((chatType) => service.isTypedIn({ type: chatType, id: 5 }));
    expect(typedIn()).toEqual([]);
    type('channel', 5, 2);
    expect(typedIn()).toEqual([ChatTypeEnum.Channel]);
    type('conversation', 5, 3);
    await vi.advanceTimersByTimeAsync(4000);
    type('channel', 5, 2);
    await vi.advanceTimersByTimeAsync(5900);
    expect(lists).toEqual(['', 'user 2']);
    await vi.advanceTimersByTimeAsync(200);
    expect(lists).toEqual(['', 'user 2', '']);
    expect(typedIn()).toEqual([]);
    type('channel', 5, 2);
    await vi.advanceTimersByTimeAsync(0);
    expect(harness.calls).toEqual(['info 2']);
  });

  it('takes a message for the end of its typing', async () => {
    for (const member of [2, 4]) type('channel', 5, member);
    const chat = Object.assign(new Chat(), { type: ChatTypeEnum.Channel, id: 5 });
    const sender = Object.assign(new User(), { id: 2 });
    harness.inject(SocketService).notifications$.next(Object.assign(new Message(), { chat, sender }));
    await vi.advanceTimersByTimeAsync(0);
    expect(lists.at(-1)).toBe('user 4');
  });

  it('shows the others while one cannot be loaded', async () => {
    for (const member of [2, 9, 4]) type('channel', 5, member);
    await vi.advanceTimersByTimeAsync(0);
    expect(lists.at(-1)).toBe('user 2,user 4');
  });
});
