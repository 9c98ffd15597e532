/*
 * Checks how the client's models read server records, above all odd ones: numbers sent as text,
 * nulls, missing fields and broken JSON. A table of records runs through one shared test that
 * deserializes each into a fresh model and compares the listed properties. The tests after it
 * cover what a single comparison can't show, such as dropped records, permissions, states that
 * change with the clock, a cached crypto key and a limit that is published on change. Deleted
 * users get their name from a translation stub that is set up before the tests run.
 */
import { StringUtils } from '@base/text/string-utils';
import { CalendarEvent } from './calendar/calendar-event';
import { ChannelStatistics } from './chats/channel-extensions';
import { ChannelInvite, Chat, ChatMembership, CryptoProperties } from './chats/chat';
import { CloudFolder } from './files/cloud-folder';
import { CloudFile } from './files/cloud-file';
import { Company, CompanySettings, UserStatus } from './company/company';
import { LdapServer } from './company/ldap-server';
import { GeoLocation, Message, MessageReaction } from './chats/message';
import { deviceInfoFromKeys } from './keys/mx-device-info';
import { Permissions } from './company/permissions';
import { listOf, model, type Deserializable, type Json } from './reading';
import { RSAKeyModel } from './keys/rsa-key';
import { ServerConfig, ServerRateLimits } from './server/server-config';
import { ServerNotification } from './server/server-notification';
import { ShareLink } from './files/share-link';
import { sharedTranslateService } from './shared-translate-service';
import { StorageQuota } from './files/storage-quota';
import { SurveyAnswer, SurveyDetails, SurveyQuestion } from './surveys/survey';
import { UserAttributeValue } from './people/user-attribute';
import { CompanyUserAttribute } from './people/user-attribute';
import { UserGroup } from './people/user-group';
import { UserSettings } from './people/user-settings';
import { User } from './people/user';

/**
 * In seconds, like the times in the records; the fake clock takes milliseconds, hence the factor
 * 1000 in the tests below.
 */
const hour = 3600;
/**
 * Follows the fake clock where one is installed, so times built from it agree with what the models
 * see.
 */
const now = () => Math.floor(Date.now() / 1000);
/**
 * Supplies a full name, so a chat's expected name can be given as 'Bo Dahl'. The passed values are
 * spread last and win over the defaults.
 */
const member = (values: object) => ({ first_name: 'Bo', last_name: 'Dahl', ...values });
/**
 * A complete key that the reader accepts. The iterations are text on purpose, to show that they
 * arrive in the model as a number; the row without a salt replaces the nested object as a whole.
 */
const passphraseKey = {
  ciphertext: 'c',
  iv: 'i',
  encryption_func: 'f',
  key_derivation_properties: { iterations: '650000', prf: 'p', salt: 's' },
};
/**
 * The key is serialised because `RSAKeyModel` expects `private_key` to be JSON text and parses it
 * itself.
 */
const privateKey = (type: string, format: string, key: unknown) => ({
  type,
  format,
  private_key: JSON.stringify(key),
});

/**
 * Each row names a model, a sent record and the properties expected after reading; properties left
 * out of the third column are not checked. Neighbouring rows often differ in a detail that
 * matters: `ldap_login` is true for '1' but false for a real true, and `notifications` is off for
 * '0' but on for the number 0. Reading all such fields through one common conversion would
 * therefore break some rows. Others pin defaults and units, for example 604800 seconds of message
 * lifetime read as 7 days.
 */
