/*
 * Runs the real `SendToTargetsService` against stubs that record what it does. The helper `send`
 * builds a fresh module for each call and returns four things to compare: the targets that failed,
 * the chats that got messages, the routes opened and the names in notices. The fixtures decide the
 * outcome, since one person has no conversation and one channel refuses a message.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import type { ChatTarget } from './chat-target';
import { SendToTargetsService } from './send-to-targets.service';

/**
 * The channel, the conversation and the person share id 1 on purpose: only keys that include the
 * kind can tell them apart.
 */
const channel = Object.assign(new Chat(), { id: 1, type: ChatTypeEnum.Channel });
const withAda = Object.assign(new Chat(), { id: 1, type: ChatTypeEnum.Conversation });
const ada = Object.assign(new User(), { id: 1 });
const closed = Object.assign(new Chat(), { id: 3, type: ChatTypeEnum.Channel, name: 'closed' });
const unreachable = Object.assign(new User(), { id: 2 });

async function send(targets: ChatTarget[], destroyed = false) {
  const [sent, opened]: string[][] = [[], []];
  // Only `ada` gets a conversation; for anyone else the answer is null, which the service counts
  // as unreachable.
  const createConversation = ([user]: User[]) => of(user === ada ? withAda : null);
  const add = (message: Message) => {
    sent.push(chatKey(message.chat!));
    message.sendingError = message.text === 'refused';
    return { onProcessed: of(message) };
  };
  const showNotice = vi.fn();
  // One test calls `send` several times, and a module that has already been used cannot be
  // configured again.
  TestBed.resetTestingModule().configureTestingModule({
    providers: [
      { provide: ChatActionsService, useValue: { createConversation, noteWriting: () => undefined } },
      { provide: MessageQueueService, useValue: { add } },
      { provide: GlobalDialogMessageService, useValue: { showNotice } },
      { provide: Router, useValue: { navigate: (parts: unknown[]) => opened.push(parts.join('/')) } },
    ],
  });
  // The closed channel gets one message that is taken and one that is refused, so a chat that is
  // only partly served counts as unsent.
  const write = (chat: Chat) =>
    ['taken', ...(chat === closed ? ['refused'] : [])].map((text) =>
      Object.assign(new Message(), { chat, text }),
    );
  // The properties are evaluated in order: `failed` awaits the service, so `told` is read
  // afterwards.
  return {
    failed: await TestBed.inject(SendToTargetsService).send(targets, write, { destroyed }),
    sent,
    opened,
    told: showNotice.mock.calls.map(([, , , { names }]) => names as string),
  };
}

it('goes on past a person who cannot be reached, and sends once to each chat', async () => {
  // Four targets lead to two sends: one has no chat, and `ada` resolves to the same conversation
  // as `withAda`.
  expect(await send([unreachable, channel, ada, withAda])).toEqual({
    failed: [unreachable],
    sent: ['channel1', 'conversation1'],
    opened: [],
    told: [],
  });
  // A refused message is reported by a notice, not in `failed`.
  expect(await send([channel, closed])).toMatchObject({ failed: [], told: ['closed'] });
});

it('opens a single target, unless the user has closed the dialog meanwhile', async () => {
  expect((await send([ada])).opened).toEqual(['/chats/messages/conversation/1']);
  expect((await send([ada, channel])).opened).toEqual([]);
  expect((await send([ada], true)).opened).toEqual([]);
});
