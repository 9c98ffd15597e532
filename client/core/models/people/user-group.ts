/*
 * Reads a user group with its members and the groups they may reach. The inherited `deserialize`
 * fills the mapped fields, then the override derives the count and reads the selected groups as
 * further `UserGroup` models.
 */
import type { UserGroupJson } from '@base/protocol/people';
import {
  flag,
  integerOr,
  integerOrNone,
  integerOrZero,
  listOf,
  modelOf,
  setting,
  text,
  type Loose,
} from '../reading';
import { User } from './user';

export enum ListSorting {
  IdAsc = 'id_asc',
  IdDesc = 'id_desc',
  NameAsc = 'name_asc',
  NameDesc = 'name_desc',
}

export class UserGroup extends modelOf<UserGroupJson>()({
  id: integerOrZero,
  name: text,
  description: text,
  members: (sent) => listOf(User, sent),
  companyId: ['company', integerOrNone],
  /** the group has a channel of its own */
  createChannel: setting,
  /** members reach only the groups in `selectedUserGroups` */
  limitCommunication: setting,
  /** from a directory server */
  ldapGroup: flag,
}) {
  count = 0;
  selectedUserGroups: UserGroup[] = [];

  override deserialize(json: Loose<UserGroupJson>): this {
    super.deserialize(json);
    // Needs `members` from the call above: three members without a sent count give 3, while a sent
    // '10' wins.
    this.count = integerOr(json.count, this.members.length);
    this.selectedUserGroups = listOf(UserGroup, json.limit_communication_groups);
    return this;
  }
}
