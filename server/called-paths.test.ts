/*
 * Compares the paths named in the client and shell sources with those the server answers, and
 * expects the difference to be exactly the list withoutScreen. The sources are read as text, never
 * run, so a path counts only where it is written out in single quotes. Importing the domains
 * registers their paths, which is why allPaths can be asked without starting a server.
 */
import assert from 'node:assert/strict';
import { readdirSync, readFileSync } from 'node:fs';
import { it } from 'node:test';
import * as domains from './domains';
import { allPaths } from './kernel/path';

/** The client's services offer these for an organisation's servers, but no screen uses them. */
const withoutScreen = [
  ...['/file/storePreviewImage', '/link/short', '/message/availableContacts'],
  ...[
    '/manage/add_company_connection',
    '/manage/delete_company_connection',
    '/manage/list_connected_companies',
  ],
  ...['/manage/delete_user', '/manage/set_read_only', '/manage/promote_user', '/manage/demote_user'],
  ...['/manage/promote_to_server_admin', '/manage/demote_from_server_admin'],
  ...['/permissions/add_users', '/permissions/remove_users'],
  ...['/tags/addToMessage', '/tags/create', '/tags/listing', '/tags/removeFromMessage'],
  ...['/terms/accept', '/terms/details', '/terms/status'],
];

/**
 * The pattern is tried on the name relative to the folder, so a subfolder with "testing" in its
 * name is left out too.
 */
function sourcesOf(folder: string): string[] {
  const root = new URL(`../${folder}/`, import.meta.url);
  return readdirSync(root, { recursive: true, encoding: 'utf8' })
    .filter((name) => name.endsWith('.ts') && !/\.(spec|test)\.ts$|testing/.test(name))
    .map((name) => readFileSync(new URL(name, root), 'utf8'));
}

it('serves every path that the client or the shell calls', () => {
  const routes = Object.values(domains).flatMap((domain) => domain.routes ?? []);
  const served = new Set([...allPaths().keys(), ...routes.map(({ path }) => path)]);
  // For '/call/create' the part at index 1 is 'call', as the text before the first slash is empty.
  const servedDomains = new Set([...served].map((path) => path.split('/')[1]));

  // What follows "call(" is a path; any other text is one if it begins like a served path.
  const called = ['client', 'shell']
    .flatMap(sourcesOf)
    .flatMap((source) => [...source.matchAll(/(call\(\s*)?'(\/(\w+)\/\w+)'/g)])
    .filter(([, isCall, , domain]) => isCall || servedDomains.has(domain))
    .map(([, , path]) => path);

  const unserved = [...new Set(called)].filter((path) => !served.has(path));
  // Works both ways: a listed path that becomes served, or that no source names any longer, fails
  // the test as well.
  assert.deepEqual(unserved.sort(), withoutScreen.sort());
});
