/*
 * Sends an administrator's requests about users, groups and attributes to the server's /manage
 * calls and turns the answers into models. A method builds the form fields, with lists encoded as
 * JSON, and gives the inherited call a reader for the payload: success or done for plain changes,
 * group or attribute where a record comes back, listOf for lists. Work on single accounts that
 * UsersService already does is handed on to it. The class itself keeps no records between calls,
 * so callers have to work from the results.
 */
import { inject } from '@angular/core';
import { Permissions } from '@core/models/company/permissions';
import { listOf, listOfValues, model, type Json } from '@core/models/reading';
import { User } from '@core/models/people/user';
import { CompanyUserAttribute, UserAttributeValue } from '@core/models/people/user-attribute';
import { ListSorting, UserGroup } from '@core/models/people/user-group';
import { UserImportProblem } from '@core/models/people/user-import';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, RetryStrategy } from '@core/request/base-api.service';
import { json, jsonUnlessAbsent } from '@core/request/form';
import type { Observable } from 'rxjs';
import type {
  GroupData,
  GroupListing,
  GroupMemberListing,
  GroupName,
  GroupsOfUsers,
  ImportStatus,
  ImportedUser,
  ImportedUsers,
  ManagedUserListing,
  MatchedUser,
  NamedValue,
  UserImport,
  UserMatches,
} from './manage-records';
import type { Page } from '../page';
import { done, holds, success } from '../success';
import { UsersService } from '../users/users.service';

/**
 * Given to the matching call alone; the other calls in this class set no timeout of their own.
 */
const MATCHING_TIMEOUT = 30_000;

/**
 * For answers that carry one group. An answer without it fails the call instead of giving the
 * caller an undefined group.
 */
const group = (payload: Json) => required(model(UserGroup, payload.group));
const attribute = (payload: Json) => required(model(CompanyUserAttribute, payload.company_user_attribute));

/** What an administrator does to an organisation's users, their groups and their attributes. */
export abstract class ManagePeople extends BaseApiService {
  private readonly users = inject(UsersService);

  // Users' own service has these; they stand here for those who administer.
  readonly createUser: UsersService['create'] = (user) => this.users.create(user);
  /**
   * Spreading the arguments passes optional ones on too, and the type taken from UsersService
   * keeps both signatures the same. These are fields, not methods, so a subclass cannot reach them
   * through super.
   */
  readonly editUser: UsersService['editUser'] = (...of) => this.users.editUser(...of);
  readonly deleteFromCompany: UsersService['deleteFromCompany'] = (...of) =>
    this.users.deleteFromCompany(...of);
  readonly promote: UsersService['promote'] = (...of) => this.users.promote(...of);
  readonly demote: UsersService['demote'] = (...of) => this.users.demote(...of);
  readonly setReadOnly: UsersService['setReadOnly'] = (...of) => this.users.setReadOnly(...of);
  readonly promoteToAdmin: UsersService['promoteToAdmin'] = (userId) => this.users.promoteToAdmin(userId);
  readonly demoteToAdmin: UsersService['demoteToAdmin'] = (userId) => this.users.demoteToAdmin(userId);
  readonly getUserDevices: UsersService['getUserDevices'] = (...of) => this.users.getUserDevices(...of);
  readonly removeUserDevice: UsersService['removeUserDevice'] = (...of) => this.users.removeUserDevice(...of);
  readonly removeAllDevices: UsersService['removeAllDevices'] = (...of) => this.users.removeAllDevices(...of);

