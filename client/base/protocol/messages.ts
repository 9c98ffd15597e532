import type { ChannelJson, ConversationJson, MessageKindEnum, MessageTypeEnum } from './chats';
import type { FileJson } from './files';
import type { UserJson } from './people';

// Messages as they travel. The server's views return these records, and the client's models read them.
// Times are unix seconds.

export interface StoredMessageJson {
  id: number;
  /** With milliseconds; never the same for two messages of a chat, so that pages have clear borders. */
  time: number;
  kind: `${MessageKindEnum}`;
  type: `${MessageTypeEnum}`;
  hash: string;
  encrypted: boolean;
  iv: string | null;
  /** Ciphertext in encrypted chats. */
  text: string;
  /** An encrypted event, in chats with device encryption. */
  messagePayload: string | null;
  metainfo: string | null;
  is_forwarded: boolean;
  deleted: number | null;
  is_deleted_by_manager: boolean;
}

export interface MessageJson extends StoredMessageJson {
  /** One of the two is 0. */
  conversation_id: number;
  channel_id: number;
  /** Made by the sender for this message. */
  verification: string | null;
  sender: UserJson;
  links: LinkPreviewJson[];
  location: LocationJson | null;
  files: FileJson[];
  /** Also of files that are gone. */
  has_file_attached: boolean;
  reply_to: { message_id: number; message_hash: string } | null;
  /** A copy of what was sent to a broadcast list. */
  broadcast: boolean;
  webhook: { id: number; name: string } | null;
  /** What a line of the chat itself is about. */
  activity_object_type_id: number | null;
  activity_object_type_type: string | null;
  /** By the reader, as are `liked` and `flagged`. */
  unread: boolean;
  seen_by_others: boolean;
  likes: number;
  liked: boolean;
  flagged: boolean;
  tags: MessageTagJson[];
  /** From other servers. */
  chat?: ChannelJson | ConversationJson;
}

export interface MessageTagJson {
  id: number;
  name: string;
}

/** What the server found behind a link. */
export interface LinkPreviewJson {
  id: number;
  /** Where the link led in the end. */
  url: string;
  /** The address as it was written. */
  requested_url: string;
  title: string;
  description: string;
  image: string;
}

export interface LocationJson {
  /** Both are ciphertext in encrypted chats. */
  longitude: string;
  latitude: string;
  encrypted: boolean;
  iv: string | null;
  message_id: number;
  message_hash: string;
  last_update: number;
  /** None for a place that does not move. */
  live_until: number | null;
  end: number | null;

  // In the list of a chat's locations.
  verification?: string;
  user_id?: number;
  user?: UserJson;
  is_live?: boolean;
  time?: number;
  start?: number;

  // Of an address on the Internet; from other servers.
  country_code?: string;
  country_name?: string;
  region_code?: string;
  region_name?: string;
  city?: string;
  zip_code?: string;
  time_zone?: string;
}

export interface MessageReactionJson {
  id: string | number;
  user: UserJson;
  created_at: number;
  liked_at: number;
  /** From other servers. */
  emoji?: string;
}

/** Somebody who has seen a message. */
export interface MessageSeenByJson extends Pick<UserJson, 'first_name' | 'last_name' | 'image' | 'deleted'> {
  user_id: number;
  time: number | null;
}

/** People to whom the reader writes all at once. */
export interface BroadcastListJson {
  id: number;
  user_id: number;
  name: string;
  created: number;
  /** The one name in camel case. */
  lastAction: number;
  member_count: number;
}
