/*
 * Receives files in chunks and turns them into stored files. One route announces the upload first
 * and then sends chunks under the id it got back, while the file sync's route begins the upload
 * with its first chunk. Either way `beginUpload` creates a context and an empty partial file,
 * `takeChunk` writes each chunk at its place, and `storeFile` makes the file record after the last
 * one. Room is checked at each of these stages, since uploads of one user compete for the same
 * quota. Chunks of one context are handled strictly one after another through `inTurn`.
 */
import { createHash, randomUUID } from 'node:crypto';
import { createReadStream, rmSync } from 'node:fs';
import { open, writeFile } from 'node:fs/promises';
import { boolean, integer, oneOf, optional, shortText, text } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { hashOf } from '../kernel/session';
import type { State } from '../kernel/state';
import { unixNow } from '../kernel/clock';
import { quotaOf } from '../company/tables';
import { requireSpace, requireWritableFolder } from './access';
import { tellFile } from './events';
import { extensionOf, requireFileName, spaceType } from './files.paths';
import { usageOf } from './folders';
import { partsOf, type FileRecord, type UploadContextRecord } from './tables';
import { fileView } from './views';

/**
 * 5 MiB, or 5242880 bytes. The position of a chunk is calculated from it, so both routes refuse
 * any other chunk size.
 */
export const CHUNK_BYTES = 5 * 1024 * 1024;
/** The last chunk of a CBC encryption grows by up to one block. */
const PADDING_BYTES = 16;
/**
 * One day. After that a chunk no longer finds its upload, and the next upload to begin clears the
 * context away.
 */
const CONTEXT_LIFETIME_SECONDS = 24 * 60 * 60;
/** Unused for longer, an upload was probably given up, and makes way when there is no room for the next. */
const PAUSE_SECONDS = 10 * 60;
/** Of one user. Each takes memory, too. */
const MAX_OPEN_UPLOADS = 1000;

path(
  '/file/create_upload_context',
  {
    filename: shortText,
    mime: shortText,
    filesize: integer,
    num_total_chunks: integer,
    chunk_size: integer,
    folder_type: spaceType,
    folder_type_id: integer,
    folder_id: integer,
    encrypted: optional(boolean),
    iv: optional(shortText),
    width: optional(integer),
    height: optional(integer),
    file_access_key: optional(shortText),
    file_access_key_iv: optional(shortText),
    preview_image_base64: optional(text),
  },
  async (call, form) => {
    const { filename: name, encrypted = false, width = 0, height = 0 } = form;
    const { file_access_key: key, file_access_key_iv: keyIv } = form;
    // What remains for the last chunk: 12 MiB in 3 chunks leaves 12 - 10 = 2 MiB. Too many chunks
    // make it zero or negative, and so does an empty file.
    const lastChunkBytes = form.filesize - (form.num_total_chunks - 1) * CHUNK_BYTES;
    // The upper limit lets a file of exactly 5 MiB stay one chunk after encryption, with up to
    // 5242896 bytes.
    const isLastChunkSound = lastChunkBytes > 0 && lastChunkBytes <= CHUNK_BYTES + PADDING_BYTES;
    // The lower limit on chunks is needed by itself: 10 bytes in 0 chunks would give 5242890 for
    // the last chunk, which passes the test above.
    if (form.chunk_size !== CHUNK_BYTES || form.num_total_chunks < 1 || !isLastChunkSound)
      refuse('invalid_value', 'The size and the number of chunks do not fit together');
    if (!name.trim()) refuse('invalid_value', 'A file needs a name');
    // Without a key nothing is demanded here. With one, the file must be encrypted, both IVs must
    // be well formed, and the storage must be a chat's, as the key is wrapped for a chat.
    if (key && !(encrypted && keyIv && isIv(keyIv) && isIv(form.iv) && form.folder_type !== 'personal'))
      refuse('invalid_value', 'A file key needs its IVs and a chat');

    // The record as it will be stored, except for the id, the hash and the time of upload, which
    // `storeFile` adds at the end.
    const file: UploadContextRecord['file'] = {
      name,
      ext: extensionOf(name),
      mime: form.mime,
      space: requireSpace(call, form.folder_type, form.folder_type_id),
      folder_id: form.folder_id,
      owner_id: call.user.id,
      size_byte: form.filesize,
      last_download: null,
      times_downloaded: 0,
      dimensions: width > 0 && height > 0 ? { width, height } : null,
      encrypted,
      e2e_iv: key ? form.iv! : null,
      preview: form.preview_image_base64,
      mxc_uri: encrypted && !key ? `mxc://tolvarin/${randomUUID()}` : undefined,
    };
    const id = randomUUID();
    // Kept apart from the file, as it goes into a table of its own once the file is stored.
    const wrapped_key = key ? { key, iv: keyIv! } : null;
    await beginUpload(call, { id, file, wrapped_key, total_chunks: form.num_total_chunks });
    return { identifier: id };
  },
);