  /**
   * Reads one page of an organisation's users. Without a limit it asks for 1000. The empty search
   * and the false notMemberOfAnyGroup are filled in as defaults, while the list filters go through
   * jsonUnlessAbsent because they may be missing.
   */
  listUsers(companyId: number, options: ManagedUserListing = {}): Observable<Page<User> | ApiError> {
    const { limit = 1000, offset, search = '', status, withKey, notMemberOfAnyGroup = false } = options;
    return this.call(
      '/manage/list_users',
      {
        company_id: companyId,
        limit,
        offset,
        search,
        sorting: jsonUnlessAbsent(options.sorting),
        status: jsonUnlessAbsent(status),
        roles: jsonUnlessAbsent(options.roleIds),
        expiry_set: jsonUnlessAbsent(options.expirySet),
        group_ids: jsonUnlessAbsent(options.groupIds),
        exclude_user_ids: jsonUnlessAbsent(options.excludeUserIds),
        withkey: withKey,
        not_member_of_any_group: notMemberOfAnyGroup,
      },
      (p) => {
        const users = listOf(User, p.users);
        for (const user of users) user.companyId = companyId;
        // The server also calls those active who never finished their registration.
        const items = status?.[0] === 'active' ? users.filter(canSignIn) : users;
        // received counts the users before the filter. With 50 sent and 3 of them unable to sign
        // in, items holds 47 and received is 50, so whoever pages by offset must advance by
        // received and not by the length of items.
        return { items, received: users.length };
      },
    );
  }

  /**
   * Creates many users in one request, all with the same role. The answer separates the users from
   * the entries with problems, and async is null when the server leaves it out.
   */
  createUsers(users: readonly ImportedUser[], options: UserImport): Observable<ImportedUsers | ApiError> {
    const { companyId, roleId, limitGroupCommunication = false } = options;
    // Edited values win over the imported ones. With || an empty edited name falls back to the
    // imported name, but with ?? an empty newGroups stands: newGroups [] beside groups [5] sends
    // no groups. Empty attributes become undefined, so the key is left out of the JSON.
    const entries = users.map((user) => ({
      first_name: user.newFirstName || user.firstName,
      last_name: user.newLastName || user.lastName,
      email: user.email,
      role_id: roleId,
      groups: user.newGroups ?? user.groups ?? [],
      tag: user.newTag || user.tag,
      attributes: user.attributes?.length ? user.attributes.map(nameAndValue) : undefined,
    }));
    return this.call(
      '/manage/add_users',
      { company_id: companyId, limit_group_communication: limitGroupCommunication, users: json(entries) },
      (p) =>
        holds(p.success) && {
          users: listOf(User, p.users),
          problematic_users: listOf(UserImportProblem, p.problematic_users),
          async: p.async ?? null,
        },
    );
  }

  /** Compares a list, keyed as the caller likes, with the users there are. */
  matchUsers(
    users: Readonly<Record<string, ImportedUser>>,
    companyId: number,
    matchBy: string,
    matchRoleId?: number | null,
  ): Observable<UserMatches | ApiError> {
    // The caller's keys are dropped here; only the hash inside each entry goes along. Unlike in
    // createUsers, groups, tag and attributes come from the edited values alone, so groups [5]
    // without newGroups is sent as an empty list.
    const entries = Object.values(users).map((user) => ({
      hash: user.hash,
      first_name: user.newFirstName || user.firstName,
      last_name: user.newLastName || user.lastName,
      email: user.email,
      groups: user.newGroups ?? [],
      tag: user.newTag,
      attributes: (user.newAttributes ?? []).map(nameAndValue),
    }));
    return this.call(
      '/manage/match_users',
      { company_id: companyId, users: json(entries), match_by: matchBy, match_role_id: matchRoleId },
      (p) => {
        // Nothing is read unless the success flag holds, and matches itself must be there.
        const matches = holds(p.success) && required<Json>(p.matches);
        // Lists that the server leaves out come out empty, also the groups and attributes inside
        // an update, so callers can loop over them without a check. Only delete becomes User
        // models; the rest stay plain values.
        return {
          create: listOfValues(matches.create),
          update: listOfValues<MatchedUser>(matches.update).map((user) => ({
            ...user,
            groups: listOfValues(user.groups),
            attributes: listOfValues(user.attributes),
          })),
          conflict: listOfValues(matches.conflict),
          delete: listOf(User, matches.delete),
        };
      },
      { timeout: MATCHING_TIMEOUT, retry: RetryStrategy.ErrorMessageWithManualRetry },
    );
  }

