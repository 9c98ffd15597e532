import { setTimeout as wait } from 'node:timers/promises';
import { busyConversations, openChat } from '../chat-list';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

const SECONDS = 15;
const EVENTS_A_SECOND = 20;

/** Messages, likes and typing in all chats, twenty times a second, while one chat is open. */
export async function measureEventLoad(stage: Stage): Promise<Figure[]> {
  const { colleagues } = stage;
  const desk = await stage.enter();
  const open = busyConversations(stage).find((place) => colleagues.places().includes(place))!;
  await openChat(desk.page, open);
  await wait(2000);
  await desk.page.evaluate(() => void (probe.longTasks.length = 0));
  const busyBefore = await busyTime();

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
  await wait(500);
  const busy = ((await busyTime()) - busyBefore) / SECONDS;
  const tasks = await desk.page.evaluate(() => probe.longTasks.map(({ duration }) => duration));
  await desk.close();
  return [
    { name: 'longest task at 20 events a second', unit: 'ms', value: Math.max(0, ...tasks), floor: 0 },
    { name: 'tasks above 50 ms at 20 events a second', unit: '', value: tasks.length, floor: 0 },
    { name: "page's thread busy at 20 events a second", unit: '%', value: busy * 100, floor: 0 },
  ];

  async function busyTime(): Promise<number> {
    await desk.devtools.send('Performance.enable');
    const { metrics } = await desk.devtools.send('Performance.getMetrics');
    return metrics.find(({ name }) => name === 'TaskDuration')!.value;
  }
}
