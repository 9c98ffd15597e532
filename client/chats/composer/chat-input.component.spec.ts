/*
 * Exercises the chat's input box in a real browser document, with its real editor and drafts but
 * stubs for the parser, the socket and the message queue. `setUp` builds the component, opens a
 * channel, waits for the editor and returns helpers that write, send, switch chats and read the
 * stored drafts. A text with an asterisk stays on its way until the test resolves its entry in
 * `checks`, which makes the order of sending visible. Messages end up in `sent` while the
 * component lives and in `queue` once it is destroyed.
 */
import { TestBed } from '@angular/core/testing';
import { MessageService } from '@api/messages/message.service';
import { sleep } from '@base/sleep';
import { Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { DeveloperToolsService } from '@core/services/developer-tools.service';
import { PerformanceMonitorService } from '@core/services/performance-monitor.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { WRITINGS } from '@messaging/chats/returned-text.service';
import { MessageQueueService } from '@messaging/sending/message-queue.service';
import { makeOutgoingMessage } from '@messaging/sending/outgoing-message';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { SocketService } from '@messaging/events/socket.service';
import { provideTranslateService } from '@ngx-translate/core';
import { of } from 'rxjs';
import { LinkPreviewService } from '../message-view/links/link-preview.service';
import { ParserService } from '../message-view/text/parser.service';
import { ChatInputComponent } from './chat-input.component';
import { DraftsService } from './drafts.service';
import { EarlyTypingService } from './early-typing.service';

/**
 * Both chats have the id 5, so drafts that were told apart by id alone would get mixed up.
 */
const channel = Object.assign(new Chat(), { id: 5, type: ChatTypeEnum.Channel, name: 'five' });
const conversation = Object.assign(new Chat(), { id: 5, type: ChatTypeEnum.Conversation });

/**
 * The editor's document ends in a line break of its own, which is why one is added to each text
 * here.
 */
const documentOf = (text: string) => JSON.stringify({ ops: [{ insert: `${text}\n` }] });

describe('ChatInputComponent', () => {
  const setUp = async () => {
    // One resolver for each style check that is still open, in the order of the calls. A text
    // without an asterisk adds none and counts as unstyled at once.
    const checks: ((isStyled: boolean) => void)[] = [];
    const isMessageMarkdownStyled = async (text: string) =>
      text.includes('*') && new Promise<boolean>((resolve) => checks.push(resolve));
    const createMessage = (text: string, _file: null, chat: Chat, details: object) =>
      makeOutgoingMessage(undefined, text, null, chat, details);
    const queue = { add: vi.fn<(message: Message) => void>() };
    const socket = { emitIsTyping: vi.fn<(id: number, type: ChatTypeEnum) => void>() };
    TestBed.configureTestingModule({
      providers: [
        { provide: OutgoingMessageService, useValue: { createMessage } },
        {
          provide: TolvarinService,
          useValue: { settings: { enterIsNewline: false }, userLanguage$: of('en') },
        },
        { provide: LinkPreviewService, useValue: { isLinkPreviewAllowedAndTurnedOn: () => false } },
        { provide: SocketService, useValue: socket },
        { provide: ParserService, useValue: { isMessageMarkdownStyled } },
        { provide: MessageService, useValue: {} },
        { provide: MessageQueueService, useValue: queue },
        { provide: PerformanceMonitorService, useValue: { startTrackingInteraction: () => undefined } },
        { provide: DeveloperToolsService, useValue: { isFlagEnabled: () => false } },
        provideTranslateService(),
      ],
    });
    // What a former test has written would else be stored during this one.
    dispatchEvent(new Event('beforeunload'));
    // The store is emptied before the component exists, since opening the first chat already reads
    // a draft.
    const drafts = TestBed.inject(DraftsService);
    drafts.messageStore = null;
    const fixture = TestBed.createComponent(ChatInputComponent);
    const composer = fixture.componentInstance;
    const sent: string[] = [];
    // Each message becomes one string of chat type, text and style, with a dash where there is no
    // style: "channel second -".
    composer.onSend.subscribe(({ text, chat, metaInfo }) =>
      sent.push(`${chat!.type} ${text} ${metaInfo?.style ?? '-'}`),
    );
    // Waiting until the fixture is stable lets the effect that loads the chat's draft run before
    // the test goes on.
    const open = async (chat: Chat) => {
      fixture.componentRef.setInput('chat', chat);
      await fixture.whenStable();
    };
    await open(channel);
    await vi.waitFor(() => expect(composer.textEditor().isLoading()).toBe(false));
    // Setting the content is not enough: `edited` is emitted by hand so that the drafts and the
    // typing signal follow as they do after real typing.
    const write = (text: string) => {
      composer.editorContent = documentOf(text);
      composer.textEditor().edited.emit(composer.editorContent);
    };
    const send = () => (fixture.nativeElement as HTMLElement).querySelector<HTMLElement>('.send')!.click();
    // The drafts reach the store when the page is about to close, so that event comes first and
    // the store is read after it.
    const stored = () => {
      dispatchEvent(new Event('beforeunload'));
      return drafts.messageStore;
    };
    return {
      fixture,
      composer,
      checks,
      queue,
      socket,
      sent,
      open,
      write,
      send,
      stored,
    };
  };
  // Gives the chain of promises behind a sent message time to run to its end.
  const settled = () => sleep();

  it('sends each text once and in order, to the chat it was written in', async () => {
    const { checks, composer, sent, open, write, send, stored } = await setUp();
    write('*first*');
    send();
    // The first click has already emptied the editor, so this one finds no text and sends nothing.
    send();
    write('second');
    send();
    write('third, unsent');
    await open(conversation);
    write('for them');
    // The second text needs no check, yet it waits in the chain behind the first, whose check is
    // still open.
    expect(sent).toEqual([]);
    // What is on its way outlives a restart.
    expect(composer.getText(stored()!.channel[5])).toBe('*first*\nsecond\nthird, unsent');

    checks[0](true);
    await settled();
    expect(sent).toEqual(['channel *first* md', 'channel second -']);
    expect(composer.getText(composer.editorContent)).toBe('for them');
    // Once both messages have left, their texts are gone from the draft of the channel and only
    // the unsent third remains.
    expect(stored()).toEqual({
      channel: { 5: documentOf('third, unsent') },
      conversation: { 5: documentOf('for them') },
    });
    await open(channel);
    expect(composer.getText(composer.editorContent)).toBe('third, unsent');
  });

  it('still sends what was sent when the chat is closed right after', async () => {
    const { fixture, checks, queue, write, send, stored } = await setUp();
    write('2*3');
    send();
    fixture.destroy();
    checks[0](false);
    await settled();
    // With the component destroyed nobody hears `onSend`, so the message goes to the queue. The
    // check said false, so no style was set.
    expect(queue.add.mock.calls.map(([{ text, metaInfo }]) => [text, metaInfo])).toEqual([['2*3', null]]);
    expect(stored()!.channel[5]).toBe('');
  });

  it('asks before the page closes over a draft that no store has taken', async () => {
    const { composer, write, send, stored } = await setUp();
    const asks = async () => {
      stored();
      await settled();
      // `dispatchEvent` returns false when a listener has prevented the default, which is how a
      // page asks before it closes. Without `cancelable` the answer would be false every time.
      return !dispatchEvent(new Event('beforeunload', { cancelable: true }));
    };
    write('kept nowhere');
    expect(await asks()).toBe(true);
    composer.focus();
    // The text is deleted through the browser's own commands, so the editor has to notice the
    // change itself; hence the wait.
    for (const command of ['selectAll', 'delete']) document.execCommand(command);
    await vi.waitFor(() => expect(composer.editorContent).toBe(''));
    expect(await asks()).toBe(false);
    write('kept nowhere');
    expect(await asks()).toBe(true);
    send();
    await settled();
    expect(await asks()).toBe(false);
  });

  it('takes the cursor when a chat opens, unless the user has gone elsewhere meanwhile', async () => {
    const { composer, open } = await setUp();
    const button = document.body.appendChild(document.createElement('button'));
    const click = new Event('click', { cancelable: true });
    click.preventDefault();
    const early = TestBed.inject(EarlyTypingService);
    early.start(conversation, click);
    await open(conversation);
    expect(composer.textEditor().hasFocus()).toBe(true);

    early.start(channel, click);
    // The focus moves away after the early click and before the chat opens, so the editor must
    // leave it on the button.
    button.focus();
    await open(channel);
    expect(document.activeElement).toBe(button);
    button.remove();
  });

  it('keeps a text that is too long, and one of blanks', async () => {
    const { composer, sent, write, send } = await setUp();
    write(' \n ');
    send();
    // One character over the limit of 30,000: `send` returns before it resets the inputs, so the
    // text stays and the error is set. Exactly 30,000 characters go out below.
    write('a'.repeat(30_001));
    send();
    await settled();
    expect([sent, composer.toBigError(), composer.getText(composer.editorContent).length]).toEqual([
      [],
      true,
      30_001,
    ]);
    write('a'.repeat(30_000));
    send();
    await settled();
    expect([sent.length, composer.editorContent]).toEqual([1, '']);
  });

  it('ignores an Enter that is held since it was pressed elsewhere', async () => {
    const { fixture, composer, sent, write } = await setUp();
    const editor = (fixture.nativeElement as HTMLElement).querySelector('.ql-editor')!;
    const press = (how: KeyboardEventInit) =>
      editor.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true, ...how }));
    write('a draft');
    composer.focusEnd();
    // `repeat` marks a key that is held down. No first press was seen here, so these two neither
    // send nor break the line.
    press({ repeat: true });
    press({ repeat: true, shiftKey: true });
    await settled();
    expect([sent, composer.editorContent]).toEqual([[], documentOf('a draft')]);
    press({ shiftKey: true });
    // The last letter, released late.
    editor.dispatchEvent(new KeyboardEvent('keyup', { key: 't' }));
    // This hold began in the editor, so it counts, and the late release of another key has not
    // ended it. Two breaks follow the draft, plus the document's own.
    press({ repeat: true, shiftKey: true });
    expect(composer.editorContent).toBe(documentOf('a draft\n\n'));
    press({});
    await settled();
    expect(sent).toEqual(['channel a draft -']);
  });

  it('takes its commands from the keys of any script', async () => {
    const { composer } = await setUp();
    composer.textEditor().insertAtCursor('Лёд');
    const root = document.activeElement!;
    const press = (key: string, keyCode: number, shiftKey = false) => {
      const command = {
        key,
        keyCode,
        shiftKey,
        [navigator.platform.startsWith('Mac') ? 'metaKey' : 'ctrlKey']: true,
      };
      root.dispatchEvent(new KeyboardEvent('keydown', { ...command, bubbles: true, cancelable: true }));
      return composer.getText(composer.editorContent);
    };
    // Key code 90 is the Z key whatever letter it types: with the modifier it undoes the
    // insertion, and with Shift as well it brings the text back.
    expect([press('я', 90), press('Я', 90, true)]).toEqual(['', 'Лёд']);
  });

  it.each([
    ['where it is dropped', [], 'one and two'],
    ['where it is dropped in Firefox', ['caretRangeFromPoint'], 'one and two'],
    [
      'at the cursor if nothing tells the place',
      ['caretRangeFromPoint', 'caretPositionFromPoint'],
      'one two and',
    ],
  ])('takes text %s', async (_, missing, expected) => {
    for (const name of missing) Object.assign(document, { [name]: undefined });
    // The loop hides the browser's methods behind own properties of `document`. Deleting those
    // uncovers the inherited methods again, also when the test fails.
    onTestFinished(() => missing.forEach((name) => Reflect.deleteProperty(document, name)));
    const { composer } = await setUp();
    composer.textEditor().insertAtCursor('one two ');
    const root = document.activeElement!;
    const place = document.createRange();
    // Offset 4 lies right before "two", so a drop there gives "one and two", while the cursor is
    // still at the end of the text.
    place.setStart(root.querySelector('p')!.firstChild!, 4);
    const { left, top, height } = place.getBoundingClientRect();
    const dataTransfer = new DataTransfer();
    dataTransfer.setData('text/plain', 'and ');
    const where = { clientX: left, clientY: top + height / 2 };
    root.dispatchEvent(new DragEvent('drop', { ...where, dataTransfer, bubbles: true, cancelable: true }));
    expect(composer.getText(composer.editorContent)).toBe(expected);
  });

  const described = '<p><span><img alt="A cat"></span></p>';
  // Each case names the clipboard type, its content, the number of pictures and the expected text.
  // A description is inserted only if no picture comes with it.
  it.each([
    ['lines of Windows', 'text/plain', 'a\r\nb\r\n', 0, 'one a\nb\n|two'],
    ['a picture with its description', 'text/html', described, 1, 'one |two'],
    ['a description alone', 'text/html', described, 0, 'one A cat|two'],
  ])('goes on right behind what is pasted: %s', async (_, type, form, pictures, expected) => {
    const { composer } = await setUp();
    const added = vi.fn();
    composer.addedFileFromClipboard.subscribe(added);
    composer.textEditor().insertAtCursor('one two');
    // Three steps back, one for each letter, put the cursor between "one " and "two".
    for (const _letter of 'two') getSelection()!.modify('move', 'backward', 'character');
    const clipboardData = new DataTransfer();
    clipboardData.setData(type, form);
    if (pictures) clipboardData.items.add(new File(['cat'], 'image.png', { type: 'image/png' }));
    const paste = new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true });
    document.activeElement!.dispatchEvent(paste);
    // The bar shows where the cursor stands after the paste.
    composer.textEditor().insertAtCursor('|');
    expect(composer.getText(composer.editorContent)).toBe(expected);
    expect(added).toHaveBeenCalledTimes(pictures);
  });

  it('leaves the keys for a step back and forward to the browser', async () => {
    const { fixture, composer } = await setUp();
    const editor = (fixture.nativeElement as HTMLElement).querySelector('.ql-editor')!;
    composer.focusEnd();
    for (const key of ['ArrowLeft', 'ArrowRight']) {
      const press = new KeyboardEvent('keydown', { key, altKey: true, bubbles: true, cancelable: true });
      // True means that no listener has prevented the default, so the browser still gets the key.
      expect(editor.dispatchEvent(press)).toBe(true);
    }
  });

  it('tells what is being written in a channel that may go', async () => {
    const { write, open } = await setUp();
    write('half a thought');
    await open(Object.assign(new Chat(), { id: 6, type: ChatTypeEnum.Channel }));
    const textsFor = (id: number) =>
      [...TestBed.inject(WRITINGS)].map((textFor) => textFor({ id, type: ChatTypeEnum.Channel }));
    // The text of the channel that was left is still reported, and the one just opened has an
    // empty text.
    expect([textsFor(5), textsFor(6)]).toEqual([['half a thought'], ['']]);
  });

  it('tells the others about typing at most every five seconds, and anew after a message', async () => {
    const { socket, write, send } = await setUp();
    write('a');
    write('ab');
    expect(socket.emitIsTyping.mock.calls).toEqual([[5, 'channel']]);
    send();
    // Sending resets the time of the last signal, so this letter is announced although the five
    // seconds have not passed.
    write('c');
    expect(socket.emitIsTyping).toHaveBeenCalledTimes(2);
  });
});
