import { busyConversations, openChat } from '../chat-list';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

const WAITING = 5000;

/** The connection was gone for a while, and a lot was written in the open chat. */
export async function measureCatchingUp(stage: Stage): Promise<Figure[]> {
  const { server, colleagues } = stage;
  const desk = await stage.enter();
  const place = busyConversations(stage)
    .filter((chat) => colleagues.places().includes(chat))
    .at(-1)!;
  await openChat(desk.page, place);
  server.faults.disconnectPush();
  const last = `the last of them, ${Date.now()}`;
  const texts = Array.from({ length: WAITING - 1 }, (_, at) => `message ${at} of those that waited a while`);
  await colleagues.leave(place, [...texts, last]);

  const caughtUp = desk.page.evaluate(async (text) => {
    performance.clearResourceTimings();
    performance.setResourceTimingBufferSize(1000);
    const end = await probe.painted(() => {
      const row = [...document.querySelectorAll('app-chat-message .text')].at(-1);
      return row?.textContent.includes(text);
    });
    // Waiting for the connection is not what is measured.
    const isPage = ({ name }: PerformanceEntry) => name.endsWith('/message/content');
    return end - performance.getEntriesByType('resource').find(isPage)!.startTime;
  }, last);
  server.faults.restorePush();
  const value = await caughtUp;
  const floor = await desk.page.evaluate(async (count) => {
    const aes = await crypto.subtle.generateKey({ name: 'AES-CBC', length: 256 }, false, [
      'encrypt',
      'decrypt',
    ]);
    const iv = new Uint8Array(16);
    const text = await crypto.subtle.encrypt({ name: 'AES-CBC', iv }, aes, new Uint8Array(40));
    const decrypt = () => crypto.subtle.decrypt({ name: 'AES-CBC', iv }, aes, text);
    return probe.median(() => Promise.all(Array.from({ length: count }, decrypt)), 3);
  }, WAITING);
  await desk.close();
  return [{ name: 'catch up on 5,000 encrypted messages', unit: 'ms', value, floor }];
}
