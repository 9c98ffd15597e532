/*
 * Answers the calls with which people register: three checks and one activation. An activation
 * starts from a link or a key and ends in an open account or, for somebody who has one already, in
 * a new or longer membership. The slow password work comes first; then the invitation is looked up
 * once more and used without another wait in between, so that two calls at once cannot both take
 * its last use.
 */
import { validateEmail } from '../../client/base/text/email-address';
import { askForProof, claimAddress, isFreeAddress } from '../auth/addresses';
import { hashNewPassword } from '../auth/passwords';
import { checkPassword } from '../auth/sign-in';
import { hasDomainRule, requireDomain } from '../company/access';
import { join } from '../company/create';
import { tellCompanyChanged } from '../company/events';
import { membershipOf, type CompanyRecord, type MembershipRecord } from '../company/tables';
import { unixNow } from '../kernel/clock';
import { integer, optional, shortText, text, type Values } from '../kernel/fields';
import { openPath, type OpenCall } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { findSession } from '../kernel/session';
import type { State } from '../kernel/state';
import { setGroupsOf } from '../manage/groups';
import { createUser } from '../people/create';
import { announceArrival } from '../people/presence';
import type { UserRecord } from '../people/tables';
import { endKey, requireKey, requireLink, type Invitation, type LinkInvitation } from './invitations';
import { joinCompanyChannels } from '../chats/membership';

type Company = Readonly<CompanyRecord>;
type User = Readonly<UserRecord>;

/** Whoever holds an invitation is no member yet, and learns only what registering takes. */
const companyView = ({ id, name, domains, settings }: Company) => ({
  id,
  name,
  domains,
  settings: {
    email_validation: settings['email_validation'],
    password_restrictions: settings['password_restrictions'],
    company_domains_act_as_whitelist_for_emailaddress: hasDomainRule(settings),
  },
});

/**
 * A user who is missing altogether is answered like a deleted one, with the present time as the
 * time of deletion.
 */
const nameView = (user: User | undefined) =>
  user && !user.deleted
    ? { id: user.id, first_name: user.first_name, last_name: user.last_name }
    : { deleted: unixNow() };

openPath('/register/check_register_token', { token: shortText }, ({ state }, { token }) => {
  const { link, company } = requireLink(state, token);
  // The role is there: requireLink has refused any link whose role is gone.
  const { id, name, editable } = state.roles.get(link.role_id)!;
  const user = nameView(state.users.get(link.user_id));
  return { token: { company: companyView(company), role: { id, name, editable }, user } };
});

openPath('/register/check', { key: shortText }, ({ state }, { key }) => {
  const { prepared, company } = requireKey(state, key);
  return { account: { company: [companyView(company)], user: nameView(prepared) } };
});

openPath('/register/check_email', { email: shortText }, ({ state }, { email }) => ({
  status: isFreeAddress(state, requireAddress(email)),
}));

/**
 * Every field is optional because one call serves links and keys, new and existing accounts. What
 * a case needs is checked where it is used.
 */
const activation = {
  token: optional(shortText),
  key: optional(shortText),
  email: optional(shortText),
  first_name: optional(shortText),
  last_name: optional(shortText),
  password: optional(text),
  password_repeat: optional(text),
  user_id: optional(integer),
  device_id: optional(text),
  client_key: optional(text),
};
type Form = Values<typeof activation>;

openPath('/register/activate', activation, async (call, form) => {
  const { state } = call;
  // Passwords take a moment, in which somebody else may use the invitation up: it is looked up again afterwards.
  const invitation = () => (form.key ? requireKey(state, form.key) : requireLink(state, form.token));
  // This first lookup refuses a bad invitation before any password is hashed.
  const { company } = invitation();
  if (form.password !== form.password_repeat) refuse('invalid_value', 'The passwords differ');
  // A user id means that an existing account joins; without one, an account is opened.
  if (form.user_id) {
    const user = await identify(call, form);
    addMembership(call, invitation(), user);
    joinCompanyChannels(call, company.id, user.id);
    // Comes after the membership is stored, since the colleagues to be told are found through it.
    // Somebody who joins with an existing account may be online already.
    announceArrival(call, user.id);
    tellCompanyChanged(call, company.id, [user.id]);
  } else {
    const password = await hashNewPassword(form.password ?? '', [company]);
    const user = openAccount(call, invitation(), form, password);
    joinCompanyChannels(call, company.id, user.id);
  }
  return { success: true };
});

/** An existing account is proved by its password, or else by its session. */
async function identify(call: OpenCall, form: Form): Promise<User> {
  // Only a password that was left out leads to the session; an empty one is still checked as a
  // password.
  const user =
    form.password === undefined
      ? findSession(call.state, form.client_key, form.device_id)?.user
      : await checkPassword(call, form.email ?? '', form.password);
  // A valid login is not enough: it has to belong to the very account that the form names.
  return user && user.id === form.user_id ? user : refuse('no_permission', 'This is not your account');
}

