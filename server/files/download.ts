import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { setTimeout as wait } from 'node:timers/promises';
import { areColleagues, currentMemberships } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { Api } from '../kernel/http';
import { findSession } from '../kernel/session';
import type { State } from '../kernel/state';
import { mayReadFile } from './access';
import type { FileRecord } from './tables';

const MAX_FORM_BYTES = 64 * 1024;
const READ_BYTES = 1024 * 1024;

/** The form and session of a request for a file. Without them the request is already dealt with. */
export async function readDownloadForm(
  { state, faults }: Api,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
) {
  const fault = faults.take(path);
  if (fault === 'never') return;
  if (fault === 'gone' || fault === 'lost answer') return void request.socket.destroy();
  if (typeof fault === 'object' && 'late' in fault) await wait(fault.late, undefined, { ref: false });
  else if (typeof fault === 'object' && 'heldUntil' in fault) await fault.heldUntil;
  else if (fault) return void response.writeHead(fault === 'unavailable' ? 503 : 403).end('Refused');

  const form = await readForm(request).catch(() => undefined);
  const session = form && findSession(state, form.get('client_key'), form.get('device_id'));
  if (!session || !currentMemberships(state, session.user.id).length)
    return void response.writeHead(form ? 403 : 400).end();
  return { form, session };
}

/** Answers with a file's bytes as they are stored; the client decrypts them. */
export async function answerDownload(
  api: Api,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const sent = await readDownloadForm(api, '/file/download', request, response);
  if (!sent) return;
  const { form, session } = sent;
  const { state } = api;

  const asked = new URL(request.url!, 'http://localhost').searchParams.get('id');
  const named = state.filesByMxcUri.first(String(form.get('mxc_url') ?? asked));
  const file = named ?? state.files.get(Number(asked));
  // Such an address stands only in encrypted messages and in the list of the chat's files. Nobody guesses it, and in
  // which other chats it was sent cannot be seen here, so to know it is the permission.
  const isKnown = named && areColleagues(state, session.user.id, named.owner_id);
  if (!file || !(isKnown || mayReadFile({ state, user: session.user }, file.id)))
    return void response.writeHead(404).end();
  await sendFile(state, file, request, response);
}

/** Streams a file, or the range that the request names. The caller has checked the right to it. */
export async function sendFile(
  state: State,
  file: Readonly<FileRecord>,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const content = await state.contents.open(file.id);
  if (!content) return void response.writeHead(404).end();
  try {
    const { size } = await content.stat();
    const range = rangeOf(request.headers.range, size);
    if (range && range.start > range.end)
      return void response.writeHead(416, { 'Content-Range': `bytes */${size}` }).end();
    if (!range?.start && state.files.get(file.id))
      state.files.update(file, { last_download: unixNow(), times_downloaded: file.times_downloaded + 1 });
    // Never shown as a page of its own: a stored file may be anything.
    response.writeHead(range ? 206 : 200, {
      'Content-Type': 'application/octet-stream',
      'Content-Disposition': attachmentNamed(file.name),
      'Content-Length': range ? range.end - range.start + 1 : size,
      ...(range && { 'Content-Range': `bytes ${range.start}-${range.end}/${size}` }),
      'Accept-Ranges': 'bytes',
      'Cache-Control': 'no-store',
    });
    await stream(content.createReadStream({ ...range, highWaterMark: READ_BYTES }), response);
  } finally {
    await content.close();
  }
}

/** The client may cancel a download. */
export const stream = (content: Readable, response: ServerResponse): Promise<void> =>
  pipeline(content, response).catch((error: NodeJS.ErrnoException) => {
    if (error.code !== 'ERR_STREAM_PREMATURE_CLOSE') throw error;
  });

/** A browser ignores the name if it holds an apostrophe, which `encodeURIComponent` leaves alone. */
export const attachmentNamed = (name: string): string =>
  `attachment; filename*=UTF-8''${encodeURIComponent(name).replace(/['()*]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`)}`;

/** Both ends are included. Anything but a single range of bytes is ignored, as HTTP allows. */
function rangeOf(header: string | undefined, size: number): { start: number; end: number } | undefined {
  const [, from, to] = /^bytes=(\d*)-(\d*)$/.exec(header ?? '') ?? [];
  if (from) return { start: Number(from), end: Math.min(to ? Number(to) : Infinity, size - 1) };
  return to ? { start: Math.max(0, size - Number(to)), end: size - 1 } : undefined;
}

async function readForm(request: IncomingMessage): Promise<FormData> {
  const length = Number(request.headers['content-length']);
  if (!(length <= MAX_FORM_BYTES)) throw new Error('The form is too large');
  const headers = { 'Content-Type': request.headers['content-type'] ?? '' };
  return new Response(Readable.toWeb(request) as ReadableStream, { headers }).formData();
}
