/*
 * Runs the real `MessageFactoryService` against stubbed decryption, files and people. The tests
 * set `clear` and `megolmClear` to choose what the two ways of decrypting return, and push into
 * `late` to play a key that arrives afterwards. The factory remembers builds by record object, so
 * the tests spread a fixture into a new object wherever they want a fresh build.
 */
import { TestBed } from '@angular/core/testing';
import { ChannelTypeEnum, Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { FileFactoryService } from '@core/models/files/file-factory.service';
import type { Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptionService } from '@crypto/encryption.service';
import { Subject, firstValueFrom } from 'rxjs';
import { PeopleService } from '../chats/people.service';
import { type LateClearText, MegolmDecryption, type MegolmClearText } from './megolm-decryption';
import { MessageFactoryService } from './message-factory.service';

/**
 * The key only has to be there for the factory to try decryption; the stub of `decryptSecret`
 * ignores its value.
 */
const keyed = Object.assign(new Chat(), { id: 7, type: ChatTypeEnum.Conversation, key: 'own copy' });
const megolm = Object.assign(new Chat(), {
  id: 8,
  type: ChatTypeEnum.Channel,
  channelType: ChannelTypeEnum.Encrypted,
  mxRoomId: '!room:a',
});

const secret = {
  id: 1,
  sender: { id: 1, mx_user_id: '@a:b' },
  time: 1_700_000_000.25,
  encrypted: '1',
  text: 'c1',
  iv: 'd1',
};
/**
 * The coordinates stand for ciphertext; their dots matter to the hash test, where they are
 * dropped.
 */
const place = { longitude: 'aa.1', latitude: 'bb.2', encrypted: true, iv: 'd1' };
/**
 * The payload's `session_id` is what the factory parks the message under. Its `sender` differs
 * from the record's on purpose: the factory passes on the record's.
 */
const event = {
  ...secret,
  text: '',
  messagePayload: '{"session_id":"s1","sender":"@claimed:b","ciphertext":"x"}',
};

const renamed = Object.assign(new User(), { id: 2, firstName: 'new' });

describe('MessageFactoryService', () => {
  let clear: { text: string | null; latitude: string | null; longitude: string | null } | null;
  let megolmClear: MegolmClearText | null;
  const late = new Subject<LateClearText>();
  // Returns one result for each message handed in, and reads `clear` at the time of the call, so a
  // test can change it between builds.
  const encryption = {
    initialized: true,
    decryptSecret: vi.fn(() => Promise.resolve(new Uint8Array(32))),
    decryptMessages: vi.fn((messages: unknown[]) => Promise.resolve(messages.map(() => clear))),
  };
  const files = {
    create: (record: { id: number }) => ({ id: record.id }),
    createFileFromMxMsg: () => Promise.resolve({ name: 'plan.pdf', mxcUri: 'mxc://a' }),
  };
  let factory: MessageFactoryService;
  const build = async (record: object, chat?: Chat) => (await firstValueFrom(factory.create(record, chat)))!;

  beforeEach(() => {
    // Resets the call counts that the second test relies on, while the stubs keep their
    // implementations.
    vi.clearAllMocks();
    clear = { text: 'Hello', latitude: null, longitude: null };
    megolmClear = null;
    TestBed.configureTestingModule({
      providers: [
        { provide: TolvarinService, useValue: { deviceId: 'dev', userInfo: { id: 1 } } },
        { provide: EncryptionService, useValue: encryption },
        { provide: FileFactoryService, useValue: files },
        { provide: PeopleService, useValue: { latest: () => renamed } },
        {
          provide: MegolmDecryption,
          useValue: { pendingEventDecrypted$: late, decryptEvent: () => Promise.resolve(megolmClear) },
        },
      ],
    });
    factory = TestBed.inject(MessageFactoryService);
  });

  it('opens a message with the key of its chat, and leaves it closed without', async () => {
    expect(await build({ ...secret }, keyed)).toMatchObject({
      text: 'Hello',
      decrypted: true,
      ownMessage: true,
    });
    // Without a chat there is no key, so the received text stays and the message counts as closed.
    expect(await build({ ...secret })).toMatchObject({ text: 'c1', decrypted: false });
    clear = null;
    expect(await build({ ...secret }, keyed)).toMatchObject({ text: 'c1', decrypted: false });
    // `clear` is still null here: a message without text is marked decrypted because there is
    // nothing to open.
    expect(await build({ ...secret, text: '' }, keyed)).toMatchObject({ decrypted: true });
  });

  it('builds a record once for all who listen, and a page in its order', async () => {
    const record = { ...secret };
    // Both calls get the same object, unlike the spread copies elsewhere, and so share one build.
    const [first, second] = await Promise.all([build(record, keyed), build(record, keyed)]);
    expect(second).toBe(first);
    expect(encryption.decryptMessages).toHaveBeenCalledTimes(1);

    // The record without a sender is logged as an error; the mock keeps that out of the test
    // output.
    vi.spyOn(console, 'error').mockReturnValue();
    const page = await firstValueFrom(
      factory.createAll([{ ...secret, id: 3 }, { id: 4 }, { ...secret, id: 5 }], keyed),
    );
    // The unusable record yields null in its place, so the positions of its neighbours do not
    // shift.
    expect(page.map((message) => message?.id)).toEqual([3, undefined, 5]);
    // One call for the shared record and one for the whole page, not one for each message.
    expect(encryption.decryptMessages).toHaveBeenCalledTimes(2);
  });

  it('shows a place only when both coordinates were opened', async () => {
    clear = { text: null, longitude: '9.73', latitude: null };
    // The text is empty, so it is the encrypted location alone that sends this message to
    // decryption.
    const half = await build({ ...secret, text: '', location: place }, keyed);
    expect(half.location).toMatchObject({ longitude: 'aa.1', latitude: 'bb.2', decrypted: false });
    clear = { text: null, longitude: '9.73', latitude: '52.37' };
    const whole = await build({ ...secret, text: '', location: place }, keyed);
    expect(whole.location).toMatchObject({ longitude: '9.73', latitude: '52.37', decrypted: true });
  });

  it('hashes what was received, unless the server sent a hash', async () => {
    const hash = async (text: string) => {
      const bytes = new Uint8Array(await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text)));
      // The padding keeps two digits a byte: 5 becomes '05'.
      return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
    };
    const message = await build({ ...secret, location: place, files: [{ id: 31 }] }, keyed);
    // The hashed string starts with the received text 'c1', not 'Hello', then has the device
    // 'dev', the time and file id 31 run together, and 'aa1' and 'bb2', longitude first.
    expect(message.verification).toBe(await hash('c1dev170000000025031aa1bb2'));
    expect((await build({ ...secret, verification: 'v' }, keyed)).verification).toBe('v');
  });

  it('takes text, style and file from a device-encrypted event', async () => {
    const content = { body: 'plan.pdf', msgtype: 'm.file', file: { v: 'v2' } };
    megolmClear = { clearEvent: { content } };
    const withFile = await build({ ...event }, megolm);
    // The body equals the file's name, so the text is emptied rather than showing the name twice.
    expect(withFile).toMatchObject({ decrypted: true, text: '', files: [{ name: 'plan.pdf' }] });
    megolmClear = {
      clearEvent: { content: { body: '*a*', format: 'org.matrix.custom.html', formatted_body: '<i>a</i>' } },
    };
    expect(await build({ ...event }, megolm)).toMatchObject({ text: '*a*', metaInfo: { v: 1, style: 'md' } });
  });

  it('publishes a message once when its key arrives later, with the name that its sender has by then', async () => {
    const published: Message[] = [];
    factory.messageDecrypted$.subscribe((message) => published.push(message));
    // `megolmClear` is null, so this build parks the message under session 's1' and id 1.
    const closed = await build({ ...event }, megolm);
    expect(closed.decrypted).toBe(false);
    const notice = {
      messageId: 1,
      sessionId: 's1',
      decrypted: { clearEvent: { content: { body: 'Hello' } } },
    };
    // The first notice takes the message out of the waiting map before it awaits anything, so the
    // second finds none. Id 2 was never parked and is ignored as well.
    late.next(notice);
    late.next(notice);
    late.next({ ...notice, messageId: 2 });
    // Publishing follows an await, hence the wait. The array must match in length too, so a second
    // publication would fail here.
    await vi.waitFor(() =>
      expect(published).toMatchObject([{ id: 1, text: 'Hello', decrypted: true, sender: renamed }]),
    );
    // The factory publishes a copy, and the message handed out earlier keeps its empty text.
    expect(closed.text).toBe('');
  });
});
