import type {
  LinkPreviewJson,
  MessageJson,
  MessageReactionJson,
  MessageSeenByJson,
  MessageTagJson,
} from '@base/protocol/messages';
import { MessageTypeEnum, MessageKindEnum } from '@base/protocol/chats';
import { StringUtils } from '@base/text/string-utils';
import { Chat } from './chat';
import type { CloudFile } from '../files/cloud-file';
import { GeoLocation } from './geo-location';
import {
  flag,
  float,
  integerOr,
  integerOrNone,
  integerOrZero,
  listOf,
  listOfValues,
  model,
  modelOf,
  text,
  time,
  timeOrNone,
  type Json,
  type Loose,
} from '../reading';
import { User } from '../people/user';

export { GeoLocation } from './geo-location';
export { MessageTypeEnum, MessageKindEnum } from '@base/protocol/chats';

export enum MessageTextStyle {
  Markdown = 'md',
  None = 'none',
}

const METAINFO_VERSION = 1;

export interface MessageMetaInfo {
  v: number;
  style: MessageTextStyle;
}

/** What the server found behind a link. */
export class LinkPreview extends modelOf<LinkPreviewJson>()({
  id: integerOrZero,
  title: text,
  description: text,
  image: text,
  url: text,
  /** the address as it is in the message */
  requestedUrl: text,
}) {}

export class MessageTag extends modelOf<MessageTagJson>()({ id: integerOrZero, name: text }) {}

export class MessageReaction extends modelOf<MessageReactionJson>()({
  id: integerOrNone,
  user: (sent) => new User().deserialize(sent),
  emoji: text,
  createdAt: timeOrNone,
  likedAt: timeOrNone,
}) {}

export class MessageSeenBy extends modelOf<MessageSeenByJson>()({
  /** of the user */
  id: ['user_id', integerOrZero],
  firstName: text,
  lastName: text,
  image: text,
  deleted: flag,
  time,
}) {}

export class Message {
  /** 0 until the server has stored it */
  id = 0;
  conversation_id: number | null = null;
  channel_id: number | null = null;
  chat?: Chat;
  type = MessageTypeEnum.Text;
  kind = MessageKindEnum.Message;
  /** while encrypted: hex */
  text = '';
  metaInfo: MessageMetaInfo | null = null;
  sender = new User();
  time = new Date(NaN);
  /** milliseconds with fraction */
  microTime = NaN;
  hash = '';
  /** by which the sender's client knows its own message again */
  verification = '';

  encrypted = false;
  decrypted = false;
  iv = '';

  /** the server's records, until their models are made */
  files: CloudFile[] = [];
  hasFileAttached = false;
  links: LinkPreview[] = [];
  location: GeoLocation | null = null;
  replyTo: { messageHash: string; messageId: number } | null = null;
  webhook: { id: number; name: string } | null = null;
  parsedPayload: Json;
  activityId: number | null = null;
  activityType: string | null = null;

  liked = false;
  likes = 0;
  tags: MessageTag[] = [];
  flagged = false;
  unread = false;
  seenByOthers = false;
  deleted = false;
  deletedByManager = false;
  broadcast = false;
  isForwarded = false;

  // The rest is known on this side only.
  /** names an own message from its writing on, also once the server has given it an id */
  localId = '';
  /** that a file shares with its caption where each is a message of its own */
  pairId = '';
  ownMessage = false;
  newMessage = false;
  sendingError = false;
  shouldUploadFiles: CloudFile[] = [];
  /** names of picked files that a restart or a change on the disk has cost; the user has to pick them again */
  lostFiles: string[] = [];
  /** the sender wants no previews of the links in it */
  hideLinks = false;
  /** place in the chat's history, as the server pages it */
  index: number | null = null;
  thread: Chat | null = null;
  translated = false;
  translatedText?: string;

  deserialize(json: Loose<MessageJson>): this {
    this.id = integerOr(json.id, 0);
    this.conversation_id = integerOr(json.conversation_id, null);
    this.channel_id = integerOr(json.channel_id, null);
    if (json.chat) this.chat = json.chat instanceof Chat ? json.chat : new Chat().deserialize(json.chat);
    this.type = json.type ?? MessageTypeEnum.Text;
    this.kind = json.kind ?? MessageKindEnum.Message;
    this.text = text(json.text);
    this.metaInfo = this.parseMetainfo(json.metainfo);
    this.sender = new User().deserialize(json.sender);
    this.time = time(json.time);
    this.microTime = (float(json.time) ?? NaN) * 1000;
    this.hash = text(json.hash);
    this.verification = text(json.verification);

    this.encrypted = StringUtils.toBoolean(json.encrypted);
    this.iv = text(json.iv);

    this.files = listOfValues<CloudFile | null>(json.files).filter((file) => file !== null);
    this.hasFileAttached = flag(json.has_file_attached);
    this.links = listOf(LinkPreview, json.links);
    this.location = model(GeoLocation, json.location);
    this.replyTo = json.reply_to
      ? { messageHash: json.reply_to.message_hash, messageId: json.reply_to.message_id }
      : null;
    this.webhook = json.webhook ? { id: integerOr(json.webhook.id, 0), name: text(json.webhook.name) } : null;
    this.parsedPayload = parsed(json.messagePayload);
    this.activityId = integerOr(json.activity_object_type_id, null);
    this.activityType = this.activityId === null ? null : json.activity_object_type_type;

    this.liked = flag(json.liked);
    this.likes = integerOr(json.likes, 0);
    this.tags = listOf(MessageTag, json.tags);
    this.flagged = flag(json.flagged);
    this.unread = flag(json.unread);
    this.seenByOthers = flag(json.seen_by_others);
    this.deleted = flag(json.deleted);
    this.deletedByManager = flag(json.is_deleted_by_manager);
    this.broadcast = flag(json.broadcast);
    this.isForwarded = flag(json.is_forwarded);
    return this;
  }

  setMetainfo(isMarkdown: boolean): void {
    this.metaInfo = {
      v: METAINFO_VERSION,
      style: isMarkdown ? MessageTextStyle.Markdown : MessageTextStyle.None,
    };
  }

  /** Null for a newer format than this client knows: the message then shows as plain text. */
  parseMetainfo(json: unknown): MessageMetaInfo | null {
    const metaInfo = parsed(json);
    if (!metaInfo?.v || metaInfo.v > METAINFO_VERSION) return null;
    if (metaInfo.style !== MessageTextStyle.Markdown) metaInfo.style = MessageTextStyle.None;
    return metaInfo;
  }
}

function parsed(json: unknown): Json {
  if (typeof json !== 'string' || !json) return undefined;
  try {
    return JSON.parse(json);
  } catch {
    return undefined;
  }
}