function openAccount(call: OpenCall, invitation: Invitation, form: Form, password: string): User {
  const { state } = call;
  const { company } = invitation;
  const email = requireAddress(form.email ?? '');
  requireDomain(company, email);
  let user: User;
  if ('link' in invitation) {
    const [first_name, last_name] = [form.first_name?.trim(), form.last_name?.trim()];
    if (!first_name || !last_name) refuse('missing_values', 'A first and a last name are needed');
    // Names, room and address are checked before createUser, so that a refusal leaves no account
    // without a membership behind.
    requireRoom(state, company);
    claimAddress(state, email);
    const language = String(company.settings['language'] ?? 'en');
    user = createUser(state, { first_name, last_name, email, password, language, email_validated: null });
    joinByLink(state, invitation, user);
  } else {
    // No room is required here: the prepared account has a membership already, and that counts as
    // a place.
    const { prepared } = invitation;
    claimAddress(state, email);
    // The key proves no address: administrators can read it, whichever address they had it sent to.
    user = state.users.update(prepared, { email, password, active: unixNow(), email_validated: null });
    endKey(state, user.id);
  }
  // A proof is asked for unless the setting says "deactivated", so also where it is not set.
  if (company.settings['email_validation'] !== 'deactivated') askForProof(call, user);
  return user;
}

/** Lets an existing account join the organisation, or stay longer. */
function addMembership(call: OpenCall, invitation: Invitation, user: User): void {
  const { state } = call;
  const { company } = invitation;
  requireDomain(company, user.email);
  // Looks at expired memberships too, so that an invitation cannot undo what an administrator has
  // deactivated.
  if (placesIn(state, company, user).some(({ deactivated }) => deactivated))
    refuse('no_permission', 'Only an administrator can reactivate your membership');
  const current = membershipOf(state, user.id, company.id);
  const membership_expiry =
    'link' in invitation
      ? invitation.link.company_membership_expiry
      : invitation.membership.membership_expiry;
  // Null means without end. If the membership ends at 1000, an invitation until 1000 is refused,
  // while one until 2000 or without end prolongs it. A membership without end cannot be prolonged.
  if (current && (membership_expiry ?? Infinity) <= (current.membership_expiry ?? Infinity))
    refuse('already_member_of_company', 'You are a member already');
  // A prepared account has taken its place already.
  if (!current && 'link' in invitation) requireRoom(state, company);

  // Only the end moves; the member keeps their roles, whatever role the link carries.
  if (current) state.memberships.update(current, { membership_expiry });
  else
    for (const former of placesIn(state, company, user)) {
      // The groups are cleared while the membership still exists, then the old record makes way
      // for the new one.
      setGroupsOf(call, former, []);
      state.memberships.delete(former.id);
    }

  if ('link' in invitation) {
    // Somebody who only stays longer uses the link up just as a newcomer does.
    if (current) countUse(state, invitation, user);
    else joinByLink(state, invitation, user);
    return;
  }
  const { prepared, membership } = invitation;
  // The groups' channels pass from the prepared account to the user.
  const { group_ids } = membership;
  // Has to come before the membership changes hands, while it still names the prepared account;
  // the groups were noted above for that reason.
  setGroupsOf(call, membership, []);
  // A current member keeps their own membership and the prepared one goes. Otherwise the prepared
  // membership itself, with its roles, is handed to the user.
  if (current) state.memberships.delete(membership.id);
  else setGroupsOf(call, state.memberships.update(membership, { user_id: user.id }), group_ids);
  endKey(state, prepared.id);
  // The prepared account may still hold a place in another organisation, and is marked deleted
  // only when none is left.
  if (!state.membershipsByUser.get(prepared.id).length) state.users.update(prepared, { deleted: unixNow() });
}

/** Also a membership that has expired. */
const placesIn = (state: State, company: Company, user: User): Readonly<MembershipRecord>[] =>
  state.membershipsByUser.get(user.id).filter(({ company_id }) => company_id === company.id);

function joinByLink(state: State, invitation: LinkInvitation, user: User): void {
  const { company_id, role_id, company_membership_expiry } = invitation.link;
  join(state, company_id, user.id, [role_id], { membership_expiry: company_membership_expiry });
  countUse(state, invitation, user);
}

function countUse(state: State, { link }: LinkInvitation, user: User): void {
  // The usage grows each time, but the set lists a person once: somebody who joins and later
  // prolongs adds 2 to the usage and one id.
  state.registerLinks.update(link, {
    usage: link.usage + 1,
    last_usage: unixNow(),
    registered_user_ids: [...new Set([...link.registered_user_ids, user.id])],
  });
}

function requireAddress(email: string): string {
  const address = email.trim().toLowerCase();
  return validateEmail(address) ? address : refuse('invalid_email', 'This is not an e-mail address');
}

function requireRoom(state: State, { id, max_users }: Company): void {
  const members = state.membershipsByCompany
    .get(id)
    .filter(({ user_id }) => membershipOf(state, user_id, id) && !state.users.get(user_id)?.deleted);
  // With a limit of 10, the tenth member still gets in and the eleventh is refused. A limit of 0
  // or null means none.
  if (max_users && members.length >= max_users) refuse('userlimit_reached', 'The organisation is full');
}
