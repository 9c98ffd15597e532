import { TestBed } from '@angular/core/testing';
import type { Chat } from '@core/models/chats/chat';
import { CloudFile } from '@core/models/files/cloud-file';
import { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptedLocalStorage, entryName } from '@core/storage/encrypted-local-storage';
import { provideAppStore } from '@core/store/app-state';
import { Subject, firstValueFrom } from 'rxjs';
import { MessageQueueService } from './message-queue.service';
import { KeyMissing, NotSendable } from './not-sendable';
import { makeOutgoingMessage } from './outgoing-message';
import { SendMessageService } from './send-message.service';
import { UnsentMessagesService } from './unsent-messages.service';
import { channel, conversation } from '../testing/messaging-harness';

const ada = Object.assign(new User(), { id: 1 });
const session = { userInfo: ada, stayLoggedIn: true };
const connected$ = new Subject<boolean>();
/** Each try as "chat text", and how it ends: by itself, or as a test decides. */
let tries: string[];
let server: (message: Message) => Promise<Message | null>;

const stored = (message: Message) => Object.assign(new Message(), message, { id: 100 + tries.length });

/** The queue as it stands after the page was loaded; what the last one had in memory is gone. */
function openPage(): MessageQueueService {
  TestBed.resetTestingModule();
  const send = (message: Message) => {
    tries.push(`${message.chat!.type} ${message.text}`);
    return server(message);
  };
  let hashes = 0;
  const getVerification = async () => `hash ${++hashes} of ${tries.length}`;
  TestBed.configureTestingModule({
    providers: [
      provideAppStore(),
      { provide: SendMessageService, useValue: { send, getVerification } },
      { provide: SocketConnectionService, useValue: { monitor: () => connected$ } },
      { provide: TolvarinService, useValue: session },
    ],
  });
  return TestBed.inject(MessageQueueService);
}

const write = (text: string, chat: Chat) => makeOutgoingMessage(ada, text, null, chat, {});
const pending = async (queue: MessageQueueService, chat: Chat, listed: Message[] = []) =>
  (await firstValueFrom(queue.getChatPendingMessages(chat, listed))).map(({ message }) => message);
const passing = (seconds: number) => vi.advanceTimersByTimeAsync(seconds * 1000);

beforeEach(() => {
  vi.useFakeTimers();
  EncryptedLocalStorage.CACHE.clear();
  session.stayLoggedIn = true;
  tries = [];
  server = async (message) => stored(message);
});
afterEach(() => vi.useRealTimers());

it("does not take another member's message with the same verification for the own one", async () => {
  const queue = openPage();
  server = async () => null;
  const { message } = queue.add(write('mine', channel(5)));
  await passing(600);
  const copy = Object.assign(new Message(), { id: 9, verification: message.verification });
  expect(await pending(queue, channel(5), [copy])).toEqual([message]);
});

it('keeps a message from the moment it is written', async () => {
  openPage().add(write('just before a reload', channel(5)));
  expect((await pending(openPage(), channel(5))).map(({ text }) => text)).toEqual(['just before a reload']);
});

it('sends nothing more to a chat that was given up, also after a restart', async () => {
  const queue = openPage();
  server = async () => null;
  for (const text of ['tried', 'waiting']) queue.add(write(text, channel(5)));
  await passing(1);
  queue.giveUp(channel(5));
  await passing(600);
  expect(tries).toEqual(['channel tried']);
  expect(await pending(queue, channel(5))).toEqual([]);
  expect(await pending(openPage(), channel(5))).toEqual([]);
});

it('sends one message of a chat at a time, in order, and chats side by side even when their ids are equal', async () => {
  const queue = openPage();
  const answers: (() => void)[] = [];
  server = (message) => new Promise((resolve) => answers.push(() => resolve(stored(message))));
  const sent: Message[] = [];
  for (const text of ['one', 'two', 'three'])
    queue.add(write(text, channel(5))).onProcessed.subscribe((message) => sent.push(message));
  queue.add(write('else', conversation(5)));
  await passing(0);
  expect(tries).toEqual(['channel one', 'conversation else']);
  expect((await pending(queue, conversation(5))).map(({ text }) => text)).toEqual(['else']);

  while (answers.length) {
    answers.shift()!();
    await passing(0);
  }
  expect(tries.slice(2)).toEqual(['channel two', 'channel three']);
  expect(sent.map(({ text, id }) => [text, id > 0])).toEqual(
    ['one', 'two', 'three'].map((text) => [text, true]),
  );
  expect(sent[0]).toBeInstanceOf(Message);
  expect(await pending(queue, channel(5))).toEqual([]);
});

