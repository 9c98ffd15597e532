import type { UserJson } from './people';

// What clients and servers call by the same name in chats. Both compile against it.

export enum ChatTypeEnum {
  Channel = 'channel',
  Conversation = 'conversation',
}

export enum ChannelTypeEnum {
  Public = 'public',
  /** encrypted with one access key for the chat */
  Closed = 'closed',
  Password = 'password',
  Company = 'company',
  ContactGroup = 'contactgroup',
  /** encrypted between the members' devices */
  Encrypted = 'encrypted',
}

/** Who may write. */
export enum WritableEnum {
  All = 'all',
  Selected = 'selected',
}

/** Who may invite. */
export enum ChannelInvitePermission {
  All = 'all',
  Manager = 'manager',
}

export enum MessageTypeEnum {
  Text = 'text',
  Location = 'location',
  LiveLocation = 'livelocation',
  Audio = 'audio',
  Sticker = 'sticker',
}

/** An ordinary message, or something that happened in the chat. */
export enum MessageKindEnum {
  Message = 'message',
  KeyResetted = 'key_resetted',
  Left = 'left',
  Joined = 'joined',
  EventCreated = 'event_created',
  Encrypted = 'encrypted',
  NewSecretGenerated = 'new_secret_generated',
  CallStarted = 'call_start',
  CallEnded = 'call_ended',
  PollInvited = 'poll_invited',
}

/** Other lines of the chat itself are news for nobody; whoever misses a call learns it from its line. */
export const KINDS_TO_READ: readonly `${MessageKindEnum}`[] = ['message', 'call_start'];

// Chats as they travel. Times are unix seconds.

/** One member's copy of a chat key: wrapped for them, signed by whoever handed it out. */
export interface WrappedKeyJson {
  key: string | null;
  key_signature: string | null;
  signature_expiry: number | null;
  key_sender: number | null;
}

export interface StoredChatJson {
  id: number;
  /** Made by the client that created the chat; part of what the signature of a chat key covers. */
  unique_identifier: string;
  encrypted: boolean;
  created: number;
  /** When the last message came. */
  last_action: number;
  last_activity: number;
}

export interface StoredChannelJson extends StoredChatJson {
  /** Marks the record as a channel: one without it is a conversation. */
  type: `${ChannelTypeEnum}`;
  name: string;
  description: string;
  image: string;
  visible: boolean;
  writable: `${WritableEnum}`;
  inviteable: `${ChannelInvitePermission}`;
  can_leave: boolean;
  show_activities: boolean;
  show_membership_activities: boolean;
  group_id: number | null;
  mx_room_id: string | null;
  mx_room_alias: string | null;
  /** As the client that made the channel sent them. */
  crypto_properties: Record<string, unknown> | null;
  disclaimer: string;
  /** Seconds after which a message is deleted; 0 keeps it. */
  message_ttl: number;
}

/** What channels and conversations have in common. The key, the counters and the marks are those of the reader. */
export interface ChatJson extends StoredChatJson, WrappedKeyJson {
  user_count: number;
  unread: number;
  favorite: boolean;
  key_requested: number | null;
  num_members_without_keys: number;
  /** When a file was shared there, in the list of its chats. */
  shared_at?: number;

  // From other servers.
  unread_messages?: number;
  membercount?: number;
  deleted?: boolean;
  encryption?: unknown;
  conference_room_id?: number;
}

export interface ChannelJson extends ChatJson, StoredChannelJson {
  /** The organisation's id. */
  company: number;
  pending_count: number;
  request_count: number;
  /** The reader is one. */
  manager: boolean;
  membership: ChatMembershipJson;
  /** How much was written lately, among the trending channels. */
  message_count?: number;

  // From other servers.
  ldap_name?: string;
  mx_room_server_status?: number;
  mx_room_user_status?: unknown;
  federated?: boolean;
}

/** The reader's place in a channel. */
export interface ChatMembershipJson {
  is_member: boolean;
  joined: number | null;
  confirmation: number | null;
  may_manage: boolean;
  write: boolean;
  muted: number | null;
  is_marked_as_unread: boolean;
  disclaimer_accepted_at: number | null;
  invited_by: number | null;
  invited_by_mx_user_id: string | null;
}

export interface ConversationJson extends ChatJson {
  muted: number | null;
  is_marked_as_unread: boolean;
  /** The others: a conversation is named after them. */
  members: UserJson[];
}

export interface ChannelInviteJson extends WrappedKeyJson {
  id: number;
  channel: ChannelJson;
  sender: UserJson;
  /** Spelled like this by every server. */
  reciepient: UserJson;
  text: string;
  time: number;
  status: 'open' | 'accepted' | 'declined';
}

export interface ChannelStatisticsJson {
  num_messages_sent_total: number;
  num_messages_read_total: number;
  /** From other servers. */
  num_messages_sent_historical?: { year: number; month: number; num_messages: number }[];
}

/** An address to which other systems post messages for a channel. */
export interface ChannelWebhookJson {
  id: number;
  channel_id: number;
  user_id: number;
  name: string;
  /** The secret part of the address. */
  token: string;
  url: string;
  template: string | null;
  created: number;
  deleted: number | null;
}

/** A channel's link to a whiteboard. */
export interface CollaboardLinkJson {
  id: number;
  channel_id: number;
  short_link: string;
  name: string;
  created_by: number;
}
