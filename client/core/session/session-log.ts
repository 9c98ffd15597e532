/*
 * Turns the session into a plain record for the log. Two lists name the fields that are copied
 * with their values, a third those of which only the length is told, and the rest is put together
 * by hand. A new field of the user or the session therefore stays out of the log until it is named
 * here.
 */
import type { ComponentLog } from '../logging/log';
import type { User } from '../models/people/user';
import type { ProxyConfig } from '@base/shell-bridge';
import type { TolvarinService } from './tolvarin.service';

/**
 * These are copied with their contents, so a field belongs here only if support may read what it
 * holds.
 */
const PLAIN = [
  ...[
    'id',
    'active',
    'deleted',
    'deactivated',
    'companyId',
    'emailValidated',
    'language',
    'lastLogin',
    'joined',
  ],
  ...['readOnly', 'notifications', 'online', 'quota', 'socketId', 'status', 'roles', 'admin', 'manager'],
  ...['registeredAt', 'mayWrite', 'membershipPending', 'membershipRequested', 'isMember', 'groups', 'tag'],
  ...[
    'membershipExpiry',
    'allowsVoipCalls',
    'userSorting',
    'userDisplay',
    'ldapLogin',
    'settings',
    'permissions',
  ],
  'userStatus',
] as (keyof User)[];

/** Names, addresses and keys: support learns how long they are, not what they say. */
const LENGTH_ONLY = [
  ...['email', 'firstName', 'lastName', 'name', 'image', 'key'],
  ...['publicKey', 'publicEncKeySignature', 'publicSigningKeyCASignature', 'publicSigningKey'],
] as (keyof User)[];

/**
 * The client secret, the proxies and the server configuration are left out of this list, because
 * describeSession reduces them itself.
 */
const SESSION = [
  ...[
    'appName',
    'baseUrl',
    'appTitle',
    'autoProxyFromRegistry',
    'autoStartFromRegistry',
    'autoUpdateFromRegistry',
  ],
  ...[
    'baseUrlFromRegistry',
    'browserLang',
    'defaultLanguage',
    'desktopNotifications',
    'notificationAnimation',
  ],
  ...['deviceInfos', 'disableDevToolsFromRegistry', 'encryptionEnabled', 'encryptionSupport', 'userSettings'],
  ...['userLanguage', 'stayLoggedIn', 'serverPublicKey', 'sendLocation', 'muteNotificationsDuringCall'],
] as (keyof TolvarinService)[];

/** The session as support may see it: no personal text and no secret, only their lengths or whether there is one. */
export function describeSession(session: TolvarinService): ComponentLog {
  // Without a user, `userInfo &&` below passes the undefined on instead of reading fields from it;
  // `voip` is treated alike.
  const { userInfo, serverConfig } = session;
  const { baseUrl, pushUrl, webappPath, voip } = serverConfig;
  return {
    userInfo: userInfo && {
      ...pick(userInfo, PLAIN),
      ...Object.fromEntries(LENGTH_ONLY.map((field) => [field, length(userInfo[field])])),
    },
    ...pick(session, SESSION),
    version: session.appVersion,
    isShellApp: session.isDC,
    cacheStorageDefined: !!session.cacheStorage,
    clientSecretLength: length(session.clientSecret),
    companyId: session.company?.id,
    defaultIceServers: session.defaultIceServers.map(({ urls }) => urls),
    defaultProxy: withoutLogin(session.defaultProxy),
    proxy: withoutLogin(session.proxy),
    deviceIdDefined: !!session.deviceId,
    machineIdLength: length(session.machineId),
    serverConfig: {
      baseUrl,
      pushUrl,
      webappPath,
      voip: voip && {
        urls: voip.urls,
        credentialType: typeof voip.credential,
        usernameDefined: !!voip.username,
        credentialDefined: !!voip.credential,
      },
    },
  };
}

/**
 * Reads each field by name, so it also reaches the session's getters and accessors, which live on
 * the prototype and which a spread would miss. An absent field becomes undefined, and JSON leaves
 * it out.
 */
const pick = <T extends object>(source: T, fields: (keyof T)[]) =>
  Object.fromEntries(fields.map((field) => [field, source[field]]));

/**
 * Whatever is not a string counts as 0, so a missing value and an empty one look the same.
 */
const length = (value: unknown): number => (typeof value === 'string' ? value.length : 0);

const withoutLogin = ({ host, type, port, user, pass }: ProxyConfig) => ({
  host,
  type,
  port,
  userDefined: !!user,
  passwordDefined: !!pass,
});