  /** How far the server is with an import; it is finished when `created` equals `queued`. */
  importStatus(token: string): Observable<ImportStatus | ApiError> {
    return this.call('/manage/import_status', { hash: token }, (p) =>
      required<ImportStatus>(p.import_status),
    );
  }

  sendEmailInvite(userId: number, email: string): Observable<true | ApiError> {
    return this.call('/manage/send_email_invite', { user_id: userId, email }, success);
  }

  /** With the key of a registration that is not finished. */
  getUser(companyId: number, userId: number): Observable<User | ApiError> {
    const fields = { company_id: companyId, user_id: userId };
    const options = { retry: RetryStrategy.RetryOnly };
    return this.call('/manage/get_user', fields, (p) => required(model(User, p.user)), options);
  }

  /** What the signed-in user may do in an organisation that they administer. */
  getUsersPermissions(companyId: number): Observable<Permissions | ApiError> {
    return this.call(
      '/manage/get_users_permissions',
      { company_id: companyId },
      (p) => new Permissions(required(p.permissions)),
    );
  }

  /** Without a date the memberships have no end. */
  setUserCompanyMembershipExperiy(
    companyId: number,
    userIds: readonly number[],
    expiry?: Date | null,
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, user_ids: json(userIds), expiry };
    return this.call('/manage/set_user_company_membership_expiry', fields, success);
  }

  setUserCompanyMembershipTags(
    companyId: number,
    users: readonly Pick<User, 'id' | 'tag'>[],
  ): Observable<true | ApiError> {
    // Only the id and the tag leave the client, even when whole User objects are passed in.
    const tags = users.map(({ id, tag }) => ({ user_id: id, tag }));
    const fields = { company_id: companyId, user_ids_tags: json(tags) };
    return this.call('/manage/set_user_company_membership_tags', fields, success);
  }

  deactivateUser(companyId: number, userIds: readonly number[]): Observable<true | ApiError> {
    return this.changeUsers('/manage/deactivate_user_memberships', companyId, userIds);
  }

  activateUser(companyId: number, userIds: readonly number[]): Observable<true | ApiError> {
    return this.changeUsers('/manage/activate_user_memberships', companyId, userIds);
  }

  deleteUsersFromCompany(companyId: number, userIds: readonly number[]): Observable<true | ApiError> {
    return this.changeUsers('/manage/delete_users', companyId, userIds);
  }

  /** The given roles take the place of those that the users have. */
  assignRoles(
    userIds: readonly number[],
    roleIds: readonly number[],
    companyId: number,
  ): Observable<true | ApiError> {
    // All the users get the same set, so to add a role the caller must send the old ones as well:
    // a user with role 2 who is assigned [3] ends up with 3 alone.
    const fields = { user_ids: json(userIds), role_ids: json(roleIds), company_id: companyId };
    return this.call('/manage/assign_roles', fields, done, { emptyPayload: true });
  }

  /**
   * Sorted by name unless told otherwise. The default sorting is a list here but a single value in
   * listGroupsByUser, and the two look different as JSON. An answer without groups is an error,
   * not an empty list.
   */
  listGroups(companyId: number, options: GroupListing = {}): Observable<UserGroup[] | ApiError> {
    const { search, sorting = [ListSorting.NameAsc], limit, offset = 0 } = options;
    return this.call(
      '/manage/list_groups',
      {
        company_id: companyId,
        search,
        sorting: json(sorting),
        limit,
        offset,
        create_channels: options.createChannels,
        limit_communication: options.limitCommunication,
      },
      (p) => listOf(UserGroup, required(p.groups)),
    );
  }

  createGroup(companyId: number, data: GroupData): Observable<UserGroup | ApiError> {
    return this.call('/manage/create_group', { company_id: companyId, ...groupFields(data) }, group);
  }

  /**
   * An edit sends the whole set of settings: Required makes the compiler reject a call that leaves
   * one out.
   */
  editGroup(companyId: number, groupId: number, data: Required<GroupData>): Observable<UserGroup | ApiError> {
    const fields = { company_id: companyId, group_id: groupId, ...groupFields(data) };
    return this.call('/manage/edit_group', fields, group);
  }

  deleteGroup(companyId: number, groupId: number): Observable<true | ApiError> {
    return this.call('/manage/delete_group', { company_id: companyId, group_id: groupId }, success);
  }

  addUsersToGroup(
    companyId: number,
    groupId: number,
    userIds: readonly number[],
  ): Observable<UserGroup | ApiError> {
    return this.call('/manage/add_users_to_group', groupUsers(companyId, groupId, userIds), group);
  }

  removeUsersFromGroup(
    companyId: number,
    groupId: number,
    userIds: readonly number[],
  ): Observable<UserGroup | ApiError> {
    return this.call('/manage/remove_users_from_group', groupUsers(companyId, groupId, userIds), group);
  }

  /** The groups to which any of the users belongs: their ids, or with `idsOnly` false the groups. */
  listGroupsByUser(
    companyId: number,
    userIds: readonly number[],
    options?: GroupsOfUsers & { idsOnly?: true },
  ): Observable<number[] | ApiError>;
  /**
   * The return type follows the literal value of idsOnly. A variable typed as plain boolean
   * matches neither overload, so the caller has to branch first.
   */
  listGroupsByUser(
    companyId: number,
    userIds: readonly number[],
    options: GroupsOfUsers & { idsOnly: false },
  ): Observable<GroupName[] | ApiError>;
  listGroupsByUser(
    companyId: number,
    userIds: readonly number[],
    options: GroupsOfUsers & { idsOnly?: boolean } = {},
  ): Observable<number[] | GroupName[] | ApiError> {
    const { idsOnly = true, search, sorting = ListSorting.NameAsc, limit, offset = 0 } = options;
    // The answer is read the same way in both modes: ids_only tells the server whether to send
    // numbers or group records, and the number type has no effect at run time. A missing list
    // gives an empty one.
    return this.call(
      '/manage/list_groups_by_users',
      {
        company_id: companyId,
        user_ids: json(userIds),
        ids_only: idsOnly,
        search,
        sorting: json(sorting),
        limit,
        offset,
      },
      (p) => listOfValues<number>(p.groups),
    );
  }

  listUsersByGroup(
    companyId: number,
    groupId: number,
    options: GroupMemberListing = {},
  ): Observable<User[] | ApiError> {
    const { search, sorting, limit, offset = 0 } = options;
    // The list of users must be in the answer, so a group without members has to come with an
    // empty list.
    return this.call(
      '/manage/list_users_by_group',
      {
        company_id: companyId,
        group_id: groupId,
        search,
        sorting: jsonUnlessAbsent(sorting),
        limit,
        offset,
      },
      (p) => listOf(User, required(p.users)),
      { keepData: true },
    );
  }

  /** Sets all the groups that a group may reach. */
  assignCommunicationlimitGroups(
    companyId: number,
    groupId: number,
    groupIds: readonly number[],
  ): Observable<UserGroup | ApiError> {
    // Send the complete list: if groups 5 and 6 are set, passing [5] takes 6 away.
    const fields = { company_id: companyId, group_id: groupId, communication_groups: json(groupIds) };
    return this.call('/manage/assign_communicationlimits_groups', fields, group);
  }

  getCommunicationlimitsGroupsofGroup(
    companyId: number,
    groupId: number,
  ): Observable<UserGroup[] | ApiError> {
    // The list may be left out of the answer and then reads as empty, unlike in listGroups.
    const fields = { company_id: companyId, group_id: groupId };
    return this.call('/manage/list_communicationlimits_groups', fields, (p) =>
      listOf(UserGroup, p.communicationlimit_groups),
    );
  }

  listCompanyUserAttributes(companyId: number): Observable<CompanyUserAttribute[] | ApiError> {
    return this.call('/manage/list_company_user_attributes', { company_id: companyId }, (p) =>
      listOf(CompanyUserAttribute, required(p.company_user_attributes)),
    );
  }

  /**
   * Defines an attribute for the organisation. The values that users have for it are set apart,
   * through setUserAttributeValue or setUsersAttributesValues.
   */
  createCompanyUserAttribute(
    companyId: number,
    name: string,
    isVisible: boolean,
  ): Observable<CompanyUserAttribute | ApiError> {
    const fields = { company_id: companyId, name, is_visible: isVisible };
    return this.call('/manage/create_company_user_attribute', fields, attribute);
  }

  /**
   * Name and visibility go out together, so whoever changes one has to pass the current value of
   * the other.
   */
  editCompanyUserAttribute(
    companyId: number,
    attributeId: number,
    name: string,
    isVisible: boolean,
  ): Observable<CompanyUserAttribute | ApiError> {
    const fields = {
      company_id: companyId,
      company_user_attribute_id: attributeId,
      name,
      is_visible: isVisible,
    };
    return this.call('/manage/edit_company_user_attribute', fields, attribute);
  }

  deleteCompanyUserAttribute(companyId: number, attributeId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, company_user_attribute_id: attributeId };
    return this.call('/manage/delete_company_user_attribute', fields, success);
  }

  listUserAttributes(companyId: number, userId: number): Observable<UserAttributeValue[] | ApiError> {
    return this.call('/manage/list_user_attributes', { company_id: companyId, user_id: userId }, (p) =>
      listOf(UserAttributeValue, required(p.user_attributes)),
    );
  }

  setUserAttributeValue(
    companyId: number,
    userId: number,
    attributeId: number,
    value: string,
  ): Observable<true | ApiError> {
    const fields = {
      company_id: companyId,
      company_user_attribute_id: attributeId,
      user_id: userId,
      value,
    };
    return this.call('/manage/set_user_attribute_value', fields, success);
  }

  /** By user id; each value names its attribute. */
  setUsersAttributesValues(
    companyId: number,
    values: Readonly<Record<number, readonly { id: number; value: string }[]>>,
  ): Observable<true | ApiError> {
    // Keys become strings in JSON, so attribute 3 of user 12 set to x goes out as
    // {"12":[{"id":3,"value":"x"}]}.
    const fields = { company_id: companyId, users_attributes_values: json(values) };
    return this.call('/manage/set_users_attributes_values', fields, success);
  }

  /**
   * Shared by activation, deactivation and deletion, which differ only in their path. The answer
   * is read with done and emptyPayload, as in assignRoles, and not with success, so another path
   * used here must answer in the same way.
   */
  private changeUsers(
    path: string,
    companyId: number,
    userIds: readonly number[],
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, user_ids: json(userIds) };
    return this.call(path, fields, done, { emptyPayload: true });
  }
}

/**
 * Tells whether a user has finished the registration and is not deactivated. Both tests are
 * against null, so undefined would count as set. It can stand below the class because it is read
 * only when an answer arrives, after the module has loaded.
 */
const canSignIn = (user: User): boolean => user.active !== null && user.deactivated === null;

/**
 * Copies just the two fields, so that anything else on the caller's object stays out of the JSON.
 */
const nameAndValue = ({ name, value }: NamedValue): NamedValue => ({ name, value });

/**
 * The ids go under users here, not under user_ids as in the membership calls.
 */
const groupUsers = (companyId: number, groupId: number, userIds: readonly number[]) => ({
  company_id: companyId,
  group_id: groupId,
  users: json(userIds),
});

/**
 * Shared by createGroup and editGroup, so a new group setting needs its key only here to reach
 * both calls.
 */
const groupFields = ({ name, description, createChannel, limitCommunication }: GroupData) => ({
  name,
  description,
  create_channel: createChannel,
  limit_communication: limitCommunication,
});
