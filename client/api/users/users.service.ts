/*
 * Sends the requests for the user directory, registration links, devices and account
 * administration, and turns the answers into models. Each method names a path and its form fields
 * and hands the base class a reader for the payload; failures come back as ApiError values, so
 * callers must tell them from data. Actions that report nothing but success go through one shared
 * helper. Field names differ between paths, such as company and company_id, and must stay as each
 * path has them.
 */
import { Injectable } from '@angular/core';
import { Device } from '@core/models/people/device';
import { SortingEnum } from '@core/models/sorting';
import { integer, listOf, listOfValues, model, type Json } from '@core/models/reading';
import { RegisterLink } from '@core/models/company/register-link';
import { Role } from '@core/models/company/role';
import { User } from '@core/models/people/user';
import { UserAttributeValue } from '@core/models/people/user-attribute';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json, jsonIfGiven } from '@core/request/form';
import type { Observable } from 'rxjs';
import { allPages } from '../page';
import { inSteps } from '../steps';
import { done } from '../success';

/**
 * An option that is left out is not sent, but an empty list is: no groupIds means no field, while
 * an empty array sends '[]'.
 */
export interface UserListing {
  limit?: number;
  offset?: number;
  /** Whether the records bring the users' public keys. */
  withKey?: boolean;
  /**
   * Null and an empty text both mean that no search is sent.
   */
  search?: string | null;
  /** null leaves the order to the server. */
  sorting?: readonly SortingEnum[] | null;
  excludeUserIds?: readonly number[] | null;
  groupIds?: readonly number[] | null;
  fields?: readonly string[] | null;
  status?: readonly string[] | null;
}

export interface NewUser {
  firstName: string;
  lastName: string;
  email: string;
  companyId: number;
  administrator: boolean;
  readOnly: boolean;
  roleIds: readonly number[];
}

/** A created account: its registration key, its storage quota and the user. */
export interface CreatedUser {
  key: string;
  quota: number | null;
  user: User;
}

export interface NamedUsers {
  id: number | null;
  name: string;
  users: User[];
}

/**
 * Both dates are sent as whole seconds since 1970; parts of a second are cut off. Without
 * membershipExpiry its field is left out.
 */
export interface NewRegisterLink {
  companyId: number;
  roleId: number;
  expiry: Date;
  /** How many people may register with it; null: any number. */
  count: number | null;
  /** The end of the memberships it creates. */
  membershipExpiry?: Date | null;
}

/**
 * An answer without a users list becomes an ApiError instead of an empty list. listingAll depends
 * on this: otherwise a broken page would look like the last one and a partial list would pass as
 * complete.
 */
const users = (payload: Json) => listOf(User, required(payload.users));
/**
 * Unlike the reader for users, this one and the one for devices do not demand that the list be
 * there.
 */
const links = (payload: Json) => listOf(RegisterLink, payload.links);
const devices = (payload: Json) => listOf(Device, payload.devices);

/** The user directory, and what an administrator does to a single user. */
@Injectable({ providedIn: 'root' })
export class UsersService extends BaseApiService {
  /**
   * Without withKey the field is not sent at all, whereas infos sends 'false' by default. An
   * answer without a user record gives null and not an error.
   */
  info(userId: number, withKey?: boolean): Observable<User | null | ApiError> {
    return this.call('/users/info', { user_id: userId, withkey: withKey }, (p) => model(User, p.user));
  }

  infos(userIds: readonly number[], withKey = false): Observable<User[] | ApiError> {
    return this.call('/users/infos', { user_ids: json(userIds), withkey: withKey }, users);
  }

  /** Without an organisation, people of all that the user belongs to. */
  listing(companyId: number | null, options: UserListing = {}): Observable<User[] | ApiError> {
    // The server's field has the opposite sense of this option: withKey true is sent as key_hashes
    // 'false'.
    const { limit = 1000, offset, withKey = true, search } = options;
    // The default order applies only when sorting is left out. Null passes through and is sent as
    // the text 'null'.
    const { sorting = [SortingEnum.firstNameAsc, SortingEnum.lastNameAsc] } = options;
    return this.call(
      '/users/listing',
      {
        company: companyId,
        limit,
        offset,
        key_hashes: !withKey,
        search: search || null,
        sorting: json(sorting),
        exclude_user_ids: jsonIfGiven(options.excludeUserIds),
        group_ids: jsonIfGiven(options.groupIds),
        fields: jsonIfGiven(options.fields),
        status: jsonIfGiven(options.status),
      },
      users,
    );
  }

  /** Every user of the organisation, fetched page by page; one failed page fails the whole. */
  listingAll(companyId: number, pageSize = 100, withKey = true): Observable<User[] | ApiError> {
    // Sends neither a search nor an order, and uses the strict users reader, so that a page
    // without its list stops the whole run.
    const page = (offset: number) =>
      this.call(
        '/users/listing',
        { company: companyId, limit: pageSize, offset, key_hashes: !withKey },
        users,
      );
    // Pages are requested one after another until one is not full. With the default size, two full
    // pages and an empty one are asked for at offsets 0, 100 and 200 and give 200 users.
    return inSteps(() => allPages(page));
  }

  grouped(companyId: number, type = 'all'): Observable<NamedUsers[] | ApiError> {
    // The id is converted and may be null, but the name is taken over as the server sent it.
    return this.call('/users/grouped', { company: companyId, type }, (p) =>
      listOfValues<Json>(p.groups).map((group) => ({
        id: integer(group.id),
        name: group.name,
        users: listOf(User, group.users),
      })),
    );
  }

