/*
 * Lists the administration pages with their path, label, icon, right and lazily loaded component.
 * `sections` keeps them grouped under titles, and `pages` is the same objects in one flat list, so
 * an entry is written once. `isOffered` asks whether the organisation and edition have a page, and
 * `mayOpen` looks a page up by its path and adds the check of the user's right. The components sit
 * behind dynamic imports, so reading the table does not load them.
 */
import type { Type } from '@angular/core';
import { Brands } from '@base/brands';
import type { Company } from '@core/models/company/company';
import { CompanyFeaturesEnum } from '@base/protocol/companies';
import type { Permission } from '@core/models/company/permissions';
import { IconBaseEnum as Icon } from '@kit/icon/icon-table';

/** The paths of the pages below "/company-settings". */
export enum CompanySettingsSidebarType {
  /**
   * Has no entry in `sections`, so `mayOpen` finds no page for it and lets it through.
   */
  Info = 'info',
  User = 'user',
  /**
   * The value is the path, and it often differs from the member's name. Renaming the member leaves
   * the address as it is; changing the value moves the page.
   */
  ContactGroups = 'user-groups',
  UserRoles = 'permissions',
  UserStatus = 'userStats',
  UserInformation = 'user-infos',
  Chanels = 'channels',
  Settings = 'settings',
  Companies = 'company',
  Emails = 'mailtemplates',
  Statistics = 'stats',
  PasswordGuidelines = 'password-policy',
  Contracts = 'contracts',
  Ldap = 'ldap',
  TolvarinConnect = 'tolvarin-connect',
  GlobalStatistics = 'globalstats',
  Backups = 'backups',
  Auditlogs = 'auditlogs',
  Links = 'shared-links-info',
}

/**
 * One row of the table. `right` and `exists` are separate questions: the first is about the user,
 * the second about the organisation and the edition, and `mayOpen` demands both.
 */
export interface AdminPage {
  path: CompanySettingsSidebarType;
  /** Translation key. */
  label: string;
  icon: Icon;
  /** What the user must hold in the selected organisation. */
  right: Permission;
  /** Whether this organisation and edition have the page at all; without a rule they do. */
  exists?: (company: Company, edition: string) => boolean;
  /**
   * Gives the component class, not an instance. A module is fetched once, and later calls get the
   * one already loaded.
   */
  load: () => Promise<Type<unknown>>;
}

/**
 * A short name for the rows below. It is a value only, so types still need the full name of the
 * enum.
 */
const Page = CompanySettingsSidebarType;
const TEXTS = 'dashboard.companySettings.navigation';

