import type {
  ChannelInviteJson,
  ChannelJson,
  ChatMembershipJson,
  ConversationJson,
} from '@base/protocol/chats';
import { ChannelInvitePermission, ChannelTypeEnum, ChatTypeEnum, WritableEnum } from '@base/protocol/chats';
import type { ByteSource } from '@base/crypto/constants';
import { importAES_Key } from '@base/crypto/aes';
import { isKeyOfChat, onceEncrypted } from '../../storage/seen-encryption';
import {
  flag,
  float,
  integer,
  integerOr,
  listOf,
  setting,
  text,
  time,
  timeOrNone,
  type Json,
  type Loose,
} from '../reading';
import type { Message } from './message';
import { deletedUserName } from '../shared-translate-service';
import { User } from '../people/user';
export { ChannelInvitePermission, ChannelTypeEnum, ChatTypeEnum, WritableEnum } from '@base/protocol/chats';

/** A server may have further types, for which there are no texts: their own names stand for them. */
export const hasKnownType = ({ channelType }: Chat): boolean =>
  (Object.values(ChannelTypeEnum) as unknown[]).includes(channelType);

export enum ChannelMembersFilter {
  Members = 'members',
  MembershipRequested = 'membership_requested',
  MembershipPending = 'membership_pending',
}

export enum EncryptionType {
  Basic = 'Basic',
  Megolm = 'Megolm',
}

export enum KeySharing {
  Forbidden = 'Forbidden',
  D2D = 'D2D',
  U2U = 'U2U',
  Backup = 'Backup',
}

export enum ChatHistorySharingTypes {
  All = 'all',
  PendingMembers = 'pending_members',
  MembersOnly = 'members_only',
}

const SECONDS_OF_A_DAY = 86_400;

/** The signed-in user's membership in a channel. */
export class ChatMembership {
  mayManage = false;
  joined: Date | null = null;
  confirmation: Date | null = null;
  isMember = false;
  canWrite = false;
  invitedBy: number | null = null;
  invitedByMxUserId = '';
  isMarkedAsUnread = false;
  /** unix seconds */
  disclaimerAcceptedAt: number | null = null;

  deserialize(json: Loose<ChatMembershipJson>): this {
    if (!json) return this;
    this.mayManage = flag(json.may_manage);
    this.joined = timeOrNone(json.joined);
    this.confirmation = timeOrNone(json.confirmation);
    this.isMember = flag(json.is_member) && this.joined !== null && this.confirmation !== null;
    this.canWrite = flag(json.write);
    this.invitedBy = json.invited_by ?? null;
    this.invitedByMxUserId = text(json.invited_by_mx_user_id);
    this.isMarkedAsUnread = flag(json.is_marked_as_unread);
    this.disclaimerAcceptedAt = integer(json.disclaimer_accepted_at);
    return this;
  }
}

/** How a chat is encrypted between devices. It travels to the server under these names. */
export class CryptoProperties {
  static readonly DEFAULT_MSG_PER_ROTATION = 50;
  static readonly DEFAULT_TIME_PER_ROTATION = 7 * SECONDS_OF_A_DAY * 1000;
  static readonly DEFAULT_SHARE_HISTORY_POLICY = ChatHistorySharingTypes.MembersOnly;

  allowUnecnryptedFiles = true;
  allowUnencryptedMessages = true;
  encryptionType = EncryptionType.Megolm;
  keySharing = KeySharing.U2U;
  rotateAfterMessages = CryptoProperties.DEFAULT_MSG_PER_ROTATION;
  /** milliseconds */
  rotateAfterTime = CryptoProperties.DEFAULT_TIME_PER_ROTATION;
  shareHistory = CryptoProperties.DEFAULT_SHARE_HISTORY_POLICY;

  deserialize(json: Json): this {
    this.allowUnecnryptedFiles = json?.allowUnecnryptedFiles ?? this.allowUnecnryptedFiles;
    this.allowUnencryptedMessages = json?.allowUnencryptedMessages ?? this.allowUnencryptedMessages;
    this.encryptionType = json?.encryptionMethod ?? this.encryptionType; // written as "encryptionType", though
    this.keySharing = json?.keySharing ?? this.keySharing;
    this.rotateAfterMessages = json?.rotateAfterMessages ?? this.rotateAfterMessages;
    this.rotateAfterTime = json?.rotateAfterTime ?? this.rotateAfterTime;
    this.shareHistory = json?.shareHistory ?? this.shareHistory;
    return this;
  }
}

/** A chat, or what names one. */
export type ChatReference = Pick<Chat, 'id' | 'type'>;

/** Names a chat in a map: ids of channels and conversations overlap. */
export const chatKey = ({ type, id }: ChatReference): string => `${type}${id}`;

const importedKeys = new WeakMap<ByteSource, CryptoKey>();