const oddRecords: [type: new () => Deserializable, sent: Json, read: Json][] = [
  // users and organisations
  [
    User,
    { first_name: null, last_name: null },
    { firstName: 'Deleted User', lastName: '', name: 'Deleted User ' },
  ],
  [User, { first_name: 'Bo', deleted: 1 }, { firstName: 'Deleted User', deleted: true }],
  [User, {}, { id: 0, firstName: '', lastName: '', isMember: true, groups: [], roles: [], settings: null }],
  [User, { membership_pending: true }, { isMember: false }],
  [User, { ldap_login: '1' }, { ldapLogin: true }],
  [User, { ldap_login: true }, { ldapLogin: false }],
  [User, 'no record', { id: 0, name: '' }],
  [UserStatus, { notifications: '0' }, { notifications: false }],
  [UserStatus, { notifications: 0 }, { notifications: true }],
  [
    UserSettings,
    { search_filter: [], enter_is_newline: '0' },
    { searchFilter: {}, userSorting: 'firstlast', enterIsNewline: false },
  ],
  [
    CompanySettings,
    { membership_expired_notify_1: 0, waiting_period_days: '0', channel_message_ttl_default: 43200 },
    {
      membership_expired_notify_1: 3,
      waiting_period_days: 14,
      channel_message_ttl_default: 0.5,
      client_count: 0,
    },
  ],
  [Company, { time_joined: '0', user_count: 5 }, { time_joined: null, users: { active: 5, created: 0 } }],
  [Company, { freemium: '0' }, { freemium: false, marketplaceTools: [], hasAdminPermission: false }],
  [
    Company,
    { freemium: '2', permission: ['admin_list_users'] },
    { freemium: true, hasAdminPermission: true },
  ],

  // chats
  [
    Chat,
    { type: 'closed' },
    { type: 'channel', encrypted: false, membership: { isMember: true, canWrite: false } },
  ],
  [Chat, { type: 'encrypted', crypto_properties: { encryptionMethod: 'Megolm' } }, { encrypted: true }],
  [Chat, { unread: 0, unread_messages: 4, membercount: '12' }, { unreadMessages: 4, userCount: 12 }],
  [
    Chat,
    { members: [member({}), member({ deleted: 1 })] },
    { type: 'conversation', name: 'Bo, Deleted User', userCount: 2 },
  ],
  [
    Chat,
    { members: [member({ image: 'bo.png' })], image: 'other.png' },
    { name: 'Bo Dahl', image: 'bo.png', membership: { canWrite: true } },
  ],
  [Chat, { type: 'public', message_ttl: 604800, disclaimer: null }, { messageTtl: 7, disclaimer: '' }],
  [Chat, { type: 'public', mx_room_server_status: '200' }, { mxRoomServerStatus: true }],
  [ChatMembership, { is_member: true, joined: 5 }, { isMember: false }],
  [CryptoProperties, { rotateAfterMessages: null }, { rotateAfterMessages: 50, encryptionType: 'Megolm' }],
  [CryptoProperties, { encryptionMethod: 'Basic' }, { encryptionType: 'Basic' }],
  [
    ChannelInvite,
    {
      key: 'k',
      key_signature: 's',
      signature_expiry: '9',
      sender: { id: 4 },
      channel: { id: 5, type: 'closed' },
    },
    { channel: { id: 5, key: 'k', keySignature: 's', keyExpiryTimestamp: 9, keySender: { id: 4 } } },
  ],
  [RSAKeyModel, privateKey('encryption', 'pem', { private: 'PEM' }), { privateKey: 'PEM' }],
  [
    RSAKeyModel,
    privateKey('encryption', 'jwk', passphraseKey),
    { privateKey: { key_derivation_properties: { iterations: 650000 } } },
  ],
  [
    RSAKeyModel,
    privateKey('encryption', 'jwk', {
      ...passphraseKey,
      key_derivation_properties: { iterations: 1, prf: 'p' },
    }),
    { privateKey: null },
  ],
  [RSAKeyModel, privateKey('signing', 'pem', { private: 'PEM' }), { privateKey: null }],

  // messages
  [Message, { time: '1700000000.25' }, { microTime: 1_700_000_000_250, time: new Date(1_700_000_000_250) }],
  [
    Message,
    { encrypted: '1', metainfo: '{"v":1,"style":"html"}' },
    { encrypted: true, metaInfo: { style: 'none' } },
  ],
  [Message, { encrypted: '0', metainfo: '{"v":2,"style":"md"}' }, { encrypted: false, metaInfo: null }],
  [Message, { metainfo: 'null', messagePayload: '{broken' }, { metaInfo: null, parsedPayload: undefined }],
  [Message, { metainfo: '{"v":1,"style":"md"}' }, { metaInfo: { v: 1, style: 'md' } }],
  [Message, { location: { latitude: 52.37 } }, { location: null }],
  [Message, { files: [null, { id: 4 }] }, { files: [{ id: 4 }] }],
  [
    Message,
    { webhook: { id: '7', name: 'CI' }, activity_object_type_type: 'x' },
    { webhook: { id: 7 }, activityType: null },
  ],
  [Message, { activity_object_type_id: '30' }, { activityId: 30 }],
  [GeoLocation, { latitude: 0, longitude: 9.73 }, { latitude: '0', longitude: '9.73' }],
  [MessageReaction, {}, { id: null, emoji: '', createdAt: null }],

  // server
  [
    ServerConfig,
    { voip: { stun_turn_url: 'turn:relay', port: 443 }, supported_auth_methods: [] },
    { voip: { urls: ['turn:relay:443', 'turn:relay:443?transport=tcp'] }, supportedAuthMethods: [] },
  ],
  [
    ServerRateLimits,
    { users: { concurrency: '3' } },
    { users: { concurrency: 3, requestsPerSecond: 2 }, files: { concurrency: 2, requestsPerSecond: 4 } },
  ],
  [
    ServerNotification,
    { type: 'key_request', content: { id: 4 } },
    { type: 'keyRequest', unread: true, content: { id: 4 } },
  ],
  [ServerNotification, { type: 'invite', content: { status: 'accepted' } }, { unread: false }],
  [ServerNotification, { type: 'something_new', content: {} }, { content: null, unread: false }],

  // files
  [CloudFile, { ext: 'constructor', ownerId: 0, owner_id: '4' }, { fileType: 'file', ownerId: 4 }],
  [
    CloudFile,
    { permission: 'rw', e2e_iv: '00ff' },
    { permission: { read: true, delete: false }, iv: new Uint8Array([0, 255]) },
  ],
  [
    CloudFolder,
    { id: 3, size: { kb: '2048' }, syncs: [{ id: 1 }] },
    { size: 2048, parentId: 0, syncPaths: [{ folderId: 3 }] },
  ],
  [
    ShareLink,
    { file_id: null, folder_id: '12', created_by: null },
    { fileId: null, folderId: 12, createdBy: null },
  ],
  [StorageQuota, { used: { kb: 1049, unit: 'mb' } }, { usedUnit: 'MB', chatUsedUnit: 'MB', maxSize: 0 }],

  // events, surveys and administration
  [CalendarEvent, { allday: 1, created_dst: '1' }, { allDay: false, daylightSaving: true }],
  [
    CalendarEvent,
    { channel_invites: [{ channel: { id: 7, type: 'public' } }], invites: [{ user: 4 }] },
    { inviteChannelIds: [7], invites: [{ user: 4 }] },
  ],
  [
    SurveyDetails,
    { hidden_results: 1, invited_users_count: 0, invited_users: [{}] },
    { privacyType: 'hidden', membersCount: 0 },
  ],
  [SurveyDetails, { name: 'holiday\u202Egpj.exe' }, { name: 'holidaygpj.exe' }],
  // settings that go back to the server with the next change of something else
  [CalendarEvent, { no_notification: '0' }, { noNotifications: false }],
  [CalendarEvent, { no_notification: '1' }, { noNotifications: true }],
  [CompanyUserAttribute, { is_visible: '0' }, { isVisible: false }],
  [
    UserGroup,
    { create_channel: 'false', limit_communication: '0' },
    { createChannel: false, limitCommunication: false },
  ],
  [
    CompanySettings,
    { password_restrictions: { pw_restrictions: '0', pw_numbers: null, pw_min_length: '10' } },
    { password_restrictions: { pw_restrictions: false, pw_min_length: 10 } },
  ],
  [LdapServer, { encrypt_channels: '0' }, { encryptChannels: false, active: null }],
  [UserGroup, { members: [{}, {}, {}] }, { count: 3, companyId: null }],
  [
    UserGroup,
    { count: '10', limit_communication_groups: [{ id: 2 }] },
    { count: 10, selectedUserGroups: [{ id: 2 }] },
  ],
  [UserAttributeValue, { id: 5, company_user_attribute_id: 9 }, { id: 9 }],
  [ChannelStatistics, { num_messages_read_total: null }, { numMessagesReadTotal: 0 }],
  [LdapServer, { group_roles: [1] }, { groupRoles: '[1]', attributeMapping: null, attributeGroupName: null }],
];

