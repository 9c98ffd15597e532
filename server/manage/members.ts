import { validateEmail } from '../../client/base/text/email-address';
import { ownerOfAddress } from '../auth/addresses';
import { handOnChannels, leaveCompany } from '../chats/membership';
import { requireDomain } from '../company/access';
import { join } from '../company/create';
import { tellCompanyChanged } from '../company/events';
import { hasPermission, isCurrent, type CompanyRecord, type MembershipRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import type { State } from '../kernel/state';
import { mayOpen } from '../people/authority';
import { createUser } from '../people/create';
import { memberFrom, type Member } from '../people/directory';
import { announceArrival, announceDeparture } from '../people/presence';
import type { UserRecord } from '../people/tables';
import { managedUserView } from '../people/views';
import { currentKey, inviteAccount } from '../registration/invitations';
import { requireMembershipOf } from './memberships';

// What administrators do to members, one by one or in an import. The caller has checked the right to do it.

type Company = Readonly<CompanyRecord>;

export interface NewMember {
  first_name: string;
  last_name: string;
  /** May be empty: the key then goes by letter. */
  email: string;
  role_ids: number[];
  tag?: string;
  read_only?: boolean;
}

export function requireMember(state: State, companyId: number, userId: number): Member {
  const membership = requireMembershipOf(state, companyId, userId);
  return memberFrom(state, membership) ?? refuse('invalid_value', 'There is no such member');
}

/** Prepares an account that waits for its registration key. It refuses before it changes anything. */
export function createMember(call: Call, company: Company, person: NewMember): Member {
  const { state } = call;
  const { first_name, last_name, role_ids, tag = '', read_only = false } = person;
  if (!company.settings['manual_account_creation'])
    refuse('no_manual_account_creation', 'This organisation does not create accounts by hand');
  requireNames(first_name, last_name);
  if (company.max_users && state.membershipsByCompany.count(company.id) >= company.max_users)
    refuse('userlimit_reached', 'The organisation is full');
  const address = person.email.trim() && requireInvitable(state, company, person.email);

  const user = createUser(state, {
    ...{ first_name, last_name, email: '', password: '', active: null, email_validated: null },
    language: String(company.settings['language'] ?? 'en'),
  });
  const membership = join(state, company.id, user.id, role_ids, { tag, read_only });
  sendKey(call, user, company.id, address);
  return memberFrom(state, membership)!;
}

export function requireNames(first_name: string, last_name: string): void {
  if (!first_name.trim() || !last_name.trim()) refuse('missing_values', 'A first and a last name are needed');
}

/** The address in its stored form. Somebody from another organisation may be invited, but nobody twice. */
export function requireInvitable(state: State, company: Company, email: string, inviteeId?: number): string {
  const address = email.trim().toLowerCase();
  if (!validateEmail(address)) refuse('email_not_valid', 'This is not an e-mail address');
  requireDomain(company, address);
  const owner = ownerOfAddress(state, address);
  const isMember =
    owner && state.membershipsByUser.get(owner.id).some((each) => each.company_id === company.id);
  if (isMember && owner.id !== inviteeId) refuse('email_address_in_use', 'A member has this address already');
  return address;
}

/** Makes a new key, and mails it if there is an address. The address of another account stays with that account. */
export function sendKey(call: Call, user: Readonly<UserRecord>, companyId: number, address: string): void {
  const { state } = call;
  const owner = ownerOfAddress(state, address);
  const email = !owner || owner.id === user.id ? address : '';
  state.users.update(user, { email });
  inviteAccount(call, { ...user, email: address }, companyId);
  state.activationKeys.update(state.activationKeys.get(user.id)!, { email });
}

/** The members' open clients learn at once of what they have gained or lost. */
export function changeMemberships(
  call: Call,
  members: readonly Member[],
  changes: Partial<Pick<MembershipRecord, 'role_ids' | 'membership_expiry' | 'deactivated'>>,
): void {
  for (const { membership } of members) {
    const wasCurrent = isCurrent(membership);
    const changed = call.state.memberships.update(membership, structuredClone(changes));
    if (wasCurrent && !isCurrent(changed)) announceDeparture(call, changed);
    if (!wasCurrent && isCurrent(changed)) announceArrival(call, changed.user_id);
    tellCompanyChanged(call, membership.company_id, [membership.user_id]);
  }
  handOnChannels(
    call,
    members.map(({ membership }) => membership),
  );
}

export function removeMember(call: Call, { user, membership }: Member): void {
  const { state } = call;
  leaveCompany(call, membership);
  if (!user.active && !state.membershipsByUser.count(user.id)) {
    state.activationKeys.delete(user.id);
    state.users.update(user, { deleted: unixNow() });
  }
  tellCompanyChanged(call, membership.company_id, [user.id]);
}

/** A member as administrators see them, with the key of an unfinished registration for those who may hand it out. */
export function memberView(call: Call, member: Member, options: { keys?: boolean } = {}) {
  const { user, membership } = member;
  const showsKey =
    !user.active &&
    hasPermission(call.state, call.user.id, membership.company_id, 'admin_add_users') &&
    mayOpen(call, member);
  return {
    ...managedUserView(call, member, options),
    key: showsKey ? { key: currentKey(call, user, membership.company_id) } : null,
  };
}
