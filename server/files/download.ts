import type { IncomingMessage, ServerResponse } from 'node:http';
import { Readable } from 'node:stream';
import { findSession, unixNow } from '../people/tables';
import type { State } from '../kernel/state';
import { mayReadFile } from './access';

const MAX_FORM_BYTES = 64 * 1024;

/** Answers with a file's bytes as they are stored; the client decrypts them. */
export async function answerDownload(
  state: State,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const form = await readForm(request).catch(() => undefined);
  const session = form && findSession(state, form.get('client_key'), form.get('device_id'));
  if (!session) return void response.writeHead(form ? 403 : 400).end();

  const id = Number(new URL(request.url!, 'http://localhost').searchParams.get('id'));
  const file = mayReadFile({ state, user: session.user }, id) ? state.files.get(id) : undefined;
  const content = state.contents.get(file?.id);
  if (!file || !content) return void response.writeHead(404).end();
  state.files.update(file, { last_download: unixNow(), times_downloaded: file.times_downloaded + 1 });
  const bytes = Buffer.from(content.base64, 'base64');
  // Never shown as a page of its own: a stored file may be anything.
  response.writeHead(200, {
    'Content-Type': 'application/octet-stream',
    'Content-Disposition': `attachment; filename*=UTF-8''${encodeURIComponent(file.name)}`,
    'Content-Length': bytes.length,
    'Cache-Control': 'no-store',
  });
  response.end(bytes);
}

async function readForm(request: IncomingMessage): Promise<FormData> {
  const length = Number(request.headers['content-length']);
  if (!(length <= MAX_FORM_BYTES)) throw new Error('The form is too large');
  const headers = { 'Content-Type': request.headers['content-type'] ?? '' };
  return new Response(Readable.toWeb(request) as ReadableStream, { headers }).formData();
}
