import { setTimeout as wait } from 'node:timers/promises';
import { busyConversations, newestShown, openChat } from '../chat-list';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

const MESSAGES = 300;
const WITHIN_MS = 1000;

/** Over the slow line: three hundred messages within a second, in the open chat. */
export async function measureBurst(stage: Stage): Promise<Figure[]> {
  const { colleagues } = stage;
  const desk = await stage.enter('lene', await stage.relay());
  const place = busyConversations(stage).find((chat) => colleagues.places().includes(chat))!;
  await openChat(desk.page, place);
  await wait(2000);

  const last = `the last of the burst, ${Date.now()}`;
  const shown = newestShown(desk.page, last);
  const start = performance.now();
  const sending: Promise<unknown>[] = [];
  for (let number = 1; number < MESSAGES; number++) {
    sending.push(colleagues.write(place, `message ${number} of the burst`));
    const ahead = start + (number * WITHIN_MS) / MESSAGES - performance.now();
    if (ahead > 0) await wait(ahead);
  }
  await Promise.all(sending);
  await colleagues.write(place, last);
  const sent = Date.now();
  const value = (await shown) - sent;
  await desk.close();
  // The event's way here, and one round trip for the server's signed copy.
  return [
    { name: 'slow line: last of 300 messages in a second on the screen', unit: 'ms', value, floor: 150 },
  ];
}
