/** npm run build: the client as it is delivered, and the desktop shell around it. */
import { spawnSync } from 'node:child_process';
import { buildShell } from './desktop/build-shell';
import { writeLegalPages } from './legal-pages';
import { addAssetLicences } from './licences';
import { mergeChunks } from './merge-chunks';
import { preparePage } from './prepare-page';
import { writeLanguageFiles } from './texts/sources';

writeLanguageFiles();
writeLegalPages();
const { status } = spawnSync('npx', ['ng', 'build', '--stats-json'], { stdio: 'inherit' });
if (status !== 0) process.exit(1);
await mergeChunks('dist/client');
preparePage('dist/client');
addAssetLicences('dist/client');
await buildShell();
