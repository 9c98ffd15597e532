/*
 * Checks the calls around signing in, registering and one-time codes. Three tables compare path,
 * form and the session fields that go along. The tests below them prepare answers, refusals or a
 * lost connection for a path and check how the services tell these apart. That difference matters
 * most here, since a refusal is an answer to act on, while a lost connection leaves the outcome
 * open.
 */
import { AuthRequestType } from '@core/models/people/device-auth';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';
import { AuthService } from './auth.service';
import { MfaService } from '../account/mfa.service';
import { RegisterService, RegisterTokenType } from './register.service';
import { ApiHarness, testCalls } from '../testing/api-harness';

/**
 * The text names the session fields that a request must carry; empty means that none may go along.
 */
const outside = { session: '' };
/**
 * For calls made before there is a client key: the device is known, the user is not yet.
 */
const byDevice = { session: 'device_id' };
const withoutSession = {
  session: '',
  // Runs before the call and empties the client secret, as for somebody who is signed out. The
  // void drops the value of the assignment.
  setUp: (harness: ApiHarness) => void (harness.session.clientSecret = ''),
};
/**
 * The services add this name themselves. Calls that are given a name, such as notices('app'), send
 * that one instead.
 */
const app = { app_name: 'test client' };
const login = { email: 'a@b.test', password: 'pass' };
const passwords = { password: 'new', password_repeat: 'new' };
/**
 * The length matters: text of 10 characters is sent as a token and text of 29 as a key. The row
 * 'activate with neither' appends one letter, and with 11 characters neither field is sent.
 */
const token = 'a'.repeat(10);
const key = 'k'.repeat(29);
/**
 * Activation for an existing user sends device and client key among its own fields, so its rows
 * expect them in the form and no session beside it.
 */
const member = { user_id: '5', device_id: 'device-1', client_key: 'client-key' };

// Arguments that are null must not appear in the form. A request by e-mail therefore has no
// devicePublicKey, and one by QR code has no email.
testCalls(AuthService, {
  getOAuthLogin: [
    (s) => s.getOAuthLogin('a@b.test', 'b.test'),
    '/auth/login',
    { ...app, email: 'a@b.test', domain: 'b.test' },
    byDevice,
  ],
  getTime: [(s) => s.getTime(), '/auth/time', {}, outside],
  getClientKeyFromOAuth: [
    (s) => s.getClientKeyFromOAuth('state', 'code', 'b.test'),
    '/auth/oauth',
    { state: 'state', code: 'code', domain: 'b.test' },
    byDevice,
  ],
  authCheck: [
    (s) => s.authCheck(),
    '/auth/check',
    { ...app, encrypted: 'true', callable: 'true', key_transfer_support: 'false' },
  ],
  method: [(s) => s.method('a@b.test', null), '/auth/method', { ...app, email: 'a@b.test' }, byDevice],
  resetPassword: [(s) => s.resetPassword('a@b.test'), '/auth/reset_password', { email: 'a@b.test' }, outside],
  changePassword: [
    (s) => s.changePassword('t', 'new', 'new'),
    '/auth/change_password',
    { token: 't', ...passwords },
    outside,
  ],
  logout: [(s) => s.logout('device-0', 'key-0'), '/auth/logout', {}, { session: 'device_id client_key' }],
  notices: [(s) => s.notices('app'), '/auth/notices', { app_name: 'app' }, outside],
  getServerConfig: [(s) => s.getServerConfig(), '/auth/get_server_config', {}, outside],
  getPasswordRestrictions: [
    (s) => s.getPasswordRestrictions('t', 'a@b.test'),
    '/auth/get_password_restrictions',
    { token: 't', email: 'a@b.test' },
    outside,
  ],
  'request by e-mail': [
    (s) => s.request('device-9', 'app', AuthRequestType.Email, 'a@b.test', null),
    '/auth/request',
    { app_name: 'app', auth_type: 'email', email: 'a@b.test' },
    byDevice,
  ],
  'request by QR code': [
    (s) => s.request('device-9', 'app', AuthRequestType.QrCode, null, '{}'),
    '/auth/request',
    { app_name: 'app', auth_type: 'qrcode', devicePublicKey: '{}' },
    byDevice,
  ],
  verify: [
    (s) => s.verify('secret', 'accept', 'wrapped', 'public'),
    '/auth/verify',
    { auth_secret: 'secret', action: 'accept', encCommunicationKey: 'wrapped', publicKey: 'public' },
  ],
  'verify without a session': [
    (s) => s.verify('secret', 'deny'),
    '/auth/verify',
    { auth_secret: 'secret', action: 'deny' },
    withoutSession,
  ],
  cancel: [(s) => s.cancel(), '/auth/cancel_auth_request', {}, byDevice],
  getDeviceByAuthSecret: [
    (s) => s.getDeviceByAuthSecret('secret'),
    '/auth/get_device_by_auth_secret',
    { auth_secret: 'secret' },
  ],
});

