/*
 * Checks ManageService from both sides: what its calls send, and what it makes of an answer. The
 * table given to `testCalls` pairs a call with the path and the form fields expected of it, where
 * every expected value is a text: the number 3 is '3', a list is its JSON. The `describe` block
 * below it scripts answers or a refusal through `ApiHarness`, calls the service and looks at the
 * value that comes out. The constants in between are shared by the table's entries and spread into
 * their expectations, so a change to one of them reaches many entries at once.
 */
import { ChannelTypeEnum, WritableEnum } from '@core/models/chats/chat';
import { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import {
  AuditLogCategory,
  AuditLogSorting,
  ManageChannelMembersFilter,
  type ImportedUser,
} from './manage-records';
import { ManageService } from './manage.service';
import { ApiHarness, testCalls } from '../testing/api-harness';

/**
 * The 900 milliseconds at the end are there to show how a date becomes seconds: the expected text
 * is '1700000000', so the fraction is cut off. Rounding to the nearest second would give
 * 1700000001 and fail both `setUserCompanyMembershipExperiy` and `listAuditLog`.
 */
const expiry = new Date(1_700_000_000_900);
/**
 * Ids are numbers in the calls and texts here, because the comparison is made with form fields.
 * Every entry that passes 3 as its company relies on this one.
 */
const company = { company_id: '3' };
/**
 * Company 3 and user 5 have different numbers on purpose of the check: many methods take both ids
 * side by side as plain numbers, and a swapped pair would show as '5' and '3' in the wrong fields.
 */
const user = { ...company, user_id: '5' };
const group = { ...company, group_id: '4' };
/**
 * Stands for the expected fields in the table; the refusal test further down has a local `channel`
 * of its own, which hides this one and holds the data of a new channel instead.
 */
const channel = { ...company, channel_id: '7' };

/**
 * The same data goes through `createGroup` and `editGroup`, which differ only in their path and in
 * the group id, so one pair of constants serves both entries.
 */
const groupData = { name: 'Storm', description: '', createChannel: true, limitCommunication: false };
/**
 * What `groupData` looks like once sent. The empty description is expected as a field with an
 * empty text, so emptying a description reaches the server, whereas a description left undefined
 * would not be sent. The false flag is likewise sent as 'false' and not dropped.
 */
const groupForm = { name: 'Storm', description: '', create_channel: 'true', limit_communication: 'false' };

/**
 * A row for which the list says nothing new, as it has none of the `new…` fields. When users are
 * created, the stored tag 'T1' and group 'Harbour' are sent in their place, and the empty
 * attributes leave no key in the row. When users are matched, the stored tag and groups stay out:
 * the row has no tag, and its groups and attributes are empty lists.
 */
const known: ImportedUser = {
  hash: 'ZUL/1',
  firstName: 'Ada',
  lastName: 'Berg',
  email: 'ada@example.com',
  tag: 'T1',
  groups: ['Harbour'],
  attributes: [],
};
/**
 * A row in which the list differs from what is stored. The new last name, tag and group win in
 * both requests, while the first name, which has no new value, stays 'Ada'. The two values of
 * 'Room' tell the attribute sources apart: creating users sends '1' from `attributes`, matching
 * them sends '2' from `newAttributes`. Equal values would hide which of the two was read.
 */
const renamed: ImportedUser = {
  ...known,
  hash: 'ZUL/2',
  newLastName: 'Berg-Lund',
  newTag: 'T2',
  newGroups: ['Storm'],
  attributes: [{ name: 'Room', value: '1' }],
  newAttributes: [{ name: 'Room', value: '2' }],
};

// An entry's key is a method's name, with words after it where a method has several cases. The
// expected fields are also the place to see what is left out. For `listUsers` an undefined filter
// has no field, a null one is the text 'null', and an empty list is '[]'. A plain field that is
// null is dropped, as `offset` is in `getChannels` with `excludeIds`. `listGroupsByUser` expects
// '"name_asc"' with its quotes, since a single sorting is sent as JSON too, and
// `listChannelMembers` expects no `filter` for an empty one.
testCalls(ManageService, {
  listUsers: [
    (s) => s.listUsers(3),
    '/manage/list_users',
    { ...company, limit: '1000', search: '', not_member_of_any_group: 'false' },
  ],
  'listUsers with everything': [
    (s) =>
      s.listUsers(3, {
        limit: 50,
        offset: 100,
        search: 'ada',
        sorting: [SortingEnum.lastNameAsc],
        status: ['inactive'],
        roleIds: [2],
        expirySet: false,
        groupIds: [4],
        excludeUserIds: [],
        withKey: true,
        notMemberOfAnyGroup: true,
      }),
    '/manage/list_users',
    {
      ...company,
      limit: '50',
      offset: '100',
      search: 'ada',
      sorting: '["last_name_asc"]',
      status: '["inactive"]',
      roles: '[2]',
      expiry_set: 'false',
      group_ids: '[4]',
      exclude_user_ids: '[]',
      withkey: 'true',
      not_member_of_any_group: 'true',
    },
  ],
  'listUsers with filters that are null': [
    (s) => s.listUsers(3, { sorting: null, status: null, roleIds: null, expirySet: null }),
    '/manage/list_users',
    {
      ...company,
      limit: '1000',
      search: '',
      sorting: 'null',
      status: 'null',
      roles: 'null',
      expiry_set: 'null',
      not_member_of_any_group: 'false',
    },
  ],
  createUser: [
    (s) =>
      s.createUser({
        firstName: 'Ada',
        lastName: 'Berg',
        email: 'ada@example.com',
        companyId: 3,
        administrator: false,
        readOnly: true,
        roleIds: [2],
      }),
    '/manage/add_user',
    {
      first_name: 'Ada',
      last_name: 'Berg',
      email: 'ada@example.com',
      ...company,
      administrator: 'false',
      read_only: 'true',
      roles: '[2]',
    },
  ],
  createUsers: [
    (s) => s.createUsers([known, renamed], { companyId: 3, roleId: 2 }),
    '/manage/add_users',
    {
      ...company,
      limit_group_communication: 'false',
      users:
        '[{"first_name":"Ada","last_name":"Berg","email":"ada@example.com","role_id":2,' +
        '"groups":["Harbour"],"tag":"T1"},' +
        '{"first_name":"Ada","last_name":"Berg-Lund","email":"ada@example.com","role_id":2,' +
        '"groups":["Storm"],"tag":"T2","attributes":[{"name":"Room","value":"1"}]}]',
    },
  ],
  matchUsers: [
    (s) => s.matchUsers({ 1: known, 2: renamed }, 3, 'tag'),
    '/manage/match_users',
    {
      ...company,
      users:
        '[{"hash":"ZUL/1","first_name":"Ada","last_name":"Berg","email":"ada@example.com",' +
        '"groups":[],"attributes":[]},' +
        '{"hash":"ZUL/2","first_name":"Ada","last_name":"Berg-Lund","email":"ada@example.com",' +
        '"groups":["Storm"],"tag":"T2","attributes":[{"name":"Room","value":"2"}]}]',
      match_by: 'tag',
    },
  ],
  importStatus: [(s) => s.importStatus('t'), '/manage/import_status', { hash: 't' }],
  sendEmailInvite: [
    (s) => s.sendEmailInvite(5, 'ada@example.com'),
    '/manage/send_email_invite',
    { user_id: '5', email: 'ada@example.com' },
  ],
  editUser: [
    (s) => s.editUser('Ada', 'Berg', [2], 5, 3),
    '/manage/edit_user',
    { first_name: 'Ada', last_name: 'Berg', user_id: '5', ...company, roles: '[2]' },
  ],
  getUser: [(s) => s.getUser(3, 5), '/manage/get_user', user],
  getUsersPermissions: [(s) => s.getUsersPermissions(3), '/manage/get_users_permissions', company],
  setUserCompanyMembershipExperiy: [
    (s) => s.setUserCompanyMembershipExperiy(3, [5, 6], expiry),
    '/manage/set_user_company_membership_expiry',
    { ...company, user_ids: '[5,6]', expiry: '1700000000' },
  ],
  'setUserCompanyMembershipExperiy without end': [
    (s) => s.setUserCompanyMembershipExperiy(3, [5]),
    '/manage/set_user_company_membership_expiry',
    { ...company, user_ids: '[5]' },
  ],
  setUserCompanyMembershipTags: [
    (s) =>
      s.setUserCompanyMembershipTags(3, [
        { id: 6, tag: 'b' },
        { id: 5, tag: '' },
      ]),
    '/manage/set_user_company_membership_tags',
    { ...company, user_ids_tags: '[{"user_id":6,"tag":"b"},{"user_id":5,"tag":""}]' },
  ],
  deactivateUser: [
    (s) => s.deactivateUser(3, [5]),
    '/manage/deactivate_user_memberships',
    { ...company, user_ids: '[5]' },
  ],
  activateUser: [
    (s) => s.activateUser(3, [5]),
    '/manage/activate_user_memberships',
    { ...company, user_ids: '[5]' },
  ],
  assignRoles: [
    (s) => s.assignRoles([5], [2], 3),
    '/manage/assign_roles',
    { user_ids: '[5]', role_ids: '[2]', ...company },
  ],
  deleteUsersFromCompany: [
    (s) => s.deleteUsersFromCompany(3, [5]),
    '/manage/delete_users',
    { ...company, user_ids: '[5]' },
  ],
  deleteFromCompany: [(s) => s.deleteFromCompany(3, 5), '/manage/delete_user', user],
  promote: [(s) => s.promote(3, 5), '/manage/promote_user', user],
  demote: [(s) => s.demote(3, 5), '/manage/demote_user', user],
  setReadOnly: [(s) => s.setReadOnly(3, 5, true), '/manage/set_read_only', { ...user, read_only: 'true' }],
  promoteToAdmin: [(s) => s.promoteToAdmin(5), '/manage/promote_to_server_admin', { user_id: '5' }],
  demoteToAdmin: [(s) => s.demoteToAdmin(5), '/manage/demote_from_server_admin', { user_id: '5' }],
  getUserDevices: [(s) => s.getUserDevices(3, 5), '/manage/list_devices_by_users', user],
  removeUserDevice: [
    (s) => s.removeUserDevice(3, 5, 'dev'),
    '/manage/remove_device',
    { ...user, deviceID: 'dev' },
  ],
  removeAllDevices: [(s) => s.removeAllDevices(3, 5), '/manage/remove_all_devices_by_user', user],

  listGroups: [
    (s) => s.listGroups(3),
    '/manage/list_groups',
    { ...company, sorting: '["name_asc"]', offset: '0' },
  ],
  'listGroups with everything': [
    (s) =>
      s.listGroups(3, { search: 'st', limit: 9, offset: 9, createChannels: true, limitCommunication: false }),
    '/manage/list_groups',
    {
      ...company,
      search: 'st',
      sorting: '["name_asc"]',
      limit: '9',
      offset: '9',
      create_channels: 'true',
      limit_communication: 'false',
    },
  ],
  createGroup: [(s) => s.createGroup(3, groupData), '/manage/create_group', { ...company, ...groupForm }],
  editGroup: [(s) => s.editGroup(3, 4, groupData), '/manage/edit_group', { ...group, ...groupForm }],
  deleteGroup: [(s) => s.deleteGroup(3, 4), '/manage/delete_group', group],
  addUsersToGroup: [
    (s) => s.addUsersToGroup(3, 4, [5]),
    '/manage/add_users_to_group',
    { ...group, users: '[5]' },
  ],
  removeUsersFromGroup: [
    (s) => s.removeUsersFromGroup(3, 4, [5]),
    '/manage/remove_users_from_group',
    { ...group, users: '[5]' },
  ],
  listGroupsByUser: [
    (s) => s.listGroupsByUser(3, [5]),
    '/manage/list_groups_by_users',
    { ...company, user_ids: '[5]', ids_only: 'true', sorting: '"name_asc"', offset: '0' },
  ],
  listUsersByGroup: [
    (s) => s.listUsersByGroup(3, 4, { search: 'a', sorting: [SortingEnum.firstNameAsc], limit: 30 }),
    '/manage/list_users_by_group',
    { ...group, search: 'a', sorting: '["first_name_asc"]', limit: '30', offset: '0' },
  ],
  assignCommunicationlimitGroups: [
    (s) => s.assignCommunicationlimitGroups(3, 4, [8]),
    '/manage/assign_communicationlimits_groups',
    { ...group, communication_groups: '[8]' },
  ],
  getCommunicationlimitsGroupsofGroup: [
    (s) => s.getCommunicationlimitsGroupsofGroup(3, 4),
    '/manage/list_communicationlimits_groups',
    group,
  ],

  getChannels: [
    (s) =>
      s.getChannels(3, {
        offset: 20,
        limit: 10,
        search: 'storm',
        sorting: [SortingEnum.UserCountDesc],
        visible: true,
        types: [ChannelTypeEnum.Public],
      }),
    '/manage/list_channels',
    {
      ...company,
      offset: '20',
      limit: '10',
      search: 'storm',
      sorting: '["user_count_desc"]',
      visible: 'true',
      type: '["public"]',
    },
  ],
  'getChannels without some, even without any': [
    (s) => s.getChannels(3, { offset: 20, excludeIds: [] }),
    '/manage/list_channels',
    { ...company, exclude_ids: '[]' },
  ],
  getChannelsCount: [(s) => s.getChannelsCount(3), '/manage/get_channel_count', company],
  getChannelStatics: [(s) => s.getChannelStatics(3, 7), '/manage/get_channel_statistics', channel],
  createChannel: [
    (s) =>
      s.createChannel(3, {
        name: 'storm-desk',
        description: '',
        type: ChannelTypeEnum.Public,
        visible: true,
        writable: WritableEnum.All,
        password: 'p',
        passwordRepeat: 'p',
        showMembershipActivities: false,
        canLeave: true,
      }),
    '/manage/create_channel',
    {
      ...company,
      channel_name: 'storm-desk',
      password: 'p',
      password_repeat: 'p',
      description: '',
      type: 'public',
      visible: 'true',
      writable: 'all',
      show_membership_activities: 'false',
      can_leave: 'true',
    },
  ],
  'editChannel of one property': [
    (s) => s.editChannel(3, 7, { writable: WritableEnum.All }),
    '/manage/edit_channel',
    { ...channel, writable: 'all' },
  ],
  editChannel: [
    (s) =>
      s.editChannel(3, 7, {
        name: 'storm-desk',
        description: 'd',
        visible: false,
        password: 'p',
        passwordRepeat: 'p',
        type: ChannelTypeEnum.Public,
        showActivities: true,
        showMembershipActivities: true,
        messageTtl: 86_400,
      }),
    '/manage/edit_channel',
    {
      ...channel,
      channel_name: 'storm-desk',
      description: 'd',
      visible: 'false',
      password: 'p',
      password_repeat: 'p',
      type: 'public',
      show_activities: 'true',
      show_membership_activities: 'true',
      message_ttl: '86400',
    },
  ],
  setChannelImage: [
    (s) => s.setChannelImage(3, 7, 'AA=='),
    '/manage/set_channel_image',
    { ...channel, imgBase64: 'AA==' },
  ],
  setChannelsVisibility: [
    (s) => s.setChannelsVisibility(3, [7], false),
    '/manage/set_channels_visibility',
    { ...company, channel_ids: '[7]', visible: 'false' },
  ],
  deleteChannel: [(s) => s.deleteChannel(3, 7), '/manage/delete_channel', channel],
  listChannelMembers: [
    (s) => s.listChannelMembers(3, 7, { filter: '' }),
    '/manage/list_channel_members',
    { ...channel, limit: '100', offset: '0', sorting: '["first_name_asc","last_name_asc"]' },
  ],
  'listChannelMembers of a kind': [
    (s) =>
      s.listChannelMembers(3, 7, {
        offset: 100,
        filter: ManageChannelMembersFilter.MembersOnly,
        sorting: null,
        search: 'a',
      }),
    '/manage/list_channel_members',
    { ...channel, limit: '100', offset: '100', filter: 'members_only', sorting: 'null', search: 'a' },
  ],
  setChannelModeratorStatus: [
    (s) => s.setChannelModeratorStatus(3, 7, [5]),
    '/manage/set_channel_moderator_status',
    { ...channel, user_ids: '[5]' },
  ],
  removeChannelModeratorStatus: [
    (s) => s.removeChannelModeratorStatus(3, 7, [5]),
    '/manage/remove_channel_moderator_status',
    { ...channel, user_ids: '[5]' },
  ],

  listCompanyUserAttributes: [
    (s) => s.listCompanyUserAttributes(3),
    '/manage/list_company_user_attributes',
    company,
  ],
  createCompanyUserAttribute: [
    (s) => s.createCompanyUserAttribute(3, 'Room', true),
    '/manage/create_company_user_attribute',
    { ...company, name: 'Room', is_visible: 'true' },
  ],
  editCompanyUserAttribute: [
    (s) => s.editCompanyUserAttribute(3, 9, 'Room', false),
    '/manage/edit_company_user_attribute',
    { ...company, company_user_attribute_id: '9', name: 'Room', is_visible: 'false' },
  ],
  deleteCompanyUserAttribute: [
    (s) => s.deleteCompanyUserAttribute(3, 9),
    '/manage/delete_company_user_attribute',
    { ...company, company_user_attribute_id: '9' },
  ],
  listUserAttributes: [(s) => s.listUserAttributes(3, 5), '/manage/list_user_attributes', user],
  setUserAttributeValue: [
    (s) => s.setUserAttributeValue(3, 5, 9, '12'),
    '/manage/set_user_attribute_value',
    { ...company, company_user_attribute_id: '9', user_id: '5', value: '12' },
  ],
  setUsersAttributesValues: [
    (s) => s.setUsersAttributesValues(3, { 5: [{ id: 9, value: '12' }] }),
    '/manage/set_users_attributes_values',
    { ...company, users_attributes_values: '{"5":[{"id":9,"value":"12"}]}' },
  ],

  getShareLinkDetails: [
    (s) => s.getShareLinkDetails('https://x.test/s/k'),
    '/manage/get_sharelink_details',
    { share_link: 'https://x.test/s/k' },
  ],
  listFederationServers: [(s) => s.listFederationServers(3), '/manage/list_federation_servers', company],
  addFederationServer: [
    (s) => s.addFederationServer(3, 'https://x.test'),
    '/manage/add_federation_server',
    { ...company, server_url: 'https://x.test' },
  ],
  removeFederationServer: [
    (s) => s.removeFederationServer(3, 'https://x.test'),
    '/manage/remove_federation_server',
    { ...company, server_url: 'https://x.test' },
  ],
  listMarketplaceModules: [
    (s) => s.listMarketplaceModules(3, 'de'),
    '/manage/list_marketplace_modules',
    { ...company, language: 'de' },
  ],
  getMarketplaceToolTexts: [
    (s) => s.getMarketplaceToolTexts(3, 6, 'de'),
    '/manage/get_marketplace_module_texts',
    { ...company, module_id: '6', language: 'de' },
  ],
  activateMarketplaceModule: [
    (s) => s.activateMarketplaceModule(6, 3),
    '/manage/activate_marketplace_module',
    { ...company, module_id: '6' },
  ],
  deactivateMarketplaceModule: [
    (s) => s.deactivateMarketplaceModule(6, 3),
    '/manage/deactivate_marketplace_module',
    { ...company, module_id: '6' },
  ],
  listAuditLog: [
    (s) =>
      s.listAuditLog({
        from: new Date(1000),
        to: expiry,
        categories: [AuditLogCategory.Auth],
        sorting: [AuditLogSorting.timeDesc],
        offset: 500,
        limit: 500,
      }),
    '/manage/list_auditlog',
    {
      time_from: '1',
      time_to: '1700000000',
      category: '["auth"]',
      sorting: '["time_desc"]',
      offset: '500',
      limit: '500',
    },
  ],
});

// The table above leaves open what the methods return. These tests cover the readers that do more
// than turn a record into a model: filtering, defaults, conversions, and required parts that are
// absent.
describe('answers to administrators', () => {
  // Filtering takes place after the answer has come, so the page holds two different counts:
  // `items` for display and `received` for working out where the next page begins.
  it('lists as active only people who can sign in, and counts what the server sent', async () => {
    // One record for each outcome: the first is active and has no `deactivated` at all, the second
    // has a null `active`, and the third is active but deactivated. Only the first passes both
    // conditions. It also shows that an absent `deactivated` has to count as null.
    const users = [
      { id: 1, active: 1 },
      { id: 2, active: null },
      { id: 3, active: 1, deactivated: 2 },
    ];
    // Registered once, this answer serves both calls below, so their results differ by the status
    // filter alone.
    const harness = new ApiHarness().answer('/manage/list_users', { users });
    const manage = harness.inject(ManageService);
    // One user is left of three, but `received` stays 3: a caller that went on from the number of
    // items would ask for offset 1 and get two of the users again. The company id is not in the
    // records; it comes from the argument of the call.
    expect(await harness.result(manage.listUsers(3, { status: ['active'] }))).toMatchObject({
      items: [{ id: 1, companyId: 3 }],
      received: 3,
    });
    // Without a status no user is filtered out, not even those who cannot sign in.
    expect(await harness.result(manage.listUsers(3))).toMatchObject({ items: { length: 3 }, received: 3 });
  });

  // An ordinary refusal is told by its short message; for this one the caller also needs the data
  // beside it, which `createChannel` asks the request layer to keep with `keepData`.
  it('gives the limit with the refusal of a channel for too many', async () => {
    const harness = new ApiHarness().refuse('too_many_users');
    // Name and type are the two properties that a new channel cannot do without; the rest may stay
    // undefined and is then not sent.
    const channel = { name: 'all', type: ChannelTypeEnum.Public };
    // The refusal arrives as the value of the call and is not thrown, so the test awaits it like
    // any other result.
    const refusal = await harness.result(harness.inject(ManageService).createChannel(3, channel));
    expect(refusal).toMatchObject({ shortMessage: 'too_many_users', data: {} });
  });

  // Share and files are both required parts of the answer. A link whose answer has one without the
  // other must end as an error, so that a caller never holds details with `sharedFiles` undefined.
  it('finds a public link only with its files', async () => {
    const path = '/manage/get_sharelink_details';
    const share = { id: 1, url: 'https://x.test/s/k' };
    // Two answers for the same path are handed out in the order given: first the one without
    // `share_files`, then the complete one. The expectations below depend on that order.
    const harness = new ApiHarness().answer(path, { share }, { share, share_files: [{ id: 8 }] });
    const manage = harness.inject(ManageService);
    // The share alone is there, so `required` fails on the files and the call yields an
    // `ApiError`.
    expect(await harness.result(manage.getShareLinkDetails('l'))).toBeInstanceOf(ApiError);
    // The same call again, now with both parts. The server's `share_files` comes out as
    // `sharedFiles`.
    expect(await harness.result(manage.getShareLinkDetails('l'))).toMatchObject({
      share: { id: 1 },
      sharedFiles: [{ id: 8 }],
    });
  });

  // Attributes, tags and group names may look like numbers, and the server may then send them as
  // numbers. They are compared with cells of a list, which are texts, so the reader has to turn
  // them into texts: 12 and '12' would otherwise count as different.
  it('reads what is stored of a person as the texts that a list holds', async () => {
    // Each field is off in its own way: the user id is a text and must become the number 5, the
    // last name is null and must become an empty text, and the tag is a number and must become
    // '7'.
    const sent = { hash: 'ZUL/7', user_id: '5', first_name: 'Ada', last_name: null, tag: 7 };
    // The same holds one level down, for the group name 2027 and the attribute value 12.
    const update = [{ ...sent, groups: [{ id: 1, name: 2027 }], attributes: [{ name: 'Room', value: 12 }] }];
    // Only `update` is in the answer; `create`, `conflict` and `delete` are absent, and the answer
    // is still read and not refused.
    const harness = new ApiHarness().answer('/manage/match_users', { success: true, matches: { update } });
    // No rows are needed here, since the scripted answer does not depend on what was sent.
    const matches = await harness.result(harness.inject(ManageService).matchUsers({}, 3, 'tag'));
    expect(matches).toMatchObject({
      update: [
        {
          user_id: 5,
          last_name: '',
          tag: '7',
          groups: [{ name: '2027' }],
          attributes: [{ name: 'Room', value: '12' }],
        },
      ],
    });
  });

  // Progress is judged by comparing the two counts, which works on numbers but not on texts: '6'
  // sorts after '50', while 6 is less than 50.
  it('counts an import that is told in texts', async () => {
    const harness = new ApiHarness().answer('/manage/import_status', {
      import_status: { created: '6', queued: '50' },
    });
    // `toEqual` is strict about the type, so '6' would not pass for 6.
    expect(await harness.result(harness.inject(ManageService).importStatus('t'))).toEqual({
      created: 6,
      queued: 50,
    });
  });

  // Two readers that complete what the server sends: one turns an object into a list, the other
  // adds the id that the answer lacks.
  it('reads servers from an object, and the texts of the tool asked for', async () => {
    // The keys are written 9 before 2 on purpose of the order check: JavaScript walks through
    // integer-like keys in ascending order, so the list begins with 2 however the object was
    // written.
    const harness = new ApiHarness()
      .answer('/manage/list_federation_servers', { federation_servers: { 9: { id: 9 }, 2: { id: 2 } } })
      .answer('/manage/get_marketplace_module_texts', { texts: { enable_hint: 'Hint' } });
    const manage = harness.inject(ManageService);
    expect(await harness.result(manage.listFederationServers(3))).toMatchObject([{ id: 2 }, { id: 9 }]);
    // The answer has no id at all; the 6 is the module id of the call.
    expect(await harness.result(manage.getMarketplaceToolTexts(3, 6, 'en'))).toMatchObject({
      id: 6,
      enableHint: 'Hint',
    });
  });
});
