import { ownerOfAddress } from '../auth/address-proof';
import { hashNewPassword, strictestRules } from '../auth/passwords';
import { endSession, forgetGuesses } from '../auth/sign-in';
import { unixNow } from '../kernel/clock';
import { shortText, text } from '../kernel/fields';
import { openPath } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { hashOf } from '../kernel/session';
import type { State } from '../kernel/state';
import { sendMail } from '../mails/send-mail';
import { randomToken } from '../people/create';
import { companiesOf, type UserRecord } from '../people/tables';

type User = Readonly<UserRecord>;

const VALID_SECONDS = 3600;
/** Shorter than the page locks its button. Without it, a stranger could flood the mailbox and void each link at once. */
const PAUSE_SECONDS = 25;

openPath('/auth/reset_password', { email: shortText }, ({ state, push, mail }, { email }) => {
  const address = email.trim().toLowerCase();
  const user = ownerOfAddress(state, address);
  if (!isOpen(user)) return { success: false };
  requireMayChange(state, user);
  const last = state.passwordResets.get(address);
  if (last?.login_hash === loginHashOf(user) && unixNow() < last.expiry - VALID_SECONDS + PAUSE_SECONDS)
    return { success: true };
  const token = randomToken();
  state.passwordResets.put({
    id: address,
    token_hash: hashOf(token),
    login_hash: loginHashOf(user),
    expiry: unixNow() + VALID_SECONDS,
  });
  // The server's own address, not the one that was asked: a stranger could name their host and be handed the token.
  const link = `${push.address}/#/start/password-reset/${encodeURIComponent(address)}/${token}`;
  sendMail({ state, push, mail }, { ...user, email: address }, 'send_restore_key', { LINK: link });
  return { success: true };
});

openPath(
  '/auth/get_password_restrictions',
  { token: shortText, email: shortText },
  ({ state }, { token }) => ({
    password_restrictions: strictestRules(companiesOf(state, requireOwner(state, token).user.id)),
  }),
);

openPath(
  '/auth/change_password',
  { token: shortText, password: text, password_repeat: text },
  async (call, form) => {
    const { state, push } = call;
    const companies = companiesOf(state, requireOwner(state, form.token).user.id);
    if (form.password !== form.password_repeat) refuse('invalid_value', 'The passwords differ');
    const password = await hashNewPassword(form.password, companies);
    // Asked again: of two calls at once only the first may count.
    const { user, address } = requireOwner(state, form.token);
    const email_validated = user.email_validated ?? unixNow();
    state.users.update(user, { password, email: address, new_email: null, email_validated });
    state.passwordResets.delete(address);
    forgetGuesses(call, user);
    // Whoever got in with the old password must not stay in.
    for (const device of state.devicesByUser.get(user.id)) endSession(state, push, device);
    return { success: true };
  },
);

function requireOwner(state: State, token: string): { user: User; address: string } {
  const reset = state.passwordResetsByHash.first(hashOf(token));
  const user = reset && ownerOfAddress(state, reset.id);
  if (!reset || !isOpen(user) || reset.expiry < unixNow() || reset.login_hash !== loginHashOf(user))
    return refuse('invalid_token', 'This link is no longer valid');
  requireMayChange(state, user);
  return { user, address: reset.id };
}

function requireMayChange(state: State, user: User): void {
  if (companiesOf(state, user.id).some(({ settings }) => !settings['may_change_password']))
    refuse('no_permission', 'Your organisation does not let you change your password');
}

const isOpen = (user: User | undefined): user is User => !!user?.active && !user.deactivated && !user.deleted;

const loginHashOf = ({ email, password }: User): string => hashOf(`${email} ${password}`);
