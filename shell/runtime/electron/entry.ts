import { join } from 'node:path';
import { startShell } from '../../main';
import { realSystem } from '../../system';
import { ElectronRuntime } from './electron-runtime';

// The built file lies in the folder "shell" of the application.
const runtime = new ElectronRuntime(join(import.meta.dirname, 'preload.cjs'));
startShell(runtime, realSystem(process.argv.slice(1)), join(import.meta.dirname, '..'));
