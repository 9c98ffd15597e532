import { askForProof, readerOf } from './addresses';
import { optional, text } from '../kernel/fields';
import { openPath } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { findSession } from '../kernel/session';
import { checkPassword } from './sign-in';
import { ownView } from '../people/views';

/** Checks a password without starting a session, before something that cannot be undone. */
openPath('/register/auth', { email: text, password: text }, async (call, { email, password }) => ({
  user: { userinfo: ownView(call, await checkPassword(call, email, password)) },
}));

openPath(
  '/register/resend_validation_email',
  { client_key: optional(text), device_id: optional(text), email: text },
  (call, { client_key, device_id, email }) => {
    const user = readerOf(call.state, email.trim().toLowerCase());
    if (user && !user.email_validated) askForProof(call, user);
    // Who has corrected a mistyped address waits for the mail to the right one, and nobody else may ask for it.
    const own = findSession(call.state, client_key, device_id)?.user;
    if (!user && own?.new_email && !askForProof(call, own, own.new_email))
      refuse('limit_reached', 'Too many addresses are waiting for their proof');
    // The same for every address: the answer must not tell who has an account.
    return { success: true };
  },
);
