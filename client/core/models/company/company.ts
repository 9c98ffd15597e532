import type { CompanyJson, CompanyMapJson, CompanySettingsJson } from '@base/protocol/companies';
import { onceEncrypted } from '../../storage/seen-encryption';
import { CompanyFeaturesEnum, type MarketplaceToolsEnum } from '@base/protocol/companies';
import type { UserStatusJson } from '@base/protocol/people';
import { Permissions } from './permissions';
import {
  flag,
  integer,
  integerOr,
  listOf,
  listOfValues,
  setting,
  text,
  timeOrNone,
  type Json,
  type Loose,
} from '../reading';
import { Role } from './role';

export enum EmailValidationEnum {
  Required = 'required',
  Optional = 'optional',
  Deactivated = 'deactivated',
}

export enum CompanyMapType {
  Tile = 'tile',
  WMS = 'wms',
}

/** A status that the organisation offers its users. */
export class UserStatus {
  id = 0;
  name = '';
  notifications = true;

  deserialize(json: Loose<UserStatusJson>): this {
    this.id = integerOr(json.id, 0);
    this.name = text(json.name);
    this.notifications = json.notifications !== '0';
    return this;
  }
}

/** A map server that the organisation offers. */
export class CompanyMap {
  id = 0;
  protocol = '';
  server = '';
  type = CompanyMapType.Tile;
  styles: { path: string; name: string }[] = [];

  deserialize(json: Loose<CompanyMapJson>): this {
    this.id = integerOr(json.id, 0);
    this.protocol = text(json.protocol);
    this.server = text(json.server);
    this.type = json.type;
    this.styles = listOfValues<Json>(json.styles).map(({ path, name }) => ({
      path: text(path),
      name: text(name),
    }));
    return this;
  }
}

/** One style of one of the organisation's map servers. */
export interface MapStyleOption {
  /** Counts from 1 over all styles of all its servers. */
  id: number;
  name: string;
  mapId: number;
  path: string;
  companyId: number;
}

/** What a new password must hold; see the password form. */
export interface PasswordRestrictions {
  pw_restrictions?: boolean;
  pw_min_length?: number;
  pw_uppercase_lowercase?: boolean;
  pw_numbers?: boolean;
  pw_specialchars?: boolean;
}

/** What the record leaves out stays out: the form knows what holds then. */
export function readPasswordRestrictions(json: Json): PasswordRestrictions | null {
  if (!json) return null;
  const sent = Object.entries<Json>(json).filter(([, value]) => value !== null);
  return Object.fromEntries(
    sent.map(([name, value]) => [name, name === 'pw_min_length' ? integerOr(value, 0) : setting(value)]),
  );
}

/** For organisations that ask for nothing of their own. */
export const defaultPasswordRestrictions: Required<PasswordRestrictions> = {
  pw_restrictions: false,
  pw_min_length: 8,
  pw_uppercase_lowercase: false,
  pw_specialchars: false,
  pw_numbers: false,
};

const SWITCHES = [
  'autostart',
  'can_delete_messages',
  'channelmanager_can_delete_messages',
  'company_domains_act_as_whitelist_for_emailaddress',
  'device_login_management',
  'file_export',
  'file_import',
  'force_device_notifications',
  'manual_account_creation',
  'may_change_email',
  'may_change_password',
  'open_channels',
  'share_links',
  'share_unencrypted_files_into_encrypted_chats',
  'self_deletion',
  'link_preview',
  'show_message_reaction_details',
  'channel_message_ttl_enabled',
  'auth_enforce_totp',
] as const;

const SECONDS_OF_A_DAY = 86_400;

/** All switches, off. */
const Switches = class {
  constructor() {
    for (const name of SWITCHES) Object.assign(this, { [name]: false });
  }
} as new () => Record<(typeof SWITCHES)[number], boolean>;

/** The organisation's settings, under the server's own names. */
export class CompanySettings extends Switches {
  company_id: number | null = null;
  /** Null when the server does not say: a user's keys are given up only for a plain no. */
  encryption: boolean | null = null;
  client_count: number | null = null;
  device_gps = '';
  device_pin = '';
  device_pin_delay = 0;
  email_validation: EmailValidationEnum | null = null;
  language = '';
  lockscreen_content = '';
  membership_expired_notify_1 = 3;
  membership_expired_notify_2 = 0;
  membership_expired_notify_3 = 0;
  password_restrictions: PasswordRestrictions | null = null;
  status: UserStatus[] = [];
  ttl_content = 0;
  ttl_marked_content = 0;
  ttl_server_content = 0;
  waiting_period_days = 14;
  /** days, may be a fraction */
  channel_message_ttl_default = 0;

