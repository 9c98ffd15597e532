import { TestBed } from '@angular/core/testing';
import { CloudFileService } from '@api/files/cloud-file.service';
import { LinkService } from '@api/messages/link.service';
import { MessageService, type PlainOrKeyedMessage } from '@api/messages/message.service';
import { decryptChatText } from '@base/crypto/chat-keys';
import { SubtleCryptoWrapper } from '@base/crypto/subtle-crypto-wrapper';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import { CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { Company } from '@core/models/company/company';
import { GeoLocation, LinkPreview, Message } from '@core/models/chats/message';
import { User } from '@core/models/people/user';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideAppStore } from '@core/store/app-state';
import { SetActiveCompanyAction } from '@core/store/companies';
import { encryptMessage } from '@crypto/chat-keys/content-encryption';
import { EncryptionService } from '@crypto/encryption.service';
import { SecurityService } from '@crypto/security.service';
import { Store } from '@ngrx/store';
import { type Observable, Subject, firstValueFrom, of } from 'rxjs';
import { type AttachmentUpload, AttachmentUploads } from './attachment-uploads';
import { ChatService } from '../chats/chat.service';
import { ChatUpgradesService } from '../chats/chat-upgrades.service';
import { MegolmEncryption } from './megolm-encryption';
import { MessageQueueService } from './message-queue.service';
import { KeyMissing, NotSendable } from './not-sendable';
import { makeOutgoingMessage } from './outgoing-message';
import { ReadableFiles } from './readable-files';
import { SendMessageService } from './send-message.service';
import { channel, conversation } from '../testing/messaging-harness';

const chatKey = SubtleCryptoWrapper.getRandomBytes(32);
const position = Object.assign(new GeoLocation(), { latitude: '54.3', longitude: '10.1' });
const secret = (more: Partial<Chat> = {}) => conversation(5, { encrypted: true, key: 'wrapped', ...more });
const write = (text: string, chat: Chat, more: Partial<Message> = {}) =>
  Object.assign(makeOutgoingMessage(new User(), text, null, chat, {}), { localId: 'here' }, more);
const opened = (text: string | null | undefined, iv: string | null | undefined) =>
  decryptChatText(text!, chatKey, iv!);

/** What reached the server, and its answer. */
let posted: any[];
let answer: () => Message | ApiError;
let uploads: AttachmentUpload[] | null;
/** The chat as the store holds it by the time of sending. */
let listed: Chat | undefined;
/** The chat as the server has it. */
let latest: Chat | undefined;
let sharedKey: true | ApiError;
let settings: { link_preview: boolean };
const mayBeSent = vi.fn(async () => true);
const deleteFile = vi.fn(() => of(true));
const addFiles = vi.fn(async (..._: unknown[]) => uploads);

function open(encryptsFiles = false): SendMessageService {
  const post = (form: unknown) => {
    posted.push(form);
    return of(answer());
  };
  const encryption = {
    decryptSecret: async (wrapped: string) => (wrapped === 'wrapped' ? chatKey : null),
    encryptMessage: async (message: Message, key: CryptoKey | null, withLocation: boolean) =>
      key && encryptMessage(message, key, withLocation),
    decryptFileKey: async (file: CloudFile) => {
      file.decryptedKey = await SubtleCryptoWrapper.importAES_Key(chatKey);
      return true;
    },
  };
  const crawl = (url: string): Observable<LinkPreview | null | ApiError> =>
    of(url.includes('none') ? new ApiError() : Object.assign(new LinkPreview(), { requestedUrl: url }));
  TestBed.configureTestingModule({
    providers: [
      provideAppStore(),
      { provide: MessageService, useValue: { send: post, sendMegolm: post } },
      { provide: EncryptionService, useValue: encryption },
      { provide: SecurityService, useValue: { setFileAccessKey: () => of(sharedKey) } },
      { provide: LinkService, useValue: { crawl } },
      { provide: ChatService, useValue: { findChat: () => listed, refresh: async () => (listed = latest) } },
      { provide: CloudFileService, useValue: { delete: deleteFile } },
      { provide: ChatUpgradesService, useValue: { upgradeBeforeSending: async () => true } },
      { provide: TolvarinService, useValue: { deviceId: 'device', userInfo: { settings } } },
      { provide: ReadableFiles, useValue: { mayBeSent } },
      { provide: AttachmentUploads, useValue: { addFiles } },
      { provide: SocketConnectionService, useValue: { monitor: () => of(true) } },
      {
        provide: MegolmEncryption,
        useValue: {
          megolmEncryptMessage: async (_: Chat, type: string, content: unknown) => ({ type, content }),
        },
      },
    ],
  });
  const company = Object.assign(new Company(), { id: 3, encryptsFiles });
  TestBed.inject(Store).dispatch(new SetActiveCompanyAction(company));
  return TestBed.inject(SendMessageService);
}

