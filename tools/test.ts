/** All checks of the project, or the ones named: npm test, npm test -- unit e2e */
import { spawnSync } from 'node:child_process';
import { readdirSync, readFileSync } from 'node:fs';
import { findChromium } from './chromium.ts';

/** Node 20 does not expand patterns of test files itself. */
const filesIn = (folder: string, ending: string): string[] =>
  readdirSync(folder, { recursive: true, encoding: 'utf8' })
    .filter((file) => file.endsWith(ending))
    .map((file) => `${folder}/${file}`);

/** What the pages showed when a flow failed, for those who see nothing but this output. */
function showPages(): void {
  for (const file of filesIn('test-results', 'error-context.md'))
    console.error(file, readFileSync(file, 'utf8').match(/```yaml.*?```/s)?.[0]);
}

const steps: Record<string, readonly (readonly string[])[]> = {
  lint: [['npm', 'run', '-s', 'lint']],
  types: [['npm', 'run', '-s', 'types']],
  server: [['npx', 'tsx', '--test', ...filesIn('server', '.test.ts'), ...filesIn('tools', '.test.ts')]],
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
      if (args[0] === 'playwright') showPages();
      console.error(`\n${name} failed.`);
      process.exit(status ?? 1);
    }
  }
console.log('\nAll checks passed.');
