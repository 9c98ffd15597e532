/*
 * Drives a MessageHistory against a small server in memory, which pages its messages and can be
 * told to fail or to send less than asked for. The tests open a history, feed it live messages and
 * changes, and compare what it then lists. Unless a test sets another time, message 100 was made
 * in second 100, so the expected stretches can be reckoned from ids and page sizes. Several tests
 * change the server or the history while a request is under way, since the order of answers and
 * events is what they are about.
 */
import type { MessagePaging } from '@api/messages/message.service';
import { sleep } from '@base/sleep';
import { Message } from '@core/models/chats/message';
import { CloudFile } from '@core/models/files/cloud-file';
import { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { describe, expect, it, vi } from 'vitest';
import { deletion, fileDeletion, newVersion, renaming } from './message-changes';
import { MessageHistory } from './message-history';

/**
 * An id of 0 makes a message that the server does not know yet. decrypted has to be true: from a
 * record that is not decrypted, newVersion takes nothing but seenByOthers when the shown one is.
 */
const message = (id: number, more: Partial<Message> = {}): Message =>
  Object.assign(new Message(), {
    id,
    hash: `h${id}`,
    verification: `v${id}`,
    microTime: id * 1000,
    text: `${id}`,
    sender: new User(),
    decrypted: true,
    ...more,
  });

/** The server's side: messages 1 to `count`, paged like there. */
class Server {
  messages: Message[];
  /**
   * Read only after the page was picked, so a request can still fail that was sent while this was
   * false.
   */
  fails = false;
  /** However many are asked for. */
  most = Infinity;
  readonly requests: MessagePaging[] = [];

  constructor(count: number, unread = 0) {
    this.messages = Array.from({ length: count }, (_, at) =>
      message(at + 1, { unread: at >= count - unread }),
    );
  }

  readonly fetch = async (options: MessagePaging) => {
    this.requests.push(options);
    const { limit = 15, offset, since, before, order = 'desc' } = options;
    // The lower bound is inclusive and the upper one exclusive, both in seconds: since 10 and
    // before 12 give messages 10 and 11. A bound cannot part messages with the same microTime.
    const wanted = this.messages.filter(
      ({ microTime }) =>
        (since == null || microTime >= Number(since) * 1000) &&
        (before == null || microTime < Number(before) * 1000),
    );
    if (order === 'desc') wanted.reverse();
    // The offset counts from the end that the order names, so with desc it shifts with every
    // message added. The cut is turned round afterwards: a limit of 3 on ten messages picks 10, 9,
    // 8 and answers 8, 9, 10.
    const picked = wanted.slice(offset ?? 0, (offset ?? 0) + Math.min(limit, this.most)).reverse();
    // The page is settled by now; what a test adds to the server after the call is missing from
    // it.
    await Promise.resolve();
    if (this.fails) return new ApiError();
    return { items: picked.map((one) => Object.assign(new Message(), one)), received: picked.length };
  };

  add(...ids: number[]): void {
    this.messages.push(...ids.map((id) => message(id)));
  }
}

const ids = (history: MessageHistory) => history.messages().map(({ id }) => id);
const upTo = (from: number, to: number) => Array.from({ length: to - from + 1 }, (_, at) => from + at);

describe('MessageHistory', () => {
  it("lets nobody hide another's message by sending its verification again", async () => {
    const server = new Server(2);
    // Each copy has the verification of message 1 but a sender of its own. Number 3 comes with the
    // page and number 4 as a live message, so both ways in are tried.
    const copy = (id: number) =>
      message(id, { verification: 'v1', sender: Object.assign(new User(), { id }) });
    server.messages.push(copy(3));
    const history = new MessageHistory(server.fetch);
    await history.open();
    history.add(copy(4));
    expect(ids(history)).toEqual([1, 2, 3, 4]);
  });

  it('keeps unsent messages in their order when nothing else could be loaded', () => {
    const history = new MessageHistory(new Server(0).fetch);
    // inOrder places such messages at time Infinity with id 0. Infinity minus Infinity is NaN,
    // which is falsy, so the ids decide, and as equals they keep the order of the list.
    for (const text of ['1', '2', '3']) history.add(message(0, { text, localId: text, verification: text }));
    expect(history.messages().map(({ text }) => text)).toEqual(['1', '2', '3']);
  });

  it('moves nothing when a message arrives, fails or is sent', () => {
    const history = new MessageHistory(new Server(0).fetch);
    // The time 1 is older than the 1000 of message 1, so sorting by the time of writing would put
    // these first.
    const written = (text: string, more: Partial<Message> = {}) =>
      message(0, { text, localId: text, verification: text, microTime: 1, ...more });
    const texts = () =>
      history
        .messages()
        .map(({ text }) => text)
        .join(' ');
    history.add(message(1));
    history.add(written('kept', { sendingError: true }));
    history.add(written('picture'));
    history.add(written('refused'));
    history.add(message(2));
    expect(texts()).toBe('1 kept 2 picture refused');
    history.replace('picture', message(3, { text: 'picture', localId: 'picture' }));
    history.replace('refused', written('refused', { sendingError: true }));
    history.add(message(4));
    expect(texts()).toBe('1 kept 2 picture refused 4');
    // Sending it again puts it on its way, so it leaves its place behind message 1 for the end.
    history.replace('kept', written('kept'));
    expect(texts()).toBe('1 2 picture refused 4 kept');
  });

  it.each([
    ['before its answer', []],
    ["between the server's copy and the answer", [message(2)]],
  ])('shows that others have read an own message when that is told %s', async (_, copies) => {
    const history = new MessageHistory(new Server(1).fetch);
    await history.open();
    history.add(message(0, { localId: 'mine', verification: 'v2' }));
    for (const copy of copies) history.add(copy);
    // In the first case no listed message has the id 2 yet, so the change must be kept until the
    // answer brings that id. In the second the copy has taken over the place by its verification
    // v2, and the answer, which knows nothing of the reading, must not undo it.
    history.apply(newVersion(message(2, { seenByOthers: true })));
    history.replace('mine', message(2, { localId: 'mine' }));
    expect(history.messages()[1]).toMatchObject({ id: 2, localId: 'mine', seenByOthers: true });
  });

  it('leaves the line before the first unread message when own pictures arrive among the others', async () => {
    const history = new MessageHistory(new Server(1).fetch);
    await history.open();
    const written = { localId: 'picture', ownMessage: true };
    history.add(message(0, written));
    history.add(message(2, { unread: true }));
    history.replace('picture', message(3, written));
    history.add(message(4, { unread: true }));
    expect([ids(history), history.firstUnread()?.id]).toEqual([upTo(1, 4), 2]);
  });

  it('takes a deleted file out of every message that holds it', () => {
    const history = new MessageHistory(new Server(0).fetch);
    const file = Object.assign(new CloudFile(), { id: 7 });
    for (const id of [1, 2]) history.add(message(id, { files: [file] }));
    history.apply(fileDeletion(file));
    expect(history.messages().map(({ files }) => files)).toEqual([[], []]);
  });

  // The first page has room for the unread messages and ten more, but at least for 30: 25 unread
  // give 35, 89 give 99. With 25 the line is at 100 - 25 + 1 = 76. From 90 on just 30 are loaded,
  // and there is no line, as message 11 is not among them.
  it.each([
    { unread: 0, loaded: 30, line: undefined },
    { unread: 25, loaded: 35, line: 76 },
    { unread: 89, loaded: 99, line: 12 },
    { unread: 90, loaded: 30, line: undefined },
  ])('opens with $loaded messages when $unread are unread', async ({ unread, loaded, line }) => {
    const server = new Server(100, unread);
    const history = new MessageHistory(server.fetch, () => history.markRead());
    await history.open(unread);
    expect(history.messages()).toHaveLength(loaded);
    expect(history.firstUnread()?.id).toBe(line);
    // Nothing counts as read by being fetched.
    expect(server.requests.map(({ preview }) => preview)).toEqual([true]);
  });

  it('goes back to messages that were passed over, when others were read since', async () => {
    const server = new Server(200);
    // These are 140 to 144, while the first page reaches back only to 171. It has none of the
    // five, so more has to be loaded until they are there.
    for (const passed of server.messages.slice(139, 144)) passed.unread = true;
    const history = new MessageHistory(server.fetch);
    await history.open(5);
    expect([ids(history)[0], history.firstUnread()?.id, history.holdsUnread(5)]).toEqual([71, 140, true]);
  });

  it.each([
    ['follow each other', 200, [51, 200], 51],
    ['lie between own ones', 400, [51, 200], 51],
    ['were read on another device meanwhile', 200, [], undefined],
  ])('finds the line where so many unread messages begin that %s', async (_, count, unread, line) => {
    const server = new Server(count);
    for (const one of server.messages) {
      one.unread = one.id >= unread[0]! && one.id <= unread[1]!;
      if (one.id > 200) one.ownMessage = true;
    }
    const history = new MessageHistory(server.fetch);
    await history.open(150);
    expect(history.firstUnread()).toBeNull();
    await history.goToFirstUnread(150);
    expect([history.firstUnread()?.id, history.hasNewest()]).toEqual([line, !line]);
    // 30 messages before the line and 30 from it on: 51 - 30 = 21 and 51 + 29 = 80. Without a line
    // the first page stays.
    expect(ids(history)).toEqual(line ? upTo(21, 80) : upTo(171, 200));
  });

  it('stops loading when the server sends the same page again and again', async () => {
    const { fetch } = new Server(30);
    // Whatever is asked for, the newest 30 come back. A full page suggests that there is more, so
    // one without anything new has to end the loading as a failure instead of being asked for
    // again.
    const history = new MessageHistory((options) => fetch({ ...options, offset: 0, before: undefined }));
    await history.open();
    await history.loadOlder();
    expect([history.isLoading(), history.hasFailed()]).toEqual([false, true]);
  });

  it('ends catching up when every page is full', async () => {
    const server = new Server(200);
    const history = new MessageHistory((options) => {
      // Stops a catching up that would not end by itself; a closed history is empty, so the test
      // then fails instead of hanging.
      if (server.requests.length === 5000) history.close();
      return server.fetch({ ...options, offset: 0 });
    });
    await history.open();
    server.add(...upTo(201, 400));
    await history.catchUp(new Date(0));
    expect(ids(history)).toEqual(upTo(301, 400));
  });

  it('misses nothing of a server that sends fewer messages than asked for', async () => {
    const server = new Server(300, 75);
    // open asks for 85 messages and gets 251 to 300, though the unread ones begin at 226. A page
    // shorter than its limit must therefore not count as the last one, neither here nor on the way
    // back or in catching up.
    server.most = 50;
    const history = new MessageHistory(server.fetch);
    await history.open(75);
    expect([history.holdsUnread(75), history.firstUnread()?.id]).toEqual([true, 226]);
    while (!history.hasOldest()) await history.loadOlder();
    history.noteDisconnect();
    server.add(...upTo(301, 500));
    await history.catchUp(new Date());
    expect(ids(history)).toEqual(upTo(1, 500));
  });

  it('marks the beginning when everything is unread', async () => {
    const history = new MessageHistory(new Server(3, 3).fetch);
    await history.open(3);
    expect(history.firstUnread()?.id).toBe(1);
  });

  it('begins at the oldest unread message, also when another arrives before the first page', async () => {
    const history = new MessageHistory(new Server(100, 5).fetch, () => history.markRead());
    const opening = history.open(5);
    // The page was picked before and lacks 101, which has to wait for it. Five unread back from
    // 101 would put the line at 97, but the count was taken without it: 100 - 5 + 1 = 96.
    history.add(message(101, { unread: true }));
    expect(history.messages()).toEqual([]);
    await opening;
    expect(history.firstUnread()?.id).toBe(96);
    expect(ids(history)).toEqual(upTo(71, 101));
  });

  it('pages back to the first message without gap or double, whatever arrives meanwhile', async () => {
    const server = new Server(100);
    const history = new MessageHistory(server.fetch);
    await history.open();
    // Each round adds 40 messages at the new end, which moves the older ones 40 places further
    // from it. An offset that does not count them in would bring known messages again.
    for (let next = 101; !history.hasOldest(); next += 40) {
      server.add(...upTo(next, next + 39));
      for (const id of upTo(next, next + 39)) history.add(message(id));
      await history.loadOlder();
    }
    expect(ids(history)).toEqual(upTo(1, server.messages.length));
    const { length } = server.requests;
    await history.loadOlder();
    expect(server.requests).toHaveLength(length);
  });

  it('takes a failed page for a failure, and asks again only when told to', async () => {
    const server = new Server(40);
    const history = new MessageHistory(server.fetch);
    await history.open();
    server.fails = true;
    await history.loadOlder();
    server.fails = false;
    await history.loadOlder();
    expect([history.hasFailed(), history.hasOldest(), history.messages().length]).toEqual([true, false, 30]);
    await history.retry();
    expect([history.hasFailed(), history.hasOldest(), history.messages().length]).toEqual([false, true, 40]);
  });

  it('shows the stretch around a message and grows at both ends until live messages fit again', async () => {
    const server = new Server(200);
    const history = new MessageHistory(server.fetch);
    await history.open();
    await history.jumpTo({ id: 100, microTime: 100_000 });
    // 30 before the message and 30 from it on. 201 is refused below because 130 to 200 are missing
    // between.
    expect(ids(history)).toEqual(upTo(70, 129));
    expect(history.add(message(201))).toBe(false);
    await history.loadOlder();
    while (!history.hasNewest()) await history.loadNewer();
    expect(ids(history)).toEqual(upTo(41, 200));
    expect(history.add(message(201))).toBe(true);
  });

  it('catches up on more than one page after a disconnect, in order, and waits out a failure', async () => {
    vi.useFakeTimers();
    const server = new Server(10);
    const history = new MessageHistory(server.fetch);
    await history.open();
    history.noteDisconnect();
    server.add(...upTo(11, 260));
    history.add(message(261)); // announced before the missing ones are there
    server.add(261);
    server.fails = true;
    // This machine's clock runs ahead of the server's.
    const done = history.catchUp(new Date(900_000));
    await vi.advanceTimersByTimeAsync(100);
    server.fails = false;
    await vi.advanceTimersByTimeAsync(10_000);
    await done;
    vi.useRealTimers();
    expect(ids(history)).toEqual(upTo(1, 261));
  });

  it('shows the newest of many missed messages first, and leaves no gap whatever happens to the other pages', async () => {
    vi.useFakeTimers();
    const server = new Server(10);
    const shownFirst: number[] = [];
    let losesPage = true;
    const history = new MessageHistory(async (options) => {
      if (options.before === undefined) return server.fetch(options);
      if (!shownFirst.length) shownFirst.push(...ids(history));
      // The gap ends at the first of the newest 100, 760 - 99 = 661, and stays marked there while
      // its pages come in.
      expect(history.missingBefore()).toBe(661);
      // People go on writing, and later pages overtake earlier ones.
      server.add(server.messages.length + 1);
      history.add(server.messages.at(-1)!);
      const page = await server.fetch(options);
      // A page at offset 100 takes 90 ms and one at 300 takes 70, so of pages asked for together
      // the later one answers first.
      await sleep(100 - options.offset! / 10);
      if (options.offset !== 300 || !losesPage) return page;
      losesPage = false;
      return new ApiError();
    });
    await history.open();
    history.noteDisconnect();
    // Several messages in each moment, also where a page ends.
    server.messages.push(
      ...upTo(11, 760).map((id) => message(id, { microTime: id < 14 ? 11_000 : (id - (id % 7)) * 1000 })),
    );
    // 658 to 664 share the second 658, and the newest page begins at 661, in the middle of them. A
    // bound at that second would lose 658 to 660.
    const done = history.catchUp(new Date());
    await vi.advanceTimersByTimeAsync(10_000);
    await done;
    vi.useRealTimers();
    expect(shownFirst).toEqual([...upTo(1, 10), ...upTo(661, 760)]);
    expect(ids(history)).toEqual(upTo(1, server.messages.length));
    expect(history.missingBefore()).toBeNull();
  });

  it('follows what happens while it catches up: a deletion, a second disconnect, and pages that get lost', async () => {
    vi.useFakeTimers();
    const server = new Server(10);
    let requests = 0;
    const history = new MessageHistory(async (options) => {
      const page = await server.fetch(options);
      if (options.before === undefined) return page;
      // The page was picked before the deletion, and the server goes on holding 600 undeleted, so
      // only the applied change can keep it deleted. The second catching up starts while the first
      // still waits for this page.
      if (++requests === 1) {
        history.apply(deletion(600, true));
        history.noteDisconnect();
        server.add(761);
        void history.catchUp(new Date());
      }
      return requests % 3 ? page : new ApiError();
    });
    await history.open();
    history.noteDisconnect();
    server.add(...upTo(11, 760));
    void history.catchUp(new Date());
    await vi.advanceTimersByTimeAsync(60_000);
    vi.useRealTimers();
    expect(ids(history)).toEqual(upTo(1, 761));
    expect(history.messages()[599]).toMatchObject({ deleted: true, text: '' });
  });

  it('begins at the first missed message, also when a new one arrives before it', async () => {
    const server = new Server(10);
    const history = new MessageHistory(server.fetch);
    await history.open();
    history.noteDisconnect();
    const [missed, next] = [11, 12].map((id) => message(id, { unread: true }));
    server.messages.push(missed, next);
    // 11 is still missing, so 12 is not put in at once: standing there first, it could be taken
    // for the line.
    expect(history.add(next, true)).toBe(false);
    await history.catchUp(new Date(10_000));
    expect([ids(history), history.firstUnread()?.id]).toEqual([upTo(1, 12), 11]);
    server.fails = true;
    history.noteDisconnect();
    history.add(message(13));
    // Not awaited, since the server goes on failing. 13 has to appear nevertheless, and close ends
    // the test's history.
    void history.catchUp(new Date(12_000));
    await vi.waitFor(() => expect(ids(history)).toEqual(upTo(1, 13)));
    history.close();
  });

  it('stops catching up when it is closed', async () => {
    const server = new Server(10);
    const history = new MessageHistory((options) => {
      // In pages of 100 the 1990 missed messages would take about 20 requests; fewer than 8 show
      // that closing cut the rest off.
      if (options.offset === 100) history.close();
      return server.fetch(options);
    });
    await history.open();
    history.noteDisconnect();
    server.add(...upTo(11, 2000));
    vi.useFakeTimers();
    const done = history.catchUp(new Date());
    await vi.advanceTimersByTimeAsync(10_000);
    await done;
    vi.useRealTimers();
    expect(history.messages()).toEqual([]);
    expect(server.requests.length).toBeLessThan(8);
  });

  it('learns what happened to shown messages while it was disconnected', async () => {
    const server = new Server(60);
    const history = new MessageHistory(server.fetch);
    await history.open();
    const before = history.messages();
    history.noteDisconnect();
    server.messages[57] = message(58, { deleted: true, text: '' });
    server.messages[58] = message(59, { likes: 2, liked: true, seenByOthers: true });
    server.add(61);
    await history.catchUp(new Date());
    expect(ids(history)).toEqual(upTo(31, 61));
    expect(history.messages().slice(27)).toMatchObject([
      { deleted: true, text: '' },
      { likes: 2, liked: true, seenByOthers: true, text: '59' },
      { id: 60 },
      { id: 61 },
    ]);
    // What did not change is not drawn again.
    expect(history.messages()[29]).toBe(before[29]);
  });

  it('counts nothing as unread that was deleted or read elsewhere while it was disconnected', async () => {
    const server = new Server(100, 80);
    const history = new MessageHistory(server.fetch);
    await history.open(80);
    // The server has yet to learn of the last one.
    history.markRead(new Set([100]));
    history.noteDisconnect();
    server.messages = server.messages.map(({ id }) =>
      id === 97 ? message(id, { deleted: true, text: '' }) : message(id, { unread: id > 97 }),
    );
    await history.catchUp(new Date());
    // 98, 99 and 100 are unread at the server, but 100 was read here. 97 is deleted, and 21 to 96
    // were read elsewhere.
    expect(history.countUnread()).toBe(2);
  });

  it('drops answers that come after it was closed', async () => {
    const history = new MessageHistory(new Server(40).fetch);
    const opening = history.open();
    history.close();
    await opening;
    expect(history.messages()).toEqual([]);
  });

  it('keeps an own message in its place from its writing to its answer, and shows it once', async () => {
    const server = new Server(2);
    const history = new MessageHistory(server.fetch);
    await history.open();
    history.add(message(0, { localId: 'mine', verification: 'v4', microTime: 1, newMessage: true }));
    history.add(message(3));
    expect(ids(history)).toEqual([1, 2, 3, 0]);

    // The server stored it, but the answer was lost: it comes back with what was missed.
    history.add(message(4));
    history.replace('mine', message(4, { localId: 'mine' }));
    expect(history.messages().map(({ id, localId }) => `${id}${localId}`)).toEqual(['1', '2', '3', '4mine']);

    // Written among old messages: the newest page may come before the answer to the sending, with the message or not.
    for (const stored of [5, 6]) history.replace(`written ${stored}`, message(stored));
    // No listed message has such a key, so the answer itself must bring the message in, and a
    // second answer for 6 must not double it.
    history.replace('written 6', message(6));
    expect(ids(history)).toEqual([1, 2, 3, 4, 5, 6]);
  });

  it('has a place for what arrives while the last page is on its way', async () => {
    const server = new Server(50);
    const history = new MessageHistory(server.fetch);
    await history.open();
    for (const load of [() => history.jumpTo({ id: 10, microTime: 10_000 }), () => history.loadNewer()]) {
      const loading = load();
      // The server does not hold 51, so no page can bring it: it must be kept from here until the
      // list reaches the end.
      history.add(message(51));
      await loading;
    }
    expect(ids(history)).toEqual(upTo(1, 51));
  });

  it('shows the new name of a sender on a page from before it', async () => {
    const named = (firstName: string) => Object.assign(new User(), { id: 2, firstName });
    const server = new Server(1);
    server.messages[0].sender = named('old');
    const history = new MessageHistory(server.fetch);
    const loading = history.open();
    // The page was picked with the old name and is not in the list yet, so the change must be
    // remembered and applied to it on arrival.
    history.apply(renaming(named('new')));
    await loading;
    expect(history.messages()).toMatchObject([{ sender: { firstName: 'new' } }]);
  });

  it('gives a changed message a new record and leaves a deleted one deleted', async () => {
    const history = new MessageHistory(new Server(3).fetch);
    await history.open();
    const before = history.messages();
    history.apply(newVersion(message(2, { text: 'edited', seenByOthers: true })));
    expect(history.messages()[1]).toMatchObject({ text: 'edited', seenByOthers: true });
    expect(history.messages()[1]).not.toBe(before[1]);
    expect(history.messages()[0]).toBe(before[0]);

    history.apply(deletion(2, true));
    history.apply(newVersion(message(2, { text: 'a copy that came late' })));
    expect(history.messages()[1]).toMatchObject({ deleted: true, deletedByManager: true, text: '' });
    // A record without text and files counts as deleted unless it is a location.
    history.apply(newVersion(message(1, { text: '' })));
    expect(history.messages()[0].deleted).toBe(true);
  });
});
