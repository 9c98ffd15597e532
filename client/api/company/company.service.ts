import type { UserStatusJson } from '@base/protocol/people';
import { Injectable } from '@angular/core';
import { Company, CompanySettings } from '@core/models/company/company';
import type { CompanyFeaturesEnum } from '@base/protocol/companies';
import { LdapServer } from '@core/models/company/ldap-server';
import { PERMISSIONS, Permissions } from '@core/models/company/permissions';
import { listOf, listOfValues, model, text, type Json } from '@core/models/reading';
import { ApiError, required } from '@core/request/api-error';
import { json } from '@core/request/form';
import { BackupJob } from '@core/models/server/server-administration';
import { defer, of, type Observable } from 'rxjs';
import { backupFields, ldapFields, readGroupRoles } from './connection-fields';
import {
  CompanySummary,
  type CompanyChanges,
  type CompanyMarketChoice,
  type CompanySettingKey,
  type EmailTemplateId,
  type EmailTemplates,
  type SimulationStep,
  type Usage,
} from './company-records';
import { MembershipsService } from './memberships.service';
import { done, holds, success } from '../success';

/** Kilobytes. */
const QUOTA_OF_A_NEW_COMPANY = 1_024_000;

const company = (payload: Json) => required(model(Company, payload.company));
const backups = (payload: Json) => listOf(BackupJob, payload.backups);
const templates = (payload: Json) => required<EmailTemplates>(payload.templates);

/**
 * Organisations: who belongs to them, their settings, mails and figures, and what the server is joined with: directory
 * servers that know an organisation's people, and places for backups.
 */
@Injectable({ providedIn: 'root' })
export class CompanyService extends MembershipsService {
  info(companyId: number): Observable<Company | ApiError> {
    return this.call('/company/details', { company_id: companyId }, company);
  }

  /** All organisations of the server. */
  getCompanies(): Observable<CompanySummary[] | ApiError> {
    return this.call('/manage/list_companies', {}, (p) => listOf(CompanySummary, p.companies));
  }

  addCompany(name: string, managerId: number): Observable<Company | ApiError> {
    const fields = { name, manager_id: managerId, quota: QUOTA_OF_A_NEW_COMPANY, logo: '' };
    return this.call('/server/add_company', fields, (p) => {
      const created = company(p);
      // The server does not say what its maker may do there: everything.
      created.permissions = new Permissions();
      for (const permission of PERMISSIONS) created.permissions[permission] = true;
      created.hasAdminPermission = true;
      return created;
    });
  }

  edit(companyId: number, changes: CompanyChanges): Observable<Company | ApiError> {
    return this.call(
      '/server/edit_company',
      {
        company_id: companyId,
        manager_id: changes.managerId,
        name: changes.name,
        quota: changes.quota,
        max_users: changes.maxUsers,
        online_payment: changes.onlinePayment,
        freemium: changes.freemium,
        domain: changes.domain,
      },
      company,
    );
  }

  deleteCompany(companyId: number): Observable<true | ApiError> {
    return this.call('/server/delete_company', { company_id: companyId }, success);
  }

  /** Takes a picture as Base64 text, or false for the usual logo. Yields the logo's new address. */
  changeLogo(companyId: number, logo: string | false): Observable<string | ApiError> {
    return this.call(
      '/server/change_company_image',
      { company_id: companyId, logo },
      (p) => holds(p.company?.logo_url) && text(p.company.logo_url),
    );
  }

  quitCompany(companyId: number): Observable<true | ApiError> {
    return this.call('/company/quit', { company_id: companyId }, success);
  }

  listCompanyFeatures(companyId: number): Observable<CompanyFeaturesEnum[] | ApiError> {
    return this.call('/server/list_company_features', { company_id: companyId }, (p) =>
      required<CompanyFeaturesEnum[]>(p.company_features),
    );
  }

  assignCompanyFeatures(
    companyId: number,
    features: readonly CompanyFeaturesEnum[],
  ): Observable<CompanyFeaturesEnum[] | ApiError> {
    const fields = { company_id: companyId, company_features: json(features) };
    return this.call('/server/assign_company_features', fields, (p) =>
      required<CompanyFeaturesEnum[]>(p.company_features),
    );
  }

