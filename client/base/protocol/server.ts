import type { NotificationType } from './states';
import type { Underscored } from '../text/string-utils';

// What a server tells of itself, and what its administrators set there, as it travels. Times are unix seconds.

export interface ServerConfigJson {
  base_url: string;
  push_url: string;
  webapp_path: string;
  /** The relay for calls. */
  voip: { stun_turn_url: string; port: number; username: string; password: string } | null;
  external_push_services: boolean;
  list_activated_users_only: boolean;
  supported_auth_methods: string[];
  mx_server_name: string;
  sync_rate_limits: RateLimitsJson | null;
}

/** How hard clients may press the server in the background. */
export type RateLimitsJson = Record<
  'chats' | 'users' | 'messages' | 'files',
  { concurrency: number; requests_per_second: number }
>;

/** What the operator tells the users of a client. */
export interface NoticeJson {
  id: number;
  product: string;
  message: string;
  /** Until when it is shown. */
  valid: number;
  /** Not before. */
  added: number;
}

/** An item of a user's notification centre. */
export interface NotificationJson {
  id: number;
  type: Underscored<`${NotificationType}`>;
  time: number;
  seen: number | null;
  /** The record that goes with the type. */
  content: unknown;
}

export interface MembershipExpiryJson {
  expiry: number;
  company_id: number;
  company_name: string | undefined;
}

export interface BackupJobJson {
  id: number;
  type: string | null;
  description: string;
  cron_minute: string;
  cron_hour: string;
  cron_day_of_month: string;
  cron_month: string;
  cron_day_of_week: string;
  target: string;
  target_protocol: string | null;
  target_server: string;
  target_port: string;
  target_username: string;
  target_password: string;
  target_domain: string;
  filename: string;
  keep_max_old_backups: number;

  // From other servers.
  source?: string;
  last_run?: number;
  last_error?: string;
}

/** A server with which this one exchanges messages. */
export interface FederationServerJson {
  id: number;
  server_url: string;
  added_by: number;
  /** ISO 8601. */
  added_on: string;
  /** 200 once the partner has answered. */
  status: number;
}

/** An organisation's connection to a directory server. */
export interface DirectoryJson {
  id: number;
  is_active: boolean;
  status: string;
  last_connect: number | null;
  server: string;
  port: number;
  server_type: string;
  domain_component: string;
  read_username: string;
  read_password: string;
  group_roles: unknown;
  attribute_mapping?: unknown;

  // As far as the administrator filled them in.
  schema?: string;
  ldap_groups_settings?: string;
  user_delete_method?: string;
  user_marked_for_deletion_attribute_type?: string;
  user_marked_for_deletion_attribute_name?: string;
  encrypt_channels?: boolean;
  use_filter_on_user_groups?: boolean;
  use_description_as_name?: boolean;
  group_dc?: string;
  group_filter?: string;
  mandatory_group?: string;
  filter_all_users?: string;
  filter_specific_user?: string;
  filter_mail_attribute?: string;
  attribute_group_name?: string;
  attribute_name_global_identifier?: string;
  attribute_group_name_for_groups_and_channels?: string;
}
