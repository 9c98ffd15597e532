/** A window of the shell's runtime with nothing in it and no service behind it. */
import { join } from 'node:path';
import { ChromiumRuntime } from '../../shell/runtime/chromium/chromium-runtime';

const runtime = new ChromiumRuntime(join(import.meta.dirname, 'shell/page-script.js'));
const appData = join(runtime.folders.appData, 'Tolvarin');
const body = '<title>Tolvarin</title><h1>Empty</h1>';
runtime.prepare({
  appData,
  crashDumps: appData,
  serve: async () => ({ status: 200, headers: { 'Content-Type': 'text/html' }, body }),
});
await runtime.whenReady();
runtime.createWindow({ kind: 'main', x: 0, y: 0, width: 1260, height: 900 }).load(`${runtime.origin}/`);
