import { fileURLToPath } from 'node:url';
import { parseArgs } from 'node:util';
import { demoAccounts } from './demo/demo';
import { startServer } from './start';

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: process.env['PORT'] ?? '4201' },
    data: { type: 'string', default: fileURLToPath(new URL('../data', import.meta.url)) },
  },
});

const server = await startServer({ port: Number(values.port), data: values.data });

console.log(`\nTolvarin is ready: ${server.url}\n\nSign in as`);
for (const { email, password, keyPassword, note } of demoAccounts) {
  console.log(
    `  ${email.padEnd(34)} password ${password.padEnd(16)} ${keyPassword ? `key password ${keyPassword}` : (note ?? '')}`,
  );
}

for (const signal of ['SIGINT', 'SIGTERM'] as const) {
  process.once(signal, () => void server.close().then(() => process.exit(0)));
}
