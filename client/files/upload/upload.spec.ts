/*
 * Tests the queue together with the real upload classes, while requests, session, socket and store
 * are replaced. The fake server leaves each chunk request open, so a test can pause, cancel or
 * resume before it decides on the answer. Chunks are taken in the order of their arrival, and an
 * upload sends its next one only after the current one is answered. For the encrypted schemes, the
 * accepted chunks are joined, decrypted and compared with the file by hash.
 */
import { TestBed } from '@angular/core/testing';
import { decryptDataAES_CBC, decryptDataAES_CTR } from '@base/crypto/aes';
import { ab2HexString, ab2Ubase64, hexStr2Arr } from '@base/crypto/encodings';
import { DataEncoding } from '@base/crypto/enums';
import { CloudFile, FileEncryptionMethod } from '@core/models/files/cloud-file';
import { UploadError } from '@core/models/files/upload-chunk';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import type { FormFields } from '@core/request/form';
import { TolvarinService } from '@core/session/tolvarin.service';
import { Store } from '@ngrx/store';
import { firstValueFrom, Subject } from 'rxjs';
import { beforeEach, describe, expect, it } from 'vitest';
import { useInlineCipherWorker } from '../testing/inline-cipher-worker';
import { type Chunk, ResumableFileUpload } from './resumable-file-upload';
import { ResumableFileUploadService } from './resumable-file-upload.service';
import { UploadRequestsService } from './upload-requests.service';

const { MAX_CHUNK_SIZE } = ResumableFileUpload;
const { None, Old, Megolm } = FileEncryptionMethod;
const chatKey = new Uint8Array(32).fill(7);

/**
 * The pattern repeats every 251 bytes, which divides neither a cipher block nor a chunk, so
 * swapped or repeated chunks change the hash.
 */
const fileOf = (size: number, name = 'a.bin') =>
  new File([new Uint8Array(size).map((_, at) => at % 251)], name);
const sha256 = async (data: Blob | Uint8Array<ArrayBuffer>) =>
  ab2Ubase64(await crypto.subtle.digest('SHA-256', await new Blob([data]).arrayBuffer()));

interface Sent {
  chunk: Chunk;
  accept(): void;
  refuse(shortMessage?: string): void;
}

/** A server that holds every chunk until the test answers it. */
class FakeServer {
  readonly contexts: { fields: FormFields; chunks: Blob[] }[] = [];
  /**
   * Serves as a queue: a chunk may arrive before the test asks for it, and the test may ask before
   * one arrives.
   */
  private readonly unanswered = new TransformStream<Sent, Sent>();
  private readonly arrivals = this.unanswered.writable.getWriter();
  private readonly reader = this.unanswered.readable.getReader();

  async createUploadCtx(fields: FormFields): Promise<string> {
    // The identifier is the context's index. As a string, even the first one, '0', counts as set.
    return String(this.contexts.push({ fields, chunks: [] }) - 1);
  }

  uploadChunk(chunk: Chunk): Promise<CloudFile | boolean | ApiError> {
    const { upload, chunkNumber, data } = chunk;
    return new Promise((resolve) => {
      const accept = () => {
        // Kept only on acceptance and under its own number, so refused sends leave no trace in the
        // joined data.
        this.contexts[Number(upload.uploadCtxIdentifier)].chunks[chunkNumber] = data;
        resolve(
          chunkNumber < upload.numberOfChunks - 1 || Object.assign(new CloudFile(), { name: upload.name }),
        );
      };
      const refuse = (shortMessage?: string) => resolve(Object.assign(new ApiError(), { shortMessage }));
      void this.arrivals.write({ chunk, accept, refuse });
    });
  }

  async next(): Promise<Sent> {
    return (await this.reader.read()).value!;
  }
}

