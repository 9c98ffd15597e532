/*
 * Checks the order of the chat list, the size it takes after a drag, and the paging of older
 * conversations. The first two call pure functions with plain values. The paging tests run the
 * pager and the store against a stub server that hands out prepared answers in turn and notes the
 * offset of each request, which shows how far the pager believes it has read.
 */
import { TestBed } from '@angular/core/testing';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { ConversationAction, ConversationActionType, selectConversations } from '@core/store/chats';
import { DataManagerService } from '@messaging/data-load/data-manager.service';
import { MessagingHarness } from '@messaging/testing/messaging-harness';
import { Store } from '@ngrx/store';
import { inChatOrder } from './chat-order';
import { ConversationPager } from './conversation-pager.service';
import { sizeAfterDrag } from './list-size';

const conversation = (id: number, more: Partial<Chat> = {}) =>
  Object.assign(new Chat(), { id, type: ChatTypeEnum.Conversation, name: `${id}`, ...more });

// Chat 5 leads despite its older time, as a favourite. Chats 3, 1 and 2 share a time, so their
// names decide. Chat 4 has a name, but its invalid date counts as minus infinity.
it('lists favourites first, then the latest, then by name; what lacks a time or a name comes last', () => {
  const at = (day: number) => new Date(2024, 0, day);
  const chats = [
    conversation(1, { name: 'beta', lastAction: at(2) }),
    conversation(2, { name: '', lastAction: at(2) }),
    conversation(3, { name: 'Alpha', lastAction: at(2) }),
    conversation(4, { lastAction: new Date(NaN) }),
    conversation(5, { lastAction: at(1), isFavorite: true }),
    conversation(6, { lastAction: at(3) }),
  ];
  expect(inChatOrder(chats).map(({ id }) => id)).toEqual([5, 6, 3, 1, 2, 4]);
});

// Strictly between 68 and 120 the direction decides which end the width snaps to. 120 itself
// already counts as open, and 600 is cut to 450.
it.each([
  [
    { width: 100, direction: 'left' },
    { width: 68, collapsed: true },
  ],
  [
    { width: 100, direction: 'right' },
    { width: 120, collapsed: false },
  ],
  [{ width: 100, direction: 'none' }, null],
  [{ width: 60, direction: 'left' }, null],
  [
    { width: 120, direction: 'left' },
    { width: 120, collapsed: false },
  ],
  [
    { width: 600, direction: 'right' },
    { width: 450, collapsed: false },
  ],
] as const)('makes of the move %o the size %o', (move, size) => {
  expect(sizeAfterDrag(move)).toEqual(size);
});

describe('further conversations', () => {
  function setUp(answers: ({ items: Chat[]; received: number } | ApiError)[]) {
    const offsets: number[] = [];
    // The pager copies this count when it is created, so its first request asks for offset 30.
    const harness = new MessagingHarness([
      { provide: DataManagerService, useValue: { conversationsReceived: 30 } },
    ]);
    harness.server.getConversations = ({ offset }: { offset: number }) => {
      offsets.push(offset);
      return answers.shift();
    };
    return { harness, pager: harness.inject(ConversationPager), store: TestBed.inject(Store), offsets };
  }

  it('are counted as the server sends them, whatever the store holds', async () => {
    // Two conversations of the first page had nobody left in them; the last page is short.
    const { harness, pager, store, offsets } = setUp([
      { items: [conversation(1)], received: 20 },
      { items: [conversation(2)], received: 7 },
    ]);
    store.dispatch(
      new ConversationAction(ConversationActionType.ADD_CONVERSATIONS, [conversation(8), conversation(9)]),
    );
    await pager.loadNextConversations();
    // The first page moved the offset from 30 to 50. This removal and the favourite change below
    // take one off each, hence 48.
    store.dispatch(new ConversationAction(ConversationActionType.REMOVE_CONVERSATION, conversation(8)));
    const object = { id: 9, members: [], favorite: false };
    harness.raise('object_change', { event: 'favorite_changed', type: 'conversation', object, time: 1 });
    await pager.loadNextConversations();
    // Seven is less than a full page of 20, so the list has ended and this call sends no request.
    await pager.loadNextConversations();
    expect(offsets).toEqual([30, 48]);
    expect(
      store
        .selectSignal(selectConversations)()
        .map(({ id }) => id),
    ).toEqual([9, 1, 2]);
  });

  it('are asked for again after a failure', async () => {
    const { pager, offsets } = setUp([new ApiError(), { items: [], received: 0 }]);
    // An error is returned before the offset moves, so the next call asks for 30 again.
    await pager.loadNextConversations();
    expect(pager.conversationsListReachedEnd()).toBe(false);
    await pager.loadNextConversations();
    expect(pager.conversationsListReachedEnd()).toBe(true);
    expect(offsets).toEqual([30, 30]);
  });
});
