import { readerOf } from '../auth/addresses';
import { endAllSessions, replacePassword } from '../auth/end-logins';
import { hashNewPassword, strictestRules } from '../auth/passwords';
import { forgetGuesses } from '../auth/sign-in';
import { companiesOf } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { shortText, text } from '../kernel/fields';
import { openPath } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { hashOf } from '../kernel/session';
import type { State } from '../kernel/state';
import { sendMail } from '../mails/send-mail';
import { randomToken } from '../people/create';
import type { UserRecord } from '../people/tables';

type User = Readonly<UserRecord>;

const VALID_SECONDS = 3600;
/** Shorter than the page locks its button. Without it, a stranger could flood the mailbox and void each link at once. */
const PAUSE_SECONDS = 25;

openPath('/auth/reset_password', { email: shortText }, ({ state, push, mail }, { email }) => {
  const user = readerOf(state, email.trim().toLowerCase());
  if (!isOpen(user)) return { success: false };
  requireMayChange(state, user);
  const last = state.passwordResets.get(user.id);
  if (last && unixNow() < last.expiry - VALID_SECONDS + PAUSE_SECONDS) return { success: true };
  // The server's own address, not the one that was asked: a stranger could name their host and be handed the token.
  const link = push.address + openReset(state, user);
  sendMail({ state, push, mail }, user, 'send_restore_key', { LINK: link });
  return { success: true };
});

/** The page that takes a new password, with the secret that it needs. */
export function openReset(state: State, { id, email }: User): string {
  const token = randomToken();
  state.passwordResets.put({ id, token_hash: hashOf(token), expiry: unixNow() + VALID_SECONDS });
  return `/#/start/password-reset/${encodeURIComponent(email)}/${token}`;
}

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
    const { state } = call;
    const companies = companiesOf(state, requireOwner(state, form.token).id);
    if (form.password !== form.password_repeat) refuse('invalid_value', 'The passwords differ');
    const password = await hashNewPassword(form.password, companies);
    // Asked again: of two calls at once only the first may count.
    const user = requireOwner(state, form.token);
    replacePassword(call, user, password);
    state.users.update(user, { email_validated: user.email_validated ?? unixNow() });
    forgetGuesses(call, user);
    // Whoever got in with the old password must not stay in.
    endAllSessions(call, user);
    return { success: true };
  },
);

function requireOwner(state: State, token: string): User {
  const reset = state.passwordResetsByHash.first(hashOf(token));
  const user = state.users.get(reset?.id);
  if (!reset || !isOpen(user) || reset.expiry < unixNow())
    return refuse('invalid_token', 'This link is no longer valid');
  requireMayChange(state, user);
  return user;
}

function requireMayChange(state: State, user: User): void {
  // Whoever came back to their account has none, and needs one.
  if (user.password && companiesOf(state, user.id).some(({ settings }) => !settings['may_change_password']))
    refuse('no_permission', 'Your organisation does not let you change your password');
}

const isOpen = (user: User | undefined): user is User => !!user?.active && !user.deactivated && !user.deleted;
