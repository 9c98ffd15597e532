/** npm run build: the client as it is delivered. */
import { spawnSync } from 'node:child_process';
import { mergeChunks } from './merge-chunks';
import { writeLanguageFiles } from './texts/sources';

writeLanguageFiles();
const { status } = spawnSync('npx', ['ng', 'build', '--stats-json'], { stdio: 'inherit' });
if (status === 0) await mergeChunks('dist/client');
else process.exitCode = 1;
