import type { UserKeySet } from '@base/crypto/user-keys';
import type { SurveyListConstraint } from '@base/protocol/states';
import type { ProxyConfig } from '@base/shell-bridge';
import type { InternalCallState } from '../models/calls/call-state';
import type { MessageStore } from '../models/chats/editor-document';
import type { Message } from '../models/chats/message';
import type { UnsentMessage } from '../models/chats/unsent-message';
import type { Company, MapStyleOption } from '../models/company/company';
import type { User } from '../models/people/user';
import type { UserSettings } from '../models/people/user-settings';
import type { ServerConfig } from '../models/server/server-config';
import type { Language } from '../session/language';
import type {
  ClientUISettings,
  EventFilterCriteria,
  OnDoubleClickEnum,
  PaletteEntry,
  PreferredDevices,
} from '../session/ui-settings';
import type { ActiveSidebarTypeEnum, ChatSidebarType } from '../store/active-sidebar';

declare const valueType: unique symbol;
/** The name that a value is stored under. It tells the compiler the type of the value. */
export type StorageKey<T = unknown> = string & { readonly [valueType]: T };

const key = <T>(name: string) => name as StorageKey<T>;

/**
 * How the machine is set up, whoever works on it: a log-out keeps these. They reach the next page in the clear, so none
 * may tell anything about the user.
 */
export const MachineSettings = {
  BaseUrl: key<string>('im_dd_baseUrl'),
  UserLanguage: key<Language>('userLanguage'),
  ClientUISettings: key<ClientUISettings>('clientUISettings'),
  ActiveTheme: key<'default' | 'dark'>('activeTheme'),
};

/** What belongs to the machine or its server: kept when somebody signs in after a user who has not logged out. */
export const ValuesOfAnyUser = {
  ...MachineSettings,
  DeviceId: key<string>('deviceID'),
  ServerPublicKey: key<string>('dd_im_serverPublicKey'),
  ServerConfig: key<ServerConfig>('im_dd_serverConfig'),
  Proxy: key<ProxyConfig>('im_proxy'),
  UserName: key<string>('dd_userName'),
};

/**
 * All persisted values with their types; those listed here are a user's own and go with them. The storage loads every
 * one at the start, whichever screen reads it later.
 */
export const StorageKey = {
  ...ValuesOfAnyUser,

  // session
  ClientSecret: key<string>('clientSecret'),
  MxDeviceId: key<string>('mxDeviceID'),
  PreferredDevices: key<PreferredDevices>('dd_preferredDevices'),
  /** In percent, by the id of an audio output. */
  OutputVolumes: key<Record<string, number>>('dd_outputVolumes'),
  NotificationsDuringCall: key<boolean>('dd_notificationsDuringCall'),
  CallStatus: key<InternalCallState>('dd_callStatus'),
  UserInfo: key<User>('im_userInfo'),
  Settings: key<UserSettings>('settings'),
  Company: key<Company>('company'),
  DesktopNotifications: key<boolean>('desktopNotifications'),
  NotificationAnimation: key<boolean>('notificationAnimation'),
  ShowLinkPreview: key<boolean>('showLinkPreview'),
  OnMsgDoubleClick: key<OnDoubleClickEnum>('onMsgDoubleClick'),
  SendLocation: key<boolean>('sendLocation'),
  ShowNoSupportedBrowser: key<boolean>('showNoSupportedBrowser'),
  HideChatOnBlur: key<boolean>('hideChatOnBlur'),
  Token: key<string>('token'),
  EncryptionEnabled: key<boolean>('encryptionEnabled'),
  /** Milliseconds since 1970. */
  LastNoticeCheckDate: key<number>('dd_lastNoticeCheckDate'),
  AlreadyShownNoticesIds: key<number[]>('dd_alreadyShownNoticesIds'),

  // keys of the user; older versions stored them as texts
  PublicKey: key<JsonWebKey | string>('im_publicKey'),
  PublicSigningKey: key<JsonWebKey | string>('im_publicSigningKey'),
  PrivateKey: key<JsonWebKey | string>('im_privateKey'),
  PrivateSigningKey: key<JsonWebKey | string>('im_privateSigningKey'),
  MasterKey: key<JsonWebKey | string>('im_mek'),
  /** Of the signing key that came with the private key, so that the server can hand out no other. */
  SigningFingerprint: key<string>('im_signingKeyFingerprint'),
  Iv: key<string>('im_iv'),
  /** What is encrypted, and with whose key, see `onceEncrypted`. */
  SeenEncryption: key<Record<string, string | 1>>('im_seenEncryption'),
  /** New keys that the server does not hold completely yet. */
  PendingKeys: key<{ userId: number; keys: UserKeySet }>('im_pendingKeys'),

  // logging and developer tools
  LoggerKey: key<string>('LOGGER_KEY'),
  CustomColorPalette: key<PaletteEntry[]>('customColorPalette'),

  // device encryption; the misspelt name is what existing clients have stored
  D2DLastRequestToken: key<string>('D2DLastRequestToekn'),
  CryptoDatabase: key<string>('crypto_database'),
  PicklePassphrase: key<string>('pickle_passphrase'),
  /** Milliseconds since 1970. */
  ForgetFallbackKeyTimestamp: key<number>('forget_fallback_key_timestamp'),

  // local object cache
  CacheServiceEncKey: key<string>('cache_service_enc_key'),
  CacheServiceLastUserSync: key<Date | string>('cache_service_last_user_sync'),

  // frame and chat list
  ActiveSidebarType: key<ActiveSidebarTypeEnum>('activeSidebarType'),
  /** Where the user last was among the chats. */
  LastUrl: key<string>('lastUrl'),
  QuickAccessSelectedFilters: key<('chats' | 'locations' | 'users')[]>('quickaccess_selectedFilters'),
  ChatListWidth: key<number>('chatListWidth'),
  ChatListCollapsed: key<boolean>('chatListCollapsed'),
  ActiveChatSidebar: key<ChatSidebarType>('activeChatSidebar'),

  // map, composer, conferences, calendar, surveys
  MapboxChosenStyles: key<MapStyleOption[]>('dd_mapboxChosenStyles'),
  MapboxPattern: key<string>('dd_mapboxPattern'),
  EmojiUsageHistory: key<Record<string, number>>('emojiUsageHistory'),
  InlineEditor: key<boolean>('inlineEditor'),
  MessageStore: key<MessageStore>('messageStore'),
  /** What the drafts in the message store answer, by the key of their chat. */
  AnsweredMessages: key<Record<string, Pick<Message, 'id' | 'hash'>>>('answeredMessages'),
  /** A collection, see `PersistedCollection`. */
  UnsentMessages: key<UnsentMessage>('unsentMessages'),
  /** A collection. */
  BroadcastDrafts: key<string>('broadcastDrafts'),
  /** Organisations whose server may read the files of encrypted chats; the user has agreed. */
  ReadableFiles: key<readonly number[]>('readableFiles'),
  LivekitId: key<string>('livekit_id'),
  ConferenceVideoOnJoin: key<boolean>('conference_vid_on_join'),
  ConferenceMicOnJoin: key<boolean>('conference_mic_on_join'),
  EventFilter: key<EventFilterCriteria>('eventFilter'),
  ActiveSurveyTab: key<SurveyListConstraint>('activeSurveyTab'),
};
