import { Injectable } from '@angular/core';
import type { Permissions } from '@core/models/company/permissions';
import { listOf, model } from '@core/models/reading';
import { Role } from '@core/models/company/role';
import type { User } from '@core/models/people/user';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import type { Observable } from 'rxjs';
import { success } from '../success';

/** An organisation's roles. */
@Injectable({ providedIn: 'root' })
export class PermissionsService extends BaseApiService {
  /** The names under which the server grants what a role may hold. */
  readonly permissions: readonly string[] = [
    'create_public_channels',
    'create_channels',
    'create_conversations',
    'admin_list_users',
    'admin_add_users',
    'admin_rename_users',
    'create_users_by_link',
    'admin_create_users_with_invite',
    'create_users_with_invite_with_link',
    'admin_manage_invite_links',
    'admin_list_user_devices',
    'admin_delete_user_devices',
    'admin_list_channels',
    'admin_delete_channels',
    'admin_view_company_settings',
    'admin_edit_company_settings',
    'admin_view_email_templates',
    'admin_edit_email_templates',
    'admin_view_company_statistics',
    'admin_view_organisation_settings',
    'admin_edit_organisation_settings',
    'admin_view_company_roles',
    'admin_edit_company_roles',
    'admin_view_ldap_settings',
    'admin_edit_ldap_settings',
    'admin_view_company_status',
    'admin_edit_company_status',
    'admin_view_connect_settings',
    'admin_edit_connect_settings',
    'admin_list_organisations',
    'admin_view_global_statistics',
    'admin_view_backups',
    'admin_edit_backups',
    'create_polls',
    'display_polls',
    'invite_channels_to_polls',
    'invite_contacts_to_polls',
  ];

  get(companyId: number): Observable<Role[] | ApiError> {
    return this.call('/permissions/get', { company_id: companyId }, (p) => listOf(Role, p.roles));
  }

  create(
    companyId: number,
    name: string,
    permissions: Permissions,
    isGlobal: boolean,
  ): Observable<Role | ApiError> {
    const fields = { company_id: companyId, name, permissions: json(permissions.serverNames()), isGlobal };
    return this.call('/permissions/create', fields, (p) => required(model(Role, p.role)));
  }

  edit(
    companyId: number,
    roleId: number,
    name: string,
    permissions: Permissions,
    isGlobal: boolean,
  ): Observable<true | ApiError> {
    const role = { company_id: companyId, name, permissions: json(permissions.serverNames()), isGlobal };
    return this.call('/permissions/edit', { ...role, role_id: roleId }, success);
  }

  delete(role: Role): Observable<true | ApiError> {
    return this.call('/permissions/delete', { company_id: role.companyId, role_id: role.id }, success);
  }

  addUsers(users: readonly User[], role: Role): Observable<true | ApiError> {
    const ids = json(users.map(({ id }) => id));
    return this.call('/permissions/add_users', { users: ids, role_id: role.id }, success);
  }

  removeUsers(users: readonly User[], role: Role): Observable<true | ApiError> {
    const ids = json(users.map(({ id }) => id));
    return this.call('/permissions/remove_users', { users: ids, role_id: role.id }, success);
  }
}
