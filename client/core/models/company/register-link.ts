import type { RegisterLinkJson } from '@base/protocol/companies';
import { Company } from './company';
import { integerOrZero, modelOf, text, time, timeOrNone } from '../reading';
import { Role } from './role';
import { User } from '../people/user';

/** An invitation link with which people register into an organisation. */
export class RegisterLink extends modelOf<RegisterLinkJson>()({
  id: integerOrZero,
  /** by which the server knows the link */
  key: text,
  company: (sent) => new Company().deserialize(sent),
  companyId: integerOrZero,
  companyMembershipExpiry: timeOrNone,
  deleted: timeOrNone,
  invitedUser: ['user', (sent) => new User().deserialize(sent)],
  inviter: ['user', (sent) => new User().deserialize(sent)],
  role: (sent) => new Role().deserialize(sent),
  roleId: integerOrZero,
  time,
  userId: integerOrZero,
  lastUsage: timeOrNone,
  usage: integerOrZero,
  expiry: timeOrNone,
}) {}
