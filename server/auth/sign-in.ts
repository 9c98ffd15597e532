import { compare, hashSync } from 'bcryptjs';
import { countWrongGuess, mustRest } from '../kernel/guesses';
import { networkOf } from '../kernel/network';
import { refuse } from '../kernel/refusal';
import { addNotification } from '../notifications/tables';
import { deviceView, ownView, type Viewer } from '../people/views';
import { randomToken } from '../people/create';
import { unixNow } from '../kernel/clock';
import type { OpenCall } from '../kernel/path';
import { hashOf } from '../kernel/session';
import type { DeviceRecord, UserRecord } from '../people/tables';
import type { State } from '../kernel/state';
import { endKeyRequest } from './key-transfer';
import { totpStepOf } from './totp';
import type { Push } from '../kernel/push';
import { companiesOf, currentMemberships, permissionsOf } from '../company/tables';
import { removeMxDevices } from '../device-keys/devices';

type User = Readonly<UserRecord>;
type KeyKeeper = Pick<OpenCall, 'state' | 'keys'>;
type Visit = Pick<OpenCall, 'state' | 'ipAddress'>;

/** Compared when there is no such account, so that the time taken does not tell. */
const NOBODY = hashSync(randomToken(), 10);

/** Each network has a count of its own, so that no stranger can lock the owner out. */
const guesserOf = ({ id }: User, ipAddress: string): string => `${id} ${networkOf(ipAddress)}`;

/** Whoever gets as far as the second factor knows the password, so there is one count for all networks. */
const codeGuesserOf = ({ id }: User): string => String(id);

function requireRested(state: State, guesser: string | undefined): void {
  if (mustRest(state.signInFailures, guesser))
    refuse('account_locked', 'Too many attempts. Try again later.');
}

/** Whether this is the account's password. After too many wrong ones it rests a while. */
export async function isPasswordOf(
  { state, ipAddress }: Visit,
  user: User | undefined,
  password: string,
): Promise<boolean> {
  const hash = user?.password || NOBODY;
  // A password that is reset during the comparison must not open one more session.
  const isRight = (await compare(password, hash)) && hash === state.users.get(user?.id)?.password;
  const guesser = user && guesserOf(user, ipAddress);
  requireRested(state, guesser);
  if (guesser && !isRight) countWrongGuess(state.signInFailures, guesser);
  return isRight;
}

/** The account that this address and password open, or a refusal. */
export async function checkPassword(visit: Visit, email: string, password: string): Promise<User> {
  const user = visit.state.usersByEmail.first(email.trim().toLowerCase());
  if (!(await isPasswordOf(visit, user, password)) || !user)
    return refuse('invalid_credentials', 'The address or the password is wrong');
  if (!user.active || user.deactivated) refuse('account_inactive', 'This account is not active');
  return user;
}

/** Forgets wrong guesses once the owner has proved who they are. */
export function forgetGuesses({ state, ipAddress }: Visit, user: User): void {
  for (const guesser of [guesserOf(user, ipAddress), codeGuesserOf(user)])
    state.signInFailures.delete(guesser);
}

/** The time step of the code that the user's authenticator app shows, or a refusal. */
export function checkCode({ state, keys }: KeyKeeper, user: User, code: string, refusal: string): number {
  requireRested(state, codeGuesserOf(user));
  const secret = user.totp && keys.unseal(user.totp.sealed_secret);
  return (secret && totpStepOf(secret, code, unixNow())) || refuseCode(state, user, refusal);
}

function refuseCode(state: State, user: User, refusal: string): never {
  countWrongGuess(state.signInFailures, codeGuesserOf(user));
  return refuse(refusal, 'This code is not valid');
}

/** Checks the second factor: a code of the authenticator app, or a recovery code. Each is then used up. */
export function checkSecondFactor(call: KeyKeeper, user: User, code?: string, recoveryCode?: string): void {
  const { state } = call;
  const { totp } = user;
  if (!totp?.verified) return;
  if (recoveryCode) {
    requireRested(state, codeGuesserOf(user));
    const hash = hashOf(recoveryCode.trim());
    if (!totp.recovery.includes(hash)) refuseCode(state, user, 'totp_recoverycode_invalid');
    state.users.update(user, {
      totp: { ...totp, recovery: totp.recovery.filter((other) => other !== hash) },
    });
  } else if (!code) {
    refuse('totp_token_required', 'A code of the authenticator app is needed');
  } else {
    const last_step = checkCode(call, user, code, 'totp_validation_failed');
    if (last_step <= (totp.last_step ?? 0)) refuseCode(state, user, 'totp_validation_failed');
    state.users.update(user, { totp: { ...totp, last_step } });
  }
}

export const isDesktop = (appName: string): boolean => appName.includes('-desktop-');

