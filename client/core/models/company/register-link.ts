import type { RegisterLinkJson } from '@base/protocol/companies';
import { Company } from './company';
import { integerOr, text, time, timeOrNone, type Loose } from '../reading';
import { Role } from './role';
import { User } from '../people/user';

/** An invitation link with which people register into an organisation. */
export class RegisterLink {
  id = 0;
  /** by which the server knows the link */
  key = '';
  company = new Company();
  companyId = 0;
  companyMembershipExpiry: Date | null = null;
  deleted: Date | null = null;
  invitedUser = new User();
  inviter = new User();
  role = new Role();
  roleId = 0;
  time = new Date(NaN);
  userId = 0;
  lastUsage: Date | null = null;
  usage = 0;
  expiry: Date | null = null;

  deserialize(json: Loose<RegisterLinkJson>): this {
    this.id = integerOr(json.id, 0);
    this.key = text(json.key);
    this.company = new Company().deserialize(json.company);
    this.companyId = integerOr(json.company_id, 0);
    this.companyMembershipExpiry = timeOrNone(json.company_membership_expiry);
    this.deleted = timeOrNone(json.deleted);
    this.invitedUser = new User().deserialize(json.user);
    this.inviter = new User().deserialize(json.user);
    this.role = new Role().deserialize(json.role);
    this.roleId = integerOr(json.role_id, 0);
    this.time = time(json.time);
    this.userId = integerOr(json.user_id, 0);
    this.lastUsage = timeOrNone(json.last_usage);
    this.usage = integerOr(json.usage, 0);
    this.expiry = timeOrNone(json.expiry);
    return this;
  }
}