path(
  '/file/upload_chunk',
  { identifier: shortText, current_chunk_number: integer, current_chunk_size: integer },
  (call, { identifier, current_chunk_number: number, current_chunk_size: size }) =>
    inTurn(identifier, () => takeChunk(call, identifier, { number, size, partName: '-' })),
);

// The file sync's upload: the sender names it, and every chunk describes the whole file.
path(
  '/file/upload',
  {
    resumableChunkNumber: integer,
    resumableChunkSize: integer,
    resumableCurrentChunkSize: integer,
    resumableTotalSize: integer,
    resumableType: shortText,
    resumableIdentifier: shortText,
    resumableFilename: shortText,
    resumableRelativePath: shortText,
    resumableTotalChunks: integer,
    folder: integer,
    type: spaceType,
    type_id: integer,
    encrypted: oneOf('false'),
  },
  (call, form) => {
    const { resumableFilename: name, resumableTotalSize: size_byte, resumableChunkNumber: number } = form;
    // 5242881 bytes make 2 chunks and 0 bytes make 0. No padding is allowed for, because this
    // route takes no encrypted files.
    const chunks = Math.ceil(size_byte / CHUNK_BYTES);
    if (form.resumableChunkSize !== CHUNK_BYTES || size_byte < 0 || form.resumableTotalChunks !== chunks)
      refuse('invalid_value', 'The size and the number of chunks do not fit together');
    requireFileName(name);
    const file: UploadContextRecord['file'] = {
      name,
      ext: extensionOf(name),
      mime: form.resumableType,
      space: requireSpace(call, form.type, form.type_id),
      folder_id: form.folder,
      owner_id: call.user.id,
      size_byte,
      last_download: null,
      times_downloaded: 0,
      dimensions: null,
      encrypted: false,
      e2e_iv: null,
    };
    // The sync gives a new file no name that is taken.
    const isFormer = (one: Readonly<FileRecord>) =>
      one.space === file.space && one.owner_id === file.owner_id && one.name === name;
    // The id becomes a name on disk, and two devices may choose the same identifier.
    const id = hashOf(JSON.stringify([call.user.id, call.device.device_id, form.resumableIdentifier]));
    // The whole decision waits its turn, or a first chunk sent twice could begin the same upload
    // twice.
    return inTurn(id, async () => {
      const begun = call.state.uploadContexts.get(id);
      if (begun && begun.file.size_byte !== size_byte)
        refuse('invalid_value', 'The size of the file has changed');
      // An empty file counts no chunks, but comes as one.
      if (!begun && number === 1) {
        // Takes the latest match. The storage is compared too, since the top level has folder id 0
        // in every storage. The former file is only noted here and stays where it is.
        const replaces = call.state.filesByFolder.get(file.folder_id).findLast(isFormer)?.id;
        // With 1 in place of 0, chunk 1 of an empty file counts as the last one and is expected to
        // have 0 bytes.
        const upload = { id, file: { ...file, replaces }, wrapped_key: null, total_chunks: chunks || 1 };
        await beginUpload(call, upload);
      }
      // A repeated first chunk skips the beginning above and is simply written again.
      return takeChunk(call, id, { number, size: form.resumableCurrentChunkSize, partName: 'file' });
    });
  },
);

type OpenUpload = Pick<UploadContextRecord, 'id' | 'file'>;

/**
 * The partial file is created before the context, so whoever finds a context also finds a file to
 * write into.
 */
async function beginUpload(
  call: Call,
  upload: OpenUpload & Pick<UploadContextRecord, 'wrapped_key' | 'total_chunks'>,
): Promise<void> {
  const { state } = call;
  // Covers expired uploads of all users, not just the caller's.
  dropContexts(state, state.uploadContexts.filter(isExpired));
  // Nobody tells the server of a cancelled upload, whose file then begins anew. One that goes on all the same counts again.
  for (const former of state.uploadContexts.filter(({ file }) => isSameFile(file, upload.file)))
    if (!isPaused(former)) state.uploadContexts.update(former, { last_used: unixNow() - PAUSE_SECONDS - 1 });
  // Comes after the former attempts were marked as paused, so that they can make way, and before
  // anything is written, so that a refusal leaves no file behind.
  requireRoom(call, upload);
  await writeFile(state.partialUploadPath(upload.id), '');
  state.uploadContexts.put({ ...upload, received_chunks: 0, file_id: null, last_used: unixNow() });
}

