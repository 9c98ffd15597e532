/*
 * Checks which requests `ChannelsService` sends and what it makes of the answers, with a harness
 * in place of the server and fakes for the session and the encryption. A table covers the methods
 * that amount to one request, comparing path and form. The tests after it cover what takes several
 * steps: creating a channel with its key and image, loading members page by page, and handing out
 * keys. There the requests recorded in `sent` matter as much as the result, since some cases must
 * end before anything is sent.
 */
import {
  ChannelInvitePermission,
  ChannelMembersFilter,
  ChannelTypeEnum,
  ChatMembership,
  ChatTypeEnum,
  WritableEnum,
} from '@core/models/chats/chat';
import { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import { ChannelsService } from './channels.service';
import { ApiHarness, type CallRow, testCalls } from '../testing/api-harness';
import { FakeEncryption, channel, chat, chatFakes, closedChannel, user } from '../testing/chat-fakes';

/**
 * Expected forms that several rows share. The values are strings because that is how they stand in
 * the form, even though the methods are given numbers.
 */
const oneChannel = { channel_id: '7' };
const ofUser = { channel_id: '7', user_id: '5' };
/**
 * What creating a channel sends when only a name and the type are given: everything after the type
 * is a default. The order of the entries matters too, as the test of the whole form compares them
 * as a list.
 */
const newPublicChannel = {
  channel_name: 'News',
  company: '3',
  type: 'public',
  visible: 'false',
  writable: 'all',
  inviteable: 'all',
  show_activities: 'true',
  show_membership_activities: 'true',
};

/**
 * Each row holds the call, the expected path and the expected form, and if needed a `setUp` that
 * changes the fakes first. Lists appear as JSON text, such as `[7]` for the single id 7, except
 * the `fields` of `infos`, which are joined by commas. A date becomes whole seconds:
 * 1_700_000_000_900 milliseconds turn into `1700000000`. Rows with few arguments pin down the
 * defaults, such as a limit of 100 for `members` but 30 for `visible`.
 */
const rows: Record<string, CallRow<ChannelsService>> = {
  channelsSubscripted: [
    (s) =>
      s.channelsSubscripted(3, {
        since: new Date(1_700_000_000_900),
        offset: 0,
        limit: 50,
        sorting: [SortingEnum.FavoriteDesc],
      }),
    '/channels/subscripted',
    { company: '3', timestamp: '1700000000', offset: '0', limit: '50', sorting: '["favorite_desc"]' },
  ],
  'channelsSubscripted in the order of the server': [
    (s) => s.channelsSubscripted(3),
    '/channels/subscripted',
    { company: '3' },
  ],
  'infos by id': [(s) => s.infos(7), '/channels/infos', { channel_ids: '[7]' }],
  'infos by room': [
    (s) => s.infos(['!a:b'], ['id', 'name']),
    '/channels/infos',
    { fields: 'id,name', mx_room_ids: '["!a:b"]' },
  ],
  recommendations: [(s) => s.recommendations(), '/channels/recommendations', { company: '3' }],
  visible: [(s) => s.visible(), '/channels/visible', { company: '3', limit: '30', offset: '0' }],
  members: [
    (s) => s.members(7),
    '/channels/members',
    { channel_id: '7', limit: '100', offset: '0', sorting: '["first_name_asc"]', fields: 'null' },
  ],
  'members by filter': [
    (s) => s.members(7, { filter: ChannelMembersFilter.MembershipPending, search: 'a', fields: ['id'] }),
    '/channels/members',
    {
      channel_id: '7',
      limit: '100',
      offset: '0',
      sorting: '["first_name_asc"]',
      filter: 'membership_pending',
      search: 'a',
      fields: '["id"]',
    },
  ],
  availableInvites: [
    (s) => s.availableInvites({ channelId: 7, groupIds: [2], status: ['active'] }),
    '/channels/availableInvites',
    {
      limit: '100',
      search: '',
      sorting: '["first_name_asc"]',
      channel_id: '7',
      group_ids: '[2]',
      status: '["active"]',
    },
  ],
  listInvites: [(s) => s.listInvites(), '/channels/list_invites', { limit: '10', offset: '0' }],
  edit: [
    (s) => s.edit(7, 3, { name: 'News', password: '', description: '', messageTtl: 60 }),
    '/channels/edit',
    { channel_id: '7', company_id: '3', channel_name: 'News', description: '' },
  ],
  'edit of everything': [
    (s) =>
      s.edit(7, 3, {
        name: 'News',
        password: 'p',
        passwordRepeat: 'p',
        description: 'd',
        writable: WritableEnum.Selected,
        visible: true,
        inviteable: ChannelInvitePermission.Manager,
        showActivities: false,
        showMembershipActivities: false,
        mxRoomIdentifier: 'room',
        disclaimer: 'x',
        messageTtl: 86_400,
      }),
    '/channels/edit',
    {
      channel_id: '7',
      company_id: '3',
      channel_name: 'News',
      description: 'd',
      writable: 'selected',
      visible: 'true',
      inviteable: 'manager',
      password: 'p',
      password_repeat: 'p',
      show_activities: 'false',
      show_membership_activities: 'false',
      mx_room_identifier: 'room',
      disclaimer: 'x',
      message_ttl: '86400',
    },
    {
      // The plain `edit` row passes a `messageTtl` of 60 without this setting and expects no
      // `message_ttl`. With the setting on, 86_400 is expected in the form.
      setUp: ({ session }) => Object.assign(session.company.settings, { channel_message_ttl_enabled: true }),
    },
  ],
  setImage: [
    (s) => s.setImage({ id: 7, image: '' }, 'a+/='),
    '/channels/setImage',
    { channel_id: '7', imgBase64: 'a+/=' },
  ],
  rename: [(s) => s.rename(7, 'News'), '/channels/rename', { channel_id: '7', channel_name: 'News' }],
  editDescription: [
    (s) => s.editDescription(7, ''),
    '/channels/editDescription',
    { channel_id: '7', description: '' },
  ],
  editPassword: [(s) => s.editPassword(7, 'p'), '/channels/editPassword', { password: 'p', channel_id: '7' }],
  changePermission: [
    (s) => s.changePermission(7, WritableEnum.All),
    '/channels/changePermissions',
    { channel_id: '7', writable: 'all' },
  ],
  setUserWritePermissions: [
    (s) => s.setUserWritePermissions(7, [user(5)], true),
    '/channels/setUserWritePermissions',
    { channel_id: '7', users: '[5]', writable: 'true' },
  ],
  delete: [(s) => s.delete(7), '/channels/delete', oneChannel],
  acceptDisclaimer: [(s) => s.acceptDisclaimer(7), '/channels/accept_disclaimer', oneChannel],
  checkChannelForUpgrade: [
    (s) => s.checkChannelForUpgrade(7),
    '/channels/encryptionUpgradeAvailable',
    oneChannel,
  ],
  join: [(s) => s.join(7), '/channels/join', { channel_id: '7', password: '' }],
  leave: [(s) => s.leave(7), '/channels/quit', oneChannel],
  removeUser: [(s) => s.removeUser(7, 5), '/channels/removeUser', ofUser],
  addManagerStatus: [(s) => s.addManagerStatus(7, 5), '/channels/addModeratorStatus', ofUser],
  removeManagerStatus: [(s) => s.removeManagerStatus(7, 5), '/channels/removeModeratorStatus', ofUser],
  'createChannelInvite without key': [
    (s) => s.createChannelInvite(channel, [user(66)], 'Join us'),
    '/channels/createInvite',
    { channel_id: '7', users: '[{"id":66,"key":null,"expiry":null,"userVerified":true}]', text: 'Join us' },
  ],
  'createChannelInvite with key': [
    (s) => s.createChannelInvite(closedChannel(), [user(5)], 'Join us'),
    '/channels/createInvite',
    {
      channel_id: '7',
      users: '[{"id":5,"key":"copy 5","signature":"sig","expiry":2592000,"userVerified":true}]',
      text: 'Join us',
    },
  ],
  acceptInvite: [(s) => s.acceptInvite(4), '/channels/acceptInvite', { invite_id: '4' }],
  declineInvite: [(s) => s.declineInvite(4), '/channels/declineInvite', { invite_id: '4' }],
  'confirmMembershipRequest without key': [
    (s) => s.confirmMembershipRequest(7, 'uid', '', user(66)),
    '/channels/confirmMembershipRequest',
    { channel_id: '7', user_id: '66' },
  ],
  'confirmMembershipRequest with key': [
    (s) => s.confirmMembershipRequest(7, 'uid', 'own copy', user(5)),
    '/channels/confirmMembershipRequest',
    { ...ofUser, key: 'copy 5', signature: 'sig' },
  ],
  declineMembershipRequest: [
    (s) => s.declineMembershipRequest(7, 5),
    '/channels/declineMembershipRequest',
    ofUser,
  ],
  upgradeChannelEncryption: [
    (s) => s.upgradeChannelEncryption(closedChannel({ members: [user(5), user(1)] })),
    '/channels/upgradeChannelEncryption',
    {
      channel_id: '7',
      users:
        '[{"id":5,"key":"copy 5","signature":"sig","expiry":2592000,"userVerified":true},' +
        '{"id":1,"key":"copy 1","signature":"sig","expiry":2592000,"userVerified":true}]',
    },
  ],
  createWebhook: [
    (s) => s.createWebhook(7, 'Build', '{{text}}'),
    '/channels/createWebhook',
    { channel_id: '7', name: 'Build', template: '{{text}}' },
  ],
  listWebhooks: [
    (s) => s.listWebhooks(7, 20, 0),
    '/channels/listWebhooks',
    { channel_id: '7', limit: '20', offset: '0' },
  ],
  editWebhook: [
    (s) => s.editWebhook(4, null, 'Build'),
    '/channels/editWebhook',
    { webhook_id: '4', name: 'Build' },
  ],
  deleteWebhook: [(s) => s.deleteWebhook(4), '/channels/deleteWebhook', { webhook_id: '4' }],
  listCollaboards: [(s) => s.listCollaboards(7), '/collaboard/list', oneChannel],
  createCollaboard: [
    (s) => s.createCollaboard(7, 'https://b.test', 'Plan'),
    '/collaboard/create',
    { channel_id: '7', link: 'https://b.test', name: 'Plan' },
  ],
  editCollaboard: [
    (s) => s.editCollaboard(4, 'Plan'),
    '/collaboard/edit',
    { collaboard_link_id: '4', name: 'Plan' },
  ],
  deleteCollaboard: [(s) => s.deleteCollaboard(4), '/collaboard/delete', { collaboard_link_id: '4' }],
};

// Runs each row of the table as a test of its own; the blocks below build their harnesses
// themselves.
testCalls(ChannelsService, rows, chatFakes());

describe('creating a channel', () => {
  // The answer is the same whatever type is asked for, so these tests judge the type by the form
  // that was sent and not by the channel that comes back.
  const created = { channel: { id: 12, type: 'public' } };
  const harness = () => new ApiHarness(chatFakes()).answer('/channels/create', created);
  // Creates a channel, makes sure that the server's id 12 reaches the caller, and returns the form
  // for closer checks.
  const create = async (one: ApiHarness, type: ChannelTypeEnum) => {
    expect(await one.result(one.inject(ChannelsService).create({ name: 'News', type }))).toMatchObject({
      id: 12,
    });
    // The first request has to be the creation itself. That is why each creation gets a fresh
    // harness: on a used one, index 0 would still be the form of the earlier channel.
    return one.sent[0].form;
  };

  // The identifier differs from run to run, so it is taken out and checked by its pattern: 32
  // letters or digits. The client key and device id come out as well, which leaves the fields that
  // describe the channel.
  it('begins the form with the unique identifier', async () => {
    const {
      unique_identifier: identifier,
      client_key,
      device_id,
      ...form
    } = await create(harness(), ChannelTypeEnum.Public);
    expect(identifier).toMatch(/^[A-Za-z0-9]{32}$/);
    expect([client_key, device_id]).toEqual(['client-key', 'device-1']);
    // Comparing entries instead of objects makes the order of the fields count, which `toEqual`
    // ignores for the keys of an object.
    expect(Object.entries(form)).toEqual(Object.entries(newPublicChannel));
  });

  // Three cases: a closed channel carries the creator's own copy of the key, the same channel in a
  // company without encryption carries none, and an encrypted channel sends crypto properties
  // instead. This matches `ChannelKeys.forCreator`, which returns null for any type but `Closed`.
  it('sends the key that each type needs', async () => {
    const closed = await create(harness(), ChannelTypeEnum.Closed);
    expect(closed).toMatchObject({ encryption_key: 'copy 1', encryption_key_signature: 'sig' });

    const plain = harness();
    // Changed on this harness before the service is used, so that the creation already sees the
    // company without encryption.
    plain.session.company.settings.encryption = false;
    expect(await create(plain, ChannelTypeEnum.Closed)).not.toHaveProperty('encryption_key');

    const encrypted = await create(harness(), ChannelTypeEnum.Encrypted);
    expect(encrypted).not.toHaveProperty('encryption_key');
    // The JSON text is compared character by character, so the spelling and the order of the keys
    // are fixed along with the values.
    expect(encrypted['crypto_properties']).toBe(
      '{"allowUnecnryptedFiles":true,"allowUnencryptedMessages":true,"encryptionType":"Megolm","keySharing":"U2U",' +
        '"rotateAfterMessages":50,"rotateAfterTime":604800000,"shareHistory":"members_only"}',
    );
  });

  // The image goes out in a second request, after the channel exists. If that one is refused, the
  // caller must still get channel 12, or it would take the creation for failed; the user learns of
  // the lost image from a dialog.
  it('keeps the channel when its image is refused, and says so', async () => {
    const one = harness().refuse('data_too_large', '/channels/setImage');
    const wanted = { name: 'News', type: ChannelTypeEnum.Public, image: 'abc' };
    expect(await one.result(one.inject(ChannelsService).create(wanted))).toMatchObject({ id: 12 });
    expect(one.dialogs).toEqual(['globalError.ChannelSaveImage.title']);
  });

  // Here the creation itself is refused, so there is no channel to keep and the caller gets the
  // error with the server's code in `shortMessage`.
  it('ends in an error when refused', async () => {
    const one = harness().refuse('channel_exists', '/channels/create');
    const result = await one.result(
      one.inject(ChannelsService).create({ name: 'News', type: ChannelTypeEnum.Public }),
    );
    expect(result).toMatchObject({ shortMessage: 'channel_exists' });
  });
});

describe('members', () => {
  // Builds an answer with consecutive ids: `page(101, 50)` holds the members 101 to 150.
  const page = (from: number, count: number) => ({
    members: Array.from({ length: count }, (_, at) => ({ id: from + at })),
  });

  // The offset grows by the number of members received, not by the limit: 0, then 100 after a full
  // page, then 150 after one of 50. Steps of a fixed 100 would ask for 200 next and skip members.
  // The page of 50 also shows that a shorter page does not end the loading.
  it('are loaded to the end, however many a page holds', async () => {
    const harness = new ApiHarness(chatFakes()).answer(
      '/channels/members',
      page(1, 100),
      page(101, 50),
      page(151, 9),
    );
    const service = harness.inject(ChannelsService);
    await service.getAllChannelMembers(7);
    expect(harness.sent.map(({ form }) => form['offset'])).toEqual(['0', '100', '150']);
    expect(service.gotAllChannelMembers$.value).toMatchObject({
      channelId: 7,
      channelMembers: { length: 158 },
    });
  });

  // The second answer has no `members`, so loading fails after the first hundred have arrived. The
  // subject must keep its null `channelId`, because subscribers would otherwise take those hundred
  // for the complete list.
  it('are not published in part', async () => {
    const harness = new ApiHarness(chatFakes()).answer('/channels/members', page(1, 100), {});
    const service = harness.inject(ChannelsService);
    expect(await service.getAllChannelMembers(7)).toBeInstanceOf(ApiError);
    expect(service.gotAllChannelMembers$.value.channelId).toBeNull();
  });
});

describe('the key of a channel', () => {
  it('is signed without members, and without end where the end is not sent', async () => {
    // Made here and passed to the fakes, so that the test can read afterwards what was signed.
    const encryption = new FakeEncryption();
    const harness = new ApiHarness(chatFakes(encryption)).answer('/channels/confirmMembershipRequest', {
      success: true,
    });
    expect(
      await harness.result(
        harness.inject(ChannelsService).confirmMembershipRequest(7, 'uid', 'own copy', user(5)),
      ),
    ).toBe(true);
    // Admitting somebody sends a key and a signature but no expiry, as the row in the table shows.
    // `ChannelKeys.forAdmitted` therefore passes null as the lifetime, and a signature over an
    // expiry would differ from this entry.
    expect(encryption.signed).toEqual(['5 uid - ']);
  });

  // Goes through the ways in which handing out ends early. Missing keys give an `ApiError`,
  // whereas a cancelling user gives `false`, so callers can tell a failure from a decision.
  it('is not handed out when it cannot be opened, a member would get none, or the user cancels', async () => {
    const harness = new ApiHarness(chatFakes());
    const service = harness.inject(ChannelsService);
    // User 99 is the one who would get no key. In `ChannelKeys.forInvited` that is one of two
    // people, so the error names them; had it been everybody, the list would be empty.
    const members = [user(5), user(99)];
    expect(
      await harness.result(service.createChannelInvite(closedChannel({ key: 'lost' }), [user(5)], '')),
    ).toBeInstanceOf(ApiError);
    expect(await harness.result(service.createChannelInvite(closedChannel(), members, ''))).toBeInstanceOf(
      ApiError,
    );
    // An upgrade makes a new key for all members and is refused as a whole, even though user 5
    // could have received a copy.
    expect(await harness.result(service.upgradeChannelEncryption(closedChannel({ members })))).toBeInstanceOf(
      ApiError,
    );
    // Set only now, as the cases above have to fail without depending on the user's reaction. Both
    // calls below concern user 66 and differ in the way the key is obtained: from the channel, or
    // from the wrapped copy passed in.
    harness.reaction = 'Cancel';
    expect(await harness.result(service.createChannelInvite(closedChannel(), [user(66)], ''))).toBe(false);
    expect(await harness.result(service.confirmMembershipRequest(7, 'uid', 'own copy', user(66)))).toBe(
      false,
    );
    // Looking people up is allowed, since their keys have to be known first. Any other path would
    // mean that an invitation, an upgrade or an admission went out after all.
    expect(harness.sent.filter(({ path }) => path !== '/users/infos')).toEqual([]);
  });
});

// Writing takes both membership and the write permission; either alone is not enough, and without
// a chat the answer is false.
it('knows where the user may write', () => {
  const member = (isMember: boolean, canWrite: boolean) =>
    chat(ChatTypeEnum.Channel, { membership: Object.assign(new ChatMembership(), { isMember, canWrite }) });
  // The method is handed to `map` without its class, so it must not rely on `this`.
  expect(
    [null, member(true, false), member(false, true), member(true, true)].map(
      ChannelsService.canWriteInChannel,
    ),
  ).toEqual([false, false, false, true]);
});
