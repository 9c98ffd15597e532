/** All checks of the project, or the ones named: npm test, npm test -- unit e2e */
import { spawnSync } from 'node:child_process';
import { readdirSync } from 'node:fs';
import { findChromium } from './chromium.ts';

/** Node 20 does not expand patterns of test files itself. */
const testsIn = (folder: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith('.test.ts'))
    .map((file) => `${folder}/${file}`);

const steps: Record<string, readonly (readonly string[])[]> = {
  lint: [['npm', 'run', '-s', 'lint']],
  types: [['npm', 'run', '-s', 'types']],
  server: [['npx', 'tsx', '--test', ...testsIn('server'), ...testsIn('tools')]],
  unit: [['npx', 'ng', 'test']],
  e2e: [
    ['npm', 'run', '-s', 'build'],
    ['npx', 'playwright', 'test'],
  ],
};

const asked = process.argv.slice(2);
const unknown = asked.filter((name) => !(name in steps));
if (unknown.length)
  throw new Error(`No such check: ${unknown.join(', ')}. There are ${Object.keys(steps).join(', ')}.`);

let env: NodeJS.ProcessEnv;
try {
  env = { ...process.env, CHROME_BIN: findChromium() };
} catch (error) {
  console.error((error as Error).message);
  process.exit(1);
}

for (const name of asked.length ? asked : Object.keys(steps))
  for (const [command, ...args] of steps[name]) {
    console.log(`\n— ${name}: ${[command, ...args].join(' ')}`);
    const { status } = spawnSync(command, args, { stdio: 'inherit', env });
    if (status !== 0) {
      console.error(`\n${name} failed.`);
      process.exit(status ?? 1);
    }
  }
console.log('\nAll checks passed.');
