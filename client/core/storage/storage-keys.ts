/** Names of all persisted values. The storage loads every one of them at the start, whichever screen reads it later. */
export enum StorageKey {
  // session
  ClientSecret = 'clientSecret',
  DeviceId = 'deviceID',
  MxDeviceId = 'mxDeviceID',
  ServerPublicKey = 'dd_im_serverPublicKey',
  PreferredDevices = 'dd_preferredDevices',
  OutputVolumes = 'dd_outputVolumes',
  NotificationsDuringCall = 'dd_notificationsDuringCall',
  CallStatus = 'dd_callStatus',
  BaseUrl = 'im_dd_baseUrl',
  UserInfo = 'im_userInfo',
  Proxy = 'im_proxy',
  UserName = 'dd_userName',
  UserLanguage = 'userLanguage',
  ClientUISettings = 'clientUISettings',
  Settings = 'settings',
  Company = 'company',
  DesktopNotifications = 'desktopNotifications',
  NotificationAnimation = 'notificationAnimation',
  ShowLinkPreview = 'showLinkPreview',
  OnMsgDoubleClick = 'onMsgDoubleClick',
  SendLocation = 'sendLocation',
  ShowNoSupportedBrowser = 'showNoSupportedBrowser',
  HideChatOnBlur = 'hideChatOnBlur',
  Token = 'token',
  EncryptionEnabled = 'encryptionEnabled',
  ActiveTheme = 'activeTheme',
  LastNoticeCheckDate = 'dd_lastNoticeCheckDate',
  AlreadyShownNoticesIds = 'dd_alreadyShownNoticesIds',
  ServerConfig = 'im_dd_serverConfig',

  // keys of the user
  PublicKey = 'im_publicKey',
  PublicSigningKey = 'im_publicSigningKey',
  PrivateKey = 'im_privateKey',
  PrivateSigningKey = 'im_privateSigningKey',
  MasterKey = 'im_mek',
  /** Of the signing key that came with the private key, so that the server can hand out no other. */
  SigningFingerprint = 'im_signingKeyFingerprint',
  Iv = 'im_iv',
  /** What is encrypted, and with whose key, see `onceEncrypted`. */
  SeenEncryption = 'im_seenEncryption',
  /** New keys that the server does not hold completely yet. */
  PendingKeys = 'im_pendingKeys',

  // logging and developer tools
  LoggerKey = 'LOGGER_KEY',
  CustomColorPalette = 'customColorPalette',

  // device encryption; the misspelt name is what existing clients have stored
  D2DLastRequestToken = 'D2DLastRequestToekn',
  CryptoDatabase = 'crypto_database',
  PicklePassphrase = 'pickle_passphrase',
  ForgetFallbackKeyTimestamp = 'forget_fallback_key_timestamp',

  // local object cache
  CacheServiceEncKey = 'cache_service_enc_key',
  CacheServiceLastUserSync = 'cache_service_last_user_sync',

  // frame and chat list
  ActiveSidebarType = 'activeSidebarType',
  LastUrl = 'lastUrl',
  QuickAccessSelectedFilters = 'quickaccess_selectedFilters',
  ChatListWidth = 'chatListWidth',
  ChatListCollapsed = 'chatListCollapsed',
  ActiveChatSidebar = 'activeChatSidebar',
  AccessRequests = 'accessRequests',

  // map, composer, conferences, calendar, surveys
  MapboxChosenStyles = 'dd_mapboxChosenStyles',
  MapboxPattern = 'dd_mapboxPattern',
  EmojiUsageHistory = 'emojiUsageHistory',
  InlineEditor = 'inlineEditor',
  MessageStore = 'messageStore',
  /** What the drafts in the message store answer. */
  AnsweredMessages = 'answeredMessages',
  UnsentMessages = 'unsentMessages',
  BroadcastDrafts = 'broadcastDrafts',
  /** Organisations whose server may read the files of encrypted chats; the user has agreed. */
  ReadableFiles = 'readableFiles',
  LivekitId = 'livekit_id',
  ConferenceVideoOnJoin = 'conference_vid_on_join',
  ConferenceMicOnJoin = 'conference_mic_on_join',
  EventFilter = 'eventFilter',
  ActiveSurveyTab = 'activeSurveyTab',
}