// The stub answers every translation key with the same words. The table above holds plain data and
// the models are built inside the tests, so setting it here is early enough.
beforeAll(() => {
  sharedTranslateService({ instant: () => 'Deleted User' } as never);
});

// Rows become objects so that the title can refer to `$name` and `$sent`. A leading underscore in
// the class name is cut from the title only.
it.each(oddRecords.map(([type, sent, read]) => ({ type, name: type.name.replace(/^_/, ''), sent, read })))(
  '$name reads $sent',
  ({ type, sent, read }) => {
    // Objects may have more properties than listed, but arrays must have the same length. That is
    // how the message row with files [null, { id: 4 }] proves that the null entry was dropped.
    expect(new type().deserialize(sent)).toMatchObject(read);
  },
);

it('leaves out records that make no model', () => {
  // An empty longitude makes the whole location null, although the table shows that a latitude of
  // 0 is a valid coordinate.
  expect([model(GeoLocation, { latitude: 1, longitude: '' }), model(ChannelInvite, null)]).toEqual([
    null,
    null,
  ]);
  // A null entry is skipped instead of becoming an empty model, so two entries give a list of one.
  expect(listOf(UserStatus, [{ id: 1 }, null])).toHaveLength(1);
  // Something other than a list reads as an empty list, not as an error.
  expect(listOf(UserStatus, {})).toEqual([]);
});

