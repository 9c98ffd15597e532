/**
 * The checks of the project.
 *
 *   npm test                              everything
 *   npm test -- lint types                some kinds of check: lint, types, node, unit, e2e
 *   npm test -- files                     one feature: client/files, server/files and e2e/files
 *   npm test -- unit client/chats/composer    kinds, and folders or files by their paths
 */
import { spawn } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { CHROMIUM_PROGRAM, findChromium, installedChromium } from './chromium.ts';
import {
  installHint,
  missingPackages,
  OTHER_BROWSERS,
  RELAY_PROGRAM,
  requirePrograms,
} from './debian-packages.ts';
import { VIRTUAL_DESKTOP_PROGRAMS } from './desktop/virtual-desktop.ts';
import { filesIn, writeLanguageFiles } from './texts/sources.ts';

const KINDS = ['lint', 'types', 'node', 'unit', 'e2e'];
const ROOTS = ['client', 'workers', 'shell', 'server', 'tools', 'e2e'];

/** A Node test that waits for an event in vain would never end. */
const HANGS_AFTER_MS = 300_000;

/** The test build lists a bundle for every spec file. */
const BUNDLE_TABLE_ROW = /^.*(?:spec|chunk)-\S+\.js\b.*\|.*\n/gm;

const words = process.argv.slice(2);
const kinds = words.some((word) => KINDS.includes(word))
  ? words.filter((word) => KINDS.includes(word))
  : KINDS;
const paths = words.filter((word) => !KINDS.includes(word)).flatMap(pathsOf);
const isEverything = !paths.length;
const files = ROOTS.flatMap(filesIn).filter(
  (file) => isEverything || paths.some((path) => file === path || file.startsWith(`${path}/`)),
);
const filesEnding = (ending: string) => files.filter((file) => file.endsWith(ending));

function pathsOf(word: string): string[] {
  const path = word.replace(/\/$/, '');
  const found = [path, ...ROOTS.map((root) => `${root}/${path}`)].filter((one) => existsSync(one));
  if (!found.length) fail(`"${word}" is neither a folder nor one of ${KINDS.join(', ')}.`);
  return found;
}

function fail(message: string): never {
  console.error(`\n${message}`);
  process.exit(1);
}

/** Commands that run side by side print their output when they end, so that it does not mix. */
function run(
  name: string,
  command: string[],
  output: 'live' | 'at the end' = 'at the end',
): Promise<boolean> {
  const started = Date.now();
  const child = spawn('npx', command, { stdio: output === 'live' ? 'inherit' : 'pipe' });
  const printed: Buffer[] = [];
  for (const stream of [child.stdout, child.stderr])
    stream?.on('data', (chunk: Buffer) => printed.push(chunk));
  return new Promise((resolve) =>
    child.once('close', (status) => {
      process.stdout.write(Buffer.concat(printed).toString().replace(BUNDLE_TABLE_ROW, ''));
      console.log(
        `— ${name} ${status === 0 ? 'passed' : 'FAILED'} in ${Math.round((Date.now() - started) / 1000)} s`,
      );
      resolve(status === 0);
    }),
  );
}

const CACHE = 'node_modules/.cache';
const targets = isEverything ? ['.'] : paths;

const checks: Record<string, () => Promise<boolean>[]> = {
  lint: () => [
    run('ESLint', [
      'eslint',
      '--cache',
      `--cache-location=${CACHE}/eslint/`,
      '--max-warnings=0',
      '--no-error-on-unmatched-pattern',
      '--no-warn-ignored',
      ...targets,
    ]),
    run('Prettier', ['prettier', '--check', '--cache', '--ignore-unknown', '--log-level=warn', ...targets]),
    run('texts', ['tsx', 'tools/texts/check.ts']),
  ],
  types: () => [
    run('types of the client', ['ngc', '-p', 'tsconfig.spec.json', '--noEmit']),
    run('types of the workers', ['tsc', '-p', 'tsconfig.workers.json', '--noEmit']),
    run('types of shell, server and tools', ['tsc', '-p', 'tsconfig.node.json']),
  ],
  node() {
    const tests = filesEnding('.test.ts');
    const flags = ['--test', '--test-reporter=spec', `--test-timeout=${HANGS_AFTER_MS}`];
    return tests.length ? [run('Node tests', ['tsx', ...flags, ...tests])] : [];
  },
  unit() {
    const specs = filesEnding('.spec.ts');
    const only = isEverything ? [] : onlyThese(specs);
    return specs.length ? [run('unit tests', ['ng', 'test', ...only])] : [];
  },
  e2e: () => (filesEnding('.e2e.ts').length ? [runEndToEnd()] : []),
};

/** Has only the chosen specs compiled, with what they import and what each of them finds there. */
function onlyThese(specs: string[]): string[] {
  const files = [
    'client/core/environment/page-globals.ts',
    'client/messaging/testing/default-providers.ts',
    ...specs,
  ].map((file) => `../../${file}`);
  const config = `${CACHE}/tsconfig.chosen.json`;
  mkdirSync(CACHE, { recursive: true });
  writeFileSync(config, JSON.stringify({ extends: '../../tsconfig.spec.json', files, include: [] }));
  return [`--ts-config=${config}`, ...specs.map((spec) => `--include=../${spec}`.replace('../client/', ''))];
}

async function runEndToEnd(): Promise<boolean> {
  if (!(await run('build', ['tsx', 'tools/build.ts']))) return false;
  const passed = await run('end-to-end tests', ['playwright', 'test', ...filesEnding('.e2e.ts')], 'live');
  // What the pages showed when a test failed, for those who see nothing but this output.
  if (!passed && existsSync('test-results'))
    for (const file of filesIn('test-results').filter((one) => one.endsWith('error-context.md')))
      console.error(file, readFileSync(file, 'utf8').match(/```yaml.*?```/s)?.[0]);
  return passed;
}

const needs = (folder: string) => kinds.includes('e2e') && files.some((file) => file.startsWith(folder));
const otherBrowsers = needs('e2e/engines/') ? Object.entries(OTHER_BROWSERS) : [];
try {
  writeLanguageFiles();
  const needsBrowser = kinds.includes('unit') || kinds.includes('e2e');
  // All at once, so that nobody installs one after another.
  requirePrograms(
    {
      ...(needsBrowser && !installedChromium() && CHROMIUM_PROGRAM),
      ...(needs('e2e/calls/') && RELAY_PROGRAM),
      ...(needs('e2e/shell/') && VIRTUAL_DESKTOP_PROGRAMS),
    },
    Object.assign({}, ...otherBrowsers.map(([, programs]) => programs)),
  );
  if (needsBrowser) process.env['CHROME_BIN'] = findChromium();
} catch (error) {
  fail((error as Error).message);
}

let count = 0;
// The browser tests get the machine to themselves.
for (const stage of [['lint', 'types', 'node'], ['unit'], ['e2e']]) {
  const results = await Promise.all(
    stage.filter((kind) => kinds.includes(kind)).flatMap((kind) => checks[kind]()),
  );
  if (results.includes(false)) fail('Some checks failed.');
  count += results.length;
}
if (!count) fail(`No checks of this kind there: ${words.join(' ')}`);
console.log('\nAll checks passed.');
for (const [name, programs] of otherBrowsers) {
  const missing = missingPackages(programs);
  if (missing.length) console.log(`Nothing was tested in ${name}. ${installHint(missing)}`);
}