class NewChat {
  id = 0;
  /** missing only on a thread that is shown as a chat of its own */
  type!: ChatTypeEnum;
  channelType = ChannelTypeEnum.Public;
  name = '';
  description = '';
  disclaimer = '';
  image = '';
  /** a picture chosen here and not yet stored, as a data address */
  imgBase64?: string;
  companyId: number | null = null;
  groupId: number | null = null;
  ldapName: string | null = null;
  created: Date | null = null;
  deleted = false;
  lastAction = new Date(NaN);
  lastActivity = new Date(NaN);

  unreadMessages = 0;
  /** The server's time of the last message that `unreadMessages` knows of. */
  countedUntil = new Date(NaN);
  isMarkedAsUnread = false;
  isFavorite = false;
  /** end of the mute */
  muted: Date | null = null;

  membership = new ChatMembership();
  members: User[] = [];
  userCount = 0;
  pendingCount = 0;
  requestCount = 0;
  manager = false;
  canLeave = false;
  visible = true;
  writable = WritableEnum.All;
  inviteable = ChannelInvitePermission.All;
  showEvents = true;
  showMembershipActivities = true;
  /** days */
  messageTtl = 0;
  sharedAt: number | null = null;
  conferenceRoomId: number | null = null;

  encrypted = false;
  encryption?: unknown;
  cryptoProperties: CryptoProperties | null = null;
  /** random text of the client that made the chat; the signature of the key covers it */
  uniqueIdentifier = '';
  /** the access key, encrypted for the signed-in user */
  key = '';
  keySignature = '';
  /** unix seconds */
  keyExpiryTimestamp: number | null = null;
  keySenderId: number | null = null;
  /** who encrypted the key for the user; known for invitations */
  keySender?: User;
  keyRequested: unknown = null;
  /** the access key in the clear, once decrypted */
  accessKey?: ByteSource;
  membersWithoutKeys: User[] = [];
  membersWithoutKeysCount: number | null = null;

  mxRoomId = '';
  mxRoomAlias = '';
  mxServerAlias = '';
  mxRoomServerStatus = false;
  mxRoomUserStatus: unknown;
  federated = false;

  threadStart: Message | null = null;
  trendingCount?: number;

  /** The user is a member and has yet to accept the channel's terms. */
  get hasPendingTerms(): boolean {
    return !!this.disclaimer && this.membership.isMember && !this.membership.disclaimerAcceptedAt;
  }

  /** A channel that the organisation itself looks after: it chooses the members. */
  get isKeptByCompany(): boolean {
    return this.channelType === ChannelTypeEnum.Company || !!this.groupId;
  }

  /** A channel without a key of its own: each message is encrypted for the devices of its members. */
  get isDeviceEncrypted(): boolean {
    return this.channelType === ChannelTypeEnum.Encrypted;
  }

  /** The other person of a conversation between two. */
  get partner(): User | null {
    return this.type === ChatTypeEnum.Conversation && this.members.length === 1 ? this.members[0] : null;
  }

  get isMuted(): boolean {
    return this.muted !== null && this.muted.getTime() > Date.now();
  }

