import type { CompanyJson, CompanyMapJson, CompanySettingsJson } from '@base/protocol/companies';
import { onceEncrypted } from '../../storage/seen-encryption';
import { CompanyFeaturesEnum, type MarketplaceToolsEnum } from '@base/protocol/companies';
import type { UserStatusJson } from '@base/protocol/people';
import { Permissions } from './permissions';
import {
  asSent,
  flag,
  integer,
  integerOr,
  integerOrNone,
  integerOrZero,
  listOf,
  listOfValues,
  modelOf,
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
export class UserStatus extends modelOf<UserStatusJson>()({
  id: integerOrZero,
  name: text,
  notifications: (sent) => sent !== '0',
}) {}

/** A map server that the organisation offers. */
export class CompanyMap extends modelOf<CompanyMapJson>()({
  id: integerOrZero,
  protocol: text,
  server: text,
  type: (sent): CompanyMapType => sent,
  styles: (sent) =>
    listOfValues<Json>(sent).map(({ path, name }) => ({ path: text(path), name: text(name) })),
}) {}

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

const SECONDS_OF_A_DAY = 86_400;

/** The organisation's settings, under the server's own names. */
export class CompanySettings extends modelOf<CompanySettingsJson>()({
  autostart: setting,
  can_delete_messages: setting,
  channelmanager_can_delete_messages: setting,
  company_domains_act_as_whitelist_for_emailaddress: setting,
  device_login_management: setting,
  file_export: setting,
  file_import: setting,
  force_device_notifications: setting,
  manual_account_creation: setting,
  may_change_email: setting,
  may_change_password: setting,
  open_channels: setting,
  share_links: setting,
  share_unencrypted_files_into_encrypted_chats: setting,
  self_deletion: setting,
  link_preview: setting,
  show_message_reaction_details: setting,
  channel_message_ttl_enabled: setting,
  auth_enforce_totp: setting,
  company_id: integer,
  /** Null when the server does not say: a user's keys are given up only for a plain no. */
  encryption: (sent) => (asSent(sent) === null ? null : flag(sent)),
  client_count: integerOrZero,
  device_gps: text,
  device_pin: text,
  device_pin_delay: integerOrZero,
  email_validation: asSent<EmailValidationEnum>,
  language: text,
  lockscreen_content: text,
  membership_expired_notify_1: (sent) => integerOr(sent, 3),
  membership_expired_notify_2: integerOrZero,
  membership_expired_notify_3: integerOrZero,
  password_restrictions: readPasswordRestrictions,
  status: (sent) => listOf(UserStatus, sent),
  ttl_content: integerOrZero,
  ttl_marked_content: integerOrZero,
  ttl_server_content: integerOrZero,
  waiting_period_days: (sent) => integerOr(sent, 14),
  /** days, may be a fraction */
  channel_message_ttl_default: (sent) => integerOrZero(sent) / SECONDS_OF_A_DAY,
}) {}

/** An organisation and the signed-in user's membership in it. */
export class Company extends modelOf<CompanyJson>()({
  id: integerOrZero,
  name: text,
  deleted: flag,
  managerId: integer,
  domain: text,
  domains: listOfValues<string>,
  freemium: (sent) => integerOrZero(sent) !== 0,
  logoUrl: text,
  unreadMessages: integerOrZero,
  maxUsers: integerOrNone,
  onlinePayment: flag,
  provider: text,
  quota: integerOrZero,
  settings: (sent) => new CompanySettings().deserialize(sent),
  maps: (sent) => listOf(CompanyMap, sent),
  features: listOfValues<CompanyFeaturesEnum>,
  created: timeOrNone,
  time_joined: (sent) => (sent === '0' ? null : timeOrNone(sent)),
  membership_expiry: timeOrNone,
  roles: (sent) => listOf(Role, sent),
  marketplaceTools: ['marketplace_modules', listOfValues<MarketplaceToolsEnum>],
  permissions: ['permission', (sent) => new Permissions(sent)],
}) {
  /** Also where the list of features has lost it since: this device goes on encrypting. */
  encryptsFiles = false;
  users = { active: 0, created: 0 };
  hasAdminPermission = false;

  override deserialize(json: Loose<CompanyJson>): this {
    if (!json) return this;
    super.deserialize(json);
    const isSaid = this.hasFeature(CompanyFeaturesEnum.FileEncryption);
    this.encryptsFiles = onceEncrypted(`files of company${this.id}`, isSaid);
    this.users = {
      active: integerOrZero(json.users?.active ?? json.user_count),
      created: integerOrZero(json.users?.created),
    };
    this.hasAdminPermission = this.permissions.hasAdminPermissions();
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
