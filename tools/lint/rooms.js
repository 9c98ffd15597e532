// Holds the borders between the rooms of the house: who may import whom.
import { relative, resolve, dirname, join } from 'node:path';

const root = resolve(import.meta.dirname, '../..');

const client = ['base', 'core', 'crypto', 'api', 'e2ee', 'messaging'];
/**
 * Screens may import one another, but only through an index file, which look() checks separately.
 */
const screens = [
  'frame',
  'login',
  'chats',
  'files',
  'channels',
  'calls',
  'calendar',
  'surveys',
  'client-settings',
  'company-settings',
];

/** Room -> the rooms it may import besides itself. */
const allowed = {
  base: [],
  core: ['base'],
  crypto: ['base', 'core', 'workers'],
  api: ['base', 'core', 'crypto'],
  e2ee: ['base', 'core', 'crypto', 'api'],
  messaging: client,
  'ui-kit': ['base', 'core', 'crypto', 'api'],
  ...Object.fromEntries(screens.map((room) => [room, [...client, 'ui-kit', 'workers', ...screens]])),
  workers: ['base'],
  server: ['base'],
  e2e: ['base', 'server', 'tools'],
  tools: ['base', 'server'],
};

const aliases = { '@kit': 'ui-kit' };

/** @returns {{ room: string, path: string } | undefined} */
function roomOf(file) {
  // `client/chats/index.ts` gives room `chats` and path `index.ts`; `server/files/tables.ts` gives
  // `server` and `files/tables.ts`. A file in no known room, such as `client/main.ts`, gives
  // undefined and is not checked.
  const path = relative(root, file).replaceAll('\\', '/');
  const [first, second, ...rest] = path.split('/');
  if (first === 'client') return second in allowed ? { room: second, path: rest.join('/') } : undefined;
  return first in allowed ? { room: first, path: [second, ...rest].join('/') } : undefined;
}

function target(source, from) {
  if (source.startsWith('.')) return roomOf(join(dirname(from), source));
  const [alias, ...rest] = source.split('/');
  const room = aliases[alias] ?? alias.slice(1);
  return alias.startsWith('@') && room in allowed ? { room, path: rest.join('/') } : undefined;
}

export default {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const here = roomOf(context.filename);
    if (!here) return {};
    const look = (node) => {
      // `export { a }` has no source, and an import() with a computed path has no literal to
      // judge.
      if (!node.source || typeof node.source.value !== 'string') return;
      const there = target(node.source.value, context.filename);
      if (!there || there.room === here.room) return;
      // The lookup cannot miss, because roomOf() returns only rooms that are keys of `allowed`.
      // For two screens, a path of `index` or `index.ts` then passes, and
      // `form/login-form.component` is reported.
      if (!allowed[here.room].includes(there.room))
        context.report({ node, message: `${here.room} must not import ${there.room}.` });
      else if (
        screens.includes(there.room) &&
        screens.includes(here.room) &&
        !/^index(\.ts)?$/.test(there.path)
      )
        context.report({ node, message: `Another screen's folder is imported through its index.ts only.` });
    };
    return {
      ImportDeclaration: look,
      ExportNamedDeclaration: look,
      ExportAllDeclaration: look,
      ImportExpression: look,
    };
  },
};