  deserialize(json: Loose<ChannelJson & ConversationJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.type = 'type' in json ? ChatTypeEnum.Channel : ChatTypeEnum.Conversation;
    const isConversation = this.type === ChatTypeEnum.Conversation;
    if (!isConversation) this.channelType = json.type;
    if (onceEncrypted(`${chatKey(this)} by devices`, this.isDeviceEncrypted))
      this.channelType = ChannelTypeEnum.Encrypted;
    this.description = text(json.description);
    this.disclaimer = text(json.disclaimer);
    this.companyId = integer(json.company);
    this.groupId = integer(json.group_id);
    this.ldapName = json.ldap_name || null;
    this.created = timeOrNone(json.created);
    this.deleted = flag(json.deleted);
    this.lastAction = time(json.last_action);
    this.lastActivity = time(json.last_activity);

    this.unreadMessages = integerOr(json.unread, 0) || integerOr(json.unread_messages, 0);
    this.countedUntil = this.lastAction;
    this.isMarkedAsUnread = flag(json.is_marked_as_unread);
    this.isFavorite = flag(json.favorite);

    this.members = listOf(User, json.members);
    this.userCount = integerOr(json.user_count, 0) || integerOr(json.membercount, 0) || this.members.length;
    this.pendingCount = integerOr(json.pending_count, 0);
    this.requestCount = integerOr(json.request_count, 0);
    if (json.membership) {
      this.membership = new ChatMembership().deserialize(json.membership);
    } else {
      this.membership.isMember = true;
      if (isConversation) this.membership.canWrite = true;
    }
    this.muted = timeOrNone((json.membership || json).muted);
    if ('manager' in json) this.manager = flag(json.manager);
    if ('visible' in json) this.visible = setting(json.visible);
    if ('inviteable' in json) this.inviteable = json.inviteable;
    this.writable = json.writable ?? WritableEnum.All;
    this.canLeave = flag(json.can_leave);
    this.showEvents = setting(json.show_activities);
    this.showMembershipActivities = setting(json.show_membership_activities);
    this.messageTtl = (float(json.message_ttl) ?? 0) / SECONDS_OF_A_DAY;
    this.sharedAt = integerOr(json.shared_at, null);
    this.conferenceRoomId = integerOr(json.conference_room_id, null);

    this.cryptoProperties = json.crypto_properties
      ? new CryptoProperties().deserialize(json.crypto_properties)
      : null;
    const isCalledEncrypted =
      flag(json.encrypted) || this.cryptoProperties?.encryptionType === EncryptionType.Megolm;
    // Ids overlap, and without its members a record may be a part of either kind of chat.
    const isWhole = !isConversation || Array.isArray(json.members);
    const key = text(json.key);
    // Without a key there is nothing to protect yet, and a wrong word must not close the chat for good.
    const hasKeys = !!key || this.isDeviceEncrypted;
    this.encrypted =
      onceEncrypted(chatKey(this), isWhole && isCalledEncrypted && hasKeys) || isCalledEncrypted;
    this.encryption = json.encryption;
    this.uniqueIdentifier = text(json.unique_identifier);
    // The key of another chat would let its members, or those of this one, read what is not for them.
    // An older copy of it is not known, but its signature holds only for the identifier of that chat.
    const marks = [key, this.uniqueIdentifier].filter((mark) => key && mark);
    this.key = !isWhole || marks.every((mark) => isKeyOfChat(mark, chatKey(this))) ? key : '';
    this.keySignature = text(json.key_signature);
    this.keyExpiryTimestamp = integerOr(json.signature_expiry, null);
    this.keySenderId = integer(json.key_sender);
    this.keyRequested = json.key_requested || null;
    this.membersWithoutKeysCount = integerOr(json.num_members_without_keys, null);

    this.mxRoomId = text(json.mx_room_id);
    this.mxRoomAlias = text(json.mx_room_alias);
    this.mxServerAlias = text(json.mx_room_alias);
    this.mxRoomServerStatus = integer(json.mx_room_server_status) === 200;
    this.mxRoomUserStatus = json.mx_room_user_status;
    this.federated = flag(json.federated);

    this.name = text(json.name);
    this.image = text(json.image);
    if (isConversation) {
      this.setNameFromMembers();
      if (this.partner) this.image = this.partner.image;
    }
    return this;
  }

  is(other: ChatReference | null | undefined): boolean {
    return !!other && other.id === this.id && other.type === this.type;
  }

  isEncryptedChannel(): boolean {
    return this.isDeviceEncrypted || this.channelType === ChannelTypeEnum.Closed;
  }

  /** Imported once for each access key. */
  async getAccessCryptoKey(): Promise<CryptoKey | null> {
    const { accessKey } = this;
    if (!accessKey) return null;
    try {
      const key = importedKeys.get(accessKey) ?? (await importAES_Key(accessKey));
      importedKeys.set(accessKey, key);
      return key;
    } catch (error) {
      console.error(`[ENCRYPTION] Fehler beim Importieren des AES Secrets: ${error}`);
      return null;
    }
  }

  /** A conversation is called after its members. */
  setNameFromMembers(): this {
    for (const member of this.members) if (member.deleted) member.firstName = deletedUserName();
    const [first, ...others] = this.members;
    if (others.length) this.name = this.members.map((member) => member.firstName).join(', ');
    else if (first) this.name = `${first.firstName} ${first.lastName}`;
    return this;
  }
}

/**
 * A channel or a conversation. Their ids overlap, so compare chats with `is`. Who makes one may fill it in; after that it
 * stays as it is, and `ChatService.changeChat` puts another in its place.
 */
export interface Chat extends Readonly<NewChat> {}
export const Chat: { new (): NewChat; prototype: Chat } = NewChat;

/** The signed-in user's invitation into a channel. */
export class ChannelInvite {
  id = 0;
  channel = new Chat();
  recipient = new User();
  sender = new User();
  key = '';
  keySignature = '';
  /** unix seconds */
  keyExpiryTimestamp: number | null = null;
  time = new Date(NaN);
  /** "open" while unanswered */
  status = '';
  text = '';

  deserialize(json: Loose<ChannelInviteJson>): this | null {
    if (!json) return null;
    this.id = integerOr(json.id, 0);
    this.channel = new Chat().deserialize(json.channel);
    this.recipient = new User().deserialize(json.reciepient); // the server's spelling
    this.sender = new User().deserialize(json.sender);
    this.key = text(json.key);
    this.keySignature = text(json.key_signature);
    this.keyExpiryTimestamp = integer(json.signature_expiry);
    this.time = time(json.time);
    this.status = text(json.status);
    this.text = text(json.text);

    // The channel is joined, and its key verified, with what came with the invitation.
    const { key, keySignature, keyExpiryTimestamp, sender: keySender } = this;
    const keySenderId = keySender.id || null;
    Object.assign(this.channel, { key, keySignature, keyExpiryTimestamp, keySender, keySenderId });
    return this;
  }
}