beforeEach(() => {
  posted = [];
  uploads = null;
  listed = latest = undefined;
  sharedKey = true;
  settings = { link_preview: true };
  answer = () => Object.assign(new Message(), { id: 9, text: 'as the server has it' });
});

it.each([
  ['was written to an encrypted chat that the server now calls open', secret(), conversation(5)],
  ['waited while its chat became encrypted', conversation(5), secret()],
])('encrypts a message that %s', async (_, writtenTo, latest) => {
  listed = latest;
  await open().send(write('for your eyes', writtenTo));
  expect(posted[0].encrypted).toBe(true);
  expect(await opened(posted[0].text, posted[0].iv)).toBe('for your eyes');
});

it('sends encrypted, with its file, what the server refused because the chat has a key by now', async () => {
  const service = open(true);
  latest = secret();
  addFiles.mockClear().mockImplementation(async (...details) => {
    const encAlgorithm = details[5] as FileEncryptionMethod;
    const uploadedFile = Object.assign(new CloudFile(), { id: addFiles.mock.calls.length });
    return [{ encAlgorithm, uploadedFile, cancel: () => undefined } as AttachmentUpload];
  });
  const refusal = new ApiError().deserialize({ value: 'FAILED', short_message: 'invalid_value' });
  answer = () => (posted.length === 1 ? refusal : Object.assign(new Message(), { id: 9 }));
  const files = [Object.assign(new CloudFile(), { nativeFileObject: new File(['x'], 'x.txt') })];
  const sent = await service.send(write('Soup', conversation(5), { files }));
  addFiles.mockImplementation(async () => uploads);
  expect(sent).toMatchObject({ id: 9, chat: { encrypted: true } });
  expect(posted.map(({ encrypted, files: ids }) => [encrypted, ids])).toEqual([
    [false, [1]],
    [true, [2]],
  ]);
  const { None, Old } = FileEncryptionMethod;
  expect(addFiles.mock.calls.map((details) => details[5])).toEqual([None, Old]);
  expect(deleteFile.mock.calls).toEqual([[1]]);
});

it('posts plain text to an open chat, with the links that have a preview', async () => {
  const text = 'see example.org, https://none.example and smb://share/x';
  const service = open();
  const sent = await service.send(write(text, channel(7), { verification: 'v' }));
  expect(posted[0]).toMatchObject({
    target: 'channel',
    chatId: 7,
    text,
    encrypted: false,
    verification: 'v',
  });
  expect(posted[0]).toMatchObject({ links: ['http://example.org'], files: [] });
  expect(posted[0].iv).toMatch(/^[\da-f]{32}$/);
  expect(sent).toMatchObject({ id: 9, text, localId: 'here', decrypted: true, index: -1 });

  settings.link_preview = false;
  await service.send(write(text, channel(7)));
  expect(posted[1].links).toEqual([]);
});

it.each([
  ['with', true],
  ['without', false],
])('encrypts for an encrypted chat, and the position %s encryption of files', async (_, encryptsFiles) => {
  const message = write('hidden', secret(), { location: position });
  const sent = await open(encryptsFiles).send(message);
  const form = posted[0] as PlainOrKeyedMessage;
  expect(form.encrypted).toBe(true);
  expect(await opened(form.text, form.iv)).toBe('hidden');
  expect(encryptsFiles ? await opened(form.latitude, form.iv) : form.latitude).toBe('54.3');
  expect([message.text, sent?.text]).toEqual(['hidden', 'hidden']);
});

it('posts nothing to an encrypted chat whose key does not open', async () => {
  const chat = secret({ key: 'of another user' });
  await expect(open().send(write('hidden', chat))).rejects.toThrow(KeyMissing);
  expect([posted, chat.encrypted]).toEqual([[], true]);
});

it('counts a failure, and a file key that the server did not take, as worth another try', async () => {
  const service = open();
  answer = () => new ApiError().deserialize({ value: 'FAILED', short_message: 'no_permission' });
  await expect(service.send(write('text', channel(7)))).rejects.toThrow(NotSendable);
  posted = [];
  answer = () => new ApiError();
  expect(await service.send(write('text', channel(7)))).toBeNull();
  sharedKey = new ApiError();
  const files = [Object.assign(new CloudFile(), { id: 4 })];
  expect(await service.send(write('', secret(), { files }))).toBeNull();
  expect(posted).toHaveLength(1);
});

