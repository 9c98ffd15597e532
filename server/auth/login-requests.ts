/*
 * Lets a new device sign in without a password once a signed-in device, or the link in a mail,
 * approves it. A request is stored under the asking device's id and found by its secret when
 * somebody answers. It starts open and is then accepted, denied or withdrawn; settling leaves it
 * in the table. Messages for the asking device go over its socket, or wait in the request until it
 * announces itself with preauth.
 */
import type { AuthRequestJson, DeviceAuthRequestJson } from '../../client/base/protocol/people';
import type { PushEvent } from '../../client/base/protocol/push-events';
import { unixNow } from '../kernel/clock';
import { oneOf, optional, shortText, text } from '../kernel/fields';
import { openPath, path } from '../kernel/path';
import { openPushEvent, type Push, pushEvent } from '../kernel/push';
import { Refusal, refuse } from '../kernel/refusal';
import { findSession } from '../kernel/session';
import type { State } from '../kernel/state';
import { sendMail } from '../mails/send-mail';
import { randomToken } from '../people/create';
import { readerOf } from './addresses';
import { admitDevice, checkNewDevice, checkPasswordless, mayGoWithoutPassword } from './sign-in';
import { type LoginRequest, REQUEST_SECONDS } from './tables';

const PAUSE_SECONDS = 30;
const MAX_KEY_LENGTH = 4000;
const MAX_UNDELIVERED = 4;
const VERDICT: PushEvent = 'auth_request_verified';

openPath(
  '/auth/request',
  {
    device_id: shortText,
    app_name: shortText,
    auth_type: oneOf('device', 'email', 'qrcode'),
    email: optional(shortText),
    devicePublicKey: optional(text),
  },
  ({ state, push, ipAddress, mail }, form): AuthRequestJson => {
    const { device_id, app_name, auth_type: type, devicePublicKey: publicKey = '' } = form;
    const email = type === 'qrcode' ? '' : (form.email ?? '').trim().toLowerCase();
    if (type !== 'qrcode' && !email) refuse('missing_values', 'An e-mail address is needed');
    if (type !== 'email' && !publicKey) refuse('missing_values', 'A public key is needed');
    if (publicKey.length > MAX_KEY_LENGTH) refuse('invalid_parameters', 'The public key is too long');
    checkNewDevice(state, device_id);
    if (state.loginRequests.get(device_id)) refuse('invalid_parameters', 'This device has asked already');

    // A pause counts for kind, sender and address together. A device request at 1000 blocks its
    // like until 1030, but not a mail request for the same address.
    const pauseKey = `${type} ${ipAddress} ${email}`;
    const pause = state.loginRequestPauses.get(pauseKey);
    if (pause) return { success: false, ratelimit_until: pause.expiry };
    // A QR code names no address, so its request sets no pause and its answer carries no
    // ratelimit_until.
    const pauseEnd = email ? unixNow() + PAUSE_SECONDS : undefined;
    if (pauseEnd) state.loginRequestPauses.set(pauseKey, { expiry: pauseEnd }, ipAddress);

    // The answer must not tell who has an account: any other address gets a request that nobody hears of.
    const owner = type === 'email' ? readerOf(state, email) : state.usersByEmail.first(email);
    const user = owner && mayGoWithoutPassword(owner) ? owner : undefined;
    const secret = randomToken();
    const request: LoginRequest = {
      secret,
      type,
      userId: user?.id,
      device: { device_id, app_name, ip_address: ipAddress },
      publicKey,
      status: 'open',
      undelivered: [],
      expiry: unixNow() + REQUEST_SECONDS,
    };
    state.loginRequests.set(device_id, request, ipAddress);
    request.timer = setTimeout(() => expire(state, push, request), REQUEST_SECONDS * 1000).unref();
    if (type === 'email') {
      if (user)
        sendMail({ state, push, mail }, user, 'auth_request', {
          LINK: `${push.address}/#/start/verify-authentication/${secret}`,
          APP_NAME: app_name,
          IP_ADDRESS: ipAddress,
          DATETIME: new Date().toUTCString(),
          LOCATION_IMAGE_URL: '',
        });
      // The secret stays out of this answer: /auth/verify takes it as proof for a mail request, so
      // the asking device could otherwise approve itself.
      return { success: true, ratelimit_until: pauseEnd };
    }
    if (user) push.notify([user.id], 'auth_requested', { auth_type: type, auth_secret: secret });
    return { success: true, auth_secret: secret, ratelimit_until: pauseEnd };
  },
);

path(
  '/auth/get_device_by_auth_secret',
  { auth_secret: shortText },
  ({ state, user }, { auth_secret }): DeviceAuthRequestJson => {
    const request = findOpen(state, auth_secret);
    // Merely looking at a scanned code binds it to this user, so that nobody else can answer it
    // afterwards.
    claim(request, user.id);
    return {
      device_wanting_auth: request.device,
      ip_geolocation: null,
      device_public_key: request.publicKey,
    };
  },
);