/** The one table behind the sidebar, the routes, their guard and quick access. The info page is open to all and has no entry. */
export const sections: readonly { title: string; pages: readonly AdminPage[] }[] = [
  {
    title: `${TEXTS}.userSettings.Title`,
    pages: [
      {
        path: Page.User,
        label: `${TEXTS}.company.user`,
        icon: Icon.Person,
        right: 'adminListUsers',
        // The import path is a literal so that the bundler can see it and cut a separate chunk for
        // the page. A path put together at run time would not allow that.
        load: () => import('./users/user-settings.component').then((m) => m.UserSettingsComponent),
      },
      {
        path: Page.ContactGroups,
        label: `${TEXTS}.company.userGroups`,
        icon: Icon.Group,
        right: 'adminViewCompanyGroups',
        load: () =>
          import('./user-groups/user-groups-settings.component').then((m) => m.UserGroupsSettingsComponent),
      },
      {
        path: Page.UserRoles,
        label: `${TEXTS}.company.permissions`,
        icon: Icon.PersonSettings,
        right: 'adminViewCompanyRoles',
        // The right of this entry is for viewing. The page itself disables its button for new
        // roles without `adminEditCompanyRoles`.
        load: () =>
          import('./permissions/permission-settings.component').then((m) => m.PermissionSettingsComponent),
      },
      {
        path: Page.UserStatus,
        label: `${TEXTS}.company.userStats`,
        icon: Icon.PersonStatus,
        right: 'adminViewCompanyStatus',
        load: () =>
          import('./user-stats/user-stats-settings.component').then((m) => m.UserStatsSettingsComponent),
      },
      {
        path: Page.UserInformation,
        label: `${TEXTS}.company.userInfos`,
        icon: Icon.PersonInfo,
        right: 'adminEditCompanySettings',
        // This entry asks for an editing right, so somebody who holds just
        // `adminViewCompanySettings` does not get the page.
        load: () =>
          import('./user-infos/user-infos-settings.component').then((m) => m.UserInfosSettingsComponent),
      },
    ],
  },
  {
    title: `${TEXTS}.channels.Title`,
    pages: [
      {
        path: Page.Chanels,
        label: `${TEXTS}.company.channels`,
        icon: Icon.HashBubble,
        right: 'adminListChannels',
        load: () => import('./channels/channel-settings.component').then((m) => m.ChannelSettingsComponent),
      },
    ],
  },
  {
    title: `${TEXTS}.orgaSettings.Title`,
    pages: [
      {
        path: Page.Settings,
        label: `${TEXTS}.company.settings`,
        icon: Icon.Settings,
        right: 'adminViewCompanySettings',
        load: () => import('./settings/settings-settings.component').then((m) => m.SettingsSettingsComponent),
      },
      {
        path: Page.Companies,
        label: `${TEXTS}.company.company`,
        icon: Icon.Company,
        right: 'adminViewOrganisationSettings',
        load: () =>
          import('./company/inner-company-settings.component').then((m) => m.InnerCompanySettingsComponent),
      },
      {
        path: Page.Emails,
        label: `${TEXTS}.company.mailtemplates`,
        icon: Icon.Email,
        right: 'adminViewEmailTemplates',
        // Opening needs the right to view the templates. Whether they may be changed is read from
        // `adminEditEmailTemplates` in the component.
        load: () => import('./mail-templates/mail-settings.component').then((m) => m.MailSettingsComponent),
      },
      {
        path: Page.Statistics,
        label: `${TEXTS}.company.stats`,
        icon: Icon.Statistics,
        right: 'adminViewCompanyStatistics',
        load: () => import('./statistics/stats-settings.component').then((m) => m.StatsSettingsComponent),
      },
      {
        path: Page.PasswordGuidelines,
        label: `${TEXTS}.company.passwordPolicies`,
        icon: Icon.Password,
        right: 'adminViewCompanySettings',
        // Shares `adminViewCompanySettings` with the general settings page, so granting or
        // withdrawing that right affects both pages.
        load: () =>
          import('./password-policy/password-policy-settings.component').then(
            (m) => m.PasswordPolicySettingsComponent,
          ),
      },
      {
        path: Page.Contracts,
        label: `${TEXTS}.company.contracts`,
        icon: Icon.FileText,
        right: 'adminSignContracts',
        load: () =>
          import('./contracts/contract-settings.component').then((m) => m.ContractSettingsComponent),
      },
      {
        path: Page.Ldap,
        label: `${TEXTS}.company.ldap`,
        icon: Icon.Ldap,
        right: 'adminViewLdapSettings',
        load: () => import('./ldap/ldap-settings.component').then((m) => m.LdapSettingsComponent),
      },
      {
        path: Page.TolvarinConnect,
        label: `${TEXTS}.company.tolvarinConnect`,
        icon: Icon.TolvarinConnect,
        right: 'adminManageFederationServers',
        load: () =>
          import('./federation/tolvarin-connect-settings.component').then(
            (m) => m.TolvarinConnectSettingsComponent,
          ),
        // Without the feature the page is closed even to a user who holds
        // `adminManageFederationServers`.
        exists: (company) => company.hasFeature(CompanyFeaturesEnum.TolvarinConnect),
      },
    ],
  },
  {
    title: `${TEXTS}.global.title`,
    pages: [
      {
        path: Page.GlobalStatistics,
        label: `${TEXTS}.global.stats`,
        icon: Icon.Statistics,
        right: 'adminViewGlobalStatistics',
        // Lies in the same folder as the `stats` page but has its own right:
        // `adminViewCompanyStatistics` does not open it.
        load: () => import('./statistics/global-stats.component').then((m) => m.GlobalStatsComponent),
      },
      {
        path: Page.Backups,
        label: `${TEXTS}.global.backups`,
        icon: Icon.Backup,
        right: 'adminViewBackups',
        load: () => import('./backups/backup.component').then((m) => m.BackupComponent),
      },
      {
        path: Page.Auditlogs,
        label: `${TEXTS}.global.auditlog`,
        icon: Icon.FileText,
        right: 'adminAccessAuditlog',
        load: () => import('./audit-log/audit-log.component').then((m) => m.AuditLogComponent),
        // Depends on the edition alone; the organisation is ignored.
        exists: (_, edition) => edition === Brands.Sentiva,
      },
      {
        path: Page.Links,
        label: `${TEXTS}.sharedLinksInfo.title`,
        icon: Icon.LinkCircle,
        right: 'adminViewSharelinkDetails',
        // The label key of this entry lies outside the `global` group that its neighbours use, so
        // a search for that group misses it.
        load: () =>
          import('./shared-links/shared-links-info.component').then((m) => m.SharedLinksInfoComponent),
      },
    ],
  },
];

/**
 * Keeps the order of the sections and of the pages within them. It is built once, when the module
 * loads.
 */
export const pages: readonly AdminPage[] = sections.flatMap((section) => section.pages);

/**
 * A missing rule gives undefined, which `??` turns into true. A rule that answers false stays
 * false, as `??` replaces null and undefined only.
 */
export const isOffered = (page: AdminPage, company: Company, edition: string): boolean =>
  page.exists?.(company, edition) ?? true;

/** Whether the user's rights in the organisation open the page at this path. */
export function mayOpen(path: string | undefined, company: Company, edition: string): boolean {
  // Takes the first match, so two entries must not share a path.
  const page = pages.find((each) => each.path === path);
  // A path without an entry is let through, be it `info`, undefined or unknown, so a new page is
  // open to all until it stands in the table. For `auditlogs` in an edition other than
  // `Brands.Sentiva` the answer is false before the right is even read.
  return !page || (isOffered(page, company, edition) && company.permissions[page.right]);
}
