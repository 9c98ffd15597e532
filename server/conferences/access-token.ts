import { createHmac, timingSafeEqual } from 'node:crypto';
import { unixNow } from '../kernel/clock';

/** Enough to connect. The conference server hands new tokens to those who stay. */
export const TOKEN_SECONDS = 600;

export interface Credentials {
  key: string;
  secret: string;
}

/** Who may join which room. */
export interface Admission {
  identity: string;
  name: string;
  room: string;
}

const encode = (value: object) => Buffer.from(JSON.stringify(value)).toString('base64url');
const HEADER = encode({ alg: 'HS256', typ: 'JWT' });

const signed = (claims: string, secret: string) =>
  `${HEADER}.${claims}.${createHmac('sha256', secret).update(`${HEADER}.${claims}`).digest('base64url')}`;

/** A JSON Web Token with LiveKit's claims. */
export function signToken(
  { identity, name, room }: Admission,
  { key, secret }: Credentials,
  now = unixNow(),
) {
  const video = { room, roomJoin: true, canPublish: true, canSubscribe: true };
  return signed(encode({ iss: key, sub: identity, name, exp: now + TOKEN_SECONDS, video }), secret);
}

/** Undefined for a token that is forged or has expired. */
export function readToken(token: string, { secret }: Credentials): Admission | undefined {
  const claims = token.split('.')[1] ?? '';
  const [given, expected] = [Buffer.from(token), Buffer.from(signed(claims, secret))];
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return undefined;
  const { sub, name, exp, video } = JSON.parse(Buffer.from(claims, 'base64url').toString());
  return exp > unixNow() ? { identity: sub, name, room: video.room } : undefined;
}
