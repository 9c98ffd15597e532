/*
 * Checks which path and form each method of the user and group services sends, and how listingAll
 * joins its pages. The tables go to testCalls, which runs every row with a normal answer, then
 * with a refusal and with a lost connection, where a single ApiError must come out. The last block
 * drives the harness directly, because paging depends on a sequence of different answers.
 */
import { ApiError } from '@core/request/api-error';
import { GroupsService } from './groups.service';
import { ApiHarness, testCalls } from '../testing/api-harness';
import { UsersService } from './users.service';

/**
 * The extra 900 milliseconds show that times are cut to whole seconds: 1700000000.9 must be sent
 * as 1700000000, while rounding would give 1700000001.
 */
const expiry = new Date(1_700_000_000_900);

// Fields are compared as ordered lists, so moving a field in the service breaks its row. Options
// that are not given must be missing from the form, whereas an empty list is sent as '[]' and a
// null sorting as 'null'. The key flag is reversed on its way: withKey false becomes key_hashes
// 'true'. In editUser the e and its separate accent must arrive as one character. The first run
// looks only at what was sent, so a reader that misses its data in the empty payload does not fail
// the row.
testCalls(UsersService, {
  info: [(s) => s.info(5, true), '/users/info', { user_id: '5', withkey: 'true' }],
  'info without flag': [(s) => s.info(5), '/users/info', { user_id: '5' }],
  infos: [(s) => s.infos([5, 6]), '/users/infos', { user_ids: '[5,6]', withkey: 'false' }],
  listing: [
    (s) => s.listing(3),
    '/users/listing',
    { company: '3', limit: '1000', key_hashes: 'false', sorting: '["first_name_asc","last_name_asc"]' },
  ],
  'listing with everything': [
    (s) =>
      s.listing(3, {
        limit: 40,
        offset: 0,
        withKey: false,
        search: 'a+b',
        sorting: null,
        excludeUserIds: [],
        groupIds: [2],
        fields: ['id'],
        status: ['active'],
      }),
    '/users/listing',
    {
      company: '3',
      limit: '40',
      offset: '0',
      key_hashes: 'true',
      search: 'a+b',
      sorting: 'null',
      exclude_user_ids: '[]',
      group_ids: '[2]',
      fields: '["id"]',
      status: '["active"]',
    },
  ],
  listingAll: [
    (s) => s.listingAll(3),
    '/users/listing',
    { company: '3', limit: '100', offset: '0', key_hashes: 'false' },
  ],
  grouped: [(s) => s.grouped(3), '/users/grouped', { company: '3', type: 'all' }],
  listOnlineUsers: [(s) => s.listOnlineUsers([5]), '/users/list_online_users', { user_ids: '[5]' }],
  listUsersAttributes: [(s) => s.listUsersAttributes(5), '/users/list_user_attributes', { user_id: '5' }],
  availableRoles: [(s) => s.availableRoles(3), '/users/available_roles', { company_id: '3' }],
  createRegisterLink: [
    (s) => s.createRegisterLink({ companyId: 3, roleId: 2, expiry, count: 10 }),
    '/users/create_register_link',
    { company_id: '3', role_id: '2', expiry: '1700000000', count: '10' },
  ],
  'createRegisterLink with an end of membership': [
    (s) => s.createRegisterLink({ companyId: 3, roleId: 2, expiry, count: 10, membershipExpiry: expiry }),
    '/users/create_register_link',
    {
      company_id: '3',
      role_id: '2',
      expiry: '1700000000',
      count: '10',
      company_membership_expiry: '1700000000',
    },
  ],
  listRegisterLink: [(s) => s.listRegisterLink(3), '/users/list_register_link', { company_id: '3' }],
  deleteRegisterLink: [
    (s) => s.deleteRegisterLink(3, 9),
    '/users/delete_register_link',
    { company_id: '3', link_id: '9' },
  ],
  listRegisterLinkUsers: [
    (s) => s.listRegisterLinkUsers(3, 9, 'tok'),
    '/users/list_register_link_users',
    { company_id: '3', invite_link_id: '9', invite_link_token: 'tok' },
  ],
  getUserDevices: [
    (s) => s.getUserDevices(3, 5),
    '/manage/list_devices_by_users',
    { company_id: '3', user_id: '5' },
  ],
  removeUserDevice: [
    (s) => s.removeUserDevice(3, 5, 'dev'),
    '/manage/remove_device',
    { company_id: '3', user_id: '5', deviceID: 'dev' },
  ],
  removeAllDevices: [
    (s) => s.removeAllDevices(3, 5),
    '/manage/remove_all_devices_by_user',
    { company_id: '3', user_id: '5' },
  ],
  create: [
    (s) =>
      s.create({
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
      company_id: '3',
      administrator: 'false',
      read_only: 'true',
      roles: '[2]',
    },
  ],
  editUser: [
    (s) => s.editUser('Jose\u0301', 'Berg', [2], 5, 3),
    '/manage/edit_user',
    { first_name: 'José', last_name: 'Berg', user_id: '5', company_id: '3', roles: '[2]' },
  ],
  promote: [(s) => s.promote(3, 5), '/manage/promote_user', { company_id: '3', user_id: '5' }],
  demote: [(s) => s.demote(3, 5), '/manage/demote_user', { company_id: '3', user_id: '5' }],
  setReadOnly: [
    (s) => s.setReadOnly(3, 5, true),
    '/manage/set_read_only',
    { company_id: '3', user_id: '5', read_only: 'true' },
  ],
  promoteToAdmin: [(s) => s.promoteToAdmin(5), '/manage/promote_to_server_admin', { user_id: '5' }],
  demoteToAdmin: [(s) => s.demoteToAdmin(5), '/manage/demote_from_server_admin', { user_id: '5' }],
  deleteFromCompany: [
    (s) => s.deleteFromCompany(3, 5),
    '/manage/delete_user',
    { company_id: '3', user_id: '5' },
  ],
});

// The two methods treat a missing search differently: listMembers sends it empty, listing leaves
// the field out.
testCalls(GroupsService, {
  listMembers: [
    (s) => s.listMembers(4),
    '/groups/list_members',
    { group_id: '4', limit: '30', offset: '0', search: '', sorting: '["first_name_asc"]' },
  ],
  listing: [(s) => s.listing(3), '/groups/get_company_groups', { company: '3', sorting: 'name_asc' }],
});

describe('listingAll', () => {
  // Ids start at 1 on every page, so the pages of a test repeat the same users.
  const users = (count: number) => ({ users: Array.from({ length: count }, (_, id) => ({ id: id + 1 })) });

  it('goes on until a page is not full', async () => {
    // Two full pages of 100 each call for another one, and the empty third page ends the loop.
    const harness = new ApiHarness().answer('/users/listing', users(100), users(100), users(0));
    // The result has 200 entries although the ids repeat, so pages are joined without removing
    // duplicates.
    expect(await harness.result(harness.inject(UsersService).listingAll(3))).toHaveLength(200);
    // The offset grows by the page size, and the pages are asked for in this order.
    expect(harness.sent.map(({ form }) => form['offset'])).toEqual(['0', '100', '200']);
  });

  it('never passes off half a list as the whole', async () => {
    // The second answer has a payload without a users list. That must count as a failure and not
    // as an empty last page, and the 100 users already fetched are given up.
    const harness = new ApiHarness().answer('/users/listing', users(100), {});
    expect(await harness.result(harness.inject(UsersService).listingAll(3))).toBeInstanceOf(ApiError);
  });
});
