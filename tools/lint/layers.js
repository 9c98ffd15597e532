// Enforces which folder may import which. A folder that is not listed here is refused.
import { isBuiltin } from 'node:module';
import { dirname, join, relative, resolve } from 'node:path';

const root = resolve(import.meta.dirname, '../..');

/** The client from the bottom up: a folder imports only from earlier rows. */
const LAYERS = [
  ['base'],
  ['workers'],
  ['core'],
  ['crypto'],
  ['api'],
  ['e2ee'],
  ['messaging'],
  ['ui-kit'],
  ['widgets'],
  ['files'],
  ['calls', 'channels'],
  ['login', 'client-settings'],
  ['chats'],
  ['broadcasts', 'marketplace', 'calendar', 'surveys', 'company-settings'],
  ['frame'],
  ['main'],
];
/**
 * The rows before the folder's own, flattened. Folders that share a row, such as "calls" and
 * "channels", therefore cannot import each other. The argument must be a listed folder.
 */
const below = (folder) =>
  LAYERS.slice(
    0,
    LAYERS.findIndex((row) => row.includes(folder)),
  ).flat();

/** Folder -> the folders that it may import besides itself. */
const ALLOWED = {
  ...Object.fromEntries(LAYERS.flat().map((folder) => [folder, below(folder)])),
  'ui-kit': below('e2ee'),
  shell: ['base'],
  server: ['base'],
  tools: ['base', 'server', 'shell'],
  e2e: ['base', 'server', 'shell', 'tools'],
};
/** Features are imported through their entry points only. */
const FEATURES = below('frame').filter((folder) => !below('files').includes(folder));
/**
 * Matches "index", "index.ts" and "entries/dialog", but nothing nested deeper below entries/.
 */
const ENTRY_POINT = /^(index|entries\/[\w-]+)(\.ts)?$/;
const RUNS_IN_NODE = ['shell', 'server', 'tools', 'e2e'];
const WITHOUT_ANGULAR = ['base', 'workers', 'shell', 'server'];
/**
 * Tested against three kinds of text: an importer's path with its folder, an imported path within
 * its folder, and a bare package name.
 */
const TEST_CODE = /\.(spec|test)(\.ts)?$|(^|\/)testing(\/|\.ts$|$)|^vitest$|^node:test$|^(e2e|tools)\//;

/** @returns {{ folder: string, path: string }} the file's top folder, and its path within that */
function locate(file) {
  const [first, ...rest] = relative(root, file).split(/[\\/]/);
  // Files directly in the root count as tools, except package.json, which any listed folder may
  // import as part of base.
  if (!rest.length) return { folder: first === 'package.json' ? 'base' : 'tools', path: first };
  if (first === 'assets') return { folder: 'base', path: rest.join('/') };
  if (first !== 'client') return { folder: first, path: rest.join('/') };
  if (/^main(\.ts)?$/.test(rest[0])) return { folder: 'main', path: rest[0] };
  return { folder: rest[0], path: rest.slice(1).join('/') };
}

/** Undefined for a package. */
function resolveImport(source, importer) {
  if (source.startsWith('.')) return locate(join(dirname(importer), source));
  const [alias, ...rest] = source.split('/');
  const folder = alias === '@kit' ? 'ui-kit' : alias.slice(1);
  return alias.startsWith('@') && folder in ALLOWED ? { folder, path: rest.join('/') } : undefined;
}

/** Why `importer` must not import `source`, if so. */
export function objection(importer, source) {
  const here = locate(importer);
  const there = resolveImport(source, importer);
  const isTest = TEST_CODE.test(`${here.folder}/${here.path}`);
  // An unlisted folder is reported once for the file by the Program handler, not again for each
  // import.
  if (!(here.folder in ALLOWED)) return undefined;
  // Comes before the same-folder exemption, so it also holds within one folder.
  if (!isTest && TEST_CODE.test(there?.path ?? source)) return 'Product code must not import test code.';
  if (!there) {
    if (isBuiltin(source) && !RUNS_IN_NODE.includes(here.folder))
      return `${here.folder} does not run in Node.`;
    if (/^@(angular|ngrx|ngx-translate)\//.test(source) && WITHOUT_ANGULAR.includes(here.folder))
      return `${here.folder} must not depend on Angular.`;
    return undefined;
  }
  if (there.folder === here.folder) return undefined;
  if (!ALLOWED[here.folder].includes(there.folder)) return `${here.folder} must not import ${there.folder}.`;
  // Test helpers may be reached past the entry points; by now only test code can be importing
  // them.
  if (FEATURES.includes(there.folder) && !ENTRY_POINT.test(there.path) && !TEST_CODE.test(there.path))
    return `Import ${there.folder} through its index.ts or a file of its entries/ folder.`;
  return undefined;
}

export default {
  meta: { type: 'problem', schema: [] },
  create(context) {
    const check = (node) => {
      // An export without "from" has no source, and a computed import() has no string value; both
      // are passed over.
      const source = node.source?.value;
      const message = typeof source === 'string' && objection(context.filename, source);
      if (message) context.report({ node, message });
    };
    return {
      Program(node) {
        const { folder } = locate(context.filename);
        if (!(folder in ALLOWED))
          context.report({ node, message: `The folder "${folder}" has no place in tools/lint/layers.js.` });
      },
      ImportDeclaration: check,
      ExportNamedDeclaration: check,
      ExportAllDeclaration: check,
      ImportExpression: check,
    };
  },
};
