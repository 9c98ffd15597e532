/*
 * Keeps channels and conversations in two maps by id, and the open chat as a pair of type and id.
 * A caller dispatches `SET_CHAT` with a whole chat; the effect answers with two actions, one that
 * puts the chat into the map for its type and a lower-case `set_chat` that records its key. The
 * selectors resolve that key against the maps, so an update of the map entry reaches the open chat
 * without a second write.
 */
import { inject, Injectable } from '@angular/core';
import { Actions, createEffect, ofType } from '@ngrx/effects';
import { createFeatureSelector, createSelector } from '@ngrx/store';
import { concatMap, of } from 'rxjs';
import type { Chat } from '../models/chats/chat';
import { ChatTypeEnum } from '@base/protocol/chats';
import { selectActiveCompanyId } from './companies';
import {
  type ById,
  collectionReducer,
  type PayloadAction,
  put,
  putAll,
  remove,
  replace,
  setAll,
  valueReducer,
} from './slice';

export enum ChannelActionType {
  ADD_CHANNEL = 'ADD_CHANNEL',
  REMOVE_CHANNEL = 'REMOVE_CHANNEL',
  UPDATE_CHANNEL = 'UPDATE_CHANNEL',
  SET_CHANNELS = 'SET_CHANNELS',
  ADD_CHANNELS = 'ADD_CHANNELS',
}

export enum ConversationActionType {
  ADD_CONVERSATION = 'ADD_CONVERSATION',
  ADD_CONVERSATIONS = 'ADD_CONVERSATIONS',
  SET_CONVERSATIONS = 'SET_CONVERSATIONS',
  REMOVE_CONVERSATION = 'REMOVE_CONVERSATION',
  UPDATE_CONVERSATION = 'UPDATE_CONVERSATION',
}

/** One chat, a list of them, or for a removal anything with the chat's id. */
type ChatPayload = Chat | Chat[] | Pick<Chat, 'id'>;

/**
 * The caller must pair type and payload, as the compiler does not: `SET_CHANNELS` and
 * `ADD_CHANNELS` take a list, the other types a single chat.
 */
export class ChannelAction implements PayloadAction {
  constructor(
    readonly type: ChannelActionType,
    readonly payload: ChatPayload,
  ) {}
}

export class ConversationAction implements PayloadAction {
  constructor(
    readonly type: ConversationActionType,
    readonly payload: ChatPayload,
  ) {}
}

/** The open chat. A channel and a conversation may share an id, so the id alone names none. */
export interface ActiveChat {
  type: ChatTypeEnum;
  id: number;
}

/** Opens a chat; without one, none is open. */
export const setChat = (chat: Chat | null): PayloadAction<Chat | null> => ({
  type: 'SET_CHAT',
  payload: chat,
});

export const channelsReducer = collectionReducer<ById<Chat>>(new Map(), {
  [ChannelActionType.SET_CHANNELS]: setAll,
  [ChannelActionType.ADD_CHANNELS]: putAll,
  [ChannelActionType.ADD_CHANNEL]: put,
  [ChannelActionType.UPDATE_CHANNEL]: put,
  [ChannelActionType.REMOVE_CHANNEL]: remove,
});

/**
 * `replace` ignores an update for a conversation that the map lacks, so a late one cannot bring
 * back what was removed. A channel's update goes through `put` and does add it.
 */
export const conversationsReducer = collectionReducer<ById<Chat>>(new Map(), {
  [ConversationActionType.SET_CONVERSATIONS]: setAll,
  [ConversationActionType.ADD_CONVERSATIONS]: putAll,
  [ConversationActionType.ADD_CONVERSATION]: put,
  [ConversationActionType.UPDATE_CONVERSATION]: replace,
  [ConversationActionType.REMOVE_CONVERSATION]: remove,
});

/**
 * Types are compared with their case, so `SET_CHAT` passes by and only the effect's key is stored.
 * A null payload is stored too, which `collectionReducer` would skip.
 */
export const activeChatReducer = valueReducer<ActiveChat | null>('set_chat', null);

const selectChannelsById = createFeatureSelector<ById<Chat>>('channels');
const selectConversationsById = createFeatureSelector<ById<Chat>>('conversations');
const selectActiveChatKey = createFeatureSelector<ActiveChat | null>('activeChat');

export const selectChannels = createSelector(selectChannelsById, (channels) => [...channels.values()]);

/** The active organisation's channels; all channels while no organisation is active. */
export const selectActiveCompanyChannels = createSelector(
  selectChannels,
  selectActiveCompanyId,
  (channels, companyId) =>
    companyId === null ? channels : channels.filter((channel) => channel.companyId === companyId),
);

export const selectConversations = createSelector(selectConversationsById, (conversations) => [
  ...conversations.values(),
]);

/**
 * The key `{ type: Channel, id: 7 }` looks up 7 among the channels only, even if there is a
 * conversation 7. The result is null when nothing is open and also when the map has no entry for
 * the key.
 */
export const selectActiveChat = createSelector(
  selectConversationsById,
  selectChannelsById,
  selectActiveChatKey,
  (conversations, channels, active) =>
    (active && (active.type === ChatTypeEnum.Channel ? channels : conversations).get(active.id)) ?? null,
);

@Injectable()
export class ActiveChatEffects {
  private readonly actions$ = inject(Actions);

  /**
   * Neither emitted type is `SET_CHAT`, so the effect does not set itself off again.
   */
  readonly setActiveChat$ = createEffect(() =>
    this.actions$.pipe(
      ofType<PayloadAction<Chat | null>>('SET_CHAT'),
      concatMap(({ payload: chat }) =>
        chat
          ? // in this order, or for a moment no chat would be open
            of<PayloadAction[]>(addChatAction(chat), {
              type: 'set_chat',
              payload: { type: chat.type, id: chat.id } satisfies ActiveChat,
            })
          : of<PayloadAction[]>({ type: 'set_chat', payload: null }),
      ),
    ),
  );
}

const addChatAction = (chat: Chat): ChannelAction | ConversationAction =>
  chat.type === ChatTypeEnum.Channel
    ? new ChannelAction(ChannelActionType.ADD_CHANNEL, chat)
    : new ConversationAction(ConversationActionType.ADD_CONVERSATION, chat);
