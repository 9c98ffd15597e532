/*
 * Answers the calls by which users manage their own account: settings, status, address, password,
 * picture, devices and deletion. Loading the module registers the paths. A handler first checks
 * what the user's companies allow, then changes the state, and mostly ends in changeSettings or
 * updateUser, which also tell the user's other devices.
 */
import type { UserSettingsJson } from '../../client/base/protocol/people';
import type { ObjectChange } from '../../client/base/protocol/push-events';
import { leaveCompany } from '../chats/membership';
import { boolean, integer, jsonIntegers, oneOf, picture, shortText, text } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { askForAddress } from '../auth/addresses';
import { refuse } from '../kernel/refusal';
import { endAllSessions, replacePassword } from '../auth/end-logins';
import { hashNewPassword } from '../auth/passwords';
import { deleteFile } from '../files/delete-file';
import { spaceOf } from '../files/tables';
import { drawRandomPattern } from '../pictures/pattern';
import { deletePicture, storeDrawing, storePicture } from '../pictures/pictures';
import { requireOtherManager } from '../people/authority';
import { announceArrival, announcePresence } from '../people/presence';
import { requireDomain } from '../company/access';
import { companiesOf, isAllowedBySome } from '../company/tables';
import { unixNow } from '../kernel/clock';
import type { UserRecord } from '../people/tables';
import { deviceView, ownView } from '../people/views';
import { endSession, isPasswordOf } from '../auth/sign-in';

path('/account/settings', {}, ({ user }) => ({ settings: user.settings }));

// A name that one of the user's companies suggests brings that company's status with it, and any
// other becomes a status of its own with the id 0. An empty name clears the stored status.
path('/account/change_status', { status: shortText }, (call, { status: name }) => {
  const suggested = companiesOf(call.state, call.user.id).flatMap(({ statuses }) => statuses);
  const status = suggested.find((candidate) => candidate.name === name) ?? {
    id: 0,
    name,
    notifications: '1' as const,
  };
  updateUser(call, { status: name ? status : null });
  return { success: true, status };
});

path('/account/change_email', { email: text }, (call, { email }) => {
  const address = email.trim().toLowerCase();
  if (companiesOf(call.state, call.user.id).some(({ settings }) => !settings['may_change_email'])) {
    refuse('no_permission', 'Your organisation does not let you change your address');
  }
  if (!/^[^\s@]+@[^\s@]+$/.test(address)) refuse('invalid_email', 'This is not an e-mail address');
  for (const company of companiesOf(call.state, call.user.id)) requireDomain(company, address);
  askForAddress(call, address);
  // The client counts only a text as success.
  return { success: address };
});

path('/account/change_password', { new_password: text, old_password: text }, async (call, form) => {
  const companies = companiesOf(call.state, call.user.id);
  if (companies.some(({ settings }) => !settings['may_change_password'])) {
    refuse('no_permission', 'Your organisation does not let you change your password');
  }
  // Checking and hashing both wait, and another request can replace the password meanwhile. The
  // former value is kept to notice that. The new password is hashed only if the old one was right.
  const former = call.user.password;
  const isRight = await isPasswordOf(call, call.user, form.old_password);
  const password = isRight && (await hashNewPassword(form.new_password, companies));
  // Of a reset at the same time, the new password stays.
  if (!password || call.user.password !== former)
    return refuse('old_password_incorrect', 'The current password is wrong');
  replacePassword(call, call.user, password);
  return { success: true };
});

/** Switches of the settings pages: each sends the state that the user wants. */
const SWITCHES: Record<string, keyof UserSettingsJson> = {
  toggle_read_status: 'read_status',
  toggle_enter_is_newline: 'enter_is_newline',
};
for (const [name, setting] of Object.entries(SWITCHES)) {
  path(`/account/${name}`, { status: boolean }, (call, { status }) =>
    changeSettings(call, { [setting]: status }),
  );
}

// Only switching off can be refused: a company that requires the notifications still lets them be
// switched on.
path('/account/toggle_device_notifications', { status: boolean }, (call, { status }) => {
  if (
    !status &&
    companiesOf(call.state, call.user.id).some(({ settings }) => settings['force_device_notifications'])
  )
    refuse('no_permission', 'Your organisation requires these notifications');
  return changeSettings(call, { device_notifications: status });
});

// Takes no wanted state but turns the stored one round, so the same call sent twice changes
// nothing in the end.
path('/account/toggle_notifications', {}, (call) =>
  changeSettings(call, { notifications: !call.user.settings.notifications }),
);

path('/account/toggle_online_status', { status: boolean }, (call, { status }) => {
  // Colleagues are told of the last moment at which they may know.
  if (!status) announcePresence(call.state, call.push, call.user.id, false);
  const answer = changeSettings(call, { online_status: status });
  // The arrival is announced only after the setting is stored, the reverse of the order for going
  // offline.
  if (status) announceArrival(call, call.user.id);
  return answer;
});

