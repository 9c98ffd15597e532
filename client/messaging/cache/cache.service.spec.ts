/*
 * Runs the message cache against `CacheDatabase` and a scripted server, to pin down when a chat
 * counts as complete and what remains after deletions, expiry and reconnects. `write` fills an
 * in-memory history per chat, from which the server stubs answer. `restart` replaces the client
 * while that history and the cached database stay, so a second start shows what was kept and what
 * is fetched again. Messages have to be written before `restart` if the first pass is to find
 * them.
 */
import { TestBed } from '@angular/core/testing';
import { MessageFactory } from '@api/messages/message-factory';
import type { MessagePaging } from '@api/messages/message.service';
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { ChannelTypeEnum, type Chat, chatKey } from '@core/models/chats/chat';
import { Message } from '@core/models/chats/message';
import { CompanySettings } from '@core/models/company/company';
import { CloudFile } from '@core/models/files/cloud-file';
import { User } from '@core/models/people/user';
import { ServerRateLimits } from '@core/models/server/server-config';
import { ApiError } from '@core/request/api-error';
import { of, Subject } from 'rxjs';
import { SocketService } from '../events/socket.service';
import { MessageQueueService } from '../sending/message-queue.service';
import { channel, company, conversation, MessagingHarness } from '../testing/messaging-harness';
import { CacheDatabase } from './cache-database';
import { CacheService } from './cache.service';

const HOUR = 3_600_000;
const fast = { concurrency: 9, requests_per_second: 999 };
const limits = new ServerRateLimits().deserialize({ chats: fast, users: fast, messages: fast });

let channels: Chat[];
let conversations: Chat[];
let histories: Map<string, Message[]>;
let lastId: number;
let harness: MessagingHarness;
let cache: CacheService;
let sent$: Subject<Message>;

/** Adds a message on the server. */
function write(chat: Chat, text: string, more: Partial<Message> = {}): Message {
  // Ids rise with each call and the time follows the id: message 1 is dated one second into the
  // past hour, message 250 is dated 250 seconds into it. Ids and times thus sort alike unless
  // `more` overrides the time.
  const [id, place] = [++lastId, { [`${chat.type}_id`]: chat.id }];
  const time = new Date(Date.now() - HOUR + id * 1000);
  const message = Object.assign(new Message(), { id, text, time, decrypted: true }, place, more);
  histories.set(chatKey(chat), [...(histories.get(chatKey(chat)) ?? []), message]);
  Object.assign(chat, { lastAction: message.time });
  return message;
}

/**
 * `since` counts in seconds while message times are in milliseconds, hence the factor.
 */
function history(chat: Chat, { since, offset, limit }: MessagePaging) {
  const all = (histories.get(chatKey(chat)) ?? []).filter(({ time }) => +time >= Number(since) * 1000);
  const items = all.slice(offset!, offset! + limit!);
  return { items, received: items.length };
}

function createClient(): void {
  TestBed.resetTestingModule();
  sent$ = new Subject();
  harness = new MessagingHarness([
    { provide: MessageQueueService, useValue: { messageSent$: sent$ } },
    {
      provide: MessageFactory,
      useValue: {
        create: (record: object) =>
          of(Object.assign(new Message(), record, { decrypted: true, time: new Date() })),
      },
    },
    { provide: SocketService, useValue: { notifications$: new Subject() } },
  ]);
  // These functions read `channels`, `conversations` and `histories` when they are called, so a
  // test may reassign or extend them after the client exists.
  Object.assign(harness.server, {
    channelsSubscripted: (id: number) => channels.filter(({ companyId }) => companyId === id),
    getConversations: () => ({ items: conversations, received: conversations.length }),
    getMessages: history,
    listing: () => [harness.user],
  });
  cache = harness.inject(CacheService);
}

/**
 * Entries in `server` replace the defaults for this client only. `start` gets no delay and
 * resolves after the first pass, so assertions can follow directly.
 */
async function restart(server: MessagingHarness['server'] = {}, companies = [company(3), company(4)]) {
  createClient();
  Object.assign(harness.server, server);
  await cache.start(companies, limits);
}

const read = ({ id, type }: Chat, query = {}) =>
  cache.getAllMessages({ chatId: id, chatType: type, sort: 'asc', limit: 1000, ...query });
const textsOf = async (chat: Chat, query = {}) => (await read(chat, query)).map(({ text }) => text);
const pageRequests = () => harness.calls.filter((call) => call.startsWith('getMessages')).length;

beforeEach(async () => {
  [histories, lastId] = [new Map(), 0];
  channels = [channel(1, { companyId: 3 })];
  conversations = [conversation(1)];
  createClient();
  await harness.inject(CacheDatabase).clear();
  // This field is persisted, so it would otherwise carry over into the next test.
  cache.lastUserSyncTime = undefined;
});
afterEach(() => vi.useRealTimers());

