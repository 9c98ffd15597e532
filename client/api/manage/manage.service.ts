/*
 * Turns each administrative action into one request: a method puts its arguments into form fields
 * under the server's names, passes them with a path to the inherited `call`, and gives a reader
 * that makes the result from the payload. Results and failures come through the same observable,
 * so a caller has to tell an `ApiError` from a value. Fields that are undefined or null are not
 * sent; lists go as JSON, where `jsonUnlessAbsent` leaves out undefined but sends null as the text
 * 'null'. Actions on a single user are borrowed from UsersService. The service keeps no results
 * between calls.
 */
import { Injectable, inject } from '@angular/core';
import { ChannelStatistics } from '@core/models/chats/channel-extensions';
import { Chat } from '@core/models/chats/chat';
import { MarketplaceModule, MarketplaceModuleTexts } from '@core/models/company/marketplace-module';
import { Permissions } from '@core/models/company/permissions';
import { CloudFile } from '@core/models/files/cloud-file';
import { ShareLink, type ShareLinkDetails } from '@core/models/files/share-link';
import { User } from '@core/models/people/user';
import { CompanyUserAttribute, UserAttributeValue } from '@core/models/people/user-attribute';
import { ListSorting, UserGroup } from '@core/models/people/user-group';
import { integer, integerOr, listOf, listOfValues, model, type Json } from '@core/models/reading';
import { FederationServer } from '@core/models/server/server-administration';
import { SortingEnum } from '@core/models/sorting';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, RetryStrategy } from '@core/request/base-api.service';
import { json, jsonUnlessAbsent } from '@core/request/form';
import type { Observable } from 'rxjs';
import type {
  AuditLogEntry,
  AuditLogPaging,
  GroupData,
  GroupListing,
  GroupMemberListing,
  GroupName,
  GroupsOfUsers,
  ImportStatus,
  ImportedUser,
  ImportedUsers,
  ManagedChannelChanges,
  ManagedChannelListing,
  ManagedChannelMembers,
  ManagedUserListing,
  NewManagedChannel,
  UserImport,
  UserMatches,
} from './manage-records';
import { matchedRow, newUserRow, readImported, readMatches } from './user-import';
import type { Page } from '../page';
import { done, success } from '../success';
import { UsersService } from '../users/users.service';

/**
 * The timeout of `matchUsers`, which sends a whole list to be compared in one request. The other
 * calls here pass no timeout of their own.
 */
const MATCHING_TIMEOUT = 30_000;

/**
 * Readers for answers that bring one record back. `required` makes an answer without the record a
 * failure of the call, so callers get a model or an `ApiError`, never an empty value. This one
 * serves creating and editing groups, changing their members and setting their communication
 * limits.
 */
const group = (payload: Json) => required(model(UserGroup, payload.group));
const attribute = (payload: Json) => required(model(CompanyUserAttribute, payload.company_user_attribute));
/**
 * For `createChannel` and `editChannel`, which both answer with the channel as it is after the
 * change.
 */
const channel = (payload: Json) => required(model(Chat, payload.channel));

/** What an organisation's administrator does: to people, to their groups and attributes, to channels and to the rest. */
@Injectable({ providedIn: 'root' })
export class ManageService extends BaseApiService {
  /**
   * Has to stand above the fields that follow: class fields are initialised from top to bottom,
   * and each of those reads `this.users` at once.
   */
  private readonly users = inject(UsersService);