  /** Of the given users, the ids of those who are online. */
  listOnlineUsers(userIds: readonly number[]): Observable<number[] | ApiError> {
    // Ids that arrive as texts become numbers, so '5' turns into 5 and can be compared with the
    // ids of users.
    return this.call('/users/list_online_users', { user_ids: json(userIds) }, (p) =>
      listOfValues<Json>(p.online_user_ids).map(Number),
    );
  }

  /**
   * A missing attribute list is an ApiError, so an empty result really means that the server
   * listed none.
   */
  listUsersAttributes(userId: number): Observable<UserAttributeValue[] | ApiError> {
    return this.call('/users/list_user_attributes', { user_id: userId }, (p) =>
      listOf(UserAttributeValue, required(p.user_attributes)),
    );
  }

  /** The roles that a new member may get. */
  availableRoles(companyId: number): Observable<Role[] | ApiError> {
    return this.call('/users/available_roles', { company_id: companyId }, (p) => listOf(Role, p.roles));
  }

  /**
   * Yields the server's link record as it came and not a RegisterLink model. Only its presence is
   * checked; the type merely claims that it has a key.
   */
  createRegisterLink(link: NewRegisterLink): Observable<{ key: string } | ApiError> {
    return this.call(
      '/users/create_register_link',
      {
        company_id: link.companyId,
        role_id: link.roleId,
        expiry: link.expiry,
        count: link.count,
        company_membership_expiry: link.membershipExpiry,
      },
      (p) => required<{ key: string }>(p.link),
    );
  }

  listRegisterLink(companyId: number): Observable<RegisterLink[] | ApiError> {
    return this.call('/users/list_register_link', { company_id: companyId }, links);
  }

  /** Yields the links that remain. */
  deleteRegisterLink(companyId: number, linkId: number): Observable<RegisterLink[] | ApiError> {
    return this.call('/users/delete_register_link', { company_id: companyId, link_id: linkId }, links);
  }

  /**
   * This path calls the link's id invite_link_id, while deletion calls it link_id.
   */
  listRegisterLinkUsers(companyId: number, linkId: number, token: string): Observable<User[] | ApiError> {
    return this.call(
      '/users/list_register_link_users',
      { company_id: companyId, invite_link_id: linkId, invite_link_token: token },
      users,
    );
  }

  getUserDevices(companyId: number, userId: number): Observable<Device[] | ApiError> {
    return this.call('/manage/list_devices_by_users', { company_id: companyId, user_id: userId }, devices);
  }

  /** Yields the devices that remain. */
  removeUserDevice(companyId: number, userId: number, deviceId: string): Observable<Device[] | ApiError> {
    // The spelling deviceID differs from the other field names and is what this path is sent.
    return this.call(
      '/manage/remove_device',
      { company_id: companyId, user_id: userId, deviceID: deviceId },
      devices,
    );
  }

  removeAllDevices(companyId: number, userId: number): Observable<true | ApiError> {
    return this.change('/manage/remove_all_devices_by_user', { company_id: companyId, user_id: userId });
  }

  /**
   * Names are brought to composed Unicode form, so an e followed by a separate accent is sent as
   * the single character é. Otherwise two names that look alike could differ when compared.
   */
  create(user: NewUser): Observable<CreatedUser | ApiError> {
    return this.call(
      '/manage/add_user',
      {
        first_name: user.firstName.normalize(),
        last_name: user.lastName.normalize(),
        email: user.email,
        company_id: user.companyId,
        administrator: user.administrator,
        read_only: user.readOnly,
        roles: json(user.roleIds),
      },
      (p) => {
        // The registration key and the quota are in the same record as the user. Without that
        // record the call ends in an ApiError; an unusable quota becomes null.
        const created = required(p.user);
        return { key: created.key, quota: integer(created.quota), user: new User().deserialize(created) };
      },
    );
  }

  editUser(
    firstName: string,
    lastName: string,
    /** Null changes no role. */
    roleIds: readonly number[] | null,
    userId: number,
    companyId: number,
  ): Observable<User | ApiError> {
    // Here a missing user record is an ApiError, while info passes it on as null. Names are
    // composed as in create.
    return this.call(
      '/manage/edit_user',
      {
        first_name: firstName.normalize(),
        last_name: lastName.normalize(),
        user_id: userId,
        company_id: companyId,
        roles: json(roleIds),
      },
      (p) => required(model(User, p.user)),
    );
  }

  promote(companyId: number, userId: number): Observable<true | ApiError> {
    return this.change('/manage/promote_user', { company_id: companyId, user_id: userId });
  }

  demote(companyId: number, userId: number): Observable<true | ApiError> {
    return this.change('/manage/demote_user', { company_id: companyId, user_id: userId });
  }

  /**
   * Works in both directions: false is sent as well, and lifts the restriction.
   */
  setReadOnly(companyId: number, userId: number, readOnly: boolean): Observable<true | ApiError> {
    return this.change('/manage/set_read_only', {
      company_id: companyId,
      user_id: userId,
      read_only: readOnly,
    });
  }

  /**
   * Sends no organisation, unlike promote, because the role applies to the whole server.
   */
  promoteToAdmin(userId: number): Observable<true | ApiError> {
    return this.change('/manage/promote_to_server_admin', { user_id: userId });
  }

  demoteToAdmin(userId: number): Observable<true | ApiError> {
    return this.change('/manage/demote_from_server_admin', { user_id: userId });
  }

  deleteFromCompany(companyId: number, userId: number): Observable<true | ApiError> {
    return this.change('/manage/delete_user', { company_id: companyId, user_id: userId });
  }

  /**
   * For actions whose answer carries no data to hand on. The payload may be empty, and success is
   * yielded as true. The fields take only numbers and booleans, so texts and lists need a direct
   * call.
   */
  private change(path: string, fields: Record<string, number | boolean>): Observable<true | ApiError> {
    return this.call(path, fields, done, { emptyPayload: true });
  }
}
