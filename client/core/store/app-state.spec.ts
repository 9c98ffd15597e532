import { TestBed } from '@angular/core/testing';
import { Store } from '@ngrx/store';
import { Chat, ChatTypeEnum } from '../models/chats/chat';
import { Company } from '../models/company/company';
import { Message } from '../models/chats/message';
import { provideAppStore } from './app-state';
import {
  ChannelAction,
  ChannelActionType,
  ConversationAction,
  ConversationActionType,
  selectActiveChat,
  selectActiveCompanyChannels,
  selectChannels,
  selectConversations,
  setChat,
} from './chats';
import {
  CompanyAction,
  CompanyActionType,
  selectActiveCompany,
  selectCompanies,
  SetActiveCompanyAction,
} from './companies';
import {
  selectActiveThread,
  selectSelectedMessage,
  SetSelectedMessageAction,
  SetThreadAction,
} from './message-panels';

const chat = (type: ChatTypeEnum, id: number, more: Partial<Chat> = {}) =>
  Object.assign(new Chat(), { type, id, ...more });
const company = (id: number, name: string) => Object.assign(new Company(), { id, name });

let store: Store;
beforeEach(() => {
  TestBed.configureTestingModule({ providers: [provideAppStore()] });
  store = TestBed.inject(Store);
});

it('tells a channel from a conversation with the same id, and closes the chat when none is given', () => {
  const active = store.selectSignal(selectActiveChat);
  const channel = chat(ChatTypeEnum.Channel, 12);
  const conversation = chat(ChatTypeEnum.Conversation, 12);
  store.dispatch(setChat(channel));
  store.dispatch(setChat(conversation));
  expect(active()).toBe(conversation);

  const renamed = chat(ChatTypeEnum.Channel, 12, { name: 'renamed' });
  store.dispatch(new ChannelAction(ChannelActionType.UPDATE_CHANNEL, renamed));
  expect(active()).toBe(conversation);
  store.dispatch(setChat(channel));
  expect(active()).toBe(channel);
  store.dispatch(setChat(null));
  expect(active()).toBeNull();
});

it('gives every selector a new list after each change and leaves the lists given before alone', () => {
  const companies = store.selectSignal(selectCompanies);
  const channels = store.selectSignal(selectChannels);
  store.dispatch(new SetActiveCompanyAction(company(1, 'old')));
  store.dispatch(
    new ChannelAction(ChannelActionType.ADD_CHANNELS, [chat(ChatTypeEnum.Channel, 1, { companyId: 1 })]),
  );
  const [companiesBefore, channelsBefore] = [companies(), channels()];
  store.dispatch(new CompanyAction(CompanyActionType.UPDATE_COMPANY, company(1, 'new')));
  store.dispatch(new CompanyAction(CompanyActionType.UPDATE_COMPANY, company(9, 'unknown')));
  store.dispatch(
    new ChannelAction(ChannelActionType.UPDATE_CHANNEL, chat(ChatTypeEnum.Channel, 2, { companyId: 2 })),
  );

  expect(companies().map(({ name }) => name)).toEqual(['new']);
  expect(companiesBefore[0].name).toBe('old');
  expect(store.selectSignal(selectActiveCompany)()?.name).toBe('new');
  expect(channels().map(({ id }) => id)).toEqual([1, 2]);
  expect(channelsBefore).toHaveLength(1);
  expect(
    store
      .selectSignal(selectActiveCompanyChannels)()
      .map(({ id }) => id),
  ).toEqual([1]);
});

it('updates only conversations it has, and removes by id', () => {
  const ids = () =>
    store
      .selectSignal(selectConversations)()
      .map(({ id }) => id);
  const act = (type: ConversationActionType, payload: Chat | Chat[]) =>
    store.dispatch(new ConversationAction(type, payload));
  act(
    ConversationActionType.SET_CONVERSATIONS,
    [1, 2].map((id) => chat(ChatTypeEnum.Conversation, id)),
  );
  act(ConversationActionType.UPDATE_CONVERSATION, chat(ChatTypeEnum.Conversation, 3));
  act(ConversationActionType.REMOVE_CONVERSATION, chat(ChatTypeEnum.Conversation, 1));
  expect(ids()).toEqual([2]);
});

it('keeps the selected message as it was chosen, and a thread as a chat', () => {
  const message = Object.assign(new Message(), { id: 4, text: 'now' });
  store.dispatch(new SetSelectedMessageAction(message));
  message.text = 'later';
  expect(store.selectSignal(selectSelectedMessage)()).toMatchObject({ id: 4, text: 'now' });
  const thread = { id: 7, type: ChatTypeEnum.Channel } as Chat;
  store.dispatch(new SetThreadAction(thread));
  expect(store.selectSignal(selectActiveThread)()?.is(thread)).toBe(true);
  store.dispatch(new SetSelectedMessageAction(null));
  store.dispatch(new SetThreadAction(null));
  expect(store.selectSignal(selectSelectedMessage)()).toBeNull();
  expect(store.selectSignal(selectActiveThread)()).toBeNull();
});
