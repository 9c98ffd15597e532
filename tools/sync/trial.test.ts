/*
 * Registers each seeded trial as its own test.
 */
import { it } from 'node:test';
import { runTrial } from './trial';

// Even seeds give device 1 a name-folding disk.
for (let seed = 1; seed <= 10; seed++)
  it(`loses no version among random changes, faults and kills, and ends with equal sides (seed ${seed})`, () =>
    runTrial(seed, 'in memory'));