it.each([
  ['no answer', (): Promise<Message | null> => Promise.resolve(null), 4],
  ['an error', () => Promise.reject(new Error('broken')), 4],
  ['a message that cannot be sent', () => Promise.reject(new NotSendable()), 1],
] as const)('ends after %s and goes on with the next message', async (_, fails, count) => {
  const queue = openPage();
  server = async (message) => (message.text === 'bad' ? fails() : stored(message));
  let failed: Message | undefined;
  queue.add(write('bad', channel(5))).onProcessed.subscribe((message) => (failed = message));
  queue.add(write('good', channel(5)));
  for (const [seconds, soFar] of count === 4
    ? [
        [4.9, 1],
        [0.1, 2],
        [10, 3],
        [20, 4],
        [39.9, 4],
      ]
    : []) {
    await passing(seconds);
    expect(tries.length).toBe(soFar);
    expect(failed).toBeUndefined();
  }
  await passing(0.1);
  expect(failed).toMatchObject({ text: 'bad', sendingError: true });
  expect(tries).toEqual([...Array(count).fill('channel bad'), 'channel good']);
  expect((await pending(queue, channel(5))).map(({ text }) => text)).toEqual(['bad']);
});

it('sends a caption only after its file, or when the file is given up', async () => {
  const queue = openPage();
  const file = Object.assign(new CloudFile(), { nativeFileObject: new File(['x'], 'x.txt') });
  const picture = Object.assign(makeOutgoingMessage(ada, '', file, channel(5), {}), { pairId: 'a' });
  const caption = Object.assign(write('old plan', channel(5)), { pairId: 'a' });
  server = async (message) => {
    if (message.files.length) throw new NotSendable();
    return stored(message);
  };
  for (const message of [picture, caption, write('later', channel(5))]) queue.add(message);
  await passing(0);
  expect(tries).toEqual(['channel ', 'channel later']);
  expect(await pending(queue, channel(5))).toMatchObject([{ sendingError: true }, { text: 'old plan' }]);

  for (const message of [picture, caption]) queue.resend(message);
  await passing(0);
  expect(tries.slice(2)).toEqual(['channel ']);
  queue.discard(picture);
  queue.resend(caption);
  await passing(0);
  expect(tries.slice(3)).toEqual(['channel old plan']);
});

it('asks before the page closes over a file that waits, as no store can keep it', async () => {
  const queue = openPage();
  const asks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  let send!: () => void;
  server = (message) => new Promise((resolve) => (send = () => resolve(stored(message))));
  queue.add(write('a text', channel(5)));
  expect(asks()).toBe(false);
  const file = Object.assign(new CloudFile(), { nativeFileObject: new File(['x'], 'x.txt') });
  queue.add(makeOutgoingMessage(ada, '', file, channel(5), {}));
  expect(asks()).toBe(true);
  for (const _message of ['text', 'file']) {
    await passing(0);
    send();
  }
  await passing(0);
  expect(asks()).toBe(false);
});

it('begins no message while the push connection is down', async () => {
  const queue = openPage();
  server = async (message) => (tries.length === 1 ? null : stored(message));
  queue.add(write('one', channel(5)));
  queue.add(write('two', channel(5)));
  await passing(0);
  connected$.next(false);
  queue.add(write('else', channel(6)));
  await passing(60);
  expect(tries).toEqual(['channel one', 'channel one']);
  connected$.next(true);
  await passing(0);
  expect(tries.slice(2)).toEqual(['channel two', 'channel else']);
});

it('gives up no message while the connection is down, and goes on in order as soon as it is back', async () => {
  const queue = openPage();
  server = async () => null;
  queue.add(write('one', channel(5)));
  queue.add(write('two', channel(5)));
  // A lost line is noticed late.
  await passing(40);
  connected$.next(false);
  await passing(600);
  server = async (message) => stored(message);
  tries = [];
  connected$.next(true);
  await passing(0);
  expect(tries).toEqual(['channel one', 'channel two']);
});

