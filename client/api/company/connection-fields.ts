import type { LdapServer } from '@core/models/company/ldap-server';
import type { BackupJob } from '@core/models/server/server-administration';
import { ApiError } from '@core/request/api-error';
import { json } from '@core/request/form';

/** One record may stand without the list around it. */
export function readGroupRoles(roles: string | null): string | null | ApiError {
  if (!roles) return null;
  try {
    const value: unknown = JSON.parse(roles);
    if (value === null) return null;
    return typeof value === 'object' ? json([value].flat()) : String(value);
  } catch {
    return new ApiError();
  }
}

export const ldapFields = (server: LdapServer, groupRoles: string | null) => ({
  port: server.port,
  read_user_name: server.readUsername,
  read_password: server.readPassword,
  type: server.type,
  dc: server.domainComponent,
  ldap_groups_settings: server.ldapGroupsSettings,
  group_dc: server.groupDomainComponent,
  group_filter: server.groupFilter,
  mandatory_group: server.mandatoryGroup,
  group_roles: groupRoles,
  encrypt_channels: server.encryptChannels,
  use_filter_on_user_groups: server.useFilterOnUserGroups,
  use_description_as_name: server.useDescriptionAsName,
  filter_all_users: server.filterAllUsers,
  filter_specific_user: server.filterSpecificUser,
  user_marked_for_deletion_attribute_name: server.userMarkedForDeletionAttributeName,
  user_marked_for_deletion_attribute_type: server.userMarkedForDeletionAttributeType,
  schema: server.schema,
  attribute_group_name: server.attributeGroupName,
  user_delete_method: server.userDeleteMethod,
  filter_mail_attribute: server.filterMailAttribute,
  attribute_mapping: server.attributeMapping,
  attribute_name_global_identifier: server.attributeNameGlobalIdentifier,
  attribute_group_name_for_groups_and_channels: server.attributeGrpNameForGrpsChannels,
});

export const backupFields = (job: BackupJob) => ({
  type: job.type,
  description: job.description,
  minute: job.cronMinute,
  hour: job.cronHour,
  day: job.cronDayOfMonth,
  month: job.cronMonth,
  weekday: job.cronDayOfWeek,
  target: job.target,
  target_protocol: job.targetProtocol,
  target_server: job.targetServer,
  target_port: job.targetPort,
  target_username: job.targetUsername,
  target_password: job.targetPassword,
  target_domain: job.targetDomain,
  filename: job.filename,
  max_keep_old_backups: job.keepMaxOldBackups,
});
