import { fork } from 'node:child_process';
import { once } from 'node:events';
import { availableParallelism } from 'node:os';
import { fileURLToPath } from 'node:url';
import { makeUserKeySet, type UserKeySet } from '../../client/base/crypto/user-keys';
import { KEY_PASSWORD, type KeySource } from './key-sets';

// A pair of 4096 bits costs a processor about a second. Node makes them on a pool of four threads whose
// size is fixed when a process starts, so a process of its own gets one thread for each processor.

const FILE = fileURLToPath(import.meta.url);

export const freshKeys: KeySource = async (owners) => {
  const env = { ...process.env, UV_THREADPOOL_SIZE: String(availableParallelism()) };
  const maker = fork(FILE, { env });
  maker.send(owners.map(({ id }) => id));
  const [sets] = (await Promise.race([
    once(maker, 'message'),
    once(maker, 'exit').then(([code]) => {
      throw new Error(`The demo's keys could not be made (exit code ${code})`);
    }),
  ])) as [UserKeySet[]];
  return sets;
};

if (process.argv[1] === FILE && process.send) {
  process.once('message', (userIds: number[]) => {
    void Promise.all(userIds.map((id) => makeUserKeySet(id, KEY_PASSWORD))).then((sets) =>
      process.send!(sets, () => process.disconnect()),
    );
  });
}
