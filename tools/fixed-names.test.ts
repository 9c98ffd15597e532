/*
 * Guards names in the client that must survive renaming and tidying, by searching the source text
 * instead of running it. Two tables list the names by owner: members are looked up among the words
 * of the file that declares the class, and log names among the prefixes of log messages anywhere
 * in the client. Both searches feed one helper that returns the names not found, and the single
 * test expects that list to be empty. A deliberate change to such a name has to be made in its
 * table as well.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { it } from 'node:test';

/** Members by their class. Most have no caller, and some are streams without a `$`. */
const MEMBERS = {
  AuthSocketService: 'deviceDisconnected$ newDeviceConnected$',
  CacheService: 'getLastMessageTimestamp messageSyncDone userSyncDone',
  CalendarEvent: 'endHours endMinutes startHours startMinutes',
  ChannelsService: 'changePermission',
  CloudFolderService: 'setSync',
  CompanyService: 'addCompanyConnection deleteCompanyConnection getConnectedCompanies listCompanyFeatures',
  CompanySettingsService: `
    openDeactivateUserModal openEditUserModal openReacitvateUserModal openRemoveUserModal
    openUserDevices openUserRegistration`,
  ConferenceService: 'lkId meetingRuntime',
  CryptoConstants: 'CHAT_ACCESS_KEY_LENGTH_BI FILE_ACCESS_KEY_LENGTH_BI NUMBERS_CHARS',
  DataManagerService: 'loadServerConfig',
  DeveloperToolsService: 'getFlagUpdates',
  DeviceToDeviceMessageService: 'stopProcessingQueue',
  DownloadService: 'keysForFile',
  EventsService: 'canDecline',
  FileAndFolderService: 'currentFolder$ searchTermChanged',
  LazyTableLoader: '_applyFilterAndSorting addPopoverToButton updateNotifier',
  MenuComponent: 'itemsChanged',
  MessageActionsService: 'openThread',
  MessageChangedSocketService: 'messageChangedSource',
  MessageQueueItem: 'onProcessed',
  MessageService: 'updateLiveLocation',
  MessageSyncSocketService: 'messageSyncSource',
  NotificationCenterService: 'removeKeyRequestsByUserIDs',
  PermissionsService: 'removeUsers',
  SearchInputComponent: 'backTab changeTab',
  SearchService: 'filesAndFolders',
  ShareService: 'getShareLinkFileDetails getShareLinkFolderDetails',
  SimpleTableComponent: 'stickyFooter',
  StorageQuota: 'freeUnit freeValue',
  SurveyQuestion: 'answerLimitChange',
  SurveyService: '_surveysSource listInvitedUsers listParticipants loadSurveysListSubject',
  ThrottledTaskQueue: 'runningTasks',
  TimeOperationsService: `
    addTime addTimeToUnix createTimeStamp eventFinishesToday eventHasStartOrEndInsideADay
    eventLastsTroughoutDay eventStartsToday getCalendarWeeksForDates getDateFromUnix getDateObject
    getFirstDateInWeeklyView getFirstDateInYearlyView getHour getHoursAndMinutesFromUnix
    getHoursFromUnix getLastDateInWeeklyView getLastDateInYearlyView getMiddayFromUnix
    getMinutesFromUnix getMyDatepickerFromUnix getMyDatepickerToday getParsedDate
    getStartOfAnHourFromUnix getUnixEndOfDay getUnixHours getUnixMinutes getUnixStartOfDay
    isAValidMomentObject`,
  TolvarinService: 'isLightMode',
  UsersService: 'listingAll listRegisterLinkUsers',
};

