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

/** Lets its bearer manage a room, but not join it. */
export const signAdminToken = (room: string, { key, secret }: Credentials): string =>
  signed(encode({ iss: key, exp: unixNow() + TOKEN_SECONDS, video: { room, roomAdmin: true } }), secret);

export function readToken(token: string, credentials: Credentials): Admission | undefined {
  const { sub, name, video } = readClaims(token, credentials) ?? {};
  return video?.roomJoin ? { identity: sub, name, room: video.room } : undefined;
}

/** The room that the bearer may manage. */
export function readAdminToken(token: string, credentials: Credentials): string | undefined {
  const video = readClaims(token, credentials)?.video;
  return video?.roomAdmin ? video.room : undefined;
}

/** Undefined for a token that is forged or has expired. */
function readClaims(token: string, { secret }: Credentials) {
  const encoded = token.split('.')[1] ?? '';
  const [given, expected] = [Buffer.from(token), Buffer.from(signed(encoded, secret))];
  if (given.length !== expected.length || !timingSafeEqual(given, expected)) return undefined;
  const claims = JSON.parse(Buffer.from(encoded, 'base64url').toString());
  return claims.exp > unixNow() ? claims : undefined;
}