// Some codes are passed with spaces around them, as happens when they are pasted. The expected
// forms hold them trimmed.
testCalls(RegisterService, {
  auth: [(s) => s.auth('a@b.test', 'pass'), '/register/auth', login, outside],
  'getTokenInfo of a key': [(s) => s.getTokenInfo(key), '/register/check', { key }, outside],
  'getTokenInfo of a token': [
    (s) => s.getTokenInfo(` ${token} `),
    '/register/check_register_token',
    { token },
    outside,
  ],
  isEmailValid: [(s) => s.isEmailValid('a@b.test'), '/register/check_email', { email: 'a@b.test' }, outside],
  activateLink: [
    (s) => s.activateLink(token, 'a@b.test', 'Ada', 'Berg', 'new', 'new'),
    '/register/activate',
    { token, first_name: 'Ada', last_name: 'Berg', email: 'a@b.test', ...passwords },
    outside,
  ],
  'activate with a token': [
    (s) => s.activate(token, 5, 'a@b.test', 'new', 'new'),
    '/register/activate',
    { token, email: 'a@b.test', ...passwords, ...member },
    outside,
  ],
  'activate with neither': [
    (s) => s.activate(token + 'x', 5, 'a@b.test', 'new', 'new'),
    '/register/activate',
    { email: 'a@b.test', ...passwords, ...member },
    outside,
  ],
  activateMembership: [
    (s) => s.activateMembership(`${key} `, 5),
    '/register/activate',
    { key, ...member },
    outside,
  ],
  resendValidationMail: [
    (s) => s.resendValidationMail('a@b.test'),
    '/register/resend_validation_email',
    { email: 'a@b.test' },
    outside,
  ],
});

// An empty code or recovery code is left out, not sent as empty text. manageDestroy switches the
// automatic session off and adds device and client key itself, so its row still expects both.
testCalls(MfaService, {
  init: [(s) => s.init('a@b.test', 'pass'), '/totp/init', login, outside],
  verify: [(s) => s.verify('a@b.test', 'pass', '123'), '/totp/verify', { ...login, token: '123' }, outside],
  'destroy with a code': [
    (s) => s.destroy('a@b.test', 'pass', '123', ''),
    '/totp/destroy',
    { ...login, token: '123' },
    outside,
  ],
  'destroy with a recovery code': [
    (s) => s.destroy('a@b.test', 'pass', '', 'abc'),
    '/totp/destroy',
    { ...login, recoveryCode: 'abc' },
    outside,
  ],
  manageDestroy: [
    (s) => s.manageDestroy(5, 7, 'pass', '', ''),
    '/manage/destroyTotp',
    { user_id: '5', company_id: '7', password: 'pass' },
    { session: 'device_id client_key' },
  ],
});

