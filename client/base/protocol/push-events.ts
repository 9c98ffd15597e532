// What the push connection tells. Both sides compile against it.

/** Events of the push connection; the names are the server's. */
export enum SocketEvent {
  ChannelModified = 'channel_modified',
  ChannelFavoriteChanged = 'channel_favorite_changed',
  ChannelMuteChange = 'channel_mute_changed',
  ChannelCreated = 'channel_created',
  ChannelDeleted = 'channel_deleted',
  ChannelEncrypted = 'channel_encrypted',
  ChannelMembershipGained = 'channel_membership_gained',
  ChannelMembershipLost = 'channel_membership_lost',
  ChannelMembersJoined = 'channel_members_joined',
  ChannelMembersLeft = 'channel_members_left',
  /**
   * Here the value writes "membershiprequest" as one word, so it can't be derived from the
   * member's name.
   */
  ChannelMembershipRequestCreated = 'channel_membershiprequest_created',
  ChannelMembershipRequestDeclined = 'channel_membershiprequest_declined',
  ChannelMembersPromoted = 'channel_members_promoted',
  ChannelManagersDemoted = 'channel_managers_demoted',
  /**
   * "object_change" has an unread count event of its own, `ObjectChangeEvent.UnreadCountChanged`,
   * with another value.
   */
  ChannelUnreadCountChanged = 'channel_unread_count_changed',
  CallCreated = 'call_created',
  CallChanged = 'call_changed',
  ChatMarkedAsReadChanged = 'chat_marked_as_read_changed',
  /**
   * One event for many kinds of record: `ObjectChange` describes its payload, whose `type` and
   * `event` say what changed and how.
   */
  ObjectChange = 'object_change',
  MessageSync = 'message_sync',
  KeySyncRequest = 'key_sync_request',
  KeySyncPayload = 'key_sync_payload',
  KeySyncAbort = 'key_sync_abort',
  NewDeviceConnected = 'new_device_connected',
  DeviceDisconnected = 'device_disconnected',
  MessageChanged = 'message_changed',
  Notification = 'notification',
  KeyRequest = 'key_request',
  /**
   * The spelling is part of the value that travels; changing it on one side alone would leave the
   * event unmatched.
   */
  RecievingKey = 'recieving_key',
  NewInvite = 'new_invite',
  FileChange = 'file_change',
  /**
   * Written with hyphens, as is "started-typing", while the other names of several words use
   * underscores.
   */
  UserStartedTyping = 'user-started-typing',
  OnlineStatusChange = 'online_status_change',
  MessageRead = 'message_read',
  StartedTyping = 'started-typing',
  /**
   * The value is shorter than the name and says nothing of a device.
   */
  NewDeviceLogin = 'new_login',
  UserId = 'userid',
  AuthRequested = 'auth_requested',
  AuthRequestVerified = 'auth_request_verified',
  Preauth = 'preauth',
  SendEncryptedDataToDevice = 'send_encrypted_data_to_device',
  EncryptedDataFromDevice = 'encrypted_data_from_device',
  DeviceToDeviceMessage = 'device_to_device_message',
  OneTimeKeyClaimed = 'one_time_key_claimed',
  NewMxDevice = 'new_mx_device',
  RemovedMxDevice = 'removed_mx_device',
  Connect = 'connect',
  Connection = 'connection',
  ConnectError = 'connect_error',
  ConnectTimeout = 'connect_timeout',
  Error = 'error',
  Disconnect = 'disconnect',
  Disconnecting = 'disconnecting',
  Signal = 'signal',
}

/** What happened to an object, in the push event "object_change". */
export enum ObjectChangeEvent {
  UnreadCountChanged = 'unread_count_changed',
  FavoriteChanged = 'favorite_changed',
  UserInfo = 'userinfo',
  Archived = 'archived',
  Unarchived = 'unarchived',
  Created = 'created',
  Moved = 'moved',
  Deleted = 'deleted',
  Edited = 'edited',
  InviteCreated = 'invite_created',
  InviteDeleted = 'invite_deleted',
  RespondToEvent = 'respond_to_event',
  EventEdited = 'event_edited',
  Liked = 'liked',
  Unliked = 'unliked',
  Encrypted = 'encrypted',
  Watched = 'watched',
  AnswerStored = 'answer_stored',
  /**
   * `Edited`, `Changed` and `Updated` are separate values, so a check for one doesn't catch the
   * others.
   */
  Changed = 'changed',
  SettingsChanged = 'settings_changed',
  Read = 'read',
  Unflagged = 'unflagged',
  Flagged = 'flagged',
  Updated = 'updated',
  Canceled = 'canceled',
}

/**
 * Read together with the event: a liked message comes as type "message" with event "liked".
 */
export enum ObjectChangeType {
  Conversation = 'conversation',
  Channel = 'channel',
  Poll = 'poll',
  File = 'file',
  Folder = 'folder',
  Message = 'message',
  Event = 'event',
  LiveLocation = 'live_location',
}

/**
 * The template turns the enum into the union of its values, so the plain text "channel_created"
 * fits as well as `SocketEvent.ChannelCreated`.
 */
export type PushEvent = `${SocketEvent}`;

/** What "object_change" brings. */
export interface ObjectChange {
  /**
   * "members_changed" isn't in the enum, so code that goes through `ObjectChangeEvent` alone
   * misses it.
   */
  event: `${ObjectChangeEvent}` | 'members_changed';
  /**
   * Likewise, the last two types stand outside `ObjectChangeType`.
   */
  type: `${ObjectChangeType}` | 'user' | 'company_membership';
  /**
   * Its shape isn't fixed here, so a reader has to narrow it before using any field.
   */
  object: unknown;
  /** Unix seconds. */
  time: number;
  /** The ids of a channel's present members, with "members_changed". */
  users?: number[];
}