/**
 * Callers must hold the turn of this context. The checks and the write are separated by waiting,
 * and a second chunk in between would work with an outdated count.
 */
async function takeChunk(
  call: Call,
  identifier: string,
  { number, size, partName }: { number: number; size: number; partName: string },
) {
  const { state, user } = call;
  const context = state.uploadContexts.get(identifier);
  // Missing, foreign and expired uploads get the same answer, so an identifier tells nothing to
  // another user.
  if (!context || context.file.owner_id !== user.id || isExpired(context))
    return refuse('upload_context_not_found', 'There is no such upload');
  const isLast = number === context.total_chunks;
  // The file is already stored. A repeated last chunk gets it once more; an earlier chunk is
  // refused, and so is the last one if the file has since been deleted.
  if (context.file_id !== null) {
    const stored = isLast && state.files.get(context.file_id);
    return stored ? { file: fileView(call, stored) } : refuse('invalid_value', 'This upload is over');
  }

  // With 2 chunks received, chunks 1 to 3 are accepted and 4 is refused. Repeats are fine, but the
  // partial file never gets a gap.
  if (number < 1 || number > context.total_chunks || number > context.received_chunks + 1)
    refuse('invalid_value', `Chunk ${context.received_chunks + 1} comes next`);
  const position = (number - 1) * CHUNK_BYTES;
  // For 12 MiB in 3 chunks, the third starts at 10 MiB and must bring 2 MiB. The chunks before the
  // last are always full.
  const expected = isLast ? context.file.size_byte - position : CHUNK_BYTES;
  const part = call.fileParts.get(partName) ?? refuse('missing_values', 'The chunk is missing');
  // Both the size announced and the size that arrived must match, or the chunk would overlap the
  // next or leave a hole.
  if (part.size !== expected || size !== expected)
    refuse('invalid_value', `This chunk must have ${expected} bytes`);
  requireRoom(call, context);

  // Written before it is counted: if the write fails, the count stays and the client can send the
  // same chunk again.
  await writeAt(state.partialUploadPath(identifier), position, part);
  // The higher number wins, so repeating chunk 1 after chunk 3 does not set the upload back.
  const received_chunks = Math.max(context.received_chunks, number);
  state.uploadContexts.update(context, { received_chunks, last_used: unixNow() });
  return isLast ? { file: fileView(call, await storeFile(call, context)) } : { success: true };
}

/**
 * 32 hex digits are 16 bytes, one cipher block. A missing value counts as empty text and fails.
 */
const isIv = (hex: string | undefined): boolean => /^[\da-f]{32}$/i.test(hex ?? '');

/**
 * What other uploads have sent so far counts like stored files: nobody fills the disk with beginnings. Of several that do
 * not all fit, the ones that began first arrive, and later ones make way, or none would be stored.
 */
function requireRoom(call: Call, upload: OpenUpload): void {
  const { state, user } = call;
  const { space, folder_id, size_byte } = upload.file;
  // The right to write is checked again each time, since it or the folder may have gone between
  // two chunks.
  requireWritableFolder(call, space, folder_id);
  // In bytes, after the stored files and the full size of this upload are taken off. It turns
  // negative when the file would not fit even without other uploads.
  const room = quotaOf(state, user.id) * 1024 - usageOf(state, user.id).used * 1024 - size_byte;
  // Finished uploads are left out, as their files already count among the stored ones.
  const begun = state.uploadContexts.filter(
    ({ file, file_id }) => file.owner_id === user.id && file_id === null,
  );
  // A new upload is not in the table yet and gives -1. All the others then count as earlier.
  const place = begun.findIndex(({ id }) => id === upload.id);
  const earlier = new Set(place < 0 ? begun : begun.slice(0, place));
  const others = begun.filter(({ id }) => id !== upload.id);
  // The newest first, as a paused upload begins anew once it has made way.
  const paused = others.filter(isPaused).sort((one, other) => other.last_used - one.last_used);
  // A running sum over active uploads first and paused ones last. With room for 12 MiB and three
  // uploads of 5 MiB, the sums are 5, 10 and 15, so the third is surplus. Past the limit, all that
  // follow are surplus too.
  let used = 0;
  const surplus = [...others.filter((one) => !isPaused(one)), ...paused].filter(
    (one, index) => (used += sizeOf(one)) > room || index + 1 >= MAX_OPEN_UPLOADS,
  );
  // An active upload that began earlier is never pushed out: this one is refused instead, before
  // anything has been dropped.
  if (room < 0 || surplus.some((one) => earlier.has(one) && !isPaused(one)))
    refuse('quota_exceeded', 'There is not enough free space');
  dropContexts(state, surplus);
}