it('goes on with the upload that failed, and ends when the file is gone or the user cancels', async () => {
  const service = open();
  const upload = {
    encAlgorithm: FileEncryptionMethod.None,
    cancel: () => undefined,
    uploadState: 'uploading',
    isFileLost: false,
    $uploadState: new Subject<string>(),
    $uploadProgress: new Subject<number>(),
    $uploadFinished: new Subject<CloudFile | null>(),
    resume: vi.fn(() => (upload.uploadState = 'uploading')),
  };
  uploads = [upload];
  const nativeFileObject = new File(['x'], 'x.txt');
  const file = Object.assign(new CloudFile(), { name: 'x.txt', nativeFileObject });
  const message = write('', channel(7), { files: [file] });
  const begun = async (send: Promise<unknown>) => {
    await vi.waitFor(() => expect(upload.$uploadFinished.observed).toBe(true));
    return { send };
  };

  const failing = await begun(service.send(message));
  upload.$uploadProgress.next(0.5);
  expect(file.uploadProgress$.value).toBe(0.5);
  upload.$uploadState.next((upload.uploadState = 'error'));
  expect(await failing.send).toBeNull();
  expect(file.uploadProgress$.value).toBeNull();

  const changedOnDisk = await begun(service.send(message));
  expect(upload.resume).toHaveBeenCalledTimes(1);
  upload.isFileLost = true;
  upload.$uploadState.next((upload.uploadState = 'error'));
  await expect(changedOnDisk.send).rejects.toThrow(NotSendable);
  expect(message).toMatchObject({ files: [], lostFiles: ['x.txt'] });
  upload.isFileLost = false;

  const cancelled = await begun(service.send(write('', channel(7), { files: [file] })));
  upload.uploadState = 'canceled';
  upload.$uploadFinished.next(null);
  await expect(cancelled.send).rejects.toThrow(NotSendable);
  expect([file.uploadCanceled, posted]).toEqual([true, []]);
});

it('uploads no file that the server could read into an encrypted chat before the user has agreed', async () => {
  const file = Object.assign(new CloudFile(), { nativeFileObject: new File(['x'], 'x.txt') });
  const message = write('', secret(), { files: [file] });
  mayBeSent.mockClear().mockResolvedValueOnce(false);
  await expect(open().send(message)).rejects.toThrow(NotSendable);
  TestBed.resetTestingModule();
  expect(await open(true).send(message)).toBeNull();
  expect(mayBeSent).toHaveBeenCalledTimes(1);
});

it.each([
  ['channel', channel(7, { companyId: 3, encrypted: true, key: 'wrapped' })],
  ['conversation', secret()],
])(
  'encrypts all files of a %s while the user turns to an organisation that encrypts none',
  async (_, chat) => {
    open(true);
    uploads = [{ uploadedFile: Object.assign(new CloudFile(), { id: 4 }) } as AttachmentUpload];
    mayBeSent.mockClear();
    addFiles.mockClear().mockImplementationOnce(async () => {
      const other = Object.assign(new Company(), { id: 4 });
      TestBed.inject(Store).dispatch(new SetActiveCompanyAction(other));
      return uploads;
    });
    const queue = TestBed.inject(MessageQueueService);
    const send = () => {
      const files = [Object.assign(new CloudFile(), { nativeFileObject: new File(['x'], 'x.txt') })];
      return firstValueFrom(
        queue.add(write('', chat, { localId: '', files, location: position })).onProcessed,
      );
    };
    await Promise.all([send(), send()]);
    const { Old } = FileEncryptionMethod;
    expect(addFiles.mock.calls.map((details) => details[5])).toEqual([Old, Old]);
    for (const { latitude, iv } of posted) expect(await opened(latitude, iv)).toBe('54.3');
    expect(mayBeSent).not.toHaveBeenCalled();
  },
);

it('names a file and its key only inside the encrypted content of a device-encrypted channel', async () => {
  const file = Object.assign(new CloudFile(), {
    id: 4,
    name: 'plan.png',
    fileType: 'image',
    encryptionMethod: FileEncryptionMethod.Megolm,
    decryptedKey: await SubtleCryptoWrapper.importAES_Key(chatKey),
    iv: new Uint8Array(16),
    mxcUri: 'mxc://a/b',
    sha256: 'hash',
  });
  const vault = channel(13, { channelType: ChannelTypeEnum.Encrypted, encrypted: true });
  const service = open();
  await service.send(write('', vault, { files: [file] }));
  await service.send(write('words', vault));
  expect(posted.map(({ payload }) => payload.content)).toMatchObject([
    {
      msgtype: 'm.image',
      body: 'plan.png',
      file: { url: 'mxc://a/b', v: 'v2', hashes: { sha256: 'hash' }, 'com.tolvarin.fileId': 4 },
      info: { thumbnail_file: null },
    },
    { msgtype: 'm.text', body: 'words' },
  ]);
  await expect(service.send(write('words', vault, { files: [file] }))).rejects.toThrow(NotSendable);
});

it('makes a verification that cannot be worked out from the text, the device and the time', async () => {
  const service = open();
  const message = write('no', secret());
  const now = vi.spyOn(Date, 'now').mockReturnValue(1000);
  const hashes = [service.getVerification(message), service.getVerification(message)];
  now.mockRestore();
  const [first, second] = await Promise.all(hashes);
  expect(first).toMatch(/^[\da-f]{64}$/);
  expect(second).not.toBe(first);
});
