/*
 * Pins down what the account calls send and how they read the answers. The table gives each call
 * its path and the form it must produce. The tests after it prepare answers for a path, which are
 * used up in the order given, so the order of the calls within a test matters. The last test does
 * the same for the password check of SecurityService.
 */
import { SearchFilter } from '@core/models/people/user-search';
import { SortingEnum } from '@core/models/sorting';
import { ApiError } from '@core/request/api-error';
import { SecurityService } from '@crypto/security.service';
import { AccountService } from './account.service';
import { ApiHarness, testCalls } from '../testing/api-harness';
import { chatFakes } from '../testing/chat-fakes';

// Expected forms hold text only: false goes out as 'false', 7 as '7' and an empty list as '[]'. A
// null argument leaves its field out, so statistics(null) expects an empty form. A row's name is
// free text, which lets statistics have two rows.
testCalls(AccountService, {
  changeStatus: [(s) => s.changeStatus('busy'), '/account/change_status', { status: 'busy' }],
  changeEmail: [(s) => s.changeEmail('a@b.test'), '/account/change_email', { email: 'a@b.test' }],
  resendVerificationEmail: [
    (s) => s.resendVerificationEmail('a@b.test'),
    '/register/resend_validation_email',
    { email: 'a@b.test' },
  ],
  changePassword: [
    (s) => s.changePassword('new', 'old'),
    '/account/change_password',
    { new_password: 'new', old_password: 'old' },
  ],
  toggleEmailNotification: [(s) => s.toggleEmailNotification(), '/account/toggle_notifications', {}],
  toggleOnlineStatus: [
    (s) => s.toggleOnlineStatus(false),
    '/account/toggle_online_status',
    { status: 'false' },
  ],
  toggleDeviceNotifications: [
    (s) => s.toggleDeviceNotifications(true),
    '/account/toggle_device_notifications',
    { status: 'true' },
  ],
  toggleReadStatus: [(s) => s.toggleReadStatus(true), '/account/toggle_read_status', { status: 'true' }],
  toggleAllowsVoipCalls: [
    (s) => s.toggleAllowsVoipCalls(false),
    '/account/toggle_allows_voip_calls',
    { status: 'false' },
  ],
  toggleEnterIsNewline: [
    (s) => s.toggleEnterIsNewline(true),
    '/account/toggle_enter_is_newline',
    { status: 'true' },
  ],
  setUserDisplay: [
    (s) => s.setUserDisplay(SortingEnum.Lastfirst),
    '/account/set_user_display',
    { user_display: 'lastfirst' },
  ],
  setUserSorting: [
    (s) => s.setUserSorting(SortingEnum.Firstlast),
    '/account/set_user_sorting',
    { user_sorting: 'firstlast' },
  ],
  setSearchFilter: [
    (s) => s.setSearchFilter(7, SearchFilter.ContactList, []),
    '/account/set_search_filter',
    { company_id: '7', name: 'contacts', filter: '[]' },
  ],
  storeProfileImage: [
    (s) => s.storeProfileImage('aGk='),
    '/account/store_profile_image',
    { imgBase64: 'aGk=' },
  ],
  resetProfileImage: [(s) => s.resetProfileImage(), '/account/reset_profile_image', {}],
  status: [(s) => s.status(), '/account/settings', {}],
  info: [(s) => s.info(), '/users/me', { withkey: 'false' }],
  'statistics of one organisation': [(s) => s.statistics(7), '/manage/accounts', { company_id: '7' }],
  'statistics of all': [(s) => s.statistics(null), '/manage/accounts', {}],
  getDevices: [(s) => s.getDevices(), '/account/list_active_devices', {}],
  removeDevice: [(s) => s.removeDevice('d2'), '/account/deactivate_device', { device_to_remove: 'd2' }],
  delete: [(s) => s.delete(), '/account/delete', {}],
});

it('believes a change only when the server says that it was made', async () => {
  // Three answers for three changes of status: one without "success", one complete, and one that
  // succeeds with no status.
  const harness = new ApiHarness()
    .answer(
      '/account/change_status',
      { status: { id: 4, name: 'busy' } },
      { success: 1, status: { id: 4, name: 'busy', notifications: '0' } },
      { success: 1, status: null },
    )
    .answer('/account/delete', { success: false }, { success: true })
    .answer('/users/me', { user: {} });
  const account = harness.inject(AccountService);
  // The status in this answer looks right, but without "success" it must not reach the caller.
  expect(await harness.result(account.changeStatus('busy'))).toBeInstanceOf(ApiError);
  // The server's '0' has to become a real false; as text it would count as true in a condition.
  expect(await harness.result(account.changeStatus('busy'))).toEqual({
    id: 4,
    name: 'busy',
    notifications: false,
  });
  // A null status together with "success" is a valid result and must stay distinct from an error.
  expect(await harness.result(account.changeStatus(''))).toBeNull();
  expect(await harness.result(account.delete())).toBeInstanceOf(ApiError);
  expect(await harness.result(account.delete())).toBe(true);
  // The answer holds a user without an id, which ownUser refuses.
  expect(await harness.result(account.info())).toBeInstanceOf(ApiError);
});

// A null password from the server must give a plain false, neither a match nor an error.
it('takes no password for that of an account without one', async () => {
  const harness = new ApiHarness(chatFakes()).answer('/security/get_password', { password: null });
  expect(await harness.inject(SecurityService).isAccountPassword('Quiet-Lighthouse-42')).toBe(false);
});
