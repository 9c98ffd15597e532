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
  const user = state.usersByEmail.first(email.trim().toLowerCase());
  if (!isOpen(user)) return { success: false };
  requireMayChange(state, user);
  const last = state.passwordResets.get(user.id);
  if (last?.login_hash === loginHashOf(user) && unixNow() < last.expiry - VALID_SECONDS + PAUSE_SECONDS)
    return { success: true };
  const token = randomToken();
  state.passwordResets.put({
    id: user.id,
    token_hash: hashOf(token),
    login_hash: loginHashOf(user),
    expiry: unixNow() + VALID_SECONDS,
  });
  // The server's own address, not the one that was asked: a stranger could name their host and be handed the token.
  const link = `${push.address}/#/start/password-reset/${encodeURIComponent(user.email)}/${token}`;
  sendMail({ state, push, mail }, user, 'send_restore_key', { LINK: link });
  return { success: true };
});

openPath(
  '/auth/get_password_restrictions',
  { token: shortText, email: shortText },
  ({ state }, { token }) => ({
    password_restrictions: strictestRules(companiesOf(state, requireOwner(state, token).id)),
  }),
);

openPath(
  '/auth/change_password',
  { token: shortText, password: text, password_repeat: text },
  async (call, form) => {
    const { state, push } = call;
    const companies = companiesOf(state, requireOwner(state, form.token).id);
    if (form.password !== form.password_repeat) refuse('invalid_value', 'The passwords differ');
    const password = await hashNewPassword(form.password, companies);
    // Asked again: of two calls at once only the first may count.
    const user = requireOwner(state, form.token);
    state.users.update(user, { password, email_validated: user.email_validated ?? unixNow() });
    state.passwordResets.delete(user.id);
    forgetGuesses(call, user);
    // Whoever got in with the old password must not stay in.
    for (const device of state.devicesByUser.get(user.id)) endSession(state, push, device);
    return { success: true };
  },
);

function requireOwner(state: State, token: string): User {
  const reset = state.passwordResetsByHash.first(hashOf(token));
  const user = state.users.get(reset?.id);
  if (!reset || !isOpen(user) || reset.expiry < unixNow() || reset.login_hash !== loginHashOf(user))
    return refuse('invalid_token', 'This link is no longer valid');
  requireMayChange(state, user);
  return user;
}

function requireMayChange(state: State, user: User): void {
  if (companiesOf(state, user.id).some(({ settings }) => !settings['may_change_password']))
    refuse('no_permission', 'Your organisation does not let you change your password');
}

const isOpen = (user: User | undefined): user is User => !!user?.active && !user.deactivated && !user.deleted;

const loginHashOf = ({ email, password }: User): string => hashOf(`${email} ${password}`);
