// What an organisation may have and do, and what is noted of it. Both sides compile against it.

/** Tools that an organisation has switched on in its marketplace; ask with `hasMarketplaceTool` of `Company`. */
export enum MarketplaceToolsEnum {
  Calendar = 'calendar',
  Surveys = 'survey',
  Voip = 'voip',
  FileSync = 'sync',
  Broadcasts = 'broadcasts',
  ReadOnlyChannels = 'read-only-channels',
  Conferencing = 'conferencing',
  Giphy = 'giphy',
  TranslateMessages = 'translate-messages',
  Webhooks = 'webhooks',
  Collaboard = 'collaboard',
}

/** Features of an organisation's contract; ask with `hasFeature` of `Company`. */
export enum CompanyFeaturesEnum {
  ExportUsers = 'export-users',
  ManagedChannels = 'managed-channels',
  FileEncryption = 'files-e2e',
  TolvarinConnect = 'tolvarin-connect',
  Marketplace = 'marketplace',
}

export enum AuditLogCategory {
  UserAccount = 'useraccount',
  UserAccountSecurity = 'useraccountsecurity',
  Auth = 'auth',
  Channel = 'channel',
  ChannelSecurity = 'channelsecurity',
  Company = 'company',
  CompanySetting = 'companysetting',
  CompanySecurity = 'companysecurity',
  Messaging = 'messaging',
  Ratelimit = 'ratelimit',
  Group = 'group',
  GroupSecurity = 'groupsecurity',
  Storage = 'storage',
  Calendar = 'calendar',
  Server = 'server',
}