  deserialize(json: Loose<CompanySettingsJson>): this {
    if (!json) return this;
    for (const name of SWITCHES) this[name] = setting(json[name]);
    this.company_id = integer(json.company_id);
    this.encryption = (json.encryption ?? null) === null ? null : flag(json.encryption);
    this.client_count = integerOr(json.client_count, 0);
    this.device_gps = text(json.device_gps);
    this.device_pin = text(json.device_pin);
    this.device_pin_delay = integerOr(json.device_pin_delay, 0);
    this.email_validation = json.email_validation ?? null;
    this.language = text(json.language);
    this.lockscreen_content = text(json.lockscreen_content);
    this.membership_expired_notify_1 = integerOr(json.membership_expired_notify_1, 3);
    this.membership_expired_notify_2 = integerOr(json.membership_expired_notify_2, 0);
    this.membership_expired_notify_3 = integerOr(json.membership_expired_notify_3, 0);
    this.password_restrictions = readPasswordRestrictions(json.password_restrictions);
    this.status = listOf(UserStatus, json.status);
    this.ttl_content = integerOr(json.ttl_content, 0);
    this.ttl_marked_content = integerOr(json.ttl_marked_content, 0);
    this.ttl_server_content = integerOr(json.ttl_server_content, 0);
    this.waiting_period_days = integerOr(json.waiting_period_days, 14);
    this.channel_message_ttl_default = integerOr(json.channel_message_ttl_default, 0) / SECONDS_OF_A_DAY;
    return this;
  }
}

/** An organisation and the signed-in user's membership in it. */
export class Company {
  id = 0;
  name = '';
  deleted = false;
  managerId: number | null = null;
  domain = '';
  domains: string[] = [];
  freemium = false;
  logoUrl = '';
  unreadMessages = 0;
  maxUsers: number | null = null;
  onlinePayment = false;
  provider = '';
  quota = 0;
  settings = new CompanySettings();
  maps: CompanyMap[] = [];
  features: CompanyFeaturesEnum[] = [];
  created: Date | null = null;
  time_joined: Date | null = null;
  membership_expiry: Date | null = null;
  roles: Role[] = [];
  marketplaceTools: MarketplaceToolsEnum[] = [];
  /** Also where the list of features has lost it since: this device goes on encrypting. */
  encryptsFiles = false;
  users = { active: 0, created: 0 };
  permissions = new Permissions();
  hasAdminPermission = false;

  deserialize(json: Loose<CompanyJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.name = text(json.name);
    this.deleted = flag(json.deleted);
    this.managerId = integer(json.manager_id);
    this.domain = text(json.domain);
    this.domains = listOfValues(json.domains);
    this.freemium = integerOr(json.freemium, 0) !== 0;
    this.logoUrl = text(json.logo_url);
    this.unreadMessages = integerOr(json.unread_messages, 0);
    this.maxUsers = integerOr(json.max_users, null);
    this.onlinePayment = flag(json.online_payment);
    this.provider = text(json.provider);
    this.quota = integerOr(json.quota, 0);
    this.settings = new CompanySettings().deserialize(json.settings);
    this.maps = listOf(CompanyMap, json.maps);
    this.features = listOfValues(json.features);
    const isSaid = this.hasFeature(CompanyFeaturesEnum.FileEncryption);
    this.encryptsFiles = onceEncrypted(`files of company${this.id}`, isSaid);
    this.created = timeOrNone(json.created);
    this.time_joined = json.time_joined === '0' ? null : timeOrNone(json.time_joined);
    this.membership_expiry = timeOrNone(json.membership_expiry);
    this.roles = listOf(Role, json.roles);
    this.marketplaceTools = listOfValues(json.marketplace_modules);
    this.users = {
      active: integerOr(json.users?.active ?? json.user_count, 0),
      created: integerOr(json.users?.created, 0),
    };
    if (json.permission) {
      this.permissions = new Permissions(json.permission);
      this.hasAdminPermission = this.permissions.hasAdminPermissions();
    }
    return this;
  }

  hasFeature(feature: CompanyFeaturesEnum): boolean {
    return this.features.includes(feature);
  }

  hasMarketplaceTool(tool: MarketplaceToolsEnum): boolean {
    return this.marketplaceTools.includes(tool);
  }
}

/** Only a plain no makes chats readable to the server, not a setting that did not arrive. */
export const encryptsChats = (company: Company | null | undefined): boolean =>
  company?.settings?.encryption !== false;
