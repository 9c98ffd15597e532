import type { IncomingMessage, ServerResponse } from 'node:http';
import { setTimeout as wait } from 'node:timers/promises';
import { findSession, noteActivity, type Session } from './session';
import { acceptedEncoding, compress } from './compression';
import { failure, seal, success, type Envelope } from './envelope';
import type { Dialect } from './dialect';
import type { Fault, Faults } from './faults';
import type { Lies } from './lies';
import { readFields, type Values, type Fields } from './fields';
import { findPath, type OpenCall } from './path';
import { Refusal, refuse } from './refusal';
import type { Store } from './store';

/** A form holds at most a picture; files travel in chunks below this. */
const MAX_FORM_BYTES = 32 * 1024 * 1024;
/** Reading millions of empty fields would stall everybody. */
const MAX_FIELDS = 200;
/** A shorter answer travels in the first few packets anyway. */
const MIN_COMPRESSED_BYTES = 4096;

export interface Api extends Omit<OpenCall, 'fileParts' | 'origin' | 'ipAddress' | 'mail'> {
  store: Store;
  faults: Faults;
  lies: Lies;
  dialect: Dialect;
  log: (line: string) => void;
  /** Refuses a valid session that may not use this path all the same. */
  admit(path: string, session: Session): void;
}

/** Answers one POST: fault, form, session, handler, disk, signature. */
export async function answerCall(
  api: Api,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
): Promise<void> {
  const fault = api.faults.take(path);
  if (fault === 'gone') return void request.socket.destroy();
  if (fault === 'unavailable') return respond(response, 503, 'text/plain', 'Service Unavailable');
  if (fault === 'html') return respond(response, 200, 'text/html', '<!doctype html><title>Proxy</title>');

  const envelope = await carryOut(api, path, request, response, fault);
  if (typeof fault === 'object' && 'late' in fault) await wait(fault.late, undefined, { ref: false });
  if (typeof fault === 'object' && 'heldUntil' in fault) await fault.heldUntil;
  if (fault === 'never') return;
  if (fault === 'lost answer') return void request.socket.destroy();
  const plain = Buffer.from(write(api, envelope, fault));
  const encoding = plain.length >= MIN_COMPRESSED_BYTES && acceptedEncoding(request);
  const body = encoding ? await compress(plain, encoding, 3) : plain;
  if (encoding) response.setHeader('Content-Encoding', encoding);
  // The browser's cache holds people's pictures, and only an answer of the page's own origin can empty it.
  if (path === '/auth/logout' && request.headers['sec-fetch-site'] === 'same-origin')
    response.setHeader('Clear-Site-Data', '"cache"');
  respond(response, 200, 'application/json; charset=utf-8', body);
}

function write({ keys }: Api, envelope: Envelope, fault: Fault | undefined): string {
  if (fault === 'no signature') return JSON.stringify(envelope);
  const text = seal(envelope, keys);
  if (fault !== 'wrong signature') return text;
  return text.replace(/"signature":"[^"]*"\}$/, `"signature":"${keys.sign('another text')}"}`);
}

async function carryOut(
  api: Api,
  path: string,
  request: IncomingMessage,
  response: ServerResponse,
  fault: Fault | undefined,
): Promise<Envelope> {
  try {
    const sent = await readForm(request);
    // With this interim answer, a browser whose connection breaks does not send the form again, which could create a
    // user twice. HTTP/1.0 has no interim answers: an old proxy would take it for the final one.
    if (request.httpVersion !== '1.0') response.writeProcessing();
    if (typeof fault === 'object' && 'refuse' in fault) refuse(fault.refuse, fault.message);
    if (fault === 'session rejected') rejectSession();
    api.dialect.hear(path, sent.form);
    const payload = api.faults.trim(await handle(api, path, sent, request), sent.form);
    await api.store.flush();
    return success(api.dialect.answer(path, api.lies.aboutAnswer(path, payload)));
  } catch (error) {
    // What the handler changed before it refused (a counted attempt, say) is kept as well.
    await api.store.flush();
    if (error instanceof Refusal) {
      if (error.code.startsWith('invalid_param') || error.code === 'missing_values')
        api.log(`${path}: ${error.message}`);
      return failure(error);
    }
    api.log(`${path} failed: ${error instanceof Error ? error.stack : String(error)}`);
    return failure(new Refusal('operation_failed', 'The server could not carry this out'));
  }
}