const isPaused = ({ last_used }: Readonly<UploadContextRecord>): boolean =>
  unixNow() - last_used > PAUSE_SECONDS;

const isSameFile = (one: OpenUpload['file'], other: OpenUpload['file']): boolean =>
  (['owner_id', 'space', 'folder_id', 'name', 'size_byte'] as const).every((key) => one[key] === other[key]);

/**
 * Counts whole chunks but no more than the file has: 3 chunks of a 12 MiB file are 12 MiB, not 15.
 * The length of the preview is added.
 */
const sizeOf = ({ file, received_chunks }: Readonly<UploadContextRecord>): number =>
  Math.min(file.size_byte, received_chunks * CHUNK_BYTES) + (file.preview?.length ?? 0);

async function writeAt(file: string, position: number, part: Blob): Promise<void> {
  // 'r+' writes into the existing file without emptying it, so earlier chunks survive. It fails if
  // the file is missing.
  const handle = await open(file, 'r+');
  try {
    const bytes = new Uint8Array(await part.arrayBuffer());
    // A disk that is nearly full may take only some of them, without an error.
    for (let written = 0; written < bytes.length;)
      written += (await handle.write(bytes, written, bytes.length - written, position + written))
        .bytesWritten;
    // The bytes must have reached the disk before the chunk is counted as received.
    await handle.datasync();
  } finally {
    // Also closes after a failed write, or each failure would leave a handle open.
    await handle.close();
  }
}

async function storeFile(call: Call, context: Readonly<UploadContextRecord>): Promise<Readonly<FileRecord>> {
  const { state } = call;
  const partial = state.partialUploadPath(context.id);
  const md5 = createHash('md5');
  // Read back piece by piece, so that hashing a large file does not need all of it in memory.
  for await (const bytes of createReadStream(partial, { highWaterMark: CHUNK_BYTES })) md5.update(bytes);

  // Other uploads may have taken the space since this one began.
  requireRoom(call, context);
  // Nothing waits from the check of the room down to the return, so no other request can use up
  // the space in between.
  const file = state.files.add({ ...context.file, uploaded: unixNow(), md5: md5.digest('hex') });
  // The content is filed under the file's new id, so the record has to be added first.
  state.contents.adopt(file.id, partial);
  const { type: target, id: target_id } = partsOf(file.space);
  if (context.wrapped_key && target !== 'personal') {
    // For file 12 in channel 7 this is '12/channel/7', which gives one key for each file and chat.
    const id = `${file.id}/${file.space}`;
    state.fileKeys.put({ id, file_id: file.id, target, target_id, ...context.wrapped_key });
  }
  // The context stays until it expires, so that a repeated last chunk can still be answered with
  // the file.
  state.uploadContexts.update(context, { file_id: file.id });
  tellFile(call, file, 'create');
  return file;
}

const isExpired = ({ last_used }: UploadContextRecord): boolean =>
  unixNow() - last_used > CONTEXT_LIFETIME_SECONDS;

/** Each once the chunk that is just arriving has been dealt with, which may have been its last. */
function dropContexts(state: State, contexts: readonly Readonly<UploadContextRecord>[]): void {
  // Nobody waits for these turns. A chunk holds its own turn while it makes room, and two uploads
  // waiting for each other would never finish.
  for (const context of contexts)
    void inTurn(context.id, async () => {
      // Looked at again when the turn comes: the upload may have been completed meanwhile, and
      // then its context is still needed.
      if (context.file_id !== null && !isExpired(context)) return;
      state.uploadContexts.delete(context.id);
      // `force` keeps a partial file that is already gone from raising an error.
      rmSync(state.partialUploadPath(context.id), { force: true });
    });
}

/**
 * Holds the last piece of work queued for each context; the next one is attached to it.
 */
const turns = new Map<string, Promise<unknown>>();

/** A client that lost an answer repeats its chunk, perhaps while the first is still being handled. */
function inTurn<T>(contextId: string, work: () => Promise<T>): Promise<T> {
  // `work` is given for both outcomes, so a refused chunk does not block those queued behind it.
  const result = (turns.get(contextId) ?? Promise.resolve()).then(work, work);
  // Removes the entry only if nothing was queued since, or a later piece of work would lose its
  // place and the next could run beside it.
  const forget = () => turns.get(contextId) === result && turns.delete(contextId);
  turns.set(contextId, result);
  // Handles failure as well, so a rejection that no caller waits for does not go unhandled. Those
  // who do wait for the result still receive it.
  result.then(forget, forget);
  return result;
}
