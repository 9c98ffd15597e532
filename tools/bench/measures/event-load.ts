import { setTimeout as wait } from 'node:timers/promises';
import { busyConversations, openChat } from '../chat-list';
import type { Figure } from '../figures';
import { type Desk, LIST_ITEM, type Stage } from '../stage';

const SECONDS = 10;
const EVENTS_A_SECOND = 20;

/** Messages, likes and typing in all chats, twenty times a second, while one chat is open. */
export async function measureEventLoad(stage: Stage): Promise<Figure[]> {
  const usual = await underLoad(stage, await stage.enter());
  const filling = await underLoad(stage, await enterWithoutCache(stage));
  const tasks = [...usual.tasks, ...filling.tasks];
  return [
    { name: 'longest task at 20 events a second', unit: 'ms', value: Math.max(0, ...tasks), floor: 0 },
    { name: 'tasks above 50 ms at 20 events a second', unit: '', value: tasks.length, floor: 0 },
    { name: "page's thread busy at 20 events a second", unit: '%', value: usual.busy * 100, floor: 0 },
    { name: 'the same while a new device fills its cache', unit: '%', value: filling.busy * 100, floor: 0 },
  ];
}

/** As in the first minutes after signing in, when all messages are fetched in the background. */
async function enterWithoutCache(stage: Stage): Promise<Desk> {
  const desk = await stage.open('lene');
  // A document of the same origin in which the client does not run.
  await desk.page.goto(`${stage.server.url}/settings.json`);
  await desk.page.evaluate(
    () => new Promise((done) => (indexedDB.deleteDatabase('CacheDB').onsuccess = done)),
  );
  await desk.page.goto(stage.server.url);
  await desk.page.locator(LIST_ITEM).first().waitFor();
  return desk;
}

/** Closes the desk. */
async function underLoad(stage: Stage, desk: Desk): Promise<{ busy: number; tasks: number[] }> {
  const { colleagues } = stage;
  const open = busyConversations(stage).find((place) => colleagues.places().includes(place))!;
  await openChat(desk.page, open);
  // Each start checks the cache against the lists of chats.
  await wait(4000);
  await desk.page.evaluate(() => void (probe.longTasks.length = 0));
  const [start, busyBefore] = [performance.now(), await busyTime()];

  const places = colleagues.places();
  const work: Promise<unknown>[] = [];
  let last: Promise<number> | undefined;
  for (let event = 0; event < SECONDS * EVENTS_A_SECOND; event++) {
    // Every fifth event concerns the open chat.
    const place = event % 5 ? places[(event * 7) % places.length] : open;
    if (event % 4 === 1) colleagues.type(place);
    else if (event % 4 === 3 && last) {
      const liked = last;
      work.push(liked.then((id) => colleagues.like(id)));
    } else work.push((last = colleagues.write(place, `event ${event} of the night shift`)));
    await wait(1000 / EVENTS_A_SECOND);
  }
  await Promise.all(work);
  const busy = ((await busyTime()) - busyBefore) / ((performance.now() - start) / 1000);
  const tasks = await desk.page.evaluate(() => probe.longTasks.map(({ duration }) => duration));
  await desk.close();
  return { busy, tasks };

  async function busyTime(): Promise<number> {
    await desk.devtools.send('Performance.enable');
    const { metrics } = await desk.devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value;
  }
}