  // Users' own service has these; they stand here for those who administer.
  readonly createUser = this.users.create.bind(this.users);
  /**
   * `bind` keeps `this` on UsersService; a bare reference would run with ManageService as `this`.
   * The function is taken when the service is constructed, so replacing the method on UsersService
   * later has no effect here. Mind the order of the arguments: first name, last name, role ids,
   * then the user id, and the company id last.
   */
  readonly editUser = this.users.editUser.bind(this.users);
  /**
   * For one user, with the company first. `deleteUsersFromCompany` below takes a list and has a
   * path of its own.
   */
  readonly deleteFromCompany = this.users.deleteFromCompany.bind(this.users);
  readonly promote = this.users.promote.bind(this.users);
  readonly demote = this.users.demote.bind(this.users);
  /**
   * Works both ways: the third argument is sent as the new state, so false takes the restriction
   * back. Promoting and demoting are separate calls instead.
   */
  readonly setReadOnly = this.users.setReadOnly.bind(this.users);
  /**
   * Concerns the whole server and not one organisation, hence the user id alone. The same goes for
   * `demoteToAdmin`.
   */
  readonly promoteToAdmin = this.users.promoteToAdmin.bind(this.users);
  readonly demoteToAdmin = this.users.demoteToAdmin.bind(this.users);
  readonly getUserDevices = this.users.getUserDevices.bind(this.users);
  /**
   * The device's id is a text and comes third, after company and user.
   */
  readonly removeUserDevice = this.users.removeUserDevice.bind(this.users);
  readonly removeAllDevices = this.users.removeAllDevices.bind(this.users);