openPath(
  '/auth/verify',
  {
    client_key: optional(text),
    device_id: optional(text),
    auth_secret: shortText,
    action: oneOf('accept', 'deny'),
    encCommunicationKey: optional(text),
    publicKey: optional(text),
  },
  (call, { client_key, device_id, auth_secret, action, encCommunicationKey, publicKey }) => {
    const { state, push } = call;
    // Requests are keyed by device id, so a secret has to be searched for. This search takes
    // settled ones too, which findOpen would refuse.
    const settled = state.loginRequests.all().find(({ secret }) => secret === auth_secret);
    // The page of a mail asks again when the answer got lost. The user's devices learn it from the push connection.
    if (settled?.type === 'email' && settled.status === (action === 'accept' ? 'accepted' : 'denied'))
      return { success: true };
    const request = findOpen(state, auth_secret);
    // Only the secret of a mail proves something: the asking device knows the others itself.
    if (request.type !== 'email') claim(request, findSession(state, client_key, device_id)?.user.id);
    if (action === 'deny') {
      settle(push, request, 'denied');
      return { success: true };
    }
    // The session is made before the request counts as accepted. If that fails, the asking device
    // hears a denial, with the code of a refusal as its reason, and the approver gets the error
    // itself.
    try {
      const user = checkPasswordless(state, request.userId, request.device);
      const { client_key } = admitDevice(call, user, request.device);
      // The new client key goes to the asking device alone; the approver's answer says only that
      // it worked.
      settle(push, request, 'accepted', { client_key, publicKey, encCommunicationKey });
      return { success: true };
    } catch (error) {
      settle(push, request, 'denied', { reason: error instanceof Refusal ? error.code : undefined });
      throw error;
    }
  },
);

openPath('/auth/cancel_auth_request', { device_id: shortText }, ({ state, push }, { device_id }) => {
  const request = state.loginRequests.get(device_id);
  // A settled request is left alone, so that a verdict still waiting in it can be collected.
  if (request?.status === 'open') withdraw(state, push, request);
  return { success: true };
});

// Until it has a session, a device's id is known only to itself and to the user whom it asks.
openPushEvent('preauth', ({ state, push, socketId }, deviceId, acknowledge) => {
  const request = typeof deviceId === 'string' ? state.loginRequests.get(deviceId) : undefined;
  const isWaiting = !!request && (request.status === 'open' || request.undelivered.length > 0);
  if (typeof acknowledge === 'function') acknowledge(isWaiting);
  if (!isWaiting) return;
  request.socketId = socketId;
  // The list is emptied before the loop because tellAsker may put a message back; a loop over the
  // same list could then run on forever.
  for (const [event, payload] of request.undelivered.splice(0)) tellAsker(push, request, event, payload);
});

pushEvent('send_encrypted_data_to_device', ({ state, push, user }, message) => {
  const { device_id } = (message ?? {}) as Record<string, unknown>;
  const request = typeof device_id === 'string' ? state.loginRequests.get(device_id) : undefined;
  // Data may come before the verdict as well as after an acceptance; a denied request takes none.
  if (request?.userId === user.id && request.status !== 'denied')
    tellAsker(push, request, 'encrypted_data_from_device', message);
});

/** Nobody has answered in time: the asking device stops waiting, and the others stop asking their user. */
export function expire(state: State, push: Push, request: LoginRequest): void {
  withdraw(state, push, request);
  tellAsker(push, request, VERDICT, { action: 'cancelled', auth_secret: request.secret });
}

function withdraw(state: State, push: Push, request: LoginRequest): void {
  // The device may ask again under the same id after this. A timer left running would then delete
  // that newer request.
  clearTimeout(request.timer);
  state.loginRequests.delete(request.device.device_id);
  tellOwner(push, request, 'cancelled');
}

function findOpen(state: State, secret: string): LoginRequest {
  const request = state.loginRequests.all().find((one) => one.secret === secret && one.status === 'open');
  return request ?? refuse('device_not_found', 'No device waits under this secret');
}

/** A QR code belongs to whoever scans it first. */
function claim(request: LoginRequest, userId: number | undefined): void {
  if (request.type === 'qrcode') request.userId ??= userId;
  // A caller without a session and a request without a user are both undefined and would compare
  // equal, so a missing caller is refused first.
  if (!userId || request.userId !== userId) refuse('no_permission', 'This request is not yours to answer');
}

function settle(push: Push, request: LoginRequest, action: 'accepted' | 'denied', grant = {}): void {
  // The changed status shuts out a second answer, while the request stays in the table for
  // preauth. Only the asking device receives the grant.
  clearTimeout(request.timer);
  request.status = action;
  tellAsker(push, request, VERDICT, { action, auth_secret: request.secret, ...grant });
  tellOwner(push, request, action);
}

function tellOwner(push: Push, { userId, type, secret }: LoginRequest, action: string): void {
  if (userId && type !== 'email') push.notify([userId], VERDICT, { action, auth_secret: secret });
}

function tellAsker(push: Push, request: LoginRequest, event: PushEvent, payload: unknown): void {
  if (request.socketId && push.notifySocket(request.socketId, event, payload)) return;
  // The limit holds for other messages only. With four waiting, a fifth piece of encrypted data is
  // dropped, but a verdict is still added as the fifth.
  if (event === VERDICT || request.undelivered.length < MAX_UNDELIVERED)
    request.undelivered.push([event, payload]);
}
