import { StringUtils } from '@base/text/string-utils';

const GENERAL = [
  'createPublicChannels',
  'createChannels',
  'createConversations',
  'createUsersByLink',
  'createPersonalEvents',
  'createChannelEvents',
  'createCompanyEvents',
  'createPolls',
  'inviteChannelsToPolls',
  'inviteContactsToPolls',
  'createBroadcastMessages',
  'listUsers',
  'inviteContactGroupToChannel',
  'createVoipCalls',
  'createWebhooks',
  'channelExport',
] as const;

const ADMINISTRATION = [
  'adminListUsers',
  'adminAddUsers',
  'adminRenameUsers',
  'adminDeleteUsers',
  'adminCreateCompanyChannels',
  'adminManageInviteLinks',
  'adminListUserDevices',
  'adminDeleteUserDevices',
  'adminListChannels',
  'adminEditChannels',
  'adminDeleteChannels',
  'adminViewCompanySettings',
  'adminEditCompanySettings',
  'adminViewEmailTemplates',
  'adminEditEmailTemplates',
  'adminViewCompanyStatistics',
  'adminViewLdapSettings',
  'adminEditLdapSettings',
  'adminViewCompanyStatus',
  'adminEditCompanyStatus',
  'adminViewCompanyRoles',
  'adminEditCompanyRoles',
  'adminViewCompanyGroups',
  'adminEditCompanyGroups',
  'adminMarketplaceAccess',
  'adminMarketplaceManageOfficialTools',
  'adminAccessAuditlog',
  'adminAddOrganisations',
  'adminDeleteOrganisations',
  'adminEditBackups',
  'adminEditCompanyFeatures',
  'adminEditCompanyMarket',
  'adminEditOrganisationQuota',
  'adminListOrganisations',
  'adminManageFederationServers',
  'adminEditOrganisationSettings',
  'adminEditOrganisationUserlimit',
  'adminViewBackups',
  'adminViewGlobalStatistics',
  'adminViewOrganisationSettings',
  'adminSignContracts',
  'adminEditCompanySettingsMessageTtl',
  'adminCreateGlobalRoles',
  'adminViewSharelinkDetails',
] as const;

const RESTRICTIONS = [
  'restrictionLoginMobile',
  'restrictionLoginWeb',
  'restrictionLoginDesktop',
  'restrictionUserlistRequiresInput',
] as const;

export const PERMISSIONS = [...GENERAL, ...ADMINISTRATION, ...RESTRICTIONS] as const;

/** Worked out once: each user in each answer has permissions. */
const SERVER_NAMES = PERMISSIONS.map((flag) => [flag, StringUtils.camelCaseToUnderscore(flag)] as const);
export type Permission = (typeof PERMISSIONS)[number];

/** Declares a flag for each permission; the constructor below sets them. */
const Flags = class {} as new () => Record<Permission, boolean>;

/** One flag for each permission; the server names those that are granted ("admin_list_users"). */
export class Permissions extends Flags {
  /** Granted names that this client has no flag for: kept, so that saving a role does not take them away. */
  readonly otherNames: string[];

  constructor(granted?: unknown) {
    super();
    const names = new Set(
      Object.values(granted ?? {}).filter((name): name is string => typeof name === 'string' && name !== ''),
    );
    for (const [flag, name] of SERVER_NAMES) this[flag] = names.delete(name);
    this.otherNames = [...names];
  }

  hasAdminPermissions(): boolean {
    return ADMINISTRATION.some((flag) => this[flag]);
  }

  serverNames(): string[] {
    return [...SERVER_NAMES.filter(([flag]) => this[flag]).map(([, name]) => name), ...this.otherNames];
  }
}