/** What the user's organisations ask of whoever signs in. */
export function checkAccess(state: State, user: Readonly<UserRecord>, appName: string): void {
  const memberships = currentMemberships(state, user.id);
  if (!memberships.length) refuse('no_valid_company_memberships', 'No membership is valid any more');
  const settings = memberships.map(({ company_id }) => state.companies.get(company_id)!.settings);
  if (!user.email_validated && settings.some(({ email_validation }) => email_validation === 'required')) {
    refuse('email_not_validated', 'The e-mail address is not confirmed yet');
  }
  const restriction = isDesktop(appName) ? 'restriction_login_desktop' : 'restriction_login_web';
  if (memberships.every(({ company_id }) => permissionsOf(state, user.id, company_id).has(restriction))) {
    refuse('invalid_device_type', 'This kind of client may not sign in');
  }
  if (!user.totp?.verified && settings.some(({ auth_enforce_totp }) => auth_enforce_totp)) {
    refuse('totp_enforced_but_not_setup', 'A second factor must be set up first');
  }
}

export type NewDevice = Pick<DeviceRecord, 'device_id' | 'app_name' | 'ip_address'> & Partial<DeviceRecord>;

/** Colleagues learn each other's device ids: signing in with a foreign one would end its session. */
export function checkNewDevice(state: State, deviceId: string): void {
  if (deviceId.length < 16) refuse('invalid_parameters', 'The device id is too short');
  if (state.devicesById.first(deviceId)) refuse('invalid_parameters', 'This device id is taken');
}

/** A mail, another device or an identity provider must not get round a second factor. */
export const mayGoWithoutPassword = (user: Readonly<UserRecord>): boolean =>
  !!user.active && !user.deactivated && !user.deleted && !user.totp?.verified;

/** The account for which somebody else has vouched, if it may sign in on this device; or a refusal. */
export function checkPasswordless(
  state: State,
  userId: number | undefined,
  device: NewDevice,
): Readonly<UserRecord> {
  const user = state.users.get(userId);
  if (!user || !mayGoWithoutPassword(user))
    return refuse('no_permission', 'This account cannot sign in this way');
  checkNewDevice(state, device.device_id);
  checkAccess(state, user, device.app_name);
  return user;
}

/** Where every way to sign in ends: opens the session and tells the user's other devices. */
export function admitDevice(call: Viewer, user: Readonly<UserRecord>, newDevice: NewDevice) {
  const { state, push } = call;
  push.forget(newDevice.device_id);
  const { clientKey, device } = openSession(state, user, { ...newDevice, is_new: true });
  addNotification(state, user.id, 'new_device', device.id);
  push.notifyOtherDevices({ user, device }, 'new_login', deviceView(call, device));
  return { client_key: clientKey, userinfo: ownView(call, user) };
}

/** What a device asks for until it has the user's keys. The one that could hand them over must still be there. */
const BEFORE_USE = /^\/(auth|account|security|users\/me)(\/|$)/;

/** An organisation may limit how many devices are active at once. When a further one is used, others make room. */
export function noteUse(call: Pick<Viewer, 'state' | 'push'>, path: string, device: Readonly<DeviceRecord>) {
  if (!device.is_new || BEFORE_USE.test(path)) return;
  // Those that make room could not hear of it afterwards.
  endKeyRequest(call, device.user_id, device.device_id);
  endSurplusSessions(call, call.state.devices.update(device, { is_new: false }));
}

/** Those unused for longest go first. */
function endSurplusSessions(
  { state, push }: Pick<Viewer, 'state' | 'push'>,
  newest: Readonly<DeviceRecord>,
): void {
  const limits = companiesOf(state, newest.user_id).map(
    ({ settings }) => Number(settings['client_count']) || Infinity,
  );
  const others = state.devicesByUser
    .get(newest.user_id)
    .filter(({ id }) => id !== newest.id)
    .sort((a, b) => b.last_request - a.last_request || b.id - a.id);
  for (const device of others.slice(Math.min(...limits) - 1)) endSession(state, push, device);
}

/** Ends a device's session. */
export function endSession(state: State, push: Push, device: Readonly<DeviceRecord>): void {
  // A client that still runs there asks for its organisations then, and learns from the answer that it is signed out.
  push.notifyDevice(device.device_id, 'object_change', {
    event: 'changed',
    type: 'company_membership',
    object: {},
    time: unixNow(),
  });
  push.forget(device.device_id);
  removeMxDevices({ state, push }, device.user_id, device.device_id);
  if (state.keyLocks.get(device.user_id)?.device_id === device.device_id)
    state.keyLocks.delete(device.user_id);
  state.devices.delete(device.id);
}

/** Opens a session for a device. The client key leaves the server once and is kept only as a hash. */
export function openSession(state: State, user: Readonly<UserRecord>, device: NewDevice) {
  const now = unixNow();
  const clientKey = randomToken(64);
  for (const former of state.devicesById.get(device.device_id)) state.devices.delete(former.id);
  forgetGuesses({ state, ipAddress: device.ip_address }, user);
  state.users.update(user, { last_login: now });
  const record = state.devices.add({
    mx_device_id: '',
    last_login: now,
    last_request: now,
    encryption: true,
    callable: true,
    key_transfer_support: false,
    ...device,
    user_id: user.id,
    client_key_hash: hashOf(clientKey),
  });
  return { clientKey, device: record };
}
