import { once } from 'node:events';
import { rmSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { json } from 'node:stream/consumers';

/** The lock is a socket. Whoever finds it taken hands its command line to the holder, and gets false. */
export async function takeLock(
  file: string,
  args: string[],
  onSecondStart: (args: string[]) => void,
): Promise<boolean> {
  const server = createServer((socket) =>
    json(socket).then(
      (words) => Array.isArray(words) && onSecondStart(words.map(String)),
      () => undefined,
    ),
  );
  const listens = () =>
    once(server.listen(file), 'listening').then(
      () => true,
      (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? false : Promise.reject(error)),
    );
  if (await listens()) return true;

  try {
    await once(connect(file).end(JSON.stringify(args)), 'finish');
    return false;
  } catch {
    // The last run has left its file behind.
    rmSync(file, { force: true });
    return listens();
  }
}