describe('signing in', () => {
  // What the client says it can do; authLogin sends the same three values as authCheck.
  const flags = { encrypted: 'true', callable: 'true', key_transfer_support: 'false' };

  // Covers empty text and omitted arguments alike: the first call passes two empty codes, the
  // second leaves the recovery code out. No answer is prepared, because only the forms sent are
  // compared.
  it('sends codes only when there are some', async () => {
    const harness = new ApiHarness();
    const auth = harness.inject(AuthService);
    await harness.result(auth.authLogin('a@b.test', 'pass', '', ''));
    await harness.result(auth.authLogin('a@b.test', 'pass', '123'));
    const form = { ...login, device_id: 'device-1', ...app, ...flags };
    expect(harness.sent.map((call) => call.form)).toEqual([form, { ...form, token: '123' }]);
  });

  // A refusal comes back as an ordinary result with a null client key, so that the caller can go
  // on to the next step, such as asking for a code. Only the lost connection at the end gives an
  // ApiError.
  it('tells a refusal from an answer that never came', async () => {
    const harness = new ApiHarness().answer('/auth/login', { client_key: 'key', userinfo: { id: 5 } });
    const auth = harness.inject(AuthService);
    const signIn = () => harness.result(auth.authLogin('a@b.test', 'pass'));
    expect(await signIn()).toMatchObject({ clientKey: 'key', userInfo: { id: 5 }, validated: true });
    harness.refuse('email_not_validated', '/auth/login');
    // This refusal is the one that turns "validated" off; the next one leaves it true and is told
    // by its shortMessage.
    expect(await signIn()).toMatchObject({ clientKey: null, validated: false });
    harness.refuse('totp_token_required', '/auth/login');
    expect(await signIn()).toMatchObject({
      clientKey: null,
      validated: true,
      shortMessage: 'totp_token_required',
    });
    harness.disconnect('/auth/login');
    expect(await signIn()).toBeInstanceOf(ApiError);
  });

  it('takes a session for ended only when the server says so', async () => {
    // The first answer says neither yes nor no and must count as an error. Taken for false, it
    // would pass a session off as ended because of an unreadable answer.
    const harness = new ApiHarness().answer('/auth/check', { answer: 1 }, { success: false });
    const auth = harness.inject(AuthService);
    expect(await harness.result(auth.authCheck())).toBeInstanceOf(ApiError);
    expect(await harness.result(auth.authCheck())).toBe(false);
  });

  // Without an address the check gives false straight away; the empty list proves that no request
  // was tried.
  it('asks nobody while there is no server address', async () => {
    const harness = new ApiHarness();
    harness.session.baseUrl = '';
    expect(await harness.result(harness.inject(AuthService).authCheck())).toBe(false);
    expect(harness.sent).toEqual([]);
  });
});

// An empty answer counts as withdrawn; only an explicit false does not. The %j puts the payload
// into the test's name.
it.each([
  [{}, true],
  [{ success: false }, false],
])('takes a request as withdrawn unless the server says %j', async (payload, withdrawn) => {
  const harness = new ApiHarness().answer('/auth/cancel_auth_request', payload);
  // Comparing with true puts false and an ApiError into the same case: not withdrawn.
  expect((await firstValueFrom(harness.inject(AuthService).cancel())) === true).toBe(withdrawn);
});

it('tells an activation key from a registration token', async () => {
  // The ids all differ, so that the expectations show which part of an answer was read.
  const account = { user: { id: 5 }, company: [{ id: 7 }] };
  const issued = { company: { id: 8 }, role: { id: 2 }, user: { id: 6 } };
  // The first answer holds both parts on purpose. For a key the account counts, giving company 7
  // and user 5, and the token beside it with company 8 and user 6 is ignored.
  const harness = new ApiHarness()
    .answer('/register/check', { account, token: issued })
    .answer('/register/check_register_token', { token: issued }, { other: 1 });
  const register = harness.inject(RegisterService);
  expect(await harness.result(register.getTokenInfo(key))).toMatchObject({
    type: RegisterTokenType.ActivationToken,
    company: { id: 7 },
    invitedUser: { id: 5 },
  });
  // Here the user in the answer is the one who invites, not the one invited. The token comes back
  // without its leading space.
  expect(await harness.result(register.getTokenInfo(` ${token}`))).toMatchObject({
    type: RegisterTokenType.RegistrationToken,
    token,
    company: { id: 8 },
    role: { id: 2 },
    inviter: { id: 6 },
  });
  // The second answer for this path has no token in it, which is an error and not an empty result.
  expect(await harness.result(register.getTokenInfo(token))).toBeInstanceOf(ApiError);
});

// The same refusal means two things. At first the address belongs to an account that was there
// before; after a lost answer it may be the one that the earlier try created.
it('takes a refused account for made only after a lost answer', async () => {
  const activation = '/register/activate';
  // Signing in with the new address and password works, which shows that the account is the user's
  // own.
  const harness = new ApiHarness().answer('/register/auth', { user: { userinfo: { id: 5 } } });
  const register = harness.inject(RegisterService);
  const create = () => harness.result(register.activateLink(token, 'a@b.test', 'Ada', 'Berg', 'new', 'new'));
  harness.refuse('email_address_in_use', activation);
  expect(await create()).toBeInstanceOf(ApiError);
  harness.disconnect(activation);
  // The result does not matter here. The call is needed so that the service has seen an attempt
  // whose outcome is unknown.
  await create();
  harness.refuse('email_address_in_use', activation);
  // Identical arguments and an identical refusal as in the first try, yet now the account counts
  // as made.
  expect(await create()).toBe(true);
});
