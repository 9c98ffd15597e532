/*
 * Runs a Page behind a real HTTP server, over a temporary client folder, and checks its answers
 * from the outside. The before hook writes the files, builds the Page and only then starts
 * listening, so the request handler finds the page already set. The tests send their requests
 * through one helper that yields the response together with its body as text. The after hook
 * closes the server and removes the folder.
 */
import assert from 'node:assert/strict';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, get, type IncomingMessage } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { after, before, it } from 'node:test';
import { ServerKeys } from './kernel/server-keys';
import { Page } from './page';

/**
 * Joins a closing script tag, a second app-root, a comment opening and the patterns $' and $&,
 * which String.replace would expand in a replacement string.
 */
const HOSTILE = "</script><app-root><!-- $' $&";

let folder: string;
let port: number;
const http = createServer(
  (request, response) => void page.answer(request.url!.split('?')[0], request, response),
);
let page: Page;

before(async () => {
  folder = await mkdtemp(join(tmpdir(), 'tolvarin-'));
  await mkdir(join(folder, 'client'));
  // Lies beside the client folder, one level up, as the target for the last test.
  await writeFile(join(folder, 'secret.txt'), 'secret');
  await writeFile(join(folder, 'client/index.html'), '<base href="./"/></head><app-root></app-root>');
  await writeFile(join(folder, 'client/main-ABCD1234.js'), 'run()'.repeat(100));
  await mkdir(join(folder, 'client/assets'));
  await writeFile(join(folder, 'client/assets/start.js'), 'start()');
  page = new Page(join(folder, 'client'), await ServerKeys.open(null), { helpUrl: HOSTILE });
  // Port 0 lets the system choose a free port, which is read back once the server listens.
  await new Promise<void>((resolve) => http.listen(0, resolve));
  port = (http.address() as AddressInfo).port;
});
after(async () => {
  http.close();
  await rm(folder, { recursive: true });
});

/** The plain client sends a path as it stands, where others would tidy it up first. */
const ask = (path: string, headers = {}): Promise<IncomingMessage & { text: string }> =>
  new Promise((resolve, reject) => {
    // Without a shared agent each request has its own connection, so no idle one holds up the
    // closing of the server.
    get({ port, path, headers, agent: false }, (response) => {
      let text = '';
      response.on('data', (chunk) => (text += chunk));
      response.on('end', () => resolve(Object.assign(response, { text })));
    }).on('error', reject);
  });

it('gives each page a nonce of its own and its own address as the server', async () => {
  const pages = [await ask('/'), await ask('/chats')];
  const nonces = pages.map(({ text }) => /ngCspNonce="([^"]+)"/.exec(text)![1]);
  assert.notEqual(nonces[0], nonces[1]);
  pages.forEach(({ headers }, index) =>
    assert.ok(String(headers['content-security-policy']).includes(`'nonce-${nonces[index]}'`)),
  );
  for (const [scheme, headers] of Object.entries({ http: {}, https: { 'x-forwarded-proto': 'https' } })) {
    const { text } = await ask('/settings.json', { host: 'chat.test:80', ...headers });
    const { apiBaseUrl, pushUrl } = JSON.parse(text);
    assert.deepEqual([apiBaseUrl, pushUrl], Array(2).fill(`${scheme}://chat.test:80`));
  }
});

it('writes its settings into the page, where no value can break out of them', async () => {
  // The group takes no "<" at all, so the match succeeds only if the hostile help URL was escaped
  // inside the JSON.
  const [, json] = /id="page-settings">([^<]*)<\/script><\/head><app-root ngCsp/.exec((await ask('/')).text)!;
  assert.deepEqual(JSON.parse(json), JSON.parse((await ask('/settings.json')).text));
  assert.equal(JSON.parse(json).helpUrl, HOSTILE);
});

it('lets browsers keep hashed files, and gives out nothing beside the client', async () => {
  const script = await ask('/main-ABCD1234.js', { 'accept-encoding': 'gzip, br' });
  assert.equal(script.headers['content-encoding'], 'br');
  assert.match(String(script.headers['cache-control']), /immutable/);
  assert.equal((await ask('/main-ABCD1234.js', { 'if-none-match': script.headers.etag })).statusCode, 304);
  const kept = async (path: string) => /immutable/.test(String((await ask(path)).headers['cache-control']));
  // The name carries no hash here; the build value in the query is what makes the file immutable,
  // as the next line shows without it.
  assert.equal(await kept('/assets/start.js?version=1&build=0a1b'), true);
  assert.equal(await kept('/assets/start.js?version=1'), false);
  // Joined to the client folder, both paths come out at secret.txt beside it.
  for (const path of ['/../secret.txt', '/x/../../secret.txt'])
    assert.equal((await ask(path)).statusCode, 404, path);
});
