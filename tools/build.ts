/** npm run build: the client as it is delivered. */
import { spawnSync } from 'node:child_process';

// Code that several screens share would else come in a hundred small files, each with a request of its own.
const env = { ...process.env, NG_BUILD_OPTIMIZE_CHUNKS: '1' };
const { status } = spawnSync('npx', ['ng', 'build', ...process.argv.slice(2)], { stdio: 'inherit', env });
process.exitCode = status ?? 1;
