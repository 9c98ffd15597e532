/*
 * Builds the requests for an organisation's directory servers and for the backup jobs, and reads
 * the answers. Adding and editing a directory take one path: the public method supplies the ids
 * and the address, storeLdap has the group roles checked, ldapFields lays out the rest, and only
 * then does the call go out. The backup calls share one reader, so a caller can replace its list
 * of jobs with the result of whichever call it made. No state is kept here, and a failure arrives
 * as an ApiError value that callers must test for.
 */
import { LdapServer } from '@core/models/company/ldap-server';
import { listOf, type Json } from '@core/models/reading';
import { BackupJob } from '@core/models/server/server-administration';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService } from '@core/request/base-api.service';
import { json } from '@core/request/form';
import { defer, of, type Observable } from 'rxjs';
import type { SimulationStep } from './company-records';
import { done, success } from '../success';

const backups = (payload: Json) => listOf(BackupJob, payload.backups);

/** What the server is joined with: directory servers that know an organisation's people, and places for backups. */
export abstract class CompanyConnections extends BaseApiService {
  getLDAPs(companyId: number): Observable<LdapServer[] | ApiError> {
    return this.call('/connections/servers', { company_id: companyId }, (p) => listOf(LdapServer, p.servers));
  }

  addLdap(companyId: number, server: LdapServer): Observable<true | ApiError> {
    // The address is called host on this path but server on the edit path, so it travels with the
    // ids and not in ldapFields.
    return this.storeLdap('/connections/add', { company_id: companyId, host: server.server }, server);
  }

  editLdap(companyId: number, serverId: number, server: LdapServer): Observable<true | ApiError> {
    // The ids only say which record is meant; all of ldapFields goes along, so the given server
    // must hold the unchanged values too.
    const place = { company_id: companyId, server_id: serverId, server: server.server };
    return this.storeLdap('/connections/edit', place, server);
  }

  deleteLdap(companyId: number, serverId: number): Observable<true | ApiError> {
    return this.call('/connections/delete', { company_id: companyId, server_id: serverId }, success);
  }

  activateLdapServer(companyId: number, serverId: number): Observable<true | ApiError> {
    return this.call('/connections/activateserver', { company_id: companyId, server_id: serverId }, success);
  }

  deactivateLdapServer(companyId: number, serverId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, server_id: serverId };
    return this.call('/connections/deactivateserver', fields, success);
  }

  /** Reports how a login with this address would go. */
  simulateLogin(
    companyId: number,
    serverId: number,
    email?: string | null,
  ): Observable<SimulationStep[] | ApiError> {
    const fields = { company_id: companyId, server_id: serverId, email };
    // The type argument checks nothing at run time: the steps are handed on with whatever depth,
    // type and text the answer holds.
    return this.call('/connections/simulate_login', fields, (p) =>
      required<SimulationStep[]>(p.simulation_details),
    );
  }

  // Backups belong to the whole server. Each change yields the jobs that are there after it.

  getBackupJobs(): Observable<BackupJob[] | ApiError> {
    return this.call('/server/list_backup', {}, backups);
  }

  addBackup(job: BackupJob): Observable<BackupJob[] | ApiError> {
    // The job's own id is not sent, even if it has one.
    return this.call('/server/add_backup', backupFields(job), backups);
  }

  editBackup(job: BackupJob): Observable<BackupJob[] | ApiError> {
    return this.call('/server/edit_backup', { backup_id: job.id, ...backupFields(job) }, backups);
  }

  deleteBackup(backupId: number): Observable<BackupJob[] | ApiError> {
    return this.call('/server/delete_backup', { backup_id: backupId }, backups);
  }

  /** Group roles that are no JSON are refused before anything is sent. */
  private storeLdap(
    path: string,
    place: Record<string, string | number | null>,
    server: LdapServer,
  ): Observable<true | ApiError> {
    // Deferring puts off the parsing until someone subscribes and repeats it for each
    // subscription. The address in place was already read when the method was called.
    return defer(() => {
      const groupRoles = readGroupRoles(server.groupRoles);
      // Emitted as a value, not thrown, so subscribers handle bad input just like a failed call.
      if (groupRoles instanceof ApiError) return of(groupRoles);
      // ldapFields is spread last and would win over an equal key, so it must not name any key
      // used in place.
      return this.call(path, { ...place, ...ldapFields(server, groupRoles) }, done, { emptyPayload: true });
    });
  }
}

/** One record may stand without the list around it. */
function readGroupRoles(roles: string | null): string | null | ApiError {
  // An empty text has to be caught here, because JSON.parse would throw on it and turn an unused
  // field into an error.
  if (!roles) return null;
  try {
    const value: unknown = JSON.parse(roles);
    // typeof null is 'object', so without this line the text null would end up as a list holding
    // null.
    if (value === null) return null;
    // {"role":2} becomes [{"role":2}]. A list stays as it is, since flat removes just the layer
    // added here. A quoted "Storm" loses its quotes, and 5 becomes the text 5.
    return typeof value === 'object' ? json([value].flat()) : String(value);
  } catch {
    return new ApiError();
  }
}

/**
 * The group roles come in separately because the server object holds the raw text, while the form
 * needs what readGroupRoles made of it. The attribute mapping goes out as it stands.
 */
const ldapFields = (server: LdapServer, groupRoles: string | null) => ({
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

/**
 * The schedule uses cron fields: minute 0, hour 3, weekday 1 and * for the rest means Mondays at
 * 3:00. The id is left out because adding and editing share this form; editBackup puts it in
 * front.
 */
const backupFields = (job: BackupJob) => ({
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
