import type { UserGroupJson } from '@base/protocol/people';
import { flag, integerOr, listOf, setting, text, type Loose } from '../reading';
import { User } from './user';

export enum ListSorting {
  IdAsc = 'id_asc',
  IdDesc = 'id_desc',
  NameAsc = 'name_asc',
  NameDesc = 'name_desc',
}

export class UserGroup {
  id = 0;
  name = '';
  description = '';
  count = 0;
  members: User[] = [];
  companyId: number | null = null;
  /** the group has a channel of its own */
  createChannel = false;
  /** members reach only the groups in `selectedUserGroups` */
  limitCommunication = false;
  selectedUserGroups: UserGroup[] = [];
  /** from a directory server */
  ldapGroup = false;

  deserialize(json: Loose<UserGroupJson>): this {
    this.id = integerOr(json.id, 0);
    this.name = text(json.name);
    this.description = text(json.description);
    this.members = listOf(User, json.members);
    this.count = json.count ? integerOr(json.count, 0) : this.members.length;
    this.companyId = integerOr(json.company, null);
    this.createChannel = setting(json.create_channel);
    this.limitCommunication = setting(json.limit_communication);
    this.selectedUserGroups = listOf(UserGroup, json.limit_communication_groups);
    this.ldapGroup = flag(json.ldap_group);
    return this;
  }
}
