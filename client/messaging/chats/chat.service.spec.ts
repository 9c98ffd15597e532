import { TestBed } from '@angular/core/testing';
import { Store } from '@ngrx/store';
import { ApiError } from '@core/request/api-error';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import {
  ChannelAction,
  ChannelActionType,
  ConversationAction,
  ConversationActionType,
  selectChannels,
  selectConversations,
} from '@core/store/chats';
import { CompanyAction, CompanyActionType, SetActiveCompanyAction } from '@core/store/companies';
import { ChatService } from './chat.service';
import { unreadMark } from './chat-changes';
import { MessagingHarness, channel, company, conversation } from '../testing/messaging-harness';

const { Channel, Conversation } = ChatTypeEnum;

describe('ChatService', () => {
  let harness: MessagingHarness;
  let chats: ChatService;
  let store: Store;

  beforeEach(() => {
    harness = new MessagingHarness();
    chats = harness.inject(ChatService);
    store = TestBed.inject(Store);
    store.dispatch(new ChannelAction(ChannelActionType.ADD_CHANNELS, [channel(5, { mxRoomId: '!five:a' })]));
    store.dispatch(
      new ConversationAction(ConversationActionType.SET_CONVERSATIONS, [conversation(5), conversation(6)]),
    );
  });

  it('fetches a missing chat once for all who ask, and believes the store from then on', async () => {
    const [first, second] = await Promise.all([
      chats.forceFindChat('12', Channel),
      chats.forceFindChat(12, Channel),
    ]);
    expect(second).toBe(first);
    expect(chats.findChat(12, Channel)).toBe(first);
    chats.takeRecords([channel(12, { name: 'renamed' })], performance.now());
    expect(await chats.forceFindChat(12, Channel)).toMatchObject({ name: 'renamed' });
    expect(await chats.forceFindChat('!five:a', Channel)).toMatchObject({ id: 5, type: Channel });
    expect(harness.calls).toEqual(['infos 12']);
  });

  it('adds a chat that is fetched while changes wait together with them', async () => {
    const sizes: number[] = [];
    store.select(selectConversations).subscribe(({ length }) => sizes.push(length));
    chats.changeChat(conversation(5), () => ({ unreadMessages: 1 }));
    const fetched = await chats.forceFindChat(12, Conversation);
    expect(chats.findChat(12, Conversation)).toBe(fetched);
    chats.changeChat(conversation(12), ({ unreadMessages }) => ({ unreadMessages: unreadMessages + 2 }));
    expect(sizes).toEqual([2]);
    chats.applyChanges();
    expect(sizes).toEqual([2, 3]);
    expect(chats.findChat(12, Conversation)).toMatchObject({ unreadMessages: 2 });

    chats.changeChat(conversation(5), () => ({ unreadMessages: 2 }));
    await chats.forceFindChat(13, Conversation);
    chats.removeChat(conversation(13));
    chats.applyChanges();
    expect(chats.findChat(13, Conversation)).toBeUndefined();
  });

  it('asks again after a failed lookup, and tells it from a chat that does not exist', async () => {
    harness.server.getConversation = () => new ApiError();
    expect(await chats.forceFindChat(12, Conversation)).toBeInstanceOf(ApiError);
    harness.server.getConversation = () => null;
    expect(await chats.forceFindChat(12, Conversation)).toBeNull();
    harness.server.getConversation = () => conversation(12);
    expect(await chats.forceFindChat(12, Conversation)).toMatchObject({ id: 12 });
  });

  it('keeps channel 5 and conversation 5 apart', () => {
    chats.setActiveChat(chats.findChat(5, Conversation)!);
    chats.takeRecords([channel(5, { name: 'the channel' })], performance.now());
    expect(chats.activeChat).toMatchObject({ type: Conversation, name: '' });
    chats.takeRecords([conversation(5, { name: 'talk' })], performance.now());
    expect(chats.activeChat).toBe(chats.findChat(5, Conversation));
    expect(chats.activeChat?.name).toBe('talk');
    chats.setActiveChat(null);
    expect(chats.activeChat).toBeNull();
    expect(store.selectSignal((state: any) => state.activeChat)()).toBeNull();
  });

  it('brings the changes of a moment into the store together, each on top of the newest record', () => {
    vi.useFakeTimers();
    try {
      const before = chats.findChat(5, Channel)!;
      const lists: unknown[] = [];
      store.select(selectChannels).subscribe((list) => lists.push(list));
      const count = () =>
        chats.changeChat(before, ({ unreadMessages }) => ({ unreadMessages: unreadMessages + 1 }));
      count();
      count();
      chats.changeChat(before, unreadMark(true));
      chats.changeChat({ id: 99, type: Channel }, () => ({ name: 'unknown' }));
      vi.advanceTimersByTime(100);

      const after = chats.findChat(5, Channel)!;
      expect(after).toMatchObject({
        unreadMessages: 2,
        membership: { isMarkedAsUnread: true, isMember: true },
      });
      expect(after).not.toBe(before);
      expect(before).toMatchObject({ unreadMessages: 0, membership: { isMarkedAsUnread: false } });
      expect(lists).toHaveLength(2);
      expect(chats.findChat(5, Conversation)!.unreadMessages).toBe(0);

      const { lastAction } = after;
      chats.changeChat(before, () => ({ unreadMessages: 2, lastAction: new Date(lastAction) }));
      vi.advanceTimersByTime(100);
      expect(chats.findChat(5, Channel)).toBe(after);
    } finally {
      vi.useRealTimers();
    }
  });

  it('believes no answer that is older than what it knows of a chat, and brings none back that is gone', () => {
    vi.useFakeTimers();
    try {
      const ask = () => {
        vi.advanceTimersByTime(10);
        return performance.now();
      };
      const [first, second] = [ask(), ask()];
      chats.takeRecords([channel(5, { name: 'new', isFavorite: true })], second);
      const [taken] = chats.takeRecords([channel(5, { name: 'old' })], first);
      expect(taken).toBe(chats.findChat(5, Channel));
      expect(taken).toMatchObject({ name: 'new', isFavorite: true });

      const third = ask();
      ask();
      chats.removeChat(conversation(6));
      chats.takeRecords([conversation(5), conversation(6)], third);
      expect(chats.conversations.map(({ id }) => id)).toEqual([5]);
      // It came back from the archive.
      chats.takeRecords([conversation(6)], ask());
      expect(chats.conversations.map(({ id }) => id)).toEqual([5, 6]);
    } finally {
      vi.useRealTimers();
    }
  });

  it('collects what many events change, while what the user does shows at once', () => {
    vi.useFakeTimers();
    try {
      const count = ({ unreadMessages }: Chat) => ({ unreadMessages: unreadMessages + 1 });
      const unread = () => chats.channels[0].unreadMessages;
      for (let event = 0; event < 20; event++) chats.changeChat(channel(5), count, true);
      vi.advanceTimersByTime(100);
      chats.changeChat(channel(5), count, true);
      vi.advanceTimersByTime(100);
      expect(unread()).toBe(20);
      chats.changeChat(conversation(5), () => ({ isFavorite: true }));
      vi.advanceTimersByTime(100);
      expect(chats.findChat(5, Conversation)!.isFavorite).toBe(true);
      expect(unread()).toBe(21);
    } finally {
      vi.useRealTimers();
    }
  });

  it('switches to the organisation of the channel that is opened', () => {
    store.dispatch(new CompanyAction(CompanyActionType.SET_COMPANIES, [company(1), company(2)]));
    store.dispatch(new SetActiveCompanyAction(company(1)));
    chats.setActiveChat(channel(7, { companyId: 2 }));
    expect(chats.activeCompany?.id).toBe(2);
  });
});
