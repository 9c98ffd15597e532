import { optional, text } from '../kernel/fields';
import { countWrongGuess } from '../kernel/guesses';
import { openPath } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { checkPassword, checkSecondFactor, isCodeOf } from './sign-in';
import { addNotification } from '../notifications/tables';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import { hashOf } from '../kernel/session';
import { newTotpSecret } from './totp';

const RECOVERY_CODES = 8;

openPath('/totp/init', { email: text, password: text }, async ({ state, keys }, { email, password }) => {
  const user = await checkPassword(state, email, password);
  if (user.totp?.verified) refuse('operation_failed', 'The second factor is set up already');
  const secret = newTotpSecret();
  const recoveryCodes = Array.from({ length: RECOVERY_CODES }, () => randomToken(12));
  const totp = { sealed_secret: keys.seal(secret), verified: false, recovery: recoveryCodes.map(hashOf) };
  state.users.update(user, { totp });
  const label = encodeURIComponent(`Tolvarin:${user.email}`);
  return { secret, recoveryCodes, otpauthUri: `otpauth://totp/${label}?secret=${secret}&issuer=Tolvarin` };
});

openPath(
  '/totp/verify',
  { email: text, password: text, token: text },
  async ({ state, keys }, { email, password, token }) => {
    const user = await checkPassword(state, email, password);
    if (!user.totp || !isCodeOf(keys, user, token)) {
      countWrongGuess(state.signInFailures, user.id);
      return refuse('token_invalid', 'This code is not valid');
    }
    state.users.update(user, { totp: { ...user.totp, verified: true }, totp_changed: unixNow() });
    addNotification(state, user.id, 'totp_verified');
    return { success: true };
  },
);

openPath(
  '/totp/destroy',
  { email: text, password: text, token: optional(text), recoveryCode: optional(text) },
  async (call, { email, password, token, recoveryCode }) => {
    const { state } = call;
    const user = await checkPassword(state, email, password);
    checkSecondFactor(call, user, token, recoveryCode);
    state.users.update(user, { totp: null, totp_changed: unixNow() });
    addNotification(state, user.id, 'totp_resetted');
    return { success: true };
  },
);
