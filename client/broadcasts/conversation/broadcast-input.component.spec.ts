/*
 * Drives the rendered message box with DOM events and checks which texts it emits, while the API,
 * the dialogs and the parser are stubs. The outbox is the real one, so its countdown takes part. A
 * table covers the rules of the Enter key, and a second test the pause after a broadcast.
 */
import { TestBed } from '@angular/core/testing';
import { BroadcastList } from '@api/broadcasts/broadcast-list';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { ParserService } from '@chats/entries/parser';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Message } from '@core/models/chats/message';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { MessageAttachmentsService } from '@messaging/sending/message-attachments.service';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { provideTranslateService } from '@ngx-translate/core';
import { of } from 'rxjs';
import { afterEach, expect, it, vi } from 'vitest';
import { BroadcastInputComponent } from './broadcast-input.component';
import { BroadcastOutboxService } from './broadcast-outbox.service';

/**
 * The default text has blanks around it, so that a sent "Hello" also proves the trimming.
 */
function setUp({ text = ' Hello ', membersCount = 2, enterIsNewline = false, isLoading = false } = {}) {
  const showNotice = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      {
        provide: BroadcastsService,
        useValue: { send: () => of(new Message()) },
      },
      { provide: TolvarinService, useValue: { settings: { enterIsNewline } } },
      { provide: GlobalDialogMessageService, useValue: { showNotice } },
      { provide: ParserService, useValue: { isMessageMarkdownStyled: async () => false } },
      ...[BrowserSupportService, OutgoingMessageService, MessageAttachmentsService].map((provide) => ({
        provide,
        useValue: {},
      })),
    ],
  });
  const fixture = TestBed.createComponent(BroadcastInputComponent);
  // The required input has to be set before the first change detection, as reading it without a
  // value throws.
  fixture.componentRef.setInput('broadcast', Object.assign(new BroadcastList(), { id: 1, membersCount }));
  fixture.componentRef.setInput('isLoading', isLoading);
  fixture.detectChanges();
  const sent: string[] = [];
  fixture.componentInstance.onSend.subscribe((words) => sent.push(words));
  const field = (fixture.nativeElement as HTMLElement).querySelector('textarea')!;
  field.value = text;
  // Setting the value from code fires no event, so the component would not learn of the text
  // without this one.
  field.dispatchEvent(new Event('input'));
  const enter = (init?: KeyboardEventInit) =>
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', ...init }));
  return { field, sent, enter, showNotice };
}

// Gives back the real clock even when the test that replaced it fails.
afterEach(() => vi.useRealTimers());

// Each row holds a name, the options of setUp, the keys and whether the text goes out. Enter sends
// when shiftKey equals enterIsNewline: true and true send, true and false do not.
it.each([
  ['Enter', {}, {}, true],
  ['Shift and Enter', {}, { shiftKey: true }, false],
  ['Enter where it breaks the line', { enterIsNewline: true }, {}, false],
  ['Shift and Enter where Enter breaks the line', { enterIsNewline: true }, { shiftKey: true }, true],
  ['Enter that is still held', {}, { repeat: true }, false],
  ['Enter on blanks', { text: ' \n ' }, {}, false],
  ['Enter while a message is on its way', { isLoading: true }, {}, false],
  ['Enter without recipients', { membersCount: 0 }, {}, false],
])('%s sends the text or leaves it', (_name, state, keys, isSent) => {
  const { field, sent, enter, showNotice } = setUp(state);
  // Tests whether the row names the option, not its value, which suffices because the rows that
  // name it set it to true.
  expect(field.enterKeyHint).toBe('enterIsNewline' in state ? 'enter' : 'send');
  enter(keys);
  expect(sent).toEqual(isSent ? ['Hello'] : []);
  // A text that was not sent has to stay in the field, even one of blanks.
  expect(field.value === '').toBe(isSent);
  // Missing recipients are checked before anything else and are the one case that is explained to
  // the user.
  expect(showNotice).toHaveBeenCalledTimes('membersCount' in state ? 1 : 0);
});

it('holds a text back for five seconds after a broadcast to any list', async () => {
  const { sent, enter } = setUp();
  // Has to come before the broadcast, whose countdown would otherwise run on the real clock.
  vi.useFakeTimers();
  // Goes to list 2 while the box belongs to list 1, which shows that the pause is shared by the
  // lists.
  await TestBed.inject(BroadcastOutboxService).send(2, Object.assign(new Message(), { text: 'Hi' }));
  // Four of the five ticks have passed, so the countdown stands at 1; the last millisecond brings
  // it to 0.
  vi.advanceTimersByTime(4999);
  enter();
  expect(sent).toEqual([]);
  vi.advanceTimersByTime(1);
  enter();
  expect(sent).toEqual(['Hello']);
});