it('keeps chats with one id apart, answers ranges with whole models, and stores no secret in the clear', async () => {
  const [team, talk] = [channels[0], conversations[0]];
  channels.push(channel(2, { companyId: 3, channelType: ChannelTypeEnum.Encrypted }));
  Object.assign(talk, { accessKey: new Uint8Array(32) });
  const file = Object.assign(new CloudFile(), { name: 'plan', iv: Uint8Array.of(1, 2) });
  write(talk, 'private', { files: [file], sender: harness.user });
  write(channels[1], 'between devices');
  const written = Array.from({ length: 250 }, (_, index) => write(team, `m${index}`));
  await restart();

  expect(await textsOf(team)).toHaveLength(250);
  // Both ends belong to the range: descending order gives m13, m12, m11, m10, and the offset of 1
  // drops m13.
  const range = { startTime: written[10].time, endTime: written[13].time };
  expect(await textsOf(team, { ...range, sort: 'desc', offset: 1 })).toEqual(['m12', 'm11', 'm10']);
  expect(await textsOf(team, { offset: 250 })).toEqual([]);
  const [message] = await read(talk);
  expect(message).toMatchObject({ text: 'private', time: talk.lastAction, chat: talk });
  expect([message.sender, message.files[0]]).toStrictEqual([harness.user, expect.any(CloudFile)]);
  expect(message.files[0].iv).toEqual(file.iv);
  expect([await textsOf(channels[1]), cache.isComplete(channels[1])]).toEqual([[], false]);

  const database = harness.inject(CacheDatabase);
  const stored = JSON.stringify([await database.getChats(), await database.getMessage(message.id)]);
  expect(stored).not.toMatch(/accessKey|private/);
  for (const id of [3, 4]) expect(await cache.getAllOrganizationUsers(id)).toHaveLength(1);
  expect(await cache.storeAll([{ name: 'no key' }], IndexedDBStore.CacheDB_Users)).toBe(false);
});

it('calls a chat complete only when nothing is missing, and fetches only what is', async () => {
  const [team, talk] = [channels[0], conversations[0]];
  for (let count = 0; count < 150; count++) write(team, 'text');
  // `isKept` drops a message that is not decrypted, which leaves a hole in the cached history.
  const unreadable = write(talk, 'locked', { decrypted: false });
  await restart({
    getMessages: (chat: Chat, paging: MessagePaging) =>
      paging.offset ? new ApiError() : history(chat, paging),
  });
  expect(cache.messageSyncDone.value).toBe(true);
  expect([cache.isComplete(team), cache.isComplete(talk)]).toEqual([false, false]);
  // A live message must not hide the gap before it.
  await cache.storeMessages([write(team, 'live')]);

  await restart();
  // The new harness counts only this client's requests. The 151 texts are the first 150 and the
  // live one, which `write` also put on the server.
  expect([pageRequests(), (await textsOf(team)).length]).toEqual([2, 151]);
  expect([cache.isComplete(team), cache.isComplete(talk)]).toEqual([true, false]);

  Object.assign(talk, { key: 'received' });
  unreadable.decrypted = true;
  await restart();
  expect([pageRequests(), await textsOf(talk), cache.isComplete(talk)]).toEqual([1, ['locked'], true]);
});

it('follows sent and deleted messages, and catches up after a disconnect', async () => {
  const [team] = channels;
  const regretted = write(team, 'regretted');
  await restart();
  sent$.next(write(team, 'own'));
  harness.raise('object_change', { event: 'deleted', type: 'message', object: { id: regretted.id } });
  // `deletions` remembers id 1, so `latest` empties the stale copy before it is written; otherwise
  // the text would come back.
  await cache.storeMessages([regretted]); // a page that was fetched before the deletion
  expect(await textsOf(team)).toEqual(['', 'own']);

  harness.raise('message_changed', [null, { id: 2, channel_id: 1, text: 'edited' }]);
  await vi.waitFor(async () => expect(await textsOf(team)).toEqual(['', 'edited']));

  harness.connected$.next(false);
  write(team, 'missed');
  expect(cache.isComplete(team)).toBe(false);
  harness.reconnect$.next(new Date());
  await vi.waitFor(() => expect(cache.isComplete(team)).toBe(true));
  expect(await textsOf(team)).toContain('missed');
});

it('writes messages that come together at once, but never ahead of another change', async () => {
  const [team] = channels;
  await restart();
  const writes = vi.spyOn(harness.inject(CacheDatabase), 'putAll');
  // The first call lines up a write and the next two join it before it begins, so one `putAll`
  // carries all three and each caller still gets the result.
  const burst = ['one', 'two', 'three'].map((text) => cache.storeMessages([write(team, text)]));
  expect([await Promise.all(burst), writes.mock.calls.length]).toEqual([[true, true, true], 1]);

  void cache.storeMessages([write(team, 'before')]);
  // `inTurn` clears `joinable`, so the message after the removal starts a write of its own. Had it
  // joined 'before', the removal would have deleted it too.
  void cache.removeMessages(team);
  await cache.storeMessages([write(team, 'after')]);
  expect(await textsOf(team)).toEqual(['after']);
});

