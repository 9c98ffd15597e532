/*
 * Tests downloads from the request to the saved text, with real cryptography and a real browser
 * cache, while `fetch`, the saver and the dialogs are replaced. What would reach the disk is
 * collected in `saved`, and what the user would be told in `told`. The tests at the end call the
 * naming of archive members and the store of object URLs directly, without the service.
 */
import { TestBed } from '@angular/core/testing';
import { ApiHarness } from '@api/testing/api-harness';
import { encryptDataAES_CBC, encryptDataAES_CTR, generateAES_Key } from '@base/crypto/aes';
import type { Bytes } from '@base/crypto/constants';
import { ab2Ubase64 } from '@base/crypto/encodings';
import { AesMode } from '@base/crypto/enums';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { EncryptionService } from '@crypto/encryption.service';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { TranslateService } from '@ngx-translate/core';
import { EMPTY } from 'rxjs';
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { useInlineCipherWorker } from '../testing/inline-cipher-worker';
import { DownloadService } from './download.service';
import { ObjectUrlStore } from './object-url-store';
import { DownloadStatusEnum } from './save-list';
import { StreamSaver } from './stream-saver';
import { abortable, type ByteStream } from './streams';
import { memberNames, type ZipSource } from './zip-archive';

const { None, Old, Megolm } = FileEncryptionMethod;
/**
 * 24 characters 40 times make 960 bytes, which `streamOf` cuts into nine pieces of 100 and one of
 * 60. As 100 is no multiple of 16, pieces end within AES blocks.
 */
const CONTENT = 'All gateways report in. '.repeat(40);
const CACHE = 'download.spec';

/** In pieces that end inside cipher blocks. With `error` it fails after them, and with `endless` it never ends. */
function streamOf(bytes: Bytes, end?: 'error' | 'endless'): ByteStream {
  let at = 0;
  return new ReadableStream({
    pull(controller) {
      // The first argument is read before `at` grows, so the slices are 0 to 100, 100 to 200 and
      // so on.
      if (at < bytes.length) controller.enqueue(bytes.slice(at, (at += 100)));
      else if (end === 'error') controller.error(new Error('The connection broke.'));
      else if (!end) controller.close();
    },
  });
}

async function storedFile(method: FileEncryptionMethod): Promise<{ file: CloudFile; bytes: Bytes }> {
  const plain = new TextEncoder().encode(CONTENT);
  const key = await generateAES_Key(true, undefined, method === Megolm ? AesMode.CTR : AesMode.CBC);
  const { ciphertext, iv } = await (method === Megolm
    ? encryptDataAES_CTR(plain, key)
    : encryptDataAES_CBC(plain, key));
  // Size and hash below are taken from these stored bytes, the encrypted ones where there are any,
  // because the job counts and hashes before decryption.
  const bytes = method === None ? plain : ciphertext;
  const file = Object.assign(new CloudFile(), {
    name: 'report.txt',
    downloadUrl: 'https://api.test/file/download?id=1',
    sizeByte: bytes.length,
    encrypted: method !== None,
    encryptionMethod: method,
    decryptedKey: key,
    iv,
    sha256: ab2Ubase64(await crypto.subtle.digest('SHA-256', bytes)),
  });
  return { file, bytes };
}

