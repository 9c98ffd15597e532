import { join } from 'node:path';
import { startShell } from '../../main';
import { realSystem } from '../../system';
import { ChromiumRuntime } from './chromium-runtime';

// The built file lies in the folder "shell" of the application.
const runtime = new ChromiumRuntime(join(import.meta.dirname, 'page-script.js'));
startShell(runtime, realSystem(process.argv.slice(2)), join(import.meta.dirname, '..'));
