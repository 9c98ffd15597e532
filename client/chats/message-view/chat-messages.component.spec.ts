/*
 * Checks how the chat screen copes with a server's answer that comes late: after an event, after
 * the chat was archived, or after a move to another chat. The helper open gives each id its own
 * Subject, so a test decides when and with what its request is answered. Each test awaits
 * isAskedFor before it calls answer, because a Subject drops what it emits while nobody is
 * subscribed.
 */
import { TestBed } from '@angular/core/testing';
import { ActivatedRoute, convertToParamMap } from '@angular/router';
import { ChannelsService } from '@api/channels/channels.service';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import { ChatService } from '@messaging/chats/chat.service';
import { MessagingHarness, conversation } from '@messaging/testing/messaging-harness';
import { BehaviorSubject, Subject, of } from 'rxjs';
import { expect, it } from 'vitest';
import { ChatMessagesComponent } from './chat-messages.component';

async function open(...ids: number[]) {
  const records = new Map(ids.map((id) => [id, new Subject<Chat | null>()]));
  const address = (id: number) => convertToParamMap({ chatType: 'conversation', chatId: `${id}` });
  // The component reads paramMap with requireSync, which throws unless a value is there on
  // subscription; a BehaviorSubject has one.
  const paramMap = new BehaviorSubject(address(ids[0]));
  const messages = {
    getConversation: (id: number) => records.get(id),
    showLiveLocationsModal$: new BehaviorSubject(false),
  };
  const harness = new MessagingHarness([
    { provide: ActivatedRoute, useValue: { paramMap, queryParamMap: of(convertToParamMap({})) } },
    { provide: ChannelsService, useValue: { openCollaboard$: of(null), closeCollaboard: () => undefined } },
    { provide: MessageService, useValue: messages },
  ]);
  // With an empty template no child component is created, so only the class's own effects and
  // requests run.
  await TestBed.overrideComponent(ChatMessagesComponent, {
    set: { template: '', imports: [] },
  }).compileComponents();
  const chats = harness.inject(ChatService);
  // Listed before the component exists, so that its openChat finds the chat and keeps it active
  // while the record is on its way.
  for (const id of ids) harness.list(conversation(id, { lastAction: new Date(1) }));
  const fixture = TestBed.createComponent(ChatMessagesComponent);
  fixture.detectChanges();
  const goTo = (id: number) => {
    paramMap.next(address(id));
    fixture.detectChanges();
  };
  // Polled, since the request for a known chat waits for an idle moment and is not made within
  // detectChanges.
  const isAskedFor = (id: number) => expect.poll(() => records.get(id)!.observed).toBe(true);
  return {
    harness,
    chats,
    goTo,
    isAskedFor,
    answer: (id: number, chat: Chat | null) => records.get(id)!.next(chat),
  };
}

it('keeps what events have just changed when the server answers with an older record of the chat', async () => {
  const { chats, isAskedFor, answer } = await open(5);
  await isAskedFor(5);
  // Happens after the request began, so it outranks the record: lastAction stays at 2 and
  // unreadMessages at 1, not 1 and 3, while the untouched name still becomes 'fresh'.
  chats.changeChat(conversation(5), () => ({ lastAction: new Date(2), unreadMessages: 1 }), true);
  answer(5, conversation(5, { name: 'fresh', lastAction: new Date(1), unreadMessages: 3 }));
  const { name, lastAction, unreadMessages } = chats.findChat(5, conversation(5).type)!;
  expect([name, lastAction, unreadMessages]).toEqual(['fresh', new Date(2), 1]);
});

it('brings no chat back that was archived before the server answers', async () => {
  const { chats, isAskedFor, answer } = await open(5);
  await isAskedFor(5);
  chats.setActiveChat(null);
  chats.removeChat(conversation(5));
  answer(5, conversation(5));
  expect([chats.activeChat, chats.conversations]).toEqual([null, []]);
});

it('leaves a chat only when that one is gone, not one that was open before', async () => {
  const { harness, goTo, isAskedFor, answer } = await open(5, 6);
  await isAskedFor(5);
  goTo(6);
  await isAskedFor(6);
  // Opening chat 6 ended the subscription for chat 5, so this null reaches nobody; the same answer
  // for 6 does lead away.
  answer(5, null);
  expect(harness.navigated).not.toHaveBeenCalled();
  answer(6, null);
  expect(harness.navigated).toHaveBeenCalledWith('/chats', { replaceUrl: true });
});
