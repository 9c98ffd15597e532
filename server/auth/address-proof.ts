import type { Api } from '../kernel/http';
import type { RawRequest } from '../kernel/domain';
import type { OpenCall } from '../kernel/path';
import { sendMail } from '../mails/send-mail';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import { hashOf } from '../kernel/session';
import { respondWithPage } from '../kernel/small-page';
import { type UserRecord } from '../people/tables';
import type { State } from '../kernel/state';

export const PROOF_PATH = '/confirm-address/';
const VALID_SECONDS = 24 * 3600;
/** Anybody can ask for one more, so there must be an end to the mails and to the records. */
const MAX_OPEN_PROOFS = 10;

const CONFIRMED = {
  title: {
    en: 'Your e-mail address is confirmed',
    de: 'Deine E-Mail-Adresse ist bestätigt',
    ar: 'تم تأكيد عنوان بريدك الإلكتروني',
  },
  leadsToLogin: true,
};
const OUTDATED = {
  title: {
    en: 'This link is no longer valid',
    de: 'Dieser Link ist nicht mehr gültig',
    ar: 'لم يعد هذا الرابط صالحًا',
  },
  text: {
    en: 'If your address is not confirmed yet, you get a new link when you sign in.',
    de: 'Ist deine Adresse noch nicht bestätigt, bekommst du bei der Anmeldung einen neuen.',
    ar: 'إذا لم يُؤكَّد عنوانك بعد، فستحصل على رابط جديد عند تسجيل الدخول.',
  },
  leadsToLogin: true,
};

/** Mails a link that only the owner of the address can open. */
export function askForProof(call: OpenCall, user: Readonly<UserRecord>): void {
  const { state, push } = call;
  const { id, email } = user;
  for (const old of state.addressProofs.all().filter(({ expiry }) => expiry < unixNow()))
    state.addressProofs.delete(old.id);
  const open = state.addressProofs.all().filter((proof) => proof.user_id === id && proof.email === email);
  if (open.length >= MAX_OPEN_PROOFS) return;
  const secret = randomToken();
  state.addressProofs.put({ id: hashOf(secret), user_id: id, email, expiry: unixNow() + VALID_SECONDS });
  sendMail(call, user, 'email_validation', { LINK: `${push.address}${PROOF_PATH}${secret}` });
}

/** False when the link is old, used up, or meant an address that the account no longer has. */
function confirmAddress(state: State, secret: string): boolean {
  const proof = state.addressProofs.get(hashOf(secret));
  const user = state.users.get(proof?.user_id);
  if (!proof || !user || proof.expiry < unixNow() || proof.email !== user.email) return false;
  state.addressProofs.delete(proof.id);
  state.users.update(user, { email_validated: unixNow() });
  return true;
}

export async function answerProof(
  { state, store }: Api,
  { path, request, response }: RawRequest,
): Promise<void> {
  const isProved = confirmAddress(state, path.slice(PROOF_PATH.length));
  await store.flush();
  respondWithPage(request, response, isProved ? 200 : 410, isProved ? CONFIRMED : OUTDATED);
}
