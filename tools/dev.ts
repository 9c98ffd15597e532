/** npm run dev: the local server, and the client rebuilt on every change. */
import { spawn } from 'node:child_process';

const children = [
  spawn('npx', ['ng', 'build', '--watch', '--configuration', 'development'], { stdio: 'inherit' }),
  spawn(
    'npx',
    ['tsx', 'watch', '--clear-screen=false', '--include', 'server/**/*', 'server/main.ts', '--reload'],
    { stdio: 'inherit' },
  ),
];

const stop = () => children.forEach((child) => child.kill('SIGTERM'));
process.on('SIGINT', stop);
process.on('SIGTERM', stop);
for (const child of children)
  child.on('exit', (code) => {
    stop();
    process.exitCode ||= code ?? 0;
  });