describe('permissions', () => {
  it('grants what the server names, and keeps names of other clients', () => {
    // 'fly' matches no permission of this client and 5 is not a name at all: the first must
    // survive in `serverNames()`, the second must not.
    const permissions = new Permissions(['admin_list_users', 'fly', 5]);
    expect(permissions).toMatchObject({ adminListUsers: true, adminAddUsers: false });
    expect(permissions.hasAdminPermissions()).toBe(true);
    expect(permissions.serverNames()).toEqual(['admin_list_users', 'fly']);
    // A list may also arrive as an object with numeric keys, in which case its values count.
    expect(new Permissions({ 0: 'create_polls' }).createPolls).toBe(true);
    expect(new Permissions().hasAdminPermissions()).toBe(false);
  });

  it('tells true from the server’s ways to write it', () => {
    // Only '1', 1 and true count as true; the word 'true' and the number 2 do not. The method is
    // passed on unbound, so it can't rely on `this`.
    expect(['1', 1, true, 'true', 2, '0', false].map(StringUtils.toBoolean)).toEqual([
      ...[true, true, true],
      ...[false, false, false, false],
    ]);
  });
});

// These states are worked out from the current time when they are read, so the tests move a fake
// clock and never wait. Real timers come back after each test to keep the fake clock out of the
// others.
describe('states that pass with time', () => {
  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('ends a mute without a new record', () => {
    const chat = new Chat().deserialize({ id: 1, type: 'public', membership: { muted: now() + hour } });
    expect(chat.isMuted).toBe(true);
    // One second past the end of the mute; the chat is not deserialized again.
    vi.advanceTimersByTime((hour + 1) * 1000);
    expect(chat.isMuted).toBe(false);
  });

  it('starts and ends a survey', () => {
    const times = { published_at: now(), start_time: now() + hour, end_time: now() + 2 * hour };
    const survey = new SurveyDetails().deserialize(times);
    // The steps add up: 0, then 3601, then 7201 seconds after the survey was created. The last two
    // lie just past the start at 3600 and the end at 7200.
    const states = [0, hour + 1, hour].map((seconds) => {
      vi.advanceTimersByTime(seconds * 1000);
      return survey.status;
    });
    expect(states).toEqual(['notStarted', 'active', 'finished']);
    // Without a publishing time the survey stays a draft, even though its start has long passed.
    expect(new SurveyDetails().deserialize({ start_time: 5 }).status).toBe('draft');
  });

  it('shows somebody as typing until six seconds after the last sign', () => {
    const user = new User();
    user.isTyping = true;
    vi.advanceTimersByTime(4000);
    // The second sign starts the six seconds anew. At 9999 ms after the first sign the user still
    // counts as typing, and at 10,000 ms, exactly 6000 after the second, no longer.
    user.isTyping = true;
    vi.advanceTimersByTime(5999);
    expect(user.isTyping).toBe(true);
    vi.advanceTimersByTime(1);
    expect(user.isTyping).toBe(false);
  });
});

