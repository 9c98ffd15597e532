import type { CompanySettingsJson, RoleJson } from './companies';

// People as they travel. The server's views satisfy these records, and the client's models read them.
// Times are unix seconds.

export interface StoredUserJson {
  id: number;
  mx_user_id: string;
  /** Both names are null once the account is deleted. */
  first_name: string | null;
  last_name: string | null;
  /** Address of the picture, or empty. */
  image: string;
  language: string;
  /** When the account was activated; null until then. */
  active: number | null;
  deactivated: number | null;
  deleted: number | null;
  last_login: number | null;
  allows_voip_calls: boolean;
}

export interface UserJson extends StoredUserJson {
  email: string | null;
  online: boolean;
  user_status: UserStatusJson | null;

  // Where the reader may need to wrap a key for them.
  public_key?: string | null;
  public_key_signature?: string | null;
  public_signing_key?: string | null;
  public_key_ca_signature?: string | null;

  // In the list of a channel's members; `manager` and `time_joined` then tell of the channel.
  may_write?: boolean;
  membership_requested?: boolean;
  membership_pending?: boolean;

  // For the user and the administrators of the organisation.
  manager?: boolean;
  time_joined?: number | null;
  registered_at?: number;
  email_validated?: number | null;
  /** Kilobytes. */
  quota?: number;
  /** Administers the server. */
  admin?: boolean;
  read_only?: boolean;
  membership_expiry?: number | null;
  group_ids?: number[];
  roles?: readonly RoleJson[];
  totp_active?: boolean;
  ldap_login?: 0 | 1;

  // For the administrators alone.
  tag?: string;
  groups?: { id: number; name: string }[];

  // For the user alone.
  socket_id?: string;
  notifications?: boolean;
  permissions?: string[];
  marketplace_modules?: string[];
  /** Those of the organisation. */
  settings?: Partial<CompanySettingsJson> | null;

  // From other servers.
  companyId?: number;
  /** Of a registration that is not finished. */
  key?: { key: string };
}

/** What a user says they are doing, or what an organisation suggests for it. */
export interface UserStatusJson {
  id: number;
  name: string;
  notifications: '0' | '1';
}

export interface UserSettingsJson {
  newsletter: boolean;
  notifications: boolean;
  device_notifications: boolean;
  online_status: boolean;
  read_status: boolean;
  enter_is_newline: boolean;
  user_sorting: 'firstlast' | 'lastfirst';
  user_display: 'firstlast' | 'lastfirst';
  /** Organisation id, then context, then ids of user groups. */
  search_filter: Record<string, Record<string, number[]>>;
}

/** One signed-in client of a user. */
export interface DeviceJson {
  id: number;
  user_id: number;
  device_id: string;
  mx_device_id: string;
  app_name: string;
  ip_address: string;
  last_login: number;
  last_request: number;
  encryption: boolean;
  callable: boolean;
  key_transfer_support: boolean;
  connected: boolean;
  lease: number;
  /** From other servers. */
  socket_id?: string;
}

/** What a device without password gets when it asks to be let in. */
export interface AuthRequestJson {
  success: boolean;
  auth_secret?: string;
  ratelimit_until?: number;
}

/** What its user's other device learns of it. */
export interface DeviceAuthRequestJson {
  device_wanting_auth: Partial<DeviceJson>;
  ip_geolocation: object | null;
  device_public_key: string;
}

export interface UserGroupJson {
  id: number;
  name: string;
  description: string;
  /** The organisation's id. */
  company: number;
  /** Of its members. */
  count: number;
  /** It has a channel of its own. */
  create_channel: boolean;
  /** Its members reach only their own groups and the connected ones. */
  limit_communication: boolean;

  // From other servers.
  members?: UserJson[];
  limit_communication_groups?: UserGroupJson[];
  ldap_group?: boolean;
}

/** What an organisation notes about its people besides their names. */
export interface UserAttributeJson {
  id: number;
  company_id: number;
  name: string;
  is_visible: boolean;
}

export interface UserAttributeValueJson extends UserAttributeJson {
  company_user_attribute_id: number;
  user_id: number;
  value: string;
}

/** A row of an import, as it was read. */
export interface ImportedPersonJson {
  first_name: string;
  last_name: string;
  email: string;
  tag: string;
}
