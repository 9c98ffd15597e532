import { HttpParams } from '@angular/common/http';

const MAX_LOGGED = 50_000;

/**
 * Fields that never reach a log, in requests and answers alike. Key material of a chat or a device counts even
 * when it is wrapped: a log travels further than the key's owner knows.
 */
const secretNames: ReadonlySet<string> = new Set([
  ...[
    'client_key',
    'clientKey',
    'device_id',
    'deviceID',
    'device_to_remove',
    'token',
    'request_token',
    'last_request_token',
    'invite_link_token',
  ],
  ...[
    'access_token',
    'refresh_token',
    'id_token',
    'jwt',
    'credential',
    'auth_secret',
    'secret',
    'otpauthUri',
    'code',
  ],
  ...[
    'password',
    'password_repeat',
    'old_password',
    'new_password',
    'read_password',
    'target_password',
    'pass',
  ],
  ...['recoveryCode', 'recoveryCodes', 'recovery_code', 'recovery_codes', 'totp', 'qrcode'],
  ...[
    'key',
    'keys',
    'private',
    'private_key',
    'privateKey',
    'encrypted_private_key',
    'encrypted_private_key_jwk',
  ],
  ...[
    'encryption_key',
    'master_encryption_key',
    'encCommunicationKey',
    'devicePublicKey',
    'session_keys',
    'access_key',
  ],
  // Who people are, what they write and look for, and where they are: whoever exports a log is told that none of it is in
  // there. Ids are enough to follow a fault.
  ...['name', 'first_name', 'last_name', 'title', 'image', 'base_64', 'search', 'searchtag'],
  ...['filename', 'file_name', 'folder_name', 'street', 'disclaimer', 'read_username', 'target_username'],
  ...['text', 'description', 'links', 'messagePayload', 'location', 'locations', 'latitude', 'longitude'],
]);

/** A copy in which every secret, at any depth, is replaced by whether it held a value. */
export function maskSecrets(value: unknown, further: readonly string[] = []): unknown {
  if (Array.isArray(value)) return value.map((item) => maskSecrets(item, further));
  if (typeof value === 'string') return maskAddresses(value);
  if (!isRecord(value)) return value;
  return Object.fromEntries(
    Object.entries(value).map(([name, member]) => [
      name,
      secretNames.has(name) || further.includes(name) ? isGiven(member) : maskSecrets(member, further),
    ]),
  );
}

/** The form as logged; of the names asked for, those that were not sent appear with "false". */
export function maskForm(form: HttpParams, further: readonly string[] = []): string {
  let masked = form;
  for (const name of form.keys()) {
    const text = form.get(name) ?? '';
    masked = masked.set(
      name,
      secretNames.has(name) || further.includes(name) ? text !== '' : maskText(text, further),
    );
  }
  for (const name of ['client_key', 'device_id', 'password', ...further])
    if (!form.has(name)) masked = masked.set(name, false);
  return masked.toString();
}

/**
 * A text that may be JSON: an answer, or a form field that carries a record. Long lists and pictures would fill the log
 * with what the server knows anyway, so only their length is kept.
 */
export function maskText(text: string, further: readonly string[] = []): string {
  if (text.length > MAX_LOGGED) return `(${text.length} characters)`;
  if (!/^\s*[[{]/.test(text)) return maskAddresses(text);
  try {
    return JSON.stringify(maskSecrets(JSON.parse(text), further));
  } catch {
    return `(${text.length} characters, not readable as JSON)`;
  }
}

/** Also as a part of other ids. */
const maskAddresses = (text: string): string => text.replace(/\S*@\S*/g, '(address)');

const isGiven = (value: unknown): boolean =>
  value !== null && value !== undefined && value !== '' && value !== false;

/** An error or another instance is not taken apart. */
const isRecord = (value: unknown): value is Record<string, unknown> =>
  typeof value === 'object' && value !== null && Object.getPrototypeOf(value) === Object.prototype;
