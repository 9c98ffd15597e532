// Stands in for an organisation's identity provider, with a page that asks for the account's password.
import type { IncomingMessage, ServerResponse } from 'node:http';
import { escapeHtml } from '../../client/base/text/escape-html';
import { unixNow } from '../kernel/clock';
import type { RawRequest } from '../kernel/domain';
import { optional, shortText } from '../kernel/fields';
import { type Api, ipAddressOf, originOf, readForm, respond } from '../kernel/http';
import { type OpenCall, openPath } from '../kernel/path';
import { Refusal, refuse } from '../kernel/refusal';
import { respondWithPage } from '../kernel/small-page';
import { randomToken } from '../people/create';
import { admitDevice, checkNewDevice, checkPassword, checkPasswordless, isDesktop } from './sign-in';
import { REQUEST_SECONDS, type SignOn } from './tables';

export const PROVIDER_PATH = '/identity-provider';
/** Never served: the desktop client catches the way there. */
const RETURN_PATH = '/signed-on';

/**
 * Shown with status 410 when the attempt is unknown, has expired or already holds a grant.
 */
const OUTDATED = {
  title: {
    en: 'This sign-in is no longer valid',
    de: 'Diese Anmeldung ist nicht mehr gültig',
    ar: 'لم تعد عملية تسجيل الدخول هذه صالحة',
  },
  text: { en: 'Please start again.', de: 'Bitte beginne von vorn.', ar: 'يُرجى البدء من جديد.' },
  leadsToLogin: true,
};

/** The address of the provider's page for this attempt. */
export function beginSignOn(
  { state, origin, ipAddress }: OpenCall,
  { email, device_id, app_name }: Record<'email' | 'device_id' | 'app_name', string>,
): string {
  // Refuses a bad device id before anything is stored. checkPasswordless checks it again later, as
  // the id may be taken in the meantime.
  checkNewDevice(state, device_id);
  if (email.length > 255) refuse('invalid_email', 'This is not an e-mail address');
  const id = randomToken();
  const device = { device_id, app_name, ip_address: ipAddress };
  // The network of this address decides whose oldest attempt is dropped when the map is full.
  state.signOns.set(id, { email, device, expiry: unixNow() + REQUEST_SECONDS }, ipAddress);
  // answerProvider reads only `state` back from this address. Where the browser goes next is
  // decided in letIn, not by `redirect_uri`.
  const query = new URLSearchParams({ state: id, redirect_uri: origin + RETURN_PATH });
  return `${origin}${PROVIDER_PATH}?${query.toString()}`;
}

/**
 * Serves both halves of the visit at one address: a POST tries the password, any other method
 * shows the form. A refusal shows the form again with its message and keeps the attempt, so the
 * user can retry until it expires.
 */
export async function answerProvider(api: Api, { request, response }: RawRequest): Promise<void> {
  const id = new URL(request.url ?? '', 'http://localhost').searchParams.get('state') ?? '';
  const signOn = api.state.signOns.get(id);
  if (!signOn || signOn.grant) return respondWithPage(request, response, 410, OUTDATED);
  if (request.method !== 'POST') return showPage(response, signOn);
  try {
    const location = await letIn(api, id, signOn, request);
    await api.store.flush();
    // 303 makes the browser go on with a GET. The location carries a code or a client key, so it
    // must not be cached.
    response.writeHead(303, { Location: location, 'Cache-Control': 'no-store' }).end();
  } catch (error) {
    if (!(error instanceof Refusal)) throw error;
    // A refusal changes state too: checkPassword may have counted a wrong guess.
    await api.store.flush();
    showPage(response, signOn, error.message);
  }
}

openPath(
  '/auth/oauth',
  { device_id: shortText, state: shortText, code: shortText, domain: optional(shortText) },
  (call, { device_id, state: id, code }) => {
    const { grant, device } = call.state.signOns.get(id) ?? {};
    // For an unknown attempt, or one without a grant so far, `grant` is undefined and cannot equal
    // the code sent. The device must also be the one that began the attempt.
    if (grant?.code !== code || device?.device_id !== device_id)
      return refuse('invalid_credentials', 'This code is not valid');
    // Deleted before the account is checked again, so a code serves once even if that check
    // refuses.
    call.state.signOns.delete(id);
    return admitDevice(call, checkPasswordless(call.state, grant.userId, device), device);
  },
);

/** Where the browser goes on after the right password. */
async function letIn(api: Api, id: string, signOn: SignOn, request: IncomingMessage): Promise<string> {
  const { state } = api;
  const { form } = await readForm(request);
  const owner = await checkPassword(
    { state, ipAddress: ipAddressOf(request) },
    signOn.email,
    form.get('password') ?? '',
  );
  // The right password is not enough: an account with a verified second factor is refused here, as
  // is one that its organisations do not let in.
  const user = checkPasswordless(state, owner.id, signOn.device);
  if (isDesktop(signOn.device.app_name)) {
    // Written into the stored entry itself. From now on answerProvider treats the attempt as
    // outdated, while `/auth/oauth` can still find it.
    signOn.grant = { code: randomToken(), userId: user.id };
    return `${RETURN_PATH}?code=${signOn.grant.code}&state=${id}`;
  }
  // Comes after the checks, so that a refusal leaves the attempt in place for another try.
  state.signOns.delete(id);
  const { client_key } = admitDevice({ ...api, origin: originOf(request) }, user, signOn.device);
  // Browsers do not send what follows the `#` to a server, which keeps the client key out of the
  // next request.
  return `/#/start/login/${encodeURIComponent(signOn.device.device_id)}/${client_key}`;
}

function showPage(response: ServerResponse, { email }: SignOn, error = ''): void {
  response.setHeader(
    'Content-Security-Policy',
    "default-src 'none'; style-src 'unsafe-inline'; form-action 'self'; frame-ancestors 'none'",
  );
  // The address was typed by whoever began the attempt, so it is escaped. The form names no action
  // and therefore posts back to the same address, `state` included.
  const page = `<!doctype html>
<html lang="en">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>Identity provider</title>
<style>
  html { color-scheme: light dark; font: 16px/1.5 system-ui; }
  main { max-width: 20rem; margin: 15vh auto; }
  input, button { box-sizing: border-box; width: 100%; padding: 0.6rem; font: inherit; }
</style>
<main>
  <h1>Identity provider</h1>
  <p>Sign in as <b>${escapeHtml(email)}</b></p>
  <form method="post">
    <label>Account password <input type="password" name="password" required autofocus></label>
    <p role="alert">${escapeHtml(error)}</p>
    <button>Sign in</button>
  </form>
</main>`;
  respond(response, 200, 'text/html; charset=utf-8', page);
}
