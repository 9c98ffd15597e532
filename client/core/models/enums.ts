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

export enum SortingEnum {
  IdAsc = 'id_asc',
  IdDesc = 'id_desc',
  firstNameAsc = 'first_name_asc',
  firstNameDesc = 'first_name_desc',
  lastNameAsc = 'last_name_asc',
  lastNameDesc = 'last_name_desc',
  timeJoinedAsc = 'time_joined_asc',
  timeJoinedDesc = 'time_joined_desc',
  membershipRequested = 'membership_requested',
  membershipPending = 'membership_pending',
  active = 'active',
  inactive = 'inactive',
  Firstlast = 'firstlast',
  Lastfirst = 'lastfirst',
  FavoriteAsc = 'favorite_asc',
  FavoriteDesc = 'favorite_desc',
  LastActionAsc = 'last_action_asc',
  LastActionDesc = 'last_action_desc',
  LastActivityAsc = 'last_activity_asc',
  LastActivityDesc = 'last_activity_desc',
  UserCountAsc = 'user_count_asc',
  UserCountDesc = 'user_count_desc',
}

export enum InternalCallState {
  Idle = 'idle',
  Creating = 'creating',
  Initialising = 'initialising',
  Ringing = 'ringing',
  Connecting = 'connecting',
  Connected = 'connected',
  Disconnected = 'disconnected',
  Occupied = 'occupied',
  Closed = 'closed',
  Decline = 'decline',
  Declined = 'declined',
  Quit = 'quit',
}

export enum ChangelogEntryType {
  Text = 'text',
  Link = 'link',
}

export enum OnDoubleClickEnum {
  Answer = 'answer',
  Like = 'like',
  Nothing = 'nothing',
}

/** Which list a user picker loads. */
export enum UserPickerEndpoints {
  CreateConversation = 'create-conversation',
  InviteChannel = 'invite-channel',
  UserGroupWizard = 'user-group-wizard',
}

/** The place whose user-group filter `UserSettings` keeps. */
export enum SearchFilter {
  ContactList = 'contacts',
  CreateBroadcast = 'new_broadcast',
  CreateConversation = 'new_conversation',
  Invite = 'invite',
  Calendar = 'calendar',
  Poll = 'polls',
  Manage = 'manage',
}

/** The message text of the error that the making of keys ends with. */
export enum KeyGenerationError {
  /** the server's lock for key generation was not obtained */
  Lock = 'lock',
  Generation = 'generation',
  Store = 'store',
  Other = 'other',
}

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

export enum KeyRequestState {
  Unsent,
  Sent,
  CancellationPending,
  CancellationPendingAndWillResend,
}

export enum KeyImportError {
  InvalidFileFormat = 'invalidFileFormat',
  VersionNotSupported = 'versionNotSupported',
  InvalidSignature = 'invalidSignature',
  DecryptionFailed = 'decryptionFailed',
}

export const toDeviceMessageIdKey = 'org.matrix.msgid';
export const fileIdContentKey = 'com.tolvarin.fileId';
export const customHtmlFormat = 'org.matrix.custom.html';

export interface ClientUISettings {
  customSortingConfig: { order: 'asc' | 'desc'; criteria: string; criteriaKey: string };
  /** "auto" follows the system */
  appearance: 'dark' | 'default' | 'auto';
}

export const defaultClientUISettings: ClientUISettings = {
  customSortingConfig: { order: 'desc', criteria: 'created', criteriaKey: 'uploaded' },
  appearance: 'auto',
};

/** A chunk that failed this often puts its whole upload into the error state. */
export const uploadChunkMaxRetries = 4;
export const maxParallelUploads = 3;

/** Session keys sent to the key backup per request. */
export const keyBackupBatchSize = 100;
/** The backup waits this long for further new keys … */
export const keyBackupDebounceMs = 3000;
/** … but never longer than this after the last backup. */
export const keyBackupMaxDelayMs = 30_000;
export const keyRequestMergeWindowMs = 200;
export const roomKeyRequestSendDelayMs = 5000;

export enum ChatTypeEnum {
  Channel = 'channel',
  Conversation = 'conversation',
}
