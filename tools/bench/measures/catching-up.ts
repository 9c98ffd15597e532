import { busyConversations, newestShown, openChat } from '../chat-list';
import type { Figure } from '../figures';
import type { Desk, Stage } from '../stage';

const WAITING = 5000;
/** The list keeps about this much room for each message that it has but does not draw. */
const PIXELS_A_MESSAGE = 55;

/** The connection was gone for a while, and a lot was written in the open chat: on loopback and over the slow line. */
export async function measureCatchingUp(stage: Stage): Promise<Figure[]> {
  const near = await stage.enter();
  const { all } = await catchUp(stage, near);
  const floor = await decryptBare(near);
  await near.close();
  const far = await stage.enter('lene', await stage.relay());
  const slow = await catchUp(stage, far);
  await far.close();
  return [
    { name: 'catch up on 5,000 encrypted messages', unit: 'ms', value: all, floor },
    { name: 'slow line: newest of 5,000 missed messages', unit: 'ms', value: slow.newest, floor: 100 },
    { name: 'slow line: all of 5,000 missed messages', unit: 'ms', value: slow.all },
  ];
}

/** Times from the first request for what is missing: waiting for the connection is not what is measured. */
async function catchUp(stage: Stage, { page }: Desk): Promise<{ newest: number; all: number }> {
  const { server, colleagues } = stage;
  const place = busyConversations(stage)
    .filter((chat) => colleagues.places().includes(chat))
    .at(-1)!;
  await openChat(page, place);
  server.faults.disconnectPush();
  const last = `the last of them, ${Date.now()}`;
  const texts = Array.from({ length: WAITING - 1 }, (_, at) => `message ${at} of those that waited a while`);
  await colleagues.leave(place, [...texts, last]);
  stage.outdateCaches();

  // The object cache asks for messages all the while, but only for previews.
  const asked = page.waitForRequest((request) =>
    /&timestamp=.*&preview=false/.test(request.postData() ?? ''),
  );
  const allShown = page.evaluate(async (height) => {
    const scroller = document.querySelector('app-chat-scroller .scroller')!;
    return performance.timeOrigin + (await probe.painted(() => scroller.scrollHeight > height));
  }, WAITING * PIXELS_A_MESSAGE);
  const newestSeen = newestShown(page, last);
  server.faults.restorePush();
  const [request, newest, all] = await Promise.all([asked, newestSeen, allShown]);
  const { startTime } = request.timing();
  return { newest: newest - startTime, all: all - startTime };
}

function decryptBare({ page }: Desk): Promise<number> {
  return page.evaluate(async (count) => {
    const aes = await crypto.subtle.generateKey({ name: 'AES-CBC', length: 256 }, false, [
      'encrypt',
      'decrypt',
    ]);
    const iv = new Uint8Array(16);
    const text = await crypto.subtle.encrypt({ name: 'AES-CBC', iv }, aes, new Uint8Array(40));
    const decrypt = () => crypto.subtle.decrypt({ name: 'AES-CBC', iv }, aes, text);
    return probe.median(() => Promise.all(Array.from({ length: count }, decrypt)), 3);
  }, WAITING);
}
