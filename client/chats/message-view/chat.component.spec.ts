/*
 * Checks that a quote, once cleared, stays cleared when a new record of the same chat arrives in
 * the same moment. The answered message goes from the drafts into the component's answerOnMessage,
 * and its removal has to find the way back.
 */
import { TestBed } from '@angular/core/testing';
import { ActivatedRoute, convertToParamMap } from '@angular/router';
import { ChannelTypeEnum, ChatMembership } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { MessagingHarness, channel } from '@messaging/testing/messaging-harness';
import { of } from 'rxjs';
import { expect, it } from 'vitest';
import { DraftsService } from '../composer/drafts.service';
import { ChatComponent } from './chat.component';

it('quotes an answered message no more once the answer is sent, though its chat changes at once', async () => {
  const harness = new MessagingHarness([
    { provide: MessageQueueService, useValue: {} },
    { provide: ActivatedRoute, useValue: { queryParamMap: of(convertToParamMap({})) } },
  ]);
  await TestBed.overrideComponent(ChatComponent, { set: { template: '', imports: [] } }).compileComponents();
  // No member: there are no messages to load.
  const chat = (lastAction?: Date) =>
    Object.assign(channel(5, { lastAction, channelType: ChannelTypeEnum.Closed }), {
      membership: new ChatMembership(),
    });
  const drafts = harness.inject(DraftsService);
  // Stored before the component is created, as answerOnMessage takes its first value from the
  // drafts.
  drafts.answer(chat(), Object.assign(new Message(), { id: 1, hash: 'question' }));
  const fixture = TestBed.createComponent(ChatComponent);
  fixture.componentRef.setInput('chat', chat());
  fixture.detectChanges();
  const { answerOnMessage } = fixture.componentInstance['uploads'].host;
  expect(answerOnMessage()?.hash).toBe('question');
  answerOnMessage.set(null);
  // No detectChanges comes in between, so the drafts still hold the quote here. Were
  // answerOnMessage computed anew for each record instead of each chat key, it would read
  // 'question' back.
  fixture.componentRef.setInput('chat', chat(new Date()));
  fixture.detectChanges();
  expect([answerOnMessage(), drafts.answeredIn(chat())]).toEqual([null, null]);
});
