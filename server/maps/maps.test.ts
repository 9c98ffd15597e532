/*
 * Starts a whole server on seeded data and fetches still maps from it over HTTP, one with a sound
 * address and four whose address must be refused.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { startServer } from '../start';
import { seedTwo } from '../testing';
import { STILL_STYLE } from './tiles';

it('draws a still map of the wanted size, and none of a size or place that makes no sense', async (t) => {
  const server = await startServer({ seed: seedTwo });
  t.after(() => server.close());
  const still = (view: string) =>
    fetch(`${server.url}/maps/${STILL_STYLE}/static/pin-s+6d95c7(-13.4,52.5)/${view}?access_token=`);

  const picture = Buffer.from(await (await still('-13.4,52.5,15/336x250')).arrayBuffer());
  assert.equal(picture.subarray(1, 4).toString(), 'PNG');
  // A PNG holds its width at byte 16 and its height at byte 20, behind the signature and the first
  // chunk's length and name.
  assert.deepEqual([picture.readUInt32BE(16), picture.readUInt32BE(20)], [336, 250]);
  // In turn: sides over 512, a height of zero, a latitude that becomes NaN and so fails its range
  // check, and a zoom over 24.
  for (const view of ['13,52,15/90000x90000', '13,52,15/0x9', '13,north,15/9x9', '13,52,999/9x9'])
    assert.equal((await still(view)).status, 404, view);
});