async function handle(api: Api, name: string, { form, fileParts }: SentForm, request: IncomingMessage) {
  const path = findPath(name);
  if (!path) {
    api.log(`${name} is not served here`);
    return refuse('invalid_request', `${name} is not served here`);
  }
  const call = {
    state: api.state,
    push: api.push,
    keys: api.keys,
    fileParts,
    origin: originOf(request),
    ipAddress: ipAddressOf(request),
    mail: mailPrinter(api.log),
  };
  if (!path.session) return path.handler(call as never, readFields(path.fields, form) as Values<Fields>);

  const session = findSession(api.state, form.get('client_key'), form.get('device_id')) ?? rejectSession();
  api.admit(name, session);
  form.delete('client_key');
  form.delete('device_id');
  noteActivity(api.state, session);
  return path.handler({ ...call, ...session }, readFields(path.fields, form) as Values<Fields>);
}

const rejectSession = (): never =>
  refuse('invalid_client_key', 'The session has ended', { client_key: false });

/** As the client sees it: a proxy may speak TLS in front. */
export const originOf = ({ headers }: IncomingMessage): string =>
  `${headers['x-forwarded-proto'] === 'https' ? 'https' : 'http'}://${headers.host ?? 'localhost'}`;

export const ipAddressOf = ({ socket }: IncomingMessage): string =>
  socket.remoteAddress?.replace('::ffff:', '') ?? '';

interface SentForm {
  form: URLSearchParams;
  fileParts: Map<string, Blob>;
}

export async function readForm(request: IncomingMessage): Promise<SentForm> {
  const chunks: Buffer[] = [];
  let size = 0;
  for await (const chunk of request as AsyncIterable<Buffer>) {
    size += chunk.length;
    if (size <= MAX_FORM_BYTES) chunks.push(chunk);
  }
  if (size > MAX_FORM_BYTES) refuse('data_too_large', 'The form is too large');
  const body = Buffer.concat(chunks);
  const type = request.headers['content-type'] ?? '';
  const isMultipart = type.startsWith('multipart/form-data');
  if (hasTooManyFields(body, isMultipart ? partSeparatorOf(type) : '&'))
    refuse('data_too_large', 'The form has too many fields');
  if (isMultipart) return readMultipart(body, type);
  return { form: new URLSearchParams(body.toString('utf8')), fileParts: new Map() };
}

/** Only the plain form of the header is taken, so that the parser cannot find another boundary in it. */
function partSeparatorOf(type: string): string {
  const boundary = /^multipart\/form-data; ?boundary=("?)([\w'()+,./:=?-]+)\1$/.exec(type)?.[2];
  return boundary ? `--${boundary}` : refuse('invalid_request', 'The form cannot be read');
}

function hasTooManyFields(body: Buffer, separator: string): boolean {
  let count = 0;
  for (let at = body.indexOf(separator); at >= 0; at = body.indexOf(separator, at + 1))
    if (++count > MAX_FIELDS) return true;
  return false;
}

async function readMultipart(body: Buffer<ArrayBuffer>, type: string): Promise<SentForm> {
  const parts = await new Response(body, { headers: { 'Content-Type': type } })
    .formData()
    .catch(() => refuse('invalid_request', 'The form cannot be read'));
  const sent: SentForm = { form: new URLSearchParams(), fileParts: new Map() };
  parts.forEach((value, name) => {
    if (typeof value === 'string') sent.form.append(name, value);
    else sent.fileParts.set(name, value);
  });
  return sent;
}

export function respond(response: ServerResponse, status: number, type: string, body: string | Buffer): void {
  response.writeHead(status, { 'Content-Type': type, 'Cache-Control': 'no-store' }).end(body);
}

/** Mails are not sent, only printed. */
export const mailPrinter =
  (log: Api['log']) =>
  (to: string, text: string): void =>
    log(`Mail to ${to}: ${text}`);
