import { randomUUID } from 'node:crypto';
import { json } from 'node:stream/consumers';
import type { Transport } from './transport';

export type Fields = Record<string, string | number | boolean>;

/** The server has answered, and has not carried the call out. Any other failure leaves that open. */
export class Refusal extends Error {
  constructor(
    message: string,
    readonly code?: string,
  ) {
    super(message);
  }
}

export const isForbidden = (error: unknown): boolean =>
  error instanceof Refusal && error.code === 'no_permission';

const unreadable = (path: string) => new Error(`The answer to ${path} cannot be read.`);

const FORM = 'application/x-www-form-urlencoded; charset=utf-8';

/** Posts forms in the name of one session. No call retries. */
export class ApiClient {
  constructor(
    private readonly transport: Transport,
    private readonly baseUrl: string,
    readonly session: { client_key: string; device_id: string },
    private readonly timeout: number,
  ) {}

  /** Yields the payload of an "OK" answer. */
  async call(path: string, fields: Fields = {}, signal?: AbortSignal): Promise<any> {
    const payload = await this.exchange(path, FORM, this.encode(fields), signal);
    if (!payload) throw unreadable(path);
    return payload;
  }

  /** For calls that answer nothing but whether they worked. */
  async command(path: string, fields: Fields, signal?: AbortSignal): Promise<void> {
    const { success } = await this.call(path, fields, signal);
    if (!success) throw new Refusal(`${path} did not succeed.`);
  }

  /** Has no time limit of its own. */
  stream(path: string, fields: Fields, signal: AbortSignal): Promise<AsyncIterable<Buffer>> {
    return this.transport({ url: this.urlOf(path), contentType: FORM, body: this.encode(fields), signal });
  }

  /** Yields the payload, which a server need not send before the last part. */
  async postFile(
    path: string,
    fields: Fields,
    name: string,
    bytes: Buffer,
    signal: AbortSignal,
  ): Promise<any> {
    const boundary = randomUUID();
    const head = (field: string) => `--${boundary}\r\nContent-Disposition: form-data; name="${field}"`;
    const texts = Object.entries(fields).map(([field, value]) => `${head(field)}\r\n\r\n${value}\r\n`);
    const filename = name.replace(/["\r\n]/g, encodeURIComponent);
    texts.push(`${head('file')}; filename="${filename}"\r\nContent-Type: application/octet-stream\r\n\r\n`);
    const body = [Buffer.from(texts.join('')), bytes, Buffer.from(`\r\n--${boundary}--\r\n`)];
    return (await this.exchange(path, `multipart/form-data; boundary=${boundary}`, body, signal)) ?? {};
  }

  private async exchange(path: string, contentType: string, body: Buffer[], outer?: AbortSignal) {
    outer?.throwIfAborted();
    const request = new AbortController();
    const abort = () => request.abort(outer?.reason);
    const timer = setTimeout(
      () => request.abort(new Error(`${path} was not answered in time.`)),
      this.timeout,
    );
    outer?.addEventListener('abort', abort);
    try {
      const answer = await this.transport({
        url: this.urlOf(path),
        contentType,
        body,
        signal: request.signal,
      });
      const { status, payload } = ((await json(answer)) ?? {}) as any;
      if (status?.value === 'FAILED') throw new Refusal(String(status.message), status.short_message);
      if (status?.value !== 'OK') throw unreadable(path);
      return payload;
    } finally {
      clearTimeout(timer);
      outer?.removeEventListener('abort', abort);
    }
  }

  private encode(fields: Fields): Buffer[] {
    const pairs = Object.entries({ ...fields, ...this.session }).map(([name, value]) => [
      name,
      String(value),
    ]);
    return [Buffer.from(new URLSearchParams(pairs).toString())];
  }

  private urlOf(path: string): URL {
    return new URL(this.baseUrl.replace(/\/+$/, '') + path);
  }
}