/** Log lines begin with these, whoever writes them by now. */
const LOG_LINES = {
  AppComponent: 'constructor',
  AuthSocketService: 'tryToDecrypt',
  CacheService: 'start',
  ChatComponent: 'checkForSignatureUpdate replyInPrivateOnMsg updateCheckAccessKeySignature',
  ChatListItemComponent: 'archiveConversation',
  ChatMessageComponent: 'cancelSharingLocation delete deleteFileAndMessage',
  ChatService: 'markChatAsUnread',
  DataMangerService: 'onRefresh',
  DecryptPreviewPipe: 'transform',
  DeviceToDeviceMessageService: 'onD2DMessage start stop',
  DownloadService: 'decryptStream',
  EncryptionService: `
    checkAccessKeySignature createSigningKeyForExistingUser decryptFileKey decryptLocation
    decryptMessage decryptPrivateSigningKey decryptSecret encryptAndSignKey encryptMessage generateKeys
    generateMEK getFileEncryptor getPublicEncKey init isUserVerified loadMEK signUsersPublicKey
    verifyUsersPublicKey verifyUsersPublicKeyFingerprint`,
  EncryptionSettings: 'changeKeyPassword',
  EncryptionSettingsComponent: 'importChatKeys ngOnInit',
  KeystoreService: 'doRequestKeysForSessions encryptKeys',
  LiveLocationComponent: 'listUsersLocations',
  LiveLocationsComponent: 'listUsersLocations',
  LoginFormComponent: 'checkAllowedLoginMethods',
  MarketplaceComponent: 'openActivationModal toggleMarketplace',
  MegolmEncryptionService: 'init megolmDecryptEvent onChatKeyEvent onChatKeyRequested verifySignature',
  MessageService: 'getUsersArr',
  PerformanceMonitorService: 'collectMemoryUsage',
  RTCSignal: 'encrypt',
  SecurityService: 'queryDeviceKeys uploadMxKeys',
  SecurtiyService: 'getPrivateKey',
  SubtleCryptoWrapper: 'verifyHMAC',
  SurveyListComponent: 'toggleFollowSurveyBtnClbk',
};

/**
 * Read once, with paths relative to the working directory, which must be the project's root. Spec
 * files are left out, so a name that lives on only in a test counts as gone.
 */
const sources = readdirSync('client', { recursive: true, encoding: 'utf8' })
  .filter((file) => file.endsWith('.ts') && !file.endsWith('.spec.ts'))
  .map((file) => readFileSync(join('client', file), 'utf8'));

/**
 * Turns a table into the "Owner.name" strings that fail the given check. The trim matters for the
 * lists in template strings, whose leading line break would otherwise yield an empty first name.
 * For "start stop" under CacheService with only "stop" absent, the result is
 * ["CacheService.stop"].
 */
const missing = (names: Record<string, string>, isThere: (owner: string, name: string) => boolean) =>
  Object.entries(names).flatMap(([owner, list]) =>
    list
      .trim()
      .split(/\s+/)
      .filter((name) => !isThere(owner, name))
      .map((name) => `${owner}.${name}`),
  );

it('keeps the names that are fixed from outside, also where they look unused or misplaced', () => {
  // Takes the first file that declares the class; the word boundary keeps a longer class name with
  // the same beginning from matching. The words come from that whole file, not just the class
  // body, and "$" counts as a letter, so "currentFolder$" stays one word. If the class itself is
  // gone, the list is empty and all of its members are reported.
  const wordsOf = (owner: string): string[] =>
    sources.find((source) => new RegExp(`class ${owner}\\b`).test(source))?.match(/[\w$]+/g) ?? [];
  // The lookbehind demands a tag in capitals and one space but leaves them out of the match:
  // "[INFO] CacheService.start" yields "CacheService.start". The owner is only text here and need
  // not be an existing class.
  const lines = new Set(sources.flatMap((source) => source.match(/(?<=\[[A-Z]+\] )\w+\.\w+/g) ?? []));
  const gone = [
    ...missing(MEMBERS, (owner, name) => wordsOf(owner).includes(name)),
    ...missing(LOG_LINES, (owner, name) => lines.has(`${owner}.${name}`)),
  ];
  // Comparing the whole list makes a failure show all lost names at once.
  assert.deepEqual(gone, []);
});