describe('DownloadService', () => {
  useInlineCipherWorker();
  let downloads: DownloadService;
  let cache: Cache;
  let saved: string[];
  let told: string[];
  // Builds a new response for each request, since a body can be read just once.
  const answer = (body: () => ByteStream, status = 200) =>
    vi.spyOn(window, 'fetch').mockImplementation(async () => new Response(body(), { status }));
  const until = (condition: () => unknown) => expect.poll(condition).toBeTruthy();

  // `saveFile` resolves when the save starts, so the helper waits until none is running. A map
  // keeps the order of insertion, which makes the last entry the one of this save.
  async function save(file: CloudFile) {
    await downloads.saveFile(file);
    await until(() => downloads.activeSingleFileDownloads.value === 0);
    const { status$, progress$ } = [...downloads.singleFileDownload.values()].at(-1)!;
    return {
      status: status$.value,
      isComplete: progress$.value === 100,
      cached: (await cache.keys()).length,
    };
  }

  beforeEach(async () => {
    [saved, told] = [[], []];
    // Records the words and returns an empty observable, so that callers can subscribe to the
    // result.
    const tell = (...words: unknown[]) => (told.push(JSON.stringify(words)), EMPTY);
    // Adds the text once the stream has ended well. A stream that fails or is aborted rejects
    // before `push` and leaves `saved` as it was.
    const saver = {
      save: async (stream: ByteStream, _name: string, _size: number, signal: AbortSignal) =>
        void saved.push(await new Response(abortable(stream, signal)).text()),
    };
    const getFileEncryptor = async ({ decryptedKey: key, iv }: CloudFile) => ({ key, iv });
    const { session } = new ApiHarness([
      { provide: StreamSaver, useValue: saver },
      { provide: RightSidebarService, useValue: {} },
      { provide: EncryptionService, useValue: { getFileEncryptor } },
      { provide: TranslateService, useValue: { instant: (_: string, values: object) => values } },
      {
        provide: GlobalDialogMessageService,
        useValue: { showError: tell, showToast: tell, showNotice: tell },
      },
    ]);
    cache = await caches.open(CACHE);
    Object.assign(session, { cacheStorage: cache });
    downloads = TestBed.inject(DownloadService);
  });

  // Deleting the cache lets the next test count its entries from zero.
  afterEach(async () => {
    vi.restoreAllMocks();
    await caches.delete(CACHE);
  });

  it.each([None, Old, Megolm])(
    'saves a %s file whole whatever size its record claims, and once fetched from the cache',
    async (method) => {
      const { file, bytes } = await storedFile(method);
      // The claimed sizes are wrong on purpose. For `Megolm` the hash decides, so 5000 may exceed
      // the real length; for the others only a body shorter than the claim fails, so 150 is
      // harmless.
      file.sizeByte = method === Megolm ? 5000 : 150;
      const fetched = answer(() => streamOf(bytes));
      // A completed save keeps the status `running`; that it is done shows in the progress of 100
      // and in the count of running saves.
      expect(await save(file)).toEqual({ status: 'running', isComplete: true, cached: 1 });
      await save(file);
      expect([saved, told]).toEqual([[CONTENT, CONTENT], []]);
      expect(fetched).toHaveBeenCalledOnce();
    },
  );

  // The `Old` body loses 16 bytes, a whole AES block, so it stays aligned and its length gives it
  // away. The altered one keeps its length and differs in one bit, which only the hash can notice.
  it.each<[string, FileEncryptionMethod, (bytes: Bytes) => ByteStream, number?]>([
    ['refused', None, (bytes) => streamOf(bytes), 403],
    ['short', None, (bytes) => streamOf(bytes.slice(0, -1))],
    ['short', Old, (bytes) => streamOf(bytes.slice(0, -16))],
    ['short', Megolm, (bytes) => streamOf(bytes.slice(0, -1))],
    ['broken', Old, (bytes) => streamOf(bytes, 'error')],
    ['altered', Megolm, (bytes) => streamOf(bytes.with(5, bytes[5] ^ 1))],
  ])('neither saves nor caches a %s %s download, and says so', async (_, method, body, status) => {
    const { file, bytes } = await storedFile(method);
    answer(() => body(bytes), status);
    expect(await save(file)).toEqual({ status: 'error', isComplete: false, cached: 0 });
    expect([saved.length, told.length]).toEqual([0, 1]);
    // Content for display is refused as well, but here the error goes to the caller.
    await expect(downloads.safeUrlForFileInChat(file)).rejects.toThrow();
  });

  it('fetches a file until nobody wants it, also in browsers that cannot join signals', async () => {
    // Any use of `AbortSignal.any` would now throw and fail the test.
    vi.spyOn(AbortSignal, 'any').mockImplementation(() => {
      throw new TypeError('AbortSignal.any is not a function');
    });
    const { file, bytes } = await storedFile(None);
    const fetched = answer(() => streamOf(bytes));
    const isStopped = () => fetched.mock.lastCall![1]!.signal!.aborted;
    const reader = new AbortController();
    // The body is not read here. The abort that follows shows that the signal still works after
    // the answer has come.
    await downloads.getFileStream(file, null, reader.signal);
    expect(isStopped()).toBe(false);
    reader.abort();
    expect(isStopped()).toBe(true);
    // The signal is already aborted at this call, so no event comes and its state has to be
    // checked directly.
    await downloads.getFileStream(file, null, reader.signal);
    expect(isStopped()).toBe(true);
  });

  it("does not let a message that names a file with another key spoil that file's content", async () => {
    const { file, bytes } = await storedFile(Megolm);
    const decryptedKey = await generateAES_Key(true, undefined, AesMode.CTR);
    // Same address and same hash, but another key. The hash covers the encrypted bytes and CTR
    // does not notice a wrong key, so this file decrypts without an error, to nonsense.
    const forged = Object.assign(new CloudFile(), file, { decryptedKey });
    answer(() => streamOf(bytes));
    const shown = async (one: CloudFile) => (await downloads.safeUrlForFileInChat(one))!.blob.text();
    // The forged file goes first, so its content would be found under the real file's key if the
    // two shared one.
    expect(await shown(forged)).not.toBe(CONTENT);
    expect(await shown(file)).toBe(CONTENT);
    await save(file);
    expect(saved).toEqual([CONTENT]);
  });

  it('names the incomplete members of a ZIP, fails a strict one, and leaves nothing of a cancelled one', async () => {
    const bytes = new TextEncoder().encode(CONTENT);
    const source = (name: string, getStream: ZipSource['getStream']): ZipSource => ({
      ...{ name, getStream },
      ...{ sizeInBytes: bytes.length, dateModified: new Date() },
    });
    // The first source fails before it gives a stream, the second after 100 bytes. Both must be
    // named, and the third must still be whole in the archive.
    const sources = [
      source('missing.txt', () => Promise.reject(new Error('No key.'))),
      source('cut.txt', () => streamOf(bytes.slice(0, 100), 'error')),
      source('whole.txt', () => streamOf(bytes)),
    ];
    await downloads.saveMultipleFileStreams(sources, '1/2 10:30', true);
    expect(saved[0]).toContain(CONTENT);
    expect(told[0]).toContain('"missing.txt, cut.txt"');
    expect(downloads.zipDownloads.get('1-2 10-30.zip')!.progress$.value).toBe(100);

    // Without `softFail` the broken `cut.txt` ends the archive, and `told` gets its second entry.
    await downloads.saveMultipleFileStreams(sources.slice(1), 'strict');
    expect(downloads.zipDownloads.get('strict.zip')!.status$.value).toBe('error');

    const done = downloads.saveMultipleFileStreams(
      [source('last.txt', () => streamOf(bytes, 'endless'))],
      'slow',
      true,
    );
    // The entry exists as soon as the call returns, before its promise settles.
    const entry = downloads.zipDownloads.get('slow.zip')!;
    // All bytes have passed, but the source does not end, so the progress waits at 99 and the
    // cancellation meets a running save.
    await until(() => entry.progress$.value === 99);
    expect(downloads.activeZipDownloads.value).toBe(1);
    entry.status$.next(DownloadStatusEnum.Canceled);
    await done;
    // The counts are those from before the cancelled archive: it saved nothing and told the user
    // nothing.
    expect([saved.length, told.length, downloads.activeZipDownloads.value]).toEqual([1, 2, 0]);

    // Exactly 4 GiB is over the limit. The refusal comes before an entry is made, so `huge` is
    // missing from the keys below, as is the cancelled `slow`.
    await downloads.saveMultipleFileStreams([{ ...sources[2], sizeInBytes: 4 * 1024 ** 3 }], 'huge');
    expect(told[2]).toContain('"4GiB"');
    expect([...downloads.zipDownloads.keys()]).toEqual(['1-2 10-30.zip', 'strict.zip']);
  });
});

