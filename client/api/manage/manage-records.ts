import { AuditLogCategory } from '@base/protocol/companies';
import type { ChannelTypeEnum } from '@core/models/chats/chat';
import type { SortingEnum } from '@core/models/sorting';
import type { User } from '@core/models/people/user';
import type { ListSorting } from '@core/models/people/user-group';
import type { UserImportProblem } from '@core/models/people/user-import';
import type { ChannelChanges, MemberListing } from '../channels/channel-records';
export { AuditLogCategory } from '@base/protocol/companies';

/** For a filter, null is sent as such; what is left out is not sent. */
export interface ManagedUserListing {
  limit?: number;
  offset?: number;
  search?: string;
  sorting?: readonly SortingEnum[] | null;
  /** With "active" first, only people who can sign in are listed. */
  status?: readonly string[] | null;
  roleIds?: readonly number[] | null;
  /** Whether the membership ends some day. */
  expirySet?: boolean | null;
  groupIds?: readonly number[] | null;
  excludeUserIds?: readonly number[] | null;
  /** Whether the records bring the users' public keys. */
  withKey?: boolean;
  notMemberOfAnyGroup?: boolean;
}

export interface NamedValue {
  name: string;
  value: string;
}

/** A row of an import: what is stored of the person, and beside it what the list says. */
export interface ImportedUser {
  hash: string;
  firstName: string;
  lastName: string;
  email: string;
  tag: string;
  groups: readonly unknown[];
  attributes?: readonly NamedValue[];
  newFirstName?: string;
  newLastName?: string;
  newTag?: string;
  /** Names of contact groups. */
  newGroups?: readonly string[];
  newAttributes?: readonly NamedValue[];
}

export interface UserImport {
  companyId: number;
  roleId: number;
  limitGroupCommunication?: boolean;
}

export interface ImportedUsers {
  users: User[];
  problematic_users: UserImportProblem[];
  /** Names the import for `importStatus` while the server goes on with it. */
  async: string | null;
}

export interface ImportStatus {
  created: number;
  queued: number;
}

export interface MatchedUser {
  hash: string;
  user_id: number;
  first_name: string;
  last_name: string;
  tag: string;
  groups: { name: string }[];
  attributes: NamedValue[];
}

/** How an import's rows meet the users there are; `create` and `conflict` hold hashes of rows. */
export interface UserMatches {
  create: string[];
  update: MatchedUser[];
  conflict: string[];
  /** Users whom the list lacks. */
  delete: User[];
}

export interface GroupListing {
  search?: string | null;
  sorting?: readonly ListSorting[];
  limit?: number;
  offset?: number;
  /** Only groups that have a channel of their own, or only those without. */
  createChannels?: boolean | null;
  limitCommunication?: boolean | null;
}

export interface GroupData {
  name: string;
  description?: string;
  /** The group gets a channel of its own. */
  createChannel: boolean;
  limitCommunication: boolean;
}

export interface GroupMemberListing {
  search?: string | null;
  sorting?: readonly SortingEnum[] | null;
  limit?: number;
  offset?: number;
}

export interface GroupName {
  id: number;
  name: string;
}

export interface GroupsOfUsers {
  search?: string | null;
  sorting?: ListSorting | readonly ListSorting[];
  limit?: number;
  offset?: number;
}

export interface ManagedChannelListing {
  /** Not sent with `excludeIds`: one of the two says where a page begins. */
  offset?: number;
  limit?: number;
  search?: string | null;
  sorting?: readonly SortingEnum[] | null;
  visible?: boolean | null;
  types?: readonly ChannelTypeEnum[] | null;
  excludeIds?: readonly number[] | null;
}

export interface ManagedChannelChanges extends Omit<ChannelChanges, 'mxRoomIdentifier' | 'disclaimer'> {
  type?: ChannelTypeEnum | null;
}

export interface NewManagedChannel extends Omit<ManagedChannelChanges, 'showActivities' | 'messageTtl'> {
  name: string;
  type: ChannelTypeEnum;
  canLeave?: boolean | null;
}

export enum ManageChannelMembersFilter {
  /** Managers too. */
  Members = 'members',
  MembersOnly = 'members_only',
  MembershipRequested = 'membership_requested',
  MembershipPending = 'membership_pending',
  Managers = 'managers',
}

export interface ManagedChannelMembers extends Omit<MemberListing, 'filter' | 'fields' | 'sorting'> {
  filter?: ManageChannelMembersFilter | '' | null;
  sorting?: SortingEnum | readonly SortingEnum[] | null;
}

export enum AuditLogSorting {
  IdAsc = 'id_asc',
  IdDesc = 'id_desc',
  timeAsc = 'time_asc',
  timeDesc = 'time_desc',
}

export interface AuditLogPaging {
  from: Date;
  to: Date;
  categories: readonly AuditLogCategory[];
  sorting: readonly AuditLogSorting[];
  offset: number;
  limit: number;
}

export interface AuditLogEntry {
  id: number;
  action: string;
  action_params: string;
  old?: string;
  new?: string;
  ip_address?: string;
  category: AuditLogCategory;
  company_id: number | null;
  /** Unix seconds. */
  time: number;
  /** JSON text: first and last name and address of who did it. */
  user: string;
}
