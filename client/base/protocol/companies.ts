import type { UserJson, UserStatusJson } from './people';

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

// Organisations as they travel. Times are unix seconds.

export interface StoredCompanyJson {
  id: number;
  name: string;
  logo_url: string;
  domain: string;
  domains: string[];
  created: number;
  deleted: number | null;
  /** Storage of each member, in kilobytes. */
  quota: number;
  max_users: number | null;
  online_payment: boolean;
  freemium: boolean;
  provider: string;
  manager_id: number;
  features: string[];
  marketplace_modules: string[];
  maps: CompanyMapJson[];
  settings: Partial<CompanySettingsJson>;
}

/** An organisation as its member sees it. */
export interface CompanyJson extends StoredCompanyJson {
  users: { active: number; created: number };

  // Of the reader.
  unread_messages: number;
  time_joined: number | null;
  membership_expiry: number | null;
  roles: readonly RoleJson[];
  /** What they may do there: names such as "create_channels". */
  permission: string[];

  /** From other servers. */
  user_count?: number;
}

export interface CompanySettingsJson {
  company_id: number;
  /** What the organisation suggests to its users. */
  status: UserStatusJson[];
  auth_enforce_totp: boolean;
  autostart: boolean;
  can_delete_messages: boolean;
  /** Seconds. */
  channel_message_ttl_default: number;
  channel_message_ttl_enabled: boolean;
  channelmanager_can_delete_messages: boolean;
  client_count: number;
  company_domains_act_as_whitelist_for_emailaddress: boolean;
  device_gps: string;
  device_login_management: boolean;
  device_pin: string;
  device_pin_delay: number;
  /** "required", "optional" or "deactivated". */
  email_validation: string;
  encryption: boolean;
  file_export: boolean;
  file_import: boolean;
  force_device_notifications: boolean;
  language: string;
  link_preview: boolean;
  lockscreen_content: string;
  manual_account_creation: boolean;
  may_change_email: boolean;
  may_change_password: boolean;
  /** So many days before a membership ends. */
  membership_expired_notify_1: number;
  membership_expired_notify_2: number;
  membership_expired_notify_3: number;
  open_channels: boolean;
  password_restrictions: Partial<PasswordRestrictionsJson>;
  self_deletion: boolean;
  share_links: boolean;
  share_unencrypted_files_into_encrypted_chats: boolean;
  show_message_reaction_details: boolean;
  ttl_content: number;
  ttl_marked_content: number;
  ttl_server_content: number;
  waiting_period_days: number;
}

/** What a new password must hold. */
export interface PasswordRestrictionsJson {
  pw_restrictions: boolean;
  pw_min_length: number;
  pw_uppercase_lowercase: boolean;
  pw_numbers: boolean;
  pw_specialchars: boolean;
}

/** A map server that the organisation offers. */
export interface CompanyMapJson {
  id: number;
  protocol: string;
  server: string;
  type: 'tile' | 'wms';
  styles: { path: string; name: string }[];
}

export interface RoleJson {
  id: number;
  company_id: number;
  name: string;
  /** Names such as "create_channels". */
  permissions: string[];
  editable: boolean;
  global: boolean;
  time: number;
}

/** An address with which people register into an organisation. */
export interface RegisterLinkJson {
  id: number;
  key: string;
  company_id: number;
  company_membership_expiry: number | null;
  /** Who made it. */
  user_id: number;
  user: UserJson | undefined;
  role_id: number;
  role: RoleJson | undefined;
  time: number;
  expiry: number;
  /** How many people used it. */
  usage: number;
  last_usage: number | null;

  // From other servers.
  company?: CompanyJson;
  deleted?: number;
}

export interface MarketplaceModuleJson {
  id: number;
  identifier: string;
  name: string;
  description: string;
  icon_url: string;
  slider_urls: string[];
  maintainer_name: string;
  maintainer_contact: string;
  type: string;
  /** Names separated by blanks. */
  tags: string;
  registered_at: number;
  activated_at: number | null;
  activated_by: number | null;
}

/** What an administrator reads before switching a tool on or off. */
export interface MarketplaceModuleTextsJson {
  disable_body: string;
  disable_headline: string;
  enable_about: string;
  enable_disclaimer: string;
  enable_headline: string;
  enable_hint: string;
}

/** A contract that the organisation can sign with the provider. */
export interface ContractJson {
  id: number;
  type: string;
  required: boolean;
  product: string;
  description: string;
  added: number;
  last_signed: number | null;
  signatures: ContractSignatureJson[];
  /** HTML, with the details of one contract. */
  text?: string;
}

export interface ContractSignatureJson {
  id: number;
  company_id: number;
  first_name: string;
  last_name: string;
  address: Record<'company' | 'street' | 'city' | 'zip' | 'country', string>;
  signed: number;
}
