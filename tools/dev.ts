/**
 * npm run dev: the local server, started anew when its code changes, and the client at http://localhost:4200,
 * which the browser reloads on every change. The client learns the server's address from its settings file.
 */
import { spawn } from 'node:child_process';
import { watch } from 'node:fs';
import { writeLegalPages } from './legal-pages';
import { textFiles, writeLanguageFiles } from './texts/sources';

const run = (...command: string[]) => spawn('npx', command, { stdio: 'inherit' });

writeLanguageFiles();
writeLegalPages();
for (const file of textFiles())
  watch(file, () => {
    try {
      writeLanguageFiles();
    } catch (error) {
      console.error(String(error));
    }
  }).unref();

const children = [
  run('tsx', 'watch', '--clear-screen=false', 'server/main.ts'),
  run('ng', 'serve', '--port', '4200', '--proxy-config', 'tools/dev-proxy.json'),
];

const stop = () => children.forEach((child) => child.kill('SIGTERM'));
process.once('SIGINT', stop);
process.once('SIGTERM', stop);
for (const child of children)
  child.once('exit', (code) => {
    stop();
    process.exitCode ||= code ?? 0;
  });
