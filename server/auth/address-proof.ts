import type { Api } from '../kernel/http';
import type { RawRequest } from '../kernel/domain';
import type { OpenCall } from '../kernel/path';
import { sendMail } from '../mails/send-mail';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import { hashOf } from '../kernel/session';
import type { State } from '../kernel/state';
import { respondWithPage } from '../kernel/small-page';
import type { UserRecord } from '../people/tables';
import { ownView } from '../people/views';

export const PROOF_PATH = '/confirm-address/';
const VALID_SECONDS = 24 * 3600;
export const FORMER_ADDRESS_DAYS = 14;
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

/** Mails a link that only the owner of the address can open. False when that has been asked for too often. */
export function askForProof(call: OpenCall, user: Readonly<UserRecord>, email = user.email): boolean {
  const { state, push } = call;
  for (const old of state.addressProofs.all().filter(({ expiry }) => expiry < unixNow()))
    state.addressProofs.delete(old.id);
  // Whoever asks for the present address may be a stranger, and must not keep the user from a new one.
  const isNew = email !== user.email;
  const open = state.addressProofs.filter(
    (proof) => proof.user_id === user.id && (proof.email !== user.email) === isNew,
  );
  if (open.length >= MAX_OPEN_PROOFS) return false;
  const secret = randomToken();
  const expiry = unixNow() + VALID_SECONDS;
  state.addressProofs.put({ id: hashOf(secret), user_id: user.id, email, expiry });
  const values = { LINK: `${push.address}${PROOF_PATH}${secret}` };
  sendMail(call, { ...user, email }, 'email_validation', values);
  return true;
}

const formerAddressOf = ({ former_email }: Readonly<UserRecord>): string | undefined =>
  former_email && former_email.expiry > unixNow() ? former_email.address : undefined;

/** Whoever has this address, or had it until lately: a borrowed session must not be enough to take their account away. */
export const ownerOfAddress = (state: State, address: string): Readonly<UserRecord> | undefined =>
  state.usersByEmail.first(address) ?? state.users.find((user) => formerAddressOf(user) === address);

/** False when the link is old, used up, or meant an address that the user no longer wants or cannot have. */
function confirmAddress({ state, push }: Api, secret: string): boolean {
  const proof = state.addressProofs.get(hashOf(secret));
  const user = state.users.get(proof?.user_id);
  if (!proof || !user || proof.expiry < unixNow()) return false;
  const isNew = proof.email === user.new_email && !state.usersByEmail.first(proof.email);
  if (!isNew && proof.email !== user.email) return false;
  state.addressProofs.delete(proof.id);
  const changes = { email: proof.email, email_validated: unixNow() };
  // A second change within that time must not take the first address its right.
  const former_email =
    formerAddressOf(user) === undefined
      ? { address: user.email, expiry: unixNow() + FORMER_ADDRESS_DAYS * 24 * 3600 }
      : user.former_email;
  state.users.update(user, isNew ? { ...changes, new_email: null, former_email } : changes);
  const object = ownView({ state, push }, user);
  push.notify([user.id], 'object_change', { event: 'userinfo', type: 'user', object, time: unixNow() });
  return true;
}

export async function answerProof(api: Api, { path, request, response }: RawRequest): Promise<void> {
  const isProved = confirmAddress(api, path.slice(PROOF_PATH.length));
  await api.store.flush();
  respondWithPage(request, response, isProved ? 200 : 410, isProved ? CONFIRMED : OUTDATED);
}
