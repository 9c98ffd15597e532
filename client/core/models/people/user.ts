/*
 * Holds one user as the models and screens know it, filled from a loosely typed server record.
 * deserialize overwrites the sent fields through the tolerant readers, so a value missing from a
 * later record becomes empty, false or null instead of keeping its former content. The names it
 * settles are what getPreferredName later puts in order. The typing indicator stands apart from
 * this data: a signal with a timer of its own, which deserialize does not touch.
 */
import type { UserJson } from '@base/protocol/people';
import { signal } from '@angular/core';
import { CompanySettings, UserStatus } from '../company/company';
import { SortingEnum } from '../sorting';
import { Permissions } from '../company/permissions';
import {
  flag,
  integer,
  integerOr,
  listOf,
  listOfValues,
  model,
  setting,
  text,
  timeOrNone,
  type Loose,
} from '../reading';
import { Role } from '../company/role';
import { deletedUserName } from '../shared-translate-service';

const TYPING_LASTS_MS = 6000;

/** A user, a chat's member, or the signed-in user. */
export class User {
  id = 0;
  mxId = '';
  registeredAt: Date | null = null;
  active: Date | null = null;
  deleted = false;
  deactivated: Date | null = null;
  email = '';
  readOnly = false;
  emailValidated: Date | null = null;
  firstName = '';
  lastName = '';
  /** first and last name; screens put the preferred order here */
  name = '';
  image = '';
  language = '';
  lastLogin: Date | null = null;
  joined: Date | null = null;
  notifications = false;
  online = false;
  publicKey = '';
  publicSigningKey = '';
  publicEncKeySignature = '';
  publicSigningKeyCASignature = '';
  quota: number | null = null;
  /** names the user on the push connection */
  socketId = '';
  status = '';
  userStatus: UserStatus | null = null;
  roles: Role[] = [];
  admin = false;
  companyId: number | null = null;
  manager = false;
  /** the key of a registration not yet finished */
  key = '';
  mayWrite = false;
  membershipRequested = false;
  membershipPending = false;
  isMember = false;
  groups: { id: number; name: string }[] = [];
  groupIds: number[] = [];
  tag = '';
  ldapLogin = false;
  settings: CompanySettings | null = null;
  permissions: Permissions | null = null;
  membershipExpiry: Date | null = null;
  allowsVoipCalls = false;
  totpActive = false;
  userSorting = SortingEnum.Firstlast;
  userDisplay = SortingEnum.Firstlast;

  // Private to the instance, so that storing or copying a user takes its data alone.
  readonly #typing = signal(false);
  #typingEnds?: ReturnType<typeof setTimeout>;

  get isTyping(): boolean {
    return this.#typing();
  }

  /** The indicator switches itself off unless the user goes on typing. */
  set isTyping(typing: boolean) {
    // The earlier timer has to go first, or it would end the new period too soon. Typing reported
    // at 0 ms and again at 4000 ms lasts until 10000 ms, not 6000.
    clearTimeout(this.#typingEnds);
    this.#typing.set(typing);
    if (typing) this.#typingEnds = setTimeout(() => this.#typing.set(false), TYPING_LASTS_MS);
  }

  deserialize(json: Loose<UserJson>): this {
    // Anything but a record leaves the user as it was and still returns it. A caller that reads a
    // missing user into a new one thus gets an empty user with id 0, not null.
    if (!json || typeof json !== 'object' || Array.isArray(json)) return this;
    this.id = integerOr(json.id, 0);
    this.mxId = text(json.mx_user_id);
    this.registeredAt = timeOrNone(json.registered_at);
    this.active = timeOrNone(json.active);
    this.deleted = flag(json.deleted);
    this.deactivated = timeOrNone(json.deactivated);
    this.email = text(json.email);
    this.readOnly = flag(json.read_only);
    this.emailValidated = timeOrNone(json.email_validated);
    // Both names must be sent as null to count as nameless. Names that are merely missing are
    // undefined, fail this strict comparison and become empty texts.
    const nameless = this.deleted || (json.first_name === null && json.last_name === null);
    this.firstName = nameless ? deletedUserName() : text(json.first_name);
    this.lastName = nameless ? '' : text(json.last_name);
    this.name = `${this.firstName} ${this.lastName}`;
    this.image = text(json.image);
    this.language = text(json.language);
    this.lastLogin = timeOrNone(json.last_login);
    this.joined = timeOrNone(json.time_joined);
    // Read with setting and not with flag, because the text "0" means off here and flag would take
    // it as on.
    this.notifications = setting(json.notifications);
    this.online = flag(json.online);
    this.publicKey = text(json.public_key);
    this.publicSigningKey = text(json.public_signing_key);
    this.publicEncKeySignature = text(json.public_key_signature);
    this.publicSigningKeyCASignature = text(json.public_key_ca_signature);
    // Unlike integerOr, integer keeps a sent 0, so a quota of 0 stays distinct from null, which
    // means that no number was sent.
    this.quota = integer(json.quota);
    this.socketId = text(json.socket_id);
    this.status = text(json.user_status?.name);
    this.userStatus = model(UserStatus, json.user_status);
    this.roles = listOf(Role, json.roles);
    this.admin = flag(json.admin);
    this.companyId = integer(json.companyId);
    this.manager = flag(json.manager);
    this.key = text(json.key?.key);
    this.mayWrite = flag(json.may_write);
    this.membershipRequested = flag(json.membership_requested);
    this.membershipPending = flag(json.membership_pending);
    // Derived from the two fields above, so it must follow them. A record that carries neither
    // flag counts as a member.
    this.isMember = !this.membershipPending && !this.membershipRequested;
    // Both lists are taken over without a copy, so they are the same arrays as in the record.
    this.groups = listOfValues(json.groups);
    this.groupIds = listOfValues(json.group_ids);
    this.tag = text(json.tag);
    this.ldapLogin = json.ldap_login === 1 || json.ldap_login === '1';
    this.settings = model(CompanySettings, json.settings);
    this.permissions = json.permissions ? new Permissions(json.permissions) : null;
    this.membershipExpiry = timeOrNone(json.membership_expiry);
    // A missing or null value means allowed; a sent 0, false, "0" or "false" still switches calls
    // off.
    this.allowsVoipCalls = setting(json.allows_voip_calls ?? true);
    this.totpActive = flag(json.totp_active);
    return this;
  }

  /**
   * A deleted user has an empty last name, so the order with the comma would begin with the comma;
   * such a user gets the plain form whatever order is asked for.
   */
  getPreferredName(order: SortingEnum): string {
    return order === SortingEnum.Firstlast || this.deleted
      ? `${this.firstName} ${this.lastName}`
      : `${this.lastName}, ${this.firstName}`;
  }
}
