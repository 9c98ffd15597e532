/*
 * Picks a compression that the request's headers accept and applies it to a whole buffer, using
 * promise versions of zlib's callback functions.
 */
import type { IncomingMessage } from 'node:http';
import { promisify } from 'node:util';
import { brotliCompress, constants, gzip } from 'node:zlib';

export type Encoding = 'br' | 'gzip';

const brotli = promisify(brotliCompress);
const compressGzip = promisify(gzip);

export function acceptedEncoding({ headers }: IncomingMessage): Encoding | undefined {
  const accepted = headers['accept-encoding'] ?? '';
  // Brotli wins if both are named; undefined means that the answer should go out uncompressed.
  return /\bbr\b/.test(accepted) ? 'br' : /\bgzip\b/.test(accepted) ? 'gzip' : undefined;
}

/** `effort` goes from 1, the quickest, to 9. */
export const compress = (plain: Buffer, encoding: Encoding, effort: number): Promise<Buffer> =>
  encoding === 'br'
    ? brotli(plain, { params: { [constants.BROTLI_PARAM_QUALITY]: effort } })
    : compressGzip(plain, { level: effort });