describe('chats', () => {
  it('are the same only with the same type', () => {
    const channel = new Chat().deserialize({ id: 5, type: 'public' });
    // The ids are equal, but a record with members and no type reads as a conversation, and ids of
    // different types may coincide.
    expect(channel.is(new Chat().deserialize({ id: 5, members: [] }))).toBe(false);
    // 'public' and 'closed' are both channels, and the id '5' is read as 5, so these two are the
    // same chat.
    expect(channel.is(new Chat().deserialize({ id: '5', type: 'closed' }))).toBe(true);
    expect(channel.is(null)).toBe(false);
  });

  it('import an access key once, and a new one again', async () => {
    const chat = new Chat();
    expect(await chat.getAccessCryptoKey()).toBeNull();
    // 32 bytes make the 256-bit key expected below.
    chat.accessKey = new Uint8Array(32);
    const key = await chat.getAccessCryptoKey();
    expect(key?.algorithm).toMatchObject({ name: 'AES-CBC', length: 256 });
    // `toBe` compares identity: the second call must hand out the key object already imported.
    expect(await chat.getAccessCryptoKey()).toBe(key);
    // Assigning another array must lead to a new import, or the chat would go on using the key of
    // the previous one.
    chat.accessKey = new Uint8Array(32);
    expect(await chat.getAccessCryptoKey()).not.toBe(key);
  });
});

it('keeps the server’s signature of a device key, when there is one', () => {
  const keys = { device_id: 'D', algorithms: [], keys: { 'ed25519:D': 'finger' }, signatures: {} };
  // An empty signature counts as none, and `other` is not taken over in either case.
  expect(deviceInfoFromKeys({ ...keys, unsigned: { tl_signature: '', other: 1 } }).unsigned).toEqual({});
  const device = deviceInfoFromKeys({ ...keys, unsigned: { tl_signature: 'ab', other: 1 } });
  expect(device.unsigned).toEqual({ tl_signature: 'ab' });
  // The fingerprint is looked up under 'ed25519:' plus the device id, so the fixture's key name
  // has to end in the same 'D' as `device_id`.
  expect(device.getFingerprint()).toBe('finger');
});

// Columns are the entered limit, the number of answers and the resulting limit. With three answers
// 5 is cut to 3, yet with a single answer it stays 5. Text, negative numbers and fractions become
// an empty string, and 0 becomes null.
it.each([
  [5, 3, 3],
  [5, 1, 5],
  ['2a', 3, ''],
  [-1, 3, ''],
  [0.5, 3, ''],
  [0, 3, null],
])('limits %j answers of a question with %i to %j', (entered, answers, limit) => {
  // The answers must be in place before the limit is set, since the result depends on how many
  // there are.
  const question = Object.assign(new SurveyQuestion(), {
    answers: Array.from({ length: answers }, () => new SurveyAnswer()),
  });
  const published: unknown[] = [];
  // Subscribing comes before the assignment so that the value it publishes is caught.
  question.answerLimitChange.subscribe((value) => published.push(value));
  question.answerLimit = entered;
  // Compares the stored limit and the published values in one go; a second publication would make
  // the array longer and fail.
  expect([question.answerLimit, ...published]).toEqual([limit, limit]);
});