it('gives the members of an archive names that are distinct and no paths', () => {
  // Names are compared without regard to case: `A.TXT` meets `a.txt`, and as `a (1).txt` is taken
  // too, it gets the number 2. Separators and colons turn into underscores, so no member can point
  // outside the target folder.
  expect(memberNames(['a.txt', 'a (1).txt', 'A.TXT', 'README', 'README', '../x\\C:y', '..'])).toEqual([
    ...['a.txt', 'a (1).txt', 'A (2).TXT', 'README', 'README (1)', '.._x_C_y', '_'],
  ]);
  // Covers names that Windows does not accept: forbidden characters, a dot or space at the end,
  // and the device name `con`. `Console.txt` merely begins like one and stays.
  expect(memberNames(['Who? "We".txt', 'Minutes. ', 'con.txt', 'Console.txt', ''])).toEqual([
    ...['Who_ _We_.txt', 'Minutes_', 'con_.txt', 'Console.txt', '_'],
  ]);
});

it('revokes the addresses that nobody has shown for longest, and stops a load that nobody waits for', async () => {
  const store = new ObjectUrlStore();
  const lease = (key: string) => store.lease(key, async () => new Blob([key]));
  // Fetching an object URL fails once it has been revoked.
  const isAlive = (url: string) => fetch(url).then(Boolean, () => false);
  const [shown, dropped] = [await lease('shown'), await lease('dropped')];
  // Leased twice and released once, so `shown` still has a holder, while `dropped` has none.
  (await lease('shown')).release();
  dropped.release();
  expect(await isAlive(dropped.url)).toBe(true);
  // 300 released leases are enough to push out the older `dropped`; `shown` must outlast them
  // because it is still held.
  for (let count = 0; count < 300; count++) (await lease(String(count))).release();
  expect([await isAlive(shown.url), await isAlive(dropped.url)]).toEqual([true, false]);

  const [first, second] = [new AbortController(), new AbortController()];
  // Never settles, so both callers are still waiting when they abort.
  const load = vi.fn((_: AbortSignal) => new Promise<Blob>(() => undefined));
  for (const { signal } of [first, second]) void store.lease('slow', load, signal);
  first.abort();
  // One entry in the list means that both callers share a single load, and it must go on for the
  // second after the first has left.
  expect(load.mock.calls.map(([signal]) => signal.aborted)).toEqual([false]);
  second.abort();
  expect(load.mock.calls[0][0].aborted).toBe(true);
});