it('learns of deletions that it missed when messages are checked', async () => {
  const [team] = channels;
  const [kept, regretted] = ['kept', 'regretted', 'expired'].map((text) => write(team, text));
  await restart({ getMessagesInfos: () => new ApiError() });
  expect(await cache.checkForDeletions(await read(team))).toBeInstanceOf(ApiError);

  // The answer has no entry for 'expired', so `checkForDeletions` leaves that message out. The
  // match below also compares lengths and would fail if it stayed.
  await restart({ getMessagesInfos: () => [{ id: kept.id }, { id: regretted.id, deleted: 1_700_000_000 }] });
  expect(await cache.checkForDeletions(await read(team))).toMatchObject([
    { text: 'kept', deleted: false },
    { text: '', deleted: true },
  ]);
  // `checkForDeletions` does not await the write that empties the message, but `getAllMessages`
  // waits for `lastWrite` before it reads.
  expect(await textsOf(team)).not.toContain('regretted');
});

it('holds nothing of a channel that has been encrypted, whatever the clock says', async () => {
  const [team] = channels;
  // A removal bounded by the present time would miss this message, which is dated an hour ahead.
  write(team, 'from a server whose clock is ahead', { time: new Date(Date.now() + HOUR) });
  await restart();
  channels = [channel(1, { companyId: 3, channelType: ChannelTypeEnum.Encrypted })];
  await cache.storeChats(channels);
  expect(cache.isComplete(team)).toBe(false);
  await restart();
  expect([await textsOf(team), cache.chats.has(chatKey(team))]).toEqual([[], true]);
});

it('removes the channels that the user has left, but none after a failed listing', async () => {
  const [team, talk] = [channels[0], conversations[0]];
  write(team, 'team');
  write(talk, 'talk');
  await restart();
  // An error does not tell which channels still exist, so the cached messages stay but cannot
  // count as complete.
  await restart({ channelsSubscripted: (id: number) => (id === 3 ? new ApiError() : []) });
  expect([await textsOf(team), cache.isComplete(team)]).toEqual([['team'], false]);
  // Now both listings succeed and are empty, so the channel counts as left. The conversation comes
  // from a listing of its own and stays.
  await restart({ channelsSubscripted: () => [] });
  expect([await textsOf(team), await textsOf(talk)]).toEqual([[], ['talk']]);
});

it('deletes messages past the strictest retention period every hour', async () => {
  // Only the clock and the intervals are faked; other timers keep running, so work that waits on
  // them need not be advanced by hand.
  vi.useFakeTimers({ toFake: ['Date', 'setInterval', 'clearInterval'] });
  const [talk] = conversations;
  for (const hours of [4, 2.5, 1.5, 0.5])
    write(talk, `${hours}h`, { time: new Date(Date.now() - hours * HOUR) });
  // The period is 10,800 seconds, so the 4h message is gone once `restart` ends. An hour later the
  // 2.5h message is 3.5 hours old and goes, and after another hour the 1.5h one does.
  const settings = Object.assign(new CompanySettings(), { ttl_content: 3 * 3600 });
  await restart({ listing: () => [new User()] }, [company(3), Object.assign(company(4), { settings })]);
  for (const left of [['2.5h', '1.5h', '0.5h'], ['1.5h', '0.5h'], ['0.5h']]) {
    expect(await textsOf(talk)).toEqual(left);
    // The other organisation lets the server keep them.
    expect(cache.isComplete(talk)).toBe(false);
    vi.advanceTimersByTime(HOUR);
    // An empty write takes its turn behind those already in line, so awaiting it waits for the
    // clean-up too.
    await cache.storeChats([]);
  }
});

it('leaves a chat to the server where bookmarked messages outlast the others', async () => {
  const [team] = channels;
  write(team, 'text');
  // Equal periods leave the chat complete. A marked period of 0 has the same effect as one twice
  // as long: the chat is left to the server.
  for (const [marked, isComplete] of [
    [HOUR, true],
    [0, false],
    [2 * HOUR, false],
  ] as const) {
    // Retention counts in seconds, so HOUR amounts to more than 41 days here and the message does
    // not expire.
    const settings = Object.assign(new CompanySettings(), { ttl_content: HOUR, ttl_marked_content: marked });
    await restart({}, [Object.assign(company(3), { settings })]);
    expect(cache.isComplete(team)).toBe(isComplete);
  }
});
