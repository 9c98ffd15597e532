import type { ServerConfigJson } from '../../client/base/protocol/server';
import { boolean, optional, shortText, text } from '../kernel/fields';
import { type OpenCall, openPath, path } from '../kernel/path';
import { Refusal, refuse } from '../kernel/refusal';
import { admitDevice, checkAccess, checkPassword, checkSecondFactor, endSession } from './sign-in';
import { beginSignOn } from './single-sign-on';
import { unixNow } from '../kernel/clock';
import { type UserRecord } from '../people/tables';

const METHODS = ['regular', 'email', 'device', 'qrcode', 'oauth'];

/** Clients ask the bare address whether a server is there. */
openPath('/', {}, () => ({ success: true }));

openPath('/auth/get_server_config', {}, ({ origin }) => ({
  config: {
    base_url: origin,
    push_url: origin,
    webapp_path: '',
    voip: null,
    external_push_services: false,
    list_activated_users_only: true,
    supported_auth_methods: METHODS,
    mx_server_name: 'localhost',
    sync_rate_limits: null,
  } satisfies ServerConfigJson,
}));

openPath('/auth/time', {}, () => ({ time: unixNow() }));

openPath(
  '/auth/method',
  { device_id: text, app_name: text, email: text, domain: optional(text) },
  ({ state }, { email }) => {
    if (!email.trim()) refuse('missing_values', 'An e-mail address is needed');
    if (!/^[^\s@]+@[^\s@]+$/.test(email.trim())) refuse('invalid_email', 'This is not an e-mail address');
    // Every other way would get round the second factor. Apart from that, the answer does not tell who has an account.
    const hasSecondFactor = state.usersByEmail.first(email.trim().toLowerCase())?.totp?.verified;
    return { methods: hasSecondFactor ? ['regular'] : METHODS };
  },
);

openPath(
  '/auth/login',
  {
    email: text,
    password: optional(text),
    device_id: shortText,
    app_name: shortText,
    encrypted: optional(boolean),
    callable: optional(boolean),
    key_transfer_support: optional(boolean),
    token: optional(text),
    recoveryCode: optional(text),
    domain: optional(text),
  },
  async (call, form) => {
    const { password } = form;
    if (password === undefined) return { oauth_url: beginSignOn(call, form) };
    const user = await letIn(call, { ...form, password });
    // A change of the second factor ends the other sessions with the log-out that follows it, and with no later one.
    if (user.totp_changed) call.state.users.update(user, { totp_changed: null });
    return admitDevice(call, user, {
      device_id: form.device_id,
      app_name: form.app_name,
      ip_address: call.ipAddress,
      encryption: form.encrypted ?? false,
      callable: form.callable ?? false,
      key_transfer_support: form.key_transfer_support ?? false,
    });
  },
);

path(
  '/auth/check',
  { app_name: shortText, encrypted: boolean, callable: boolean, key_transfer_support: boolean },
  ({ state, device }, { app_name, encrypted, callable, key_transfer_support }) => {
    state.devices.update(device, { app_name, encryption: encrypted, callable, key_transfer_support });
    return { success: true };
  },
);

path('/auth/logout', {}, ({ state, push, user, device }) => {
  const outdated = state.devicesByUser
    .get(user.id)
    .filter(({ last_login }) => last_login <= (user.totp_changed ?? 0));
  const ended = outdated.some(({ id }) => id === device.id) ? outdated : [device];
  // This device signs out by itself, and needs no notice that its session has ended.
  push.forget(device.device_id);
  for (const one of ended) endSession(state, push, one);
  return { success: true };
});

interface SignInForm {
  email: string;
  password: string;
  device_id: string;
  app_name: string;
  token?: string;
  recoveryCode?: string;
}

/** Only here a refusal says that there is no client key: on any other path the client would sign out. */
async function letIn(call: OpenCall, form: SignInForm): Promise<Readonly<UserRecord>> {
  const { state } = call;
  try {
    if (form.device_id.length < 16) refuse('invalid_parameters', 'The device id is too short');
    const user = await checkPassword(call, form.email, form.password);
    // Colleagues learn each other's device ids: signing in with a foreign one would end its session.
    const holder = state.devicesById.first(form.device_id);
    if (holder && holder.user_id !== user.id)
      refuse('invalid_parameters', 'This is the device of somebody else');
    checkAccess(state, user, form.app_name);
    checkSecondFactor(call, user, form.token, form.recoveryCode);
    return user;
  } catch (error) {
    if (error instanceof Refusal) refuse(error.code, error.message, { client_key: false });
    throw error;
  }
}