it('sends what waited for a key in order and at once, however late that comes', async () => {
  const queue = openPage();
  server = () => Promise.reject(new KeyMissing());
  for (const text of ['one', 'two']) queue.add(write(text, channel(5)));
  await passing(600);
  server = async (message) => stored(message);
  tries = [];
  queue.tryAgain();
  await passing(0);
  expect(tries).toEqual(['channel one', 'channel two']);
});

it('keeps what is not sent over a reload, and sends it again only when the user asks', async () => {
  server = () => new Promise(() => undefined);
  const before = openPage();
  const first = write('first', conversation(5));
  first.files = [Object.assign(new CloudFile(), { name: 'plan.pdf' })];
  before.add(first);
  before.add(write('second', conversation(5)));
  before.add(write('third', conversation(5)));
  await passing(0);

  server = async (message) => stored(message);
  const queue = openPage();
  tries = [];
  expect(await pending(queue, channel(5))).toEqual([]);
  const left = await pending(queue, conversation(5));
  expect(left).toMatchObject([
    { text: 'first', sendingError: true, lostFiles: ['plan.pdf'], verification: first.verification },
    { text: 'second', sendingError: true },
    { text: 'third', sendingError: true },
  ]);
  queue.add(write('new', conversation(5)));
  await passing(90);
  expect(tries).toEqual(['conversation new']);

  // A copy, as the screen holds it. Pressed twice it still goes out once.
  const again = Object.assign(new Message(), left[1]);
  expect(queue.resend(again)).toBe(queue.resend(again));
  queue.discard(left[0]);
  await passing(0);
  expect(tries).toEqual(['conversation new', 'conversation second']);
  expect((await pending(openPage(), conversation(5))).map(({ text }) => text)).toEqual(['third']);
});

it('tells where a message waits longer than usual, until it is sent, or deleted in another window', async () => {
  const waitsIn = (chat: Chat) => TestBed.inject(UnsentMessagesService).isWaitingIn(chat);
  let send!: () => void;
  server = (message) => new Promise((resolve) => (send = () => resolve(stored(message))));
  const queue = openPage();
  queue.add(write('slow', channel(5)));
  await passing(0.9);
  expect(waitsIn(channel(5))).toBe(false);
  await passing(0.2);
  expect([waitsIn(channel(5)), waitsIn(conversation(5))]).toEqual([true, false]);
  send();
  await passing(1.1);
  expect(waitsIn(channel(5))).toBe(false);

  queue.add(write('stuck', channel(5)));
  await passing(0);
  openPage();
  expect(waitsIn(channel(5))).toBe(true);
  const [key] = EncryptedLocalStorage.CACHE.keys();
  dispatchEvent(new StorageEvent('storage', { key: entryName(key), newValue: null }));
  await passing(1.1);
  expect(waitsIn(channel(5))).toBe(false);
});

it('asks before the page closes over a message that no store has taken', async () => {
  const asks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  let answer = (_: Message | null) => {};
  server = () => new Promise((resolve) => (answer = resolve));
  const message = write('kept nowhere', channel(5));
  openPage().add(message);
  await passing(0);
  expect(asks()).toBe(true);
  answer(stored(message));
  await passing(0);
  expect(asks()).toBe(false);
});

it.each([true, false])('asks before a message ends with its window, staying signed in: %s', async (stays) => {
  session.stayLoggedIn = stays;
  vi.spyOn(EncryptedLocalStorage, 'setLSVAr').mockImplementation(async (key, value) => {
    EncryptedLocalStorage.CACHE.set(key, value);
    return true;
  });
  const asks = () => !dispatchEvent(new Event('beforeunload', { cancelable: true }));
  let send = () => {};
  server = (message) => new Promise((resolve) => (send = () => resolve(stored(message))));
  const queue = openPage();
  queue.add(write('slow', channel(5)));
  await passing(0.9);
  expect(asks()).toBe(false);
  await passing(0.2);
  expect(asks()).toBe(!stays);
  send();
  await passing(0);
  queue.add(write('just written', channel(5)));
  await passing(0);
  expect(asks()).toBe(false);
});

it('forgets a failed message that the history shows to have arrived', async () => {
  server = () => Promise.reject(new NotSendable());
  const queue = openPage();
  const message = write('arrived', channel(5));
  queue.add(message);
  await passing(0);
  const { verification } = message;
  const history = [Object.assign(new Message(), { id: 7, sender: ada, verification })];
  expect(await pending(queue, channel(5), history)).toEqual([]);
  expect(await pending(openPage(), channel(5))).toEqual([]);
});