describe('ResumableFileUploadService', () => {
  useInlineCipherWorker();
  let server: FakeServer;
  let queue: ResumableFileUploadService;
  const reconnect$ = new Subject<void>();
  // Answers both store selectors, hence the quota's field next to the company's. It outlives each
  // test, so freeSize is set anew before every one.
  const stored = { freeSize: Infinity, encryptsFiles: true };
  const add = async (files: File[], method = None) =>
    (await queue.addFiles(files, 0, 'channel', 5, method === Old ? chatKey : null, method))!;
  const states = (uploads: ResumableFileUpload[]) => uploads.map(({ uploadState }) => uploadState).join();
  const reaches = (upload: ResumableFileUpload, state: string) =>
    expect.poll(() => upload.uploadState).toBe(state);

  beforeEach(() => {
    server = new FakeServer();
    stored.freeSize = Infinity;
    TestBed.configureTestingModule({
      providers: [
        { provide: UploadRequestsService, useValue: server },
        { provide: TolvarinService, useValue: { userInfo: { id: 1 } } },
        { provide: SocketConnectionService, useValue: { reconnect$ } },
        { provide: Store, useValue: { selectSignal: () => () => stored, dispatch: () => undefined } },
      ],
    });
    queue = TestBed.inject(ResumableFileUploadService);
  });

  it.each([
    [Old, () => reconnect$.next()],
    [Megolm, () => dispatchEvent(new Event('online'))],
  ])(
    'keeps the %s ciphertext whole through pauses, an expired context and a lost line',
    async (method, restoreLine) => {
      // Three chunks, the last of 16 bytes. The length is a multiple of the block size, so the old
      // scheme must add a whole block of padding.
      const file = fileOf(2 * MAX_CHUNK_SIZE + 16);
      const [upload] = await add([file], method);
      (await server.next()).accept();
      // The second chunk is refused after the first was accepted, so the restart has to encrypt
      // the first one again.
      (await server.next()).refuse('upload_context_not_found');
      await reaches(upload, 'error');
      upload.resume();

      const inFlight = await server.next();
      expect(inFlight.chunk.chunkNumber).toBe(0);
      // The chunk in flight must survive this: the running loop carries on, and its answer still
      // counts.
      queue.pauseUpload(upload.resumeIdentifier);
      queue.resumeUpload(upload.resumeIdentifier);
      inFlight.accept();
      // Four refusals in a row use up the tries. The three further down stay below that limit, as
      // a resumed upload counts from zero.
      for (let sends = 0; sends < 4; sends++) (await server.next()).refuse();
      await reaches(upload, 'error');
      restoreLine();
      for (let sends = 0; sends < 3; sends++) (await server.next()).refuse();
      (await server.next()).accept();
      (await server.next()).accept();

      const result = (await firstValueFrom(upload.$uploadFinished))!;
      // Only the expired context was replaced; the lost line did not cost another one.
      expect(server.contexts).toHaveLength(2);
      const { fields, chunks } = server.contexts[1];
      const sent = new Uint8Array(await new Blob(chunks).arrayBuffer());
      expect([fields['filesize'], upload.uploadProgress]).toEqual([sent.length, 1]);
      if (method === Megolm) {
        // The hash covers the ciphertext, not the file.
        expect([fields['iv'], result.sha256]).toEqual(['', await sha256(sent)]);
        expect(await sha256(await decryptDataAES_CTR(result.decryptedKey!, sent, result.iv!))).toBe(
          await sha256(file),
        );
      } else {
        // Takes the way of a recipient, who has only the chat key and must unwrap the file's key
        // first.
        const keyIv = hexStr2Arr(fields['file_access_key_iv'] as string);
        const key = await decryptDataAES_CBC(
          chatKey,
          fields['file_access_key'] as string,
          keyIv,
          DataEncoding.HEX,
        );
        expect(fields['iv']).toBe(ab2HexString(result.iv!));
        expect(await sha256(await decryptDataAES_CBC(key, sent, result.iv!))).toBe(await sha256(file));
      }
    },
  );

  it('runs three at once, fills a freed place, and holds the queue when all are paused', async () => {
    // Dispatching returns false when a listener has cancelled the event, that is, when leaving the
    // page is held up.
    const mayLeave = () => dispatchEvent(new Event('beforeunload', { cancelable: true }));
    const uploads = await add([1, 2, 3, 4, 5, 6].map((number) => fileOf(10, `${number}.bin`)));
    expect(states(uploads)).toBe('uploading,uploading,uploading,waiting,waiting,waiting');
    expect(mayLeave()).toBe(false);
    const last = await server.next();
    expect(last.chunk.upload).toBe(uploads[0]);
    queue.cancelUpload(uploads[0].resumeIdentifier);
    expect(await firstValueFrom(uploads[0].$uploadFinished)).toBeNull();
    // The answer comes after the cancel and must not bring the upload back.
    last.accept();
    // By the next task, the late answer has been heard.
    await new Promise((resolve) => setTimeout(resolve));
    queue.pauseAll();
    // The fourth upload took the place of the cancelled one and was paused with the others; the
    // last two must not move up.
    expect(states(uploads)).toBe('canceled,paused,paused,paused,waiting,waiting');
    expect(mayLeave()).toBe(false);
    // The first resume lifts the hold and puts this upload behind the two waiting ones, so all
    // three places fill up. The second call finds it uploading and does nothing, and the third
    // upload has to wait.
    for (const { resumeIdentifier } of [uploads[1], uploads[1], uploads[2]])
      queue.resumeUpload(resumeIdentifier);
    expect(states(uploads)).toBe('canceled,uploading,waiting,paused,uploading,uploading');
    queue.cancelAll();
    expect([queue.list, queue.$totalProgressSubject.value]).toEqual([[], 0]);
    expect(mayLeave()).toBe(true);
  });

  it('frees the place of a file that waits for its failed thumbnail', async () => {
    const canvas = new OffscreenCanvas(1000, 600);
    // Some browsers cannot export a canvas that never had a context.
    canvas.getContext('2d');
    const [picture] = await add([new File([await canvas.convertToBlob()], 'plan.png')], Megolm);
    // Adding returns one upload for each given file, so the thumbnail's own upload has to be
    // looked up in the list.
    const thumbnail = queue.list.find(({ name }) => name === 'plan.jpg')!;
    // One send for the picture and four for the thumbnail, whose tries are then used up; their
    // order does not matter.
    for (let sends = 0; sends < 5; sends++) {
      const { chunk, accept, refuse } = await server.next();
      if (chunk.upload === picture) accept();
      else refuse();
    }
    await Promise.all([reaches(thumbnail, 'error'), reaches(picture, 'finished')]);
    expect(picture.uploadedFile).toBeUndefined();
    // The thumbnail was queued first, so the picture's context is the second. It states the size
    // of the original, not of the preview.
    expect(server.contexts[1].fields).toMatchObject({ width: 1000, height: 600 });
    expect(await createImageBitmap(thumbnail.file)).toMatchObject({ width: 500, height: 300 });

    // All three start at once, so neither the failed thumbnail nor the waiting picture holds a
    // place.
    expect(states(await add([fileOf(1), fileOf(1), fileOf(1)]))).toBe('uploading,uploading,uploading');
    queue.cancelUpload(thumbnail.resumeIdentifier);
    expect((await firstValueFrom(picture.$uploadFinished))!.previewFile).toBeUndefined();
  });

  it('refuses what exceeds the quota, and a plain upload where a chat key is at hand', async () => {
    const errors: UploadError[] = [];
    queue.$error.subscribe((error) => errors.push(error));
    stored.freeSize = 2;
    // Together 2049 bytes, one more than the 2 kilobytes that are free.
    expect(await add([fileOf(1024), fileOf(1025)])).toBeNull();
    // A chat key in a channel of an encrypting company rules out a plain upload, and the throw
    // comes before anything is queued.
    await expect(queue.addFiles([fileOf(1)], 0, 'channel', 5, chatKey, None)).rejects.toThrow();
    expect([errors, queue.list]).toEqual([[UploadError.NotEnoughSpace], []]);
    // Exactly 2048 bytes still fit, and a picture that cannot be decoded is uploaded without a
    // preview.
    expect(await add([fileOf(1024), fileOf(1024, 'undecodable.png')], Old)).toHaveLength(2);
    // The two uploads under way now count with their padding, 1040 bytes each, so not even one
    // byte more fits.
    expect(await add([fileOf(1)])).toBeNull();
  });
});