  /**
   * Lists one page of users, with at most 1000 of them unless the caller says otherwise. Because
   * of the filter for active users a page can hold fewer items than the server sent, even none,
   * while more pages follow. The next offset must therefore grow by `received` and not by the
   * number of items: if three come and one is kept, it grows by 3.
   */
  listUsers(companyId: number, options: ManagedUserListing = {}): Observable<Page<User> | ApiError> {
    // These defaults replace undefined only. `limit`, `search` and `not_member_of_any_group` are
    // thus sent even when the caller gives no options, while `offset` and `withkey` are left out.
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
        // The count for `received` must come from this unfiltered list.
        const users = listOf(User, p.users);
        // The company is taken from the request, so that every listed user carries it whether or
        // not the record names it.
        for (const user of users) user.companyId = companyId;
        // The server also calls those active who never finished their registration.
        const items = status?.[0] === 'active' ? users.filter(canSignIn) : users;
        // `users` and not `items`: paging goes by what the server has handed out.
        return { items, received: users.length };
      },
    );
  }

  /**
   * Every row gets the same role. The server may go on with the import after it has answered; the
   * result's `async` then holds the token to ask `importStatus` with, and is null otherwise.
   */
  createUsers(users: readonly ImportedUser[], options: UserImport): Observable<ImportedUsers | ApiError> {
    const { companyId, roleId, limitGroupCommunication = false } = options;
    const rows = users.map((user) => newUserRow(user, roleId));
    return this.call(
      '/manage/add_users',
      { company_id: companyId, limit_group_communication: limitGroupCommunication, users: json(rows) },
      readImported,
    );
  }

  /** Compares a list, keyed as the caller likes, with the users there are. */
  matchUsers(
    users: Readonly<Record<string, ImportedUser>>,
    companyId: number,
    matchBy: string,
    matchRoleId?: number | null,
  ): Observable<UserMatches | ApiError> {
    // The caller's keys end here: only the values are sent. An answer points back to a row by the
    // `hash` inside it, so a caller who wants to find its rows again needs the hashes, not the
    // keys.
    const rows = Object.values(users).map(matchedRow);
    return this.call(
      '/manage/match_users',
      { company_id: companyId, users: json(rows), match_by: matchBy, match_role_id: matchRoleId },
      readMatches,
      { timeout: MATCHING_TIMEOUT, retry: RetryStrategy.ErrorMessageWithManualRetry },
    );
  }

  /** How far the server is with an import; it is finished when `created` equals `queued`. */
  importStatus(token: string): Observable<ImportStatus | ApiError> {
    // A missing `import_status` fails the call, since reading it as 0 of 0 would look like a
    // finished import. Within it, a count that cannot be read becomes 0. Counts sent as texts are
    // turned into numbers, so '6' and '50' give 6 and 50.
    return this.call('/manage/import_status', { hash: token }, (p) => {
      const { created, queued } = required<Json>(p.import_status);
      return { created: integerOr(created, 0), queued: integerOr(queued, 0) };
    });
  }

  /**
   * The address is sent along with the user id, as the caller gives it; it is not looked up from
   * the user here.
   */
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
    // The payload goes straight to the constructor and not through `model`, so the check for a
    // missing value has to be made here first.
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
    // The date is handed over as it is and becomes whole Unix seconds on the way: 1700000000900
    // milliseconds are sent as '1700000000'. With undefined or null the field is missing from the
    // request, which is how an end is taken away.
    const fields = { company_id: companyId, user_ids: json(userIds), expiry };
    return this.call('/manage/set_user_company_membership_expiry', fields, success);
  }

  setUserCompanyMembershipTags(
    companyId: number,
    users: readonly Pick<User, 'id' | 'tag'>[],
  ): Observable<true | ApiError> {
    // The server wants `user_id` where the model has `id`. Picking the two properties also keeps
    // the rest of a full `User` out of the request. An empty tag is sent like any other, so a tag
    // can be emptied.
    const tags = users.map(({ id, tag }) => ({ user_id: id, tag }));
    const fields = { company_id: companyId, user_ids_tags: json(tags) };
    return this.call('/manage/set_user_company_membership_tags', fields, success);
  }

  /**
   * Takes several users in one request, as do activating and deleting; all three go through
   * `changeUsers` and differ in the path alone.
   */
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
    // The company comes last in this method, unlike its neighbours. `json` turns an empty list
    // into '[]', so the field is sent even when no role is left.
    const fields = { user_ids: json(userIds), role_ids: json(roleIds), company_id: companyId };
    return this.call('/manage/assign_roles', fields, done, { emptyPayload: true });
  }

  /**
   * The two flags have three states: true and false each narrow the list, while undefined or null
   * sends no field. There is no default limit, unlike in `listUsers`.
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

  /**
   * The description may be missing here, in which case no field is sent for it. The answer is the
   * new group, with the id that later calls need.
   */
  createGroup(companyId: number, data: GroupData): Observable<UserGroup | ApiError> {
    return this.call('/manage/create_group', { company_id: companyId, ...groupFields(data) }, group);
  }

  /**
   * `Required` makes the caller give the description too: an edit sends the whole of the group's
   * data, so someone who changes only the name has to pass the other values as they are.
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
    // The answer is the group after the change and not a mere confirmation, so a caller can put it
    // in place of the one it shows.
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
   * The literal types of `idsOnly` decide what the result holds. A variable of type boolean fits
   * neither signature, so the caller has to choose in the code.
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
    // `sorting` may be one value or a list, and both pass through `json`: the default is sent as
    // '"name_asc"' with quotes, a list with brackets.
    const { idsOnly = true, search, sorting = ListSorting.NameAsc, limit, offset = 0 } = options;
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
      (p) =>
        listOfValues<Json>(p.groups).map((group) =>
          idsOnly ? Number(group) : { ...group, id: Number(group.id) },
        ),
    );
  }

  /**
   * Unlike `listUsers`, this gives a plain list without a count and does not put the company on
   * the users. An undefined sorting is left to the server, a null one is sent as 'null'.
   */
  listUsersByGroup(
    companyId: number,
    groupId: number,
    options: GroupMemberListing = {},
  ): Observable<User[] | ApiError> {
    const { search, sorting, limit, offset = 0 } = options;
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
    // The list is the full new state and not an addition: a group that is missing from it is no
    // longer reachable, and an empty list is sent as '[]'. To add one group, read the present ones
    // with `getCommunicationlimitsGroupsofGroup` and send them along.
    const fields = { company_id: companyId, group_id: groupId, communication_groups: json(groupIds) };
    return this.call('/manage/assign_communicationlimits_groups', fields, group);
  }

  getCommunicationlimitsGroupsofGroup(
    companyId: number,
    groupId: number,
  ): Observable<UserGroup[] | ApiError> {
    const fields = { company_id: companyId, group_id: groupId };
    return this.call('/manage/list_communicationlimits_groups', fields, (p) =>
      listOf(UserGroup, p.communicationlimit_groups),
    );
  }

  /**
   * These are the attributes that the organisation defines, without anyone's values. Their ids are
   * what the methods below expect as `attributeId`; `listUserAttributes` gives the values of one
   * person.
   */
  listCompanyUserAttributes(companyId: number): Observable<CompanyUserAttribute[] | ApiError> {
    return this.call('/manage/list_company_user_attributes', { company_id: companyId }, (p) =>
      listOf(CompanyUserAttribute, required(p.company_user_attributes)),
    );
  }

  createCompanyUserAttribute(
    companyId: number,
    name: string,
    isVisible: boolean,
  ): Observable<CompanyUserAttribute | ApiError> {
    const fields = { company_id: companyId, name, is_visible: isVisible };
    return this.call('/manage/create_company_user_attribute', fields, attribute);
  }

  editCompanyUserAttribute(
    companyId: number,
    attributeId: number,
    name: string,
    isVisible: boolean,
  ): Observable<CompanyUserAttribute | ApiError> {
    // Name and visibility are always sent together, so to change one of them the caller must pass
    // the other unchanged.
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

  /**
   * Three numbers in a row, which the compiler cannot tell apart: company, user, attribute. The
   * value is a text even where it looks like a number, as '12' does.
   */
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
    // One request for many users. As JSON keys are texts, user 5 with '12' for attribute 9 becomes
    // {"5":[{"id":9,"value":"12"}]}.
    const fields = { company_id: companyId, users_attributes_values: json(values) };
    return this.call('/manage/set_users_attributes_values', fields, success);
  }

  getChannels(companyId: number, options: ManagedChannelListing = {}): Observable<Chat[] | ApiError> {
    // `excludeIds` decides about the offset by being there, not by having entries: an empty list
    // counts as given. With offset 20 and [] the request has `exclude_ids` '[]' and no offset,
    // which suits a first page. With null the offset stays, and `exclude_ids` is sent as 'null'.
    const { offset, limit, search, sorting, visible, types, excludeIds } = options;
    return this.call(
      '/manage/list_channels',
      {
        company_id: companyId,
        offset: excludeIds ? null : offset,
        limit,
        search,
        sorting: jsonUnlessAbsent(sorting),
        visible,
        type: jsonUnlessAbsent(types),
        exclude_ids: jsonUnlessAbsent(excludeIds),
      },
      (p) => listOf(Chat, p.channels),
    );
  }

  /**
   * No default stands in for a count that is missing, unlike in `importStatus`: the caller gets an
   * error and not a misleading 0.
   */
  getChannelsCount(companyId: number): Observable<number | ApiError> {
    return this.call('/manage/get_channel_count', { company_id: companyId }, (p) =>
      required(integer(p.count_channels)),
    );
  }

  getChannelStatics(companyId: number, channelId: number): Observable<ChannelStatistics | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId };
    return this.call('/manage/get_channel_statistics', fields, (p) =>
      required(model(ChannelStatistics, p.statistics)),
    );
  }

  /** Refused with "too_many_users" for a channel of all users; `data` then holds the limit. */
  createChannel(companyId: number, data: NewManagedChannel): Observable<Chat | ApiError> {
    // Both passwords are sent as given; they are not compared here. The channel's own activity
    // setting and message lifetime are no part of `NewManagedChannel`, so they can be set by
    // `editChannel` afterwards. `keepData` is what brings the limit through to the caller of a
    // refused request.
    return this.call(
      '/manage/create_channel',
      {
        company_id: companyId,
        channel_name: data.name,
        password: data.password,
        password_repeat: data.passwordRepeat,
        description: data.description,
        type: data.type,
        visible: data.visible,
        writable: data.writable,
        inviteable: data.inviteable,
        show_membership_activities: data.showMembershipActivities,
        can_leave: data.canLeave,
      },
      channel,
      { keepData: true },
    );
  }

  editChannel(
    companyId: number,
    channelId: number,
    changes: ManagedChannelChanges,
  ): Observable<Chat | ApiError> {
    // All properties are listed, but those that are undefined fall away, so a change of `writable`
    // alone sends the two ids and `writable`. An empty text is still sent: a description of ''
    // differs from one left out. `can_leave` is sent on creation and not here.
    return this.call(
      '/manage/edit_channel',
      {
        company_id: companyId,
        channel_id: channelId,
        channel_name: changes.name,
        description: changes.description,
        writable: changes.writable,
        visible: changes.visible,
        password: changes.password,
        password_repeat: changes.passwordRepeat,
        inviteable: changes.inviteable,
        type: changes.type,
        show_activities: changes.showActivities,
        show_membership_activities: changes.showMembershipActivities,
        message_ttl: changes.messageTtl,
      },
      channel,
    );
  }

  setChannelImage(companyId: number, channelId: number, imgBase64: string): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId, imgBase64 };
    return this.call('/manage/set_channel_image', fields, success);
  }

  /**
   * Sets one visibility for several channels in a single request; `editChannel` can set it for one
   * channel together with other changes.
   */
  setChannelsVisibility(
    companyId: number,
    channelIds: readonly number[],
    visible: boolean,
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_ids: json(channelIds), visible };
    return this.call('/manage/set_channels_visibility', fields, success);
  }

  deleteChannel(companyId: number, channelId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId };
    // `done` goes together with `emptyPayload: true` throughout this class, and `success` is used
    // without it. Whoever changes one of the two should change the other as well.
    return this.call('/manage/delete_channel', fields, done, { emptyPayload: true });
  }

  listChannelMembers(
    companyId: number,
    channelId: number,
    options: ManagedChannelMembers = {},
  ): Observable<User[] | ApiError> {
    // The form has an empty text for "no filter", which `filter || null` below turns into null, so
    // that the field is not sent. An empty `filter` field would be a different request.
    const { offset = 0, limit = 100, filter, search } = options;
    // The default holds for undefined only: null passes through and is sent as 'null'. As the
    // value can no longer be undefined after this, plain `json` is enough.
    const { sorting = [SortingEnum.firstNameAsc, SortingEnum.lastNameAsc] } = options;
    return this.call(
      '/manage/list_channel_members',
      {
        company_id: companyId,
        channel_id: channelId,
        limit,
        offset,
        filter: filter || null,
        sorting: json(sorting),
        search,
      },
      (p) => listOf(User, p.members),
    );
  }

  setChannelModeratorStatus(
    companyId: number,
    channelId: number,
    userIds: readonly number[],
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId, user_ids: json(userIds) };
    return this.call('/manage/set_channel_moderator_status', fields, success);
  }

  /**
   * The counterpart of the method above has a path of its own, not a flag. Both take several users
   * at once.
   */
  removeChannelModeratorStatus(
    companyId: number,
    channelId: number,
    userIds: readonly number[],
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, channel_id: channelId, user_ids: json(userIds) };
    return this.call('/manage/remove_channel_moderator_status', fields, success);
  }

  /** What a public link, given as typed, leads to. */
  getShareLinkDetails(shareLink: string): Observable<ShareLinkDetails | ApiError> {
    // An answer counts only with both parts: a share without `share_files` fails the call. Of the
    // two names given to `log`, `share_link` is the field sent and `url` the one inside the share
    // that comes back.
    return this.call(
      '/manage/get_sharelink_details',
      { share_link: shareLink },
      (p) => ({
        share: required(model(ShareLink, p.share)),
        sharedFiles: listOf(CloudFile, required(p.share_files)),
      }),
      // Whoever knows a link's address may open it.
      { retry: RetryStrategy.RetryOnly, log: ['share_link', 'url'] },
    );
  }

  listFederationServers(companyId: number): Observable<FederationServer[] | ApiError> {
    // The servers come as an object keyed by id, of which only the values are used. Integer-like
    // keys are walked through in ascending order, so servers 9 and 2 are listed as 2, 9. A missing
    // object gives an empty list and not an error.
    return this.call('/manage/list_federation_servers', { company_id: companyId }, (p) =>
      listOf(FederationServer, Object.values(p.federation_servers ?? {})),
    );
  }

  addFederationServer(companyId: number, serverUrl: string): Observable<true | ApiError> {
    const fields = { company_id: companyId, server_url: serverUrl };
    return this.call('/manage/add_federation_server', fields, success);
  }

  /**
   * A server is named by its URL here, just as when it is added, and not by the id that the list
   * brings.
   */
  removeFederationServer(companyId: number, serverUrl: string): Observable<true | ApiError> {
    const fields = { company_id: companyId, server_url: serverUrl };
    return this.call('/manage/remove_federation_server', fields, success);
  }

  listMarketplaceModules(companyId: number, language: string): Observable<MarketplaceModule[] | ApiError> {
    return this.call('/manage/list_marketplace_modules', { company_id: companyId, language }, (p) =>
      listOf(MarketplaceModule, required(p.modules)),
    );
  }

  getMarketplaceToolTexts(
    companyId: number,
    moduleId: number,
    language: string,
  ): Observable<MarketplaceModuleTexts | ApiError> {
    // The texts come without the id of their module, so the model is made with the id asked for
    // and then filled from the answer.
    const fields = { company_id: companyId, module_id: moduleId, language };
    return this.call('/manage/get_marketplace_module_texts', fields, (p) =>
      new MarketplaceModuleTexts(moduleId).deserialize(required(p.texts)),
    );
  }

  /**
   * The module comes first and the company second, the reverse of the methods above. Both are
   * numbers, so a swap would compile and send the wrong ids.
   */
  activateMarketplaceModule(moduleId: number, companyId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, module_id: moduleId };
    return this.call('/manage/activate_marketplace_module', fields, success);
  }

  deactivateMarketplaceModule(moduleId: number, companyId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, module_id: moduleId };
    return this.call('/manage/deactivate_marketplace_module', fields, success);
  }

  /** Across all organisations that the user may look into. */
  listAuditLog(paging: AuditLogPaging): Observable<AuditLogEntry[] | ApiError> {
    // No company is sent, which is why an entry names its own. The dates are sent in whole
    // seconds, so a `from` of 1000 milliseconds is '1'. The entries are passed on as they come,
    // without a model: the type is asserted and not checked, and `user` is still JSON text that
    // the caller has to parse.
    return this.call(
      '/manage/list_auditlog',
      {
        time_from: paging.from,
        time_to: paging.to,
        category: json(paging.categories),
        sorting: json(paging.sorting),
        offset: paging.offset,
        limit: paging.limit,
      },
      (p) => required<AuditLogEntry[]>(p.auditlog),
    );
  }

  /**
   * Shared by deactivating, activating and deleting, which send the same two fields. The path is
   * the whole difference, so a wrong one would do something else to the same users.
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
 * Both comparisons are with null itself, so they count on `User` to hold null where a record has
 * no value; undefined would pass the first and fail the second. These helpers stand below the
 * class, which works because they are used only when a method runs, after the module has been
 * loaded. A static initialiser could not use them.
 */
const canSignIn = (user: User): boolean => user.active !== null && user.deactivated === null;

/**
 * The list is named `users` for these two paths, where the calls on memberships say `user_ids`.
 */
const groupUsers = (companyId: number, groupId: number, userIds: readonly number[]) => ({
  company_id: companyId,
  group_id: groupId,
  users: json(userIds),
});

/**
 * Taking the properties out one by one keeps anything else on the caller's object out of the
 * request. An undefined description stays in the result but is dropped when the form is made.
 */
const groupFields = ({ name, description, createChannel, limitCommunication }: GroupData) => ({
  name,
  description,
  create_channel: createChannel,
  limit_communication: limitCommunication,
});
