/*
 * Gives tests what they need to talk to a running server: two colleagues to fill a state with, a
 * client that signs in, and plain requests. Client.signIn obtains the key that call and download
 * then send along with the device id. The requests go over HTTP, so a refusal arrives as an Answer
 * with its status and does not throw.
 */
import { request } from 'node:http';
import { json } from 'node:stream/consumers';
import { hashSync } from 'bcryptjs';
import type { RunningServer } from './start';
import { createUser, randomToken } from './people/create';
import { createCompany, createRole, join } from './company/create';
import type { State } from './kernel/state';

export const silent = (): void => undefined;

export const PASSWORD = 'correct horse';
/**
 * Hashed once for both users, at the lowest cost bcrypt allows, since a higher one would slow down
 * every sign-in.
 */
const hashed = hashSync(PASSWORD, 4);

/** Ada and Ben, colleagues in one organisation. */
export function seedTwo(state: State): void {
  const [ada, ben] = [
    ['Ada', 'Lovelace'],
    ['Ben', 'Okri'],
  ].map(([first_name, last_name]) =>
    createUser(state, {
      first_name,
      last_name,
      email: `${first_name.toLowerCase()}@example.org`,
      password: hashed,
    }),
  );
  const company = createCompany(state, { name: 'Engines', manager_id: ada.id });
  const role = createRole(state, company.id, 'Member', [
    'list_users',
    'create_channels',
    'create_conversations',
  ]);
  // Both get the same role, but only Ada joins as manager, matching the manager_id of the company.
  for (const { id } of [ada, ben]) join(state, company.id, id, [role.id], { manager: id === ada.id });
}

interface Answer {
  status: { value: string; short_message: string; message: string };
  payload: any;
  signature?: string;
}

/** A signed-in client without a screen. */
export class Client {
  /**
   * Set by signIn, not by the constructor, so a client built directly has no user yet.
   */
  user!: { id: number; socket_id: string };

  constructor(
    private readonly server: Pick<RunningServer, 'url'>,
    readonly deviceId: string,
    readonly clientKey: string,
  ) {}

  static async signIn(
    server: Pick<RunningServer, 'url'>,
    name: string,
    password = PASSWORD,
  ): Promise<Client> {
    // A new device for every sign-in, so two clients of one person count as two devices.
    const deviceId = randomToken();
    const form = {
      email: name.includes('@') ? name : `${name}@example.org`,
      password,
      device_id: deviceId,
      app_name: 'tolvarin-browser-test',
    };
    const { status, payload } = await post(server, '/auth/login', form);
    if (status.value !== 'OK') throw new Error(`${name} cannot sign in: ${status.short_message}`);
    const client = new Client(server, deviceId, payload.client_key);
    client.user = payload.userinfo;
    return client;
  }

  /**
   * The fields come last, so a test can replace the key or the device id with one of its own.
   */
  call(path: string, fields: Record<string, string | number | boolean> = {}): Promise<Answer> {
    return post(this.server, path, { client_key: this.clientKey, device_id: this.deviceId, ...fields });
  }

  /**
   * Returns the raw response, as a file is not JSON and a test may want its headers or status.
   */
  download(fileId: number | string, headers: Record<string, string> = {}): Promise<Response> {
    const body = new URLSearchParams({ client_key: this.clientKey, device_id: this.deviceId });
    return fetch(`${this.server.url}/file/download?id=${fileId}`, { method: 'POST', body, headers });
  }
}

export async function post(
  server: Pick<RunningServer, 'url'>,
  path: string,
  fields: Record<string, string | number | boolean>,
): Promise<Answer> {
  // A form knows only text, so 5 is sent as "5" and true as "true".
  const body = new URLSearchParams(Object.entries(fields).map(([name, value]) => [name, String(value)]));
  const response = await fetch(server.url + path, { method: 'POST', body });
  return (await response.json()) as Answer;
}

/** From another network, as the server sees it: this machine has every address that begins with 127. */
export const postFrom = (
  localAddress: string,
  server: Pick<RunningServer, 'url'>,
  path: string,
  fields: Record<string, string>,
): Promise<Answer> =>
  new Promise((resolve, reject) => {
    const headers = { 'Content-Type': 'application/x-www-form-urlencoded' };
    // fetch offers no choice of the local address, so this uses node:http. The name localhost may
    // resolve to IPv6, from which an address in 127 cannot connect.
    request(server.url.replace('localhost', '127.0.0.1') + path, { method: 'POST', localAddress, headers })
      .on('response', (answer) => resolve(json(answer) as Promise<Answer>))
      .on('error', reject)
      .end(new URLSearchParams(fields).toString());
  });
