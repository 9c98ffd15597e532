import { randomBytes } from 'node:crypto';
import { unixNow } from '../kernel/clock';
import type { State } from '../kernel/state';
import type { UserRecord } from './tables';

/** A random text of letters and digits that nobody can guess. */
export const randomToken = (length = 32): string => {
  const alphabet = 'ABCDEFGHIJKLMNOPQRSTUVWXYZabcdefghijklmnopqrstuvwxyz0123456789';
  let token = '';
  // 248 is the largest multiple of 62 in a byte: above it some characters would come more often.
  while (token.length < length)
    for (const byte of randomBytes(length)) if (byte < 248) token += alphabet[byte % 62];
  return token.slice(0, length);
};

const defaultUserSettings: UserRecord['settings'] = {
  newsletter: false,
  notifications: true,
  device_notifications: true,
  online_status: true,
  read_status: true,
  enter_is_newline: false,
  user_sorting: 'firstlast',
  user_display: 'firstlast',
  search_filter: {},
};

/** Adds an active account; `password` is a bcrypt hash. */
export function createUser(
  state: State,
  user: Pick<UserRecord, 'first_name' | 'last_name' | 'email' | 'password'> & Partial<UserRecord>,
): Readonly<UserRecord> {
  const now = unixNow();
  return state.users.add({
    image: '',
    language: 'en',
    socket_id: randomToken(),
    // Other people's devices keep this id for good, so it tells nothing about the user.
    mx_user_id: `@${randomToken(16).toLowerCase()}:localhost`,
    registered_at: now,
    active: now,
    email_validated: now,
    deactivated: null,
    deleted: null,
    last_login: null,
    server_admin: false,
    allows_voip_calls: true,
    settings: structuredClone(defaultUserSettings),
    status: null,
    totp: null,
    ...user,
  });
}
