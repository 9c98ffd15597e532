export enum IndexedDBDatabase {
  BaseDB = 'BaseDB',
  LogDB = 'LogDB',
  CryptoDB = 'CryptoDB',
  CacheDB = 'CacheDB',
}

export enum IndexedDBStore {
  BaseDB_ConfigData = 'ConfigData',
  LogDB_All = 'AllLogs',
  LogDB_EphemeralLogs = 'EphemeralLogs',
  LogDB_NetReqLogs = 'NetReqLogs',
  LogDB_SocketLogs = 'SocketEventLogs',
  LogDB_PerformanceMetrics = 'PerformanceMetrics',
  CryptoDB_MxKeys = 'MxKeys',
  CryptoDB_OlmSessions = 'OlmSessions',
  CryptoDB_MegolmSessions = 'MegolmSessions',
  CryptoDB_D2DMsgQueue = 'D2DMsgQueue',
  CryptoDB_GeneralDS = 'GeneralDS',
  CryptoDB_OutgoingRoomKeyRequests = 'OutgoingRoomKeyRequests',
  CryptoDB_ParkedSessionKeys = 'ParkedSessionKeys',
  CryptoDB_TrackedChats = 'TrackedChats',
  CryptoDB_TrackedDevices = 'TrackedDevices',
  CryptoDB_SessionsNeedingBackup = 'SessionsNeedingBackup',
  CacheDB_Messages = 'Messages',
  CacheDB_Files = 'Files',
  CacheDB_Chats = 'Chats',
  CacheDB_Users = 'Users',
}

/* Several members name the same path: each says which store it belongs to. */
/* eslint-disable @typescript-eslint/no-duplicate-enum-values */
export enum IndexedDBKeyPath {
  StandardKeyPath = 'key',
  CryptoDB_OlmSessions_DeviceKey = 'deviceKey',
  CryptoDB_OlmSessions_SessionId = 'sessionId',
  CryptoDB_MegolmSessions_ChatId = 'chatId',
  CryptoDB_MegolmSessions_SessionId = 'sessionId',
  CryptoDB_OutgoingRoomKeyRequests_ChatId = 'chatId',
  CryptoDB_OutgoingRoomKeyRequests_SessionId = 'sessionId',
  CryptoDB_ParkedSessionKeys_ChatId = 'chatId',
  CryptoDB_ParkedSessionKeys_SessionId = 'sessionId',
  CryptoDB_TrackedChats_ChatMxId = 'chatMxId',
  CryptoDB_TrackedDevices_UserId = 'userId',
  CryptoDB_TrackedDevices_DeviceId = 'deviceId',
  CacheDB_Id = 'id',
  CacheDB_Messages_ChannelID = 'channel_id',
  CacheDB_Messages_ConversationID = 'conversation_id',
  CacheDB_Messages_Time = 'time',
  CacheDB_Chats_Type = 'type',
  CacheDB_Files_TypeId = 'typeId',
  CacheDB_Files_FolderId = 'folderId',
  CacheDB_Users_OrganizationId = 'organizationId',
}
/* eslint-enable @typescript-eslint/no-duplicate-enum-values */

/** Keys of records that exist once. */
export enum IndexedDBConfigKey {
  BaseDB_ConfigData_DEK = 'DEK',
  CryptoDB_MxKeys_OlmAccount = 'OlmAccount',
  CryptoDB_GeneralDS_ParsedD2DIDs = 'ParsedD2DIDs',
}

export interface StoreSchema {
  name: IndexedDBStore;
  /** A member, a compound of members, or none: then the store numbers its records itself. */
  key?: string | string[];
  /** One member: a record whose member is a list is found under each element. Several: a compound index. */
  indexes?: (string | string[])[];
  /** The version that changed its key: a store from before that is dropped with its records. */
  replacedAt?: number;
}

export interface DatabaseSchema {
  name: IndexedDBDatabase;
  version: number;
  stores: StoreSchema[];
}

const Db = IndexedDBDatabase;
const Store = IndexedDBStore;
const Path = IndexedDBKeyPath;

const session = [Path.CryptoDB_MegolmSessions_ChatId, Path.CryptoDB_MegolmSessions_SessionId];
const device = [Path.CryptoDB_TrackedDevices_UserId, Path.CryptoDB_TrackedDevices_DeviceId];
const channel = Path.CacheDB_Messages_ChannelID;
const conversation = Path.CacheDB_Messages_ConversationID;
const time = Path.CacheDB_Messages_Time;
/** A list of one member: records are found under [id], not under id. */
const id = [Path.CacheDB_Id];

/** Raise a database's version to add stores or indexes; what exists stays, unless it has `replacedAt`. */
export const IndexedDBSchema: readonly DatabaseSchema[] = [
  { name: Db.BaseDB, version: 10000, stores: [{ name: Store.BaseDB_ConfigData, key: Path.StandardKeyPath }] },
  {
    name: Db.LogDB,
    version: 10100,
    stores: [
      { name: Store.LogDB_All },
      { name: Store.LogDB_EphemeralLogs },
      { name: Store.LogDB_NetReqLogs },
      { name: Store.LogDB_SocketLogs },
      { name: Store.LogDB_PerformanceMetrics },
    ],
  },
  {
    name: Db.CacheDB,
    version: 100001,
    stores: [
      {
        name: Store.CacheDB_Messages,
        key: id,
        indexes: [channel, conversation, time, [channel, time], [conversation, time]],
      },
      {
        name: Store.CacheDB_Chats,
        key: [Path.CacheDB_Chats_Type, ...id],
        indexes: [Path.CacheDB_Chats_Type],
        replacedAt: 100001,
      },
      {
        name: Store.CacheDB_Files,
        key: id,
        indexes: [Path.CacheDB_Files_TypeId, Path.CacheDB_Files_FolderId],
      },
      {
        name: Store.CacheDB_Users,
        key: [Path.CacheDB_Users_OrganizationId, ...id],
        indexes: [Path.CacheDB_Users_OrganizationId],
        replacedAt: 100001,
      },
    ],
  },
];

/** Each session that uses the device encryption has one such database; its name begins with this one's. */
export const CryptoDBSchema: DatabaseSchema = {
  name: Db.CryptoDB,
  version: 10007,
  stores: [
    { name: Store.CryptoDB_MxKeys, key: Path.StandardKeyPath },
    {
      name: Store.CryptoDB_OlmSessions,
      key: [Path.CryptoDB_OlmSessions_DeviceKey, Path.CryptoDB_OlmSessions_SessionId],
      indexes: [Path.CryptoDB_OlmSessions_DeviceKey],
    },
    { name: Store.CryptoDB_D2DMsgQueue },
    { name: Store.CryptoDB_GeneralDS, key: Path.StandardKeyPath },
    { name: Store.CryptoDB_MegolmSessions, key: session, indexes: session },
    { name: Store.CryptoDB_OutgoingRoomKeyRequests, key: session, indexes: session },
    { name: Store.CryptoDB_ParkedSessionKeys, key: session, indexes: session },
    { name: Store.CryptoDB_TrackedChats, key: Path.CryptoDB_TrackedChats_ChatMxId },
    { name: Store.CryptoDB_TrackedDevices, key: device, indexes: device },
    { name: Store.CryptoDB_SessionsNeedingBackup, key: session, indexes: session },
  ],
};
