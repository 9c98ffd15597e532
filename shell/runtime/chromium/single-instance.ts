import { once } from 'node:events';
import { rmSync, statSync } from 'node:fs';
import { connect, createServer } from 'node:net';
import { PassThrough } from 'node:stream';
import { json, text } from 'node:stream/consumers';

/** Longer than a run takes to quit. */
const PATIENCE_MS = 30_000;
const TAKEN = 'taken';

/**
 * The lock is a socket. Whoever finds it in use hands its command line to the holder, and gets false once that is
 * taken. A holder that is quitting refuses, and the lock is free when it has ended. No value when the holder hangs.
 */
export async function takeLock(
  file: string,
  args: string[],
  onSecondStart: (args: string[]) => boolean,
  patience = PATIENCE_MS,
): Promise<boolean | undefined> {
  const server = createServer({ allowHalfOpen: true }, (socket) =>
    // Read directly, the socket would be destroyed at the end of the words.
    json(socket.on('error', () => undefined).pipe(new PassThrough())).then(
      // Otherwise the connection lasts as long as this process.
      (words) => Array.isArray(words) && onSecondStart(words.map(String)) && socket.end(TAKEN),
      () => socket.destroy(),
    ),
  );
  const listens = () =>
    once(server.listen(file).unref(), 'listening').then(
      () => true,
      (error: NodeJS.ErrnoException) => (error.code === 'EADDRINUSE' ? false : Promise.reject(error)),
    );
  const madeAt = () => statSync(file, { throwIfNoEntry: false })?.ctimeMs;

  const signal = AbortSignal.timeout(patience);
  while (!(await listens())) {
    const found = madeAt();
    let isConnected = false;
    const holder = connect({ path: file, allowHalfOpen: true, signal }, () => (isConnected = true));
    const answer = await text(holder.end(JSON.stringify(args))).catch(() => '');
    if (answer === TAKEN) return false;
    if (signal.aborted) return undefined;
    // The last run has left its file behind. Another start may have replaced it just now.
    if (!isConnected && madeAt() === found) rmSync(file, { force: true });
  }
  return true;
}
