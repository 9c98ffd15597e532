import { askForProof, readerOf } from './addresses';
import { optional, text } from '../kernel/fields';
import { openPath } from '../kernel/path';
import { checkPassword } from './sign-in';
import { ownView } from '../people/views';

/** Checks a password without starting a session, before something that cannot be undone. */
openPath('/register/auth', { email: text, password: text }, async (call, { email, password }) => ({
  user: { userinfo: ownView(call, await checkPassword(call, email, password)) },
}));

openPath(
  '/register/resend_validation_email',
  { client_key: optional(text), device_id: optional(text), email: text },
  (call, { email }) => {
    const user = readerOf(call.state, email.trim().toLowerCase());
    if (user && !user.email_validated) askForProof(call, user);
    // The same for every address: the answer must not tell who has an account.
    return { success: true };
  },
);