// This is a field of the user record and not one of the settings, so the other devices get the
// user's whole view.
path('/account/toggle_allows_voip_calls', { status: boolean }, (call, { status }) => {
  updateUser(call, { allows_voip_calls: status });
  return { success: true };
});

const nameOrder = oneOf('firstlast', 'lastfirst');
// The field has the same name as the setting, so the checked form can be passed on as the change
// itself.
path('/account/set_user_display', { user_display: nameOrder }, changeSettings);
path('/account/set_user_sorting', { user_sorting: nameOrder }, changeSettings);

path(
  '/account/set_search_filter',
  { company_id: integer, name: shortText, filter: jsonIntegers },
  (call, form) => {
    const { search_filter } = call.user.settings;
    // Filters are kept by company and then by name. Storing "a" for company 7 replaces only that
    // entry and keeps its other names and the other companies. A company without filters yet
    // starts from an empty object.
    const company = { ...search_filter[form.company_id], [form.name]: form.filter };
    return changeSettings(call, { search_filter: { ...search_filter, [form.company_id]: company } });
  },
);

path('/account/store_profile_image', { imgBase64: picture }, (call, { imgBase64 }) => {
  // The old picture is remembered before the update and deleted last. If the new one can't be
  // stored, the user still has the old one.
  const former = call.user.image;
  updateUser(call, { image: storePicture(call.state, imgBase64) });
  deletePicture(call.state, former);
  return { user: ownView(call, call.user) };
});

path('/account/reset_profile_image', {}, (call) => {
  const former = call.user.image;
  updateUser(call, { image: storeDrawing(call.state, drawRandomPattern()) });
  deletePicture(call.state, former);
  return { user: ownView(call, call.user) };
});

path('/account/list_active_devices', {}, (call) => ({
  devices: call.state.devicesByUser.get(call.user.id).map((device) => deviceView(call, device)),
}));

path(
  '/account/deactivate_device',
  { device_to_remove: text },
  ({ state, push, user }, { device_to_remove }) => {
    if (!isAllowedBySome(state, user.id, 'device_login_management'))
      refuse('no_permission', 'Your organisation does not let you manage your devices');
    // Searches only the user's own devices, so the id of somebody else's device is answered like
    // an unknown one.
    const device = state.devicesByUser.get(user.id).find(({ device_id }) => device_id === device_to_remove);
    endSession(state, push, device ?? refuse('device_not_found', 'There is no such device'));
    return { success: true };
  },
);

path('/account/delete', {}, (call) => {
  const { state, user } = call;
  const companies = companiesOf(call.state, call.user.id);
  if (companies.some(({ settings }) => !settings['self_deletion'])) {
    refuse('no_permission', 'Your organisation does not let you delete your account');
  }
  // Runs for each company before anything is changed, so that a refusal leaves the account whole.
  for (const { id } of companies) requireOtherManager(call, id);
  // This device signs out by itself, and needs no notice that its session has ended.
  call.push.forget(call.device.device_id);
  endAllSessions(call, user);
  for (const membership of state.membershipsByUser.get(user.id)) leaveCompany(call, membership);
  // The public keys stay: others check with them what they signed.
  for (const pair of state.keyPairsByUser.get(user.id)) state.keyPairs.update(pair, { private_key: '' });
  state.masterKeys.delete(user.id);
  // What was sent to others stays with them, as after any other departure.
  const space = spaceOf('personal', user.id);
  // Only the personal space is emptied, first its files and then its folders.
  for (const file of state.filesBySpace.get(space)) deleteFile(call, file);
  for (const { id } of state.foldersBySpace.get(space)) state.folders.delete(id);
  deletePicture(state, user.image);
  // The record is marked and not removed, so what refers to the user's id still finds it.
  state.users.update(user, { deleted: unixNow(), image: '', status: null, totp: null });
  return { success: true };
});

/**
 * Merges the changes into the stored settings and sends the other devices the whole result. Its
 * return value serves directly as the answer of the paths.
 */
function changeSettings(call: Call, changes: Partial<UserSettingsJson>): { success: true } {
  const settings = { ...call.user.settings, ...changes };
  call.state.users.update(call.user, { settings });
  tellOtherDevices(call, 'settings_changed', settings);
  return { success: true };
}

/**
 * The view is made after the update, so the other devices receive the new values.
 */
function updateUser(call: Call, changes: Partial<Omit<UserRecord, 'id'>>): void {
  call.state.users.update(call.user, changes);
  tellOtherDevices(call, 'userinfo', ownView(call, call.user));
}

/**
 * The calling device is left out, as it learns the outcome from the answer to its call.
 */
function tellOtherDevices(call: Call, event: ObjectChange['event'], object: unknown): void {
  call.push.notifyOtherDevices(call, 'object_change', { event, type: 'user', object, time: unixNow() });
}
