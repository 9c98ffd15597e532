/*
 * Makes and checks two kinds of invitation: a link that can serve many people, and a key that
 * opens one prepared account. A key is stored twice, sealed so that it can be shown again and
 * hashed so that it can be found when somebody presents it. requireLink and requireKey turn what a
 * visitor sends into an Invitation or refuse, and they tell an unknown token from one that is
 * spent.
 */
import { membershipOf, type CompanyRecord, type MembershipRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { OpenCall } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { hashOf } from '../kernel/session';
import type { State } from '../kernel/state';
import { sendMail } from '../mails/send-mail';
import { mayGrant } from '../people/authority';
import { randomToken } from '../people/create';
import type { RegisterLinkRecord, UserRecord } from '../people/tables';

const KEY_LENGTH = 29;
const KEY_VALID_SECONDS = 30 * 24 * 3600;

/** A link that anybody may use. */
export interface LinkInvitation {
  company: Readonly<CompanyRecord>;
  link: Readonly<RegisterLinkRecord>;
}

/** An account that waits for one person. */
export interface KeyInvitation {
  company: Readonly<CompanyRecord>;
  prepared: Readonly<UserRecord>;
  membership: Readonly<MembershipRecord>;
}

type KeyKeeper = Pick<OpenCall, 'state' | 'keys'>;

export type Invitation = LinkInvitation | KeyInvitation;

export const registrationAddress = (serverAddress: string, token: string): string =>
  `${serverAddress}/#/register/${token}`;

/** Mails a member whose account is not active yet the key that opens it, and returns the key. */
export function inviteAccount(
  call: Pick<OpenCall, 'state' | 'keys' | 'push' | 'mail'>,
  user: Readonly<UserRecord>,
  company_id: number,
): string {
  // The key is made and stored before the address is looked at, so an account without one still
  // gets a key that the caller can pass on.
  const key = newKey(call, user, company_id);
  if (!user.email) return key;
  const values = { KEY: key, LINK: registrationAddress(call.push.address, key) };
  sendMail(call, user, 'send_register_key', values, company_id);
  return key;
}

/** The key that opens a prepared account now: one that has run out is replaced. */
export function currentKey(call: KeyKeeper, user: Readonly<UserRecord>, companyId: number): string {
  const record = call.state.activationKeys.get(user.id);
  // A key ended by endKey has expiry 0 and fails this test, so its emptied seal is never opened.
  const key = record && record.expiry >= unixNow() ? call.keys.unseal(record.sealed_key) : undefined;
  return key ?? newKey(call, user, companyId);
}

function newKey({ state, keys }: KeyKeeper, { id, email }: Readonly<UserRecord>, company_id: number): string {
  const key = randomToken(KEY_LENGTH);
  const expiry = unixNow() + KEY_VALID_SECONDS;
  // The record is filed under the user's id and keeps the address of this moment: requireKey
  // refuses the key once the account's address differs.
  state.activationKeys.put({
    id,
    sealed_key: keys.seal(key),
    key_hash: hashOf(key),
    company_id,
    email,
    expiry,
  });
  return key;
}

/** Its hash stays, so that whoever tries the key again learns that it was the right one. */
export function endKey({ activationKeys }: State, userId: number): void {
  activationKeys.update(activationKeys.get(userId)!, { sealed_key: '', expiry: 0 });
}

export function isUsable(state: State, link: Readonly<RegisterLinkRecord>): boolean {
  const now = unixNow();
  // A limit that is null counts as infinite. With a count of 3, a usage of 2 passes and a usage of
  // 3 does not; an expiry equal to now has ended.
  return (
    (link.expiry ?? Infinity) > now &&
    (link.company_membership_expiry ?? Infinity) > now &&
    link.usage < (link.count ?? Infinity) &&
    state.companies.get(link.company_id)?.deleted === null &&
    mayStillInvite(state, link)
  );
}

/** Whoever made a link knows it. Into the administration it leads only as long as they are in it themselves. */
function mayStillInvite(
  state: State,
  { user_id, company_id, role_id }: Readonly<RegisterLinkRecord>,
): boolean {
  const role = state.roles.get(role_id);
  const isAdministrative = role?.permissions.some((name) => name.startsWith('admin_'));
  // A link whose role no longer exists is unusable, whoever made it.
  return !!role && (!isAdministrative || mayGrant({ state, user: { id: user_id } }, company_id, role_id));
}

export function requireLink(state: State, token: string | undefined): LinkInvitation {
  const link = state.registerLinks.find(({ key }) => key === token);
  if (!link) return refuse('invalid_token', 'This registration link is not valid');
  if (!isUsable(state, link))
    return refuse('expired_token', 'This registration link is used up, or has ended');
  return { link, company: state.companies.get(link.company_id)! };
}

export function requireKey(state: State, key: string): KeyInvitation {
  const record = state.activationKeysByHash.first(hashOf(key));
  if (!record) return refuse('invalid_token', 'This activation key is not valid');
  const prepared = state.users.get(record.id);
  const membership = membershipOf(state, record.id, record.company_id);
  // An account that is active already does not wait any more, so a key cannot open it a second
  // time.
  const isWaiting = prepared && !prepared.active && !prepared.deleted && !prepared.deactivated;
  if (!membership || !isWaiting || record.expiry < unixNow() || record.email !== prepared.email)
    return refuse('expired_token', 'This activation key has been used, or has ended');
  return { prepared, membership, company: state.companies.get(record.company_id)! };
}
