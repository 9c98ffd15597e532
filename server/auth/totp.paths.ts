/*
 * Sets up, confirms and removes the second factor of an account. Each path takes the address and
 * password again instead of a session, so it also works for a user whose login is refused until a
 * factor exists. Setting up stores an unverified secret, which login ignores until a valid code
 * has confirmed it.
 */
import { optional, text } from '../kernel/fields';
import { openPath } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { checkCode, checkPassword, checkSecondFactor } from './sign-in';
import { addNotification } from '../notifications/tables';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import { hashOf } from '../kernel/session';
import { newTotpSecret } from './totp';

const RECOVERY_CODES = 8;

openPath('/totp/init', { email: text, password: text }, async (call, { email, password }) => {
  const { state, keys } = call;
  const user = await checkPassword(call, email, password);
  if (user.totp?.verified) refuse('operation_failed', 'The second factor is set up already');
  const secret = newTotpSecret();
  const recoveryCodes = Array.from({ length: RECOVERY_CODES }, () => randomToken(12));
  // The secret is stored sealed and the recovery codes as hashes, so only this answer shows them
  // in the clear. Calling again before verification replaces both.
  const totp = { sealed_secret: keys.seal(secret), verified: false, recovery: recoveryCodes.map(hashOf) };
  state.users.update(user, { totp });
  const label = encodeURIComponent(`Tolvarin:${user.email}`);
  return { secret, recoveryCodes, otpauthUri: `otpauth://totp/${label}?secret=${secret}&issuer=Tolvarin` };
});

openPath(
  '/totp/verify',
  { email: text, password: text, token: text },
  async (call, { email, password, token }) => {
    const { state } = call;
    const user = await checkPassword(call, email, password);
    // The login that follows may send the same code once more.
    checkCode(call, user, token, 'token_invalid');
    // checkCode refuses when there is no secret, so `totp` is present here.
    state.users.update(user, { totp: { ...user.totp!, verified: true }, totp_changed: unixNow() });
    addNotification(state, user.id, 'totp_verified');
    return { success: true };
  },
);

openPath(
  '/totp/destroy',
  { email: text, password: text, token: optional(text), recoveryCode: optional(text) },
  async (call, { email, password, token, recoveryCode }) => {
    const { state } = call;
    const user = await checkPassword(call, email, password);
    checkSecondFactor(call, user, token, recoveryCode);
    // Drops the secret, the recovery codes and the last used step together.
    state.users.update(user, { totp: null, totp_changed: unixNow() });
    addNotification(state, user.id, 'totp_resetted');
    return { success: true };
  },
);
