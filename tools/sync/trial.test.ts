import { existsSync } from 'node:fs';
import { after, it } from 'node:test';
import { startSyncServer } from './stage';
import { runTrial } from './trial';

const server = await startSyncServer();
after(() => server.close());

// A disk reuses inode numbers as it pleases, which would make each run another one. This file system never does.
const inMemory = existsSync('/dev/shm') ? '/dev/shm' : undefined;

for (let seed = 1; seed <= 10; seed++)
  it(`loses no version among random changes, faults and kills, and ends with equal sides (seed ${seed})`, () =>
    runTrial(server, seed, inMemory));
