import { unixNow } from '../kernel/clock';
import type { Call, OpenCall } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { hashOf } from '../kernel/session';
import type { State } from '../kernel/state';
import { sendMail } from '../mails/send-mail';
import { randomToken } from '../people/create';
import type { UserRecord, WayBackRecord } from '../people/tables';
import { ownView } from '../people/views';
import { endAllSessions, endOpenLogins, replacePassword } from './end-logins';

// To whom an address belongs, and who gets an account back.

type User = Readonly<UserRecord>;
type WayBack = Readonly<WayBackRecord>;
type Mailer = Pick<OpenCall, 'state' | 'push' | 'mail'>;

export const PROOF_PATH = '/confirm-address/';
export const WAY_BACK_PATH = '/this-was-not-me/';
const DAY = 24 * 3600;
const WAY_BACK_DAYS = 14;
/** Anybody can ask for one more, so there must be an end to the mails and to the records. */
const MAX_OPEN_PROOFS = 10;

/** Whoever has this address, or had it until lately and may still come back to it. */
export function ownerOfAddress(state: State, address: string): User | undefined {
  const way = state.waysBack.find((one) => one.email === address && isOpen(state, one));
  return state.users.get(way?.user_id) ?? state.usersByEmail.first(address);
}

const isOpen = (state: State, { expiry, user_id }: WayBack): boolean =>
  expiry > unixNow() && state.users.get(user_id)?.deleted === null;

/** A prepared account has no password to ask for, so its address counts as free. */
export function isFreeAddress(state: State, address: string, claimant?: User): boolean {
  const owner = ownerOfAddress(state, address);
  return !owner?.active || owner === claimant;
}

function requireFreeAddress(state: State, address: string, claimant?: User): void {
  if (!isFreeAddress(state, address, claimant))
    refuse('email_address_in_use', 'This address belongs to another account');
}

/** A prepared account gives way, and keeps its key: else any organisation could bar an address by inviting it. */
export function claimAddress(state: State, address: string, claimant?: User): void {
  requireFreeAddress(state, address, claimant);
  const prepared = state.usersByEmail.first(address);
  if (!prepared || prepared === claimant) return;
  state.users.update(prepared, { email: '' });
  const record = state.activationKeys.get(prepared.id);
  if (record) state.activationKeys.update(record, { email: '' });
}

/** The account that a mail to this address may open. */
export function readerOf(state: State, address: string): User | undefined {
  const user = state.usersByEmail.first(address);
  // Who never confirmed their address and asks for another has mistyped it: a stranger reads the mail.
  const isMistyped =
    user && !user.email_validated && openProofs(state, user).some(({ email }) => email === user.new_email);
  return isMistyped ? undefined : user;
}

/** The present address holds until the new one is confirmed: a typing error must not lock anybody out. */
export function askForAddress(call: Call, address: string): void {
  const { state, user } = call;
  requireFreeAddress(state, address, user);
  const isNew = address !== user.email;
  if (isNew && !askForProof(call, user, address))
    refuse('limit_reached', 'Too many addresses are waiting for their proof');
  state.users.update(user, { new_email: isNew ? address : null });
}

/** Mails a link that only the owner of the address can open. False when that has been asked for too often. */
export function askForProof(call: Mailer, user: User, email = user.email): boolean {
  const { state, push } = call;
  for (const old of state.addressProofs.all().filter(({ expiry }) => expiry < unixNow()))
    state.addressProofs.delete(old.id);
  // Whoever asks for the present address may be a stranger, and must not keep the user from a new one.
  const isOfKind = (proof: { email: string }) => (proof.email === user.email) === (email === user.email);
  if (openProofs(state, user).filter(isOfKind).length >= MAX_OPEN_PROOFS) return false;
  const secret = randomToken();
  state.addressProofs.put({ id: hashOf(secret), user_id: user.id, email, expiry: unixNow() + DAY });
  sendMail(call, { ...user, email }, 'email_validation', { LINK: `${push.address}${PROOF_PATH}${secret}` });
  return true;
}

const openProofs = (state: State, user: User) =>
  state.addressProofs.filter(({ user_id, expiry }) => user_id === user.id && expiry >= unixNow());

/** What this link confirms, unless it is old or means an address that the user no longer wants or cannot have. */
export function findProof(state: State, secret: string): { user: User; email: string } | undefined {
  const { user_id, email = '', expiry = 0 } = state.addressProofs.get(hashOf(secret)) ?? {};
  const user = state.users.get(user_id);
  const isWanted =
    email === user?.email
      ? readerOf(state, email) === user
      : email === user?.new_email && isFreeAddress(state, email, user);
  return user && isWanted && expiry >= unixNow() ? { user, email } : undefined;
}

export function confirmAddress(call: Mailer, secret: string): boolean {
  const { state, push } = call;
  const { user, email } = findProof(state, secret) ?? {};
  if (!user || !email) return false;
  if (email !== user.email) {
    claimAddress(state, email, user);
    if (user.email_validated) mailWayBack(call, user);
    endOpenLogins(call, user);
    state.users.update(user, { email, new_email: null });
  }
  state.users.update(user, { email_validated: unixNow() });
  const object = ownView({ state, push }, user);
  push.notify([user.id], 'object_change', { event: 'userinfo', type: 'user', object, time: unixNow() });
  return true;
}

/** A borrowed session must not be enough to take an account away, whatever is changed with it. */
function mailWayBack({ state, push, mail }: Mailer, user: User): void {
  for (const { id } of state.waysBack.filter(({ expiry }) => expiry <= unixNow())) state.waysBack.delete(id);
  const secret = randomToken();
  const expiry = unixNow() + WAY_BACK_DAYS * DAY;
  state.waysBack.add({ secret_hash: hashOf(secret), user_id: user.id, email: user.email, expiry });
  // No template: whoever words mails must not be able to keep this from the owner.
  mail(
    user.email,
    `Your account has another e-mail address now. If you did not change it, take the account back within ${WAY_BACK_DAYS} days.\nThis was not me: ${push.address}${WAY_BACK_PATH}${secret}`,
  );
}

export const findWayBack = (state: State, secret: string): WayBack | undefined =>
  state.waysBack.find((way) => way.secret_hash === hashOf(secret) && isOpen(state, way));

/** Gives the account back to whoever had the address, with no password until they choose one. */
export function comeBack(call: Mailer, secret: string): User | undefined {
  const { state } = call;
  const way = findWayBack(state, secret);
  const user = state.users.get(way?.user_id);
  if (!way || !user) return undefined;
  // Whoever replaced this address may have been mailed a way back as well.
  for (const { id, user_id } of state.waysBack.all())
    if (user_id === user.id && id > way.id) state.waysBack.delete(id);
  claimAddress(state, way.email, user);
  state.users.update(user, { email: way.email, email_validated: unixNow() });
  replacePassword(call, user, '');
  endAllSessions(call, user);
  return user;
}
