/*
 * Reads the processor time of the page's process before and after a piece of work and takes the
 * difference. First the client is started repeatedly, with a restarted browser each time, and then
 * own messages are sent in one open chat. The fixed waits are part of the measurement, as they let
 * the work that follows a start or a message count too.
 */
import { setTimeout as wait } from 'node:timers/promises';
import { type Figure, median } from '../figures';
import { type Desk, LIST_ITEM, type Stage } from '../stage';
import { commonChat } from './writing';

const STARTS = 5;
const AFTER_MS = 5000;
const MESSAGES = 15;

/**
 * What a slow computer feels: milliseconds in which the page's process computes, on all its threads. Unlike time on the
 * clock, it hardly changes with what else runs.
 */
export async function measureProcessorTime(stage: Stage): Promise<Figure[]> {
  const starts: [untilList: number, withRest: number][] = [];
  let desk = await stage.open('lene');
  // A browser keeps compiled script only of what it has run before.
  for (let start = -2; start < STARTS; start++) {
    await desk.page.goto('about:blank');
    const before = await processorTime(desk);
    await desk.page.goto(stage.server.url, { waitUntil: 'commit' });
    await desk.page.evaluate((wanted) => probe.painted(() => document.querySelector(wanted)), LIST_ITEM);
    const untilList = (await processorTime(desk)) - before;
    await wait(AFTER_MS);
    // Counted from the same reading as untilList and so includes it: readings of 200, 900 and 1400
    // ms give 700 and 1200.
    const withRest = (await processorTime(desk)) - before;
    if (start >= 0) starts.push([untilList, withRest]);
    desk = await desk.restart();
  }

  await desk.page.goto(stage.server.url);
  await desk.page.evaluate((place) => (location.hash = `#/chats/messages/${place}`), commonChat(stage));
  const editor = desk.page.locator('.ql-editor');
  await desk.page.locator('app-chat-message').last().waitFor();
  await editor.click();
  await wait(AFTER_MS);
  const messages: number[] = [];
  for (let number = 0; number < MESSAGES; number++) {
    // The number and the time make each text unique, so the wait below cannot find an earlier
    // message.
    const text = `computed ${number} ${Date.now()}`;
    await editor.pressSequentially(text);
    await wait(300);
    // Read after the typing and a short rest, so that only sending and showing the message count.
    const before = await processorTime(desk);
    await desk.page.keyboard.press('Enter');
    await desk.page.locator('app-chat-message', { hasText: text }).waitFor();
    await wait(500);
    messages.push((await processorTime(desk)) - before);
  }
  await desk.close();
  return [
    { name: 'processor time of a warm start', unit: 'ms', value: median(starts.map(([time]) => time)) },
    {
      name: 'processor time of a warm start and 5 s more',
      unit: 'ms',
      value: median(starts.map(([, time]) => time)),
    },
    { name: 'processor time of an own message', unit: 'ms', value: median(messages) },
  ];
}

async function processorTime({ devtools }: Desk): Promise<number> {
  await devtools.send('Performance.enable');
  const { metrics } = await devtools.send('Performance.getMetrics');
  // The browser reports seconds: 1.25 becomes 1250 ms.
  return metrics.find(({ name }) => name === 'ProcessTime')!.value * 1000;
}