  setCompanyMarket(
    companyId: number,
    market: CompanyMarketChoice['market'],
    marketOther?: string | null,
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, market, market_other: marketOther ?? '' };
    return this.call('/manage/set_company_market', fields, success);
  }

  getCompanyMarket(companyId: number): Observable<CompanyMarketChoice | ApiError> {
    return this.call('/manage/get_company_market', { company_id: companyId }, (p) => {
      const { market, market_other } = required<Json>(p.market);
      return { market, marketOther: text(market_other) };
    });
  }

  getConnectedCompanies(companyId: number): Observable<Company[] | ApiError> {
    return this.call('/manage/list_connected_companies', { company_id: companyId }, (p) =>
      listOf(
        Company,
        listOfValues<Json>(p.connections).map((connection) => connection.company),
      ),
    );
  }

  addCompanyConnection(companyId: number, otherId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, foreign_company_id: otherId };
    return this.call('/manage/add_company_connection', fields, done, { emptyPayload: true });
  }

  deleteCompanyConnection(companyId: number, otherId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, foreign_company_id: otherId };
    return this.call('/manage/delete_company_connection', fields, success);
  }

  getSettings(companyId: number): Observable<CompanySettings | ApiError> {
    return this.call('/company/settings', { company_id: companyId }, (p) =>
      required(model(CompanySettings, p.settings)),
    );
  }

  saveSetting(
    companyId: number,
    key: CompanySettingKey,
    value: string | number | boolean,
  ): Observable<true | ApiError> {
    const fields = { company_id: companyId, settings_key: key, settings_value: value };
    return this.call('/manage/setSettingsKey', fields, success);
  }

  /** Yields all statuses that the organisation then offers. */
  createStatus(
    companyId: number,
    name: string,
    notifications: boolean,
  ): Observable<UserStatusJson[] | ApiError> {
    return this.call('/manage/create_status', { company_id: companyId, name, notifications }, (p) =>
      required<UserStatusJson[]>(p.status),
    );
  }

  deleteStatus(companyId: number, statusId: number): Observable<true | ApiError> {
    const fields = { company_id: companyId, status_id: statusId };
    return this.call('/manage/delete_status', fields, done, { emptyPayload: true });
  }

  getEmailTemplates(companyId: number): Observable<EmailTemplates | ApiError> {
    return this.call('/server/get_email_templates', { company_id: companyId }, templates);
  }

  /** Gives a mail the server's own text again; yields all templates. */
  restoreEmailTemplate(companyId: number, name: EmailTemplateId): Observable<EmailTemplates | ApiError> {
    return this.call(
      '/server/restore_email_template',
      { company_id: companyId, name },
      (p) => holds(p.success) && templates(p),
    );
  }

  storeEmailTemplate(companyId: number, name: EmailTemplateId, content: string): Observable<true | ApiError> {
    return this.call('/server/store_email_template', { company_id: companyId, name, content }, success);
  }

  /** Without an organisation the figures are those of the whole server. */
  analytics(
    timespan: 'month' | 'day',
    begin: Date,
    end: Date,
    companyId: number | null,
  ): Observable<Usage | ApiError> {
    return this.call('/server/analytics', { company_id: companyId, timespan, begin, end }, (p) =>
      required<Usage>(p.analytics),
    );
  }

  getLDAPs(companyId: number): Observable<LdapServer[] | ApiError> {
    return this.call('/connections/servers', { company_id: companyId }, (p) => listOf(LdapServer, p.servers));
  }

  addLdap(companyId: number, server: LdapServer): Observable<true | ApiError> {
    return this.storeLdap('/connections/add', { company_id: companyId, host: server.server }, server);
  }

  editLdap(companyId: number, serverId: number, server: LdapServer): Observable<true | ApiError> {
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
    return this.call('/connections/simulate_login', fields, (p) =>
      required<SimulationStep[]>(p.simulation_details),
    );
  }

  // Backups belong to the whole server. Each change yields the jobs that are there after it.

  getBackupJobs(): Observable<BackupJob[] | ApiError> {
    return this.call('/server/list_backup', {}, backups);
  }

  addBackup(job: BackupJob): Observable<BackupJob[] | ApiError> {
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
    return defer(() => {
      const groupRoles = readGroupRoles(server.groupRoles);
      if (groupRoles instanceof ApiError) return of(groupRoles);
      return this.call(path, { ...place, ...ldapFields(server, groupRoles) }, done, { emptyPayload: true });
    });
  }
}
