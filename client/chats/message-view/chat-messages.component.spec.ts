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

it('keeps what events have just changed when the server answers with an older record of the chat', async () => {
  const record$ = new Subject<Chat>();
  const route = {
    paramMap: of(convertToParamMap({ chatType: 'conversation', chatId: '5' })),
    queryParamMap: of(convertToParamMap({})),
  };
  const messages = { getConversation: () => record$, showLiveLocationsModal$: new BehaviorSubject(false) };
  const harness = new MessagingHarness([
    { provide: ActivatedRoute, useValue: route },
    { provide: ChannelsService, useValue: { openCollaboard$: of(null), closeCollaboard: () => undefined } },
    { provide: MessageService, useValue: messages },
  ]);
  await TestBed.overrideComponent(ChatMessagesComponent, {
    set: { template: '', imports: [] },
  }).compileComponents();
  const chats = harness.inject(ChatService);
  chats.addConversation(conversation(5, { lastAction: new Date(1) }));
  TestBed.createComponent(ChatMessagesComponent).detectChanges();
  chats.changeChat(conversation(5), () => ({ lastAction: new Date(2), unreadMessages: 1 }), true);
  await expect.poll(() => record$.observed).toBe(true);
  record$.next(conversation(5, { name: 'fresh', lastAction: new Date(1), unreadMessages: 3 }));
  const { name, lastAction, unreadMessages } = chats.findChat(5, conversation(5).type)!;
  expect([name, lastAction, unreadMessages]).toEqual(['fresh', new Date(2), 1]);
});
