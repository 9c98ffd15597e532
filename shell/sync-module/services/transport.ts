import { Readable } from 'node:stream';
import { type ProxyConfig, proxyRuleOf } from '../../services/proxy';
import { Upstream } from '../../upstream';

export interface Post {
  url: URL;
  contentType: string;
  /** In parts, since joining those of an upload would hold up the shell. */
  body: Buffer[];
  signal: AbortSignal;
}

/** Yields the answer's body as soon as it begins. Fails for any HTTP status but a success. */
export type Transport = (post: Post) => Promise<AsyncIterable<Buffer>>;

/** The type "auto" names no proxy of its own, so it connects directly. */
export function connectThrough(config: ProxyConfig): Transport {
  const { type, user, pass } = config;
  const rule = type === 'without' || type === 'auto' ? '' : proxyRuleOf(config);
  // Offered once: a wrong password must not lock the account.
  const logins = user ? [{ user, pass: pass ?? '' }] : [];
  let upstream: Upstream | undefined;

  return async ({ url, contentType, body, signal }) => {
    upstream ??= new Upstream(rule, () => logins.pop());
    const length = body.reduce((sum, part) => sum + part.length, 0);
    const headers = { 'Content-Type': contentType, 'Content-Length': length };
    const answer = await untilAborted(
      upstream.request(url, { method: 'POST', headers, body: Readable.from(body), signal }),
      signal,
    );
    if (answer.statusCode! >= 200 && answer.statusCode! < 300) return answer;
    answer.destroy();
    throw new Error(`Request failed with status code ${answer.statusCode}`);
  };
}

/** Stops waiting for work that may not heed the signal. */
export function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const abort = () => reject(signal.reason);
    if (signal.aborted) abort();
    signal.addEventListener('abort', abort);
    void work.then(resolve, reject).finally(() => signal.removeEventListener('abort', abort));
  });
}
