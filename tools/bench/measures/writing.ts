/*
 * Times typing and sending between two signed-in browsers, then repeats the typing on a bare
 * editable paragraph to learn what browser and driver cost by themselves. `keysToLetters` serves
 * both editors, so its results can be compared; `seenAt` runs on both sides of the chat that
 * `commonChat` picks. The floor for the other side also adds the delivery time reported by the
 * colleagues.
 */
import type { Page } from 'playwright';
import { type Figure, median } from '../figures';
import type { Stage } from '../stage';

const LETTERS = 'a station looked after itself';
const MESSAGES = 7;
const EDITOR = '.ql-editor';

/** From a key press to the character, and from Enter to the message here and on the other side. */
export async function measureWriting(stage: Stage): Promise<Figure[]> {
  const [writer, reader] = await Promise.all([stage.enter('lene'), stage.enter('mara')]);
  const chat = commonChat(stage);
  for (const { page } of [writer, reader]) {
    await page.evaluate((place) => (location.hash = `#/chats/messages/${place}`), chat);
    await page.locator('app-chat-message').last().waitFor();
    // With unread messages a chat opens above its end, where a new one would not be seen.
    await page.locator('app-chat-scroller .scroller').evaluate((scroller) => (scroller.scrollTop = 0));
    await page.waitForTimeout(300);
  }
  await writer.page.locator(EDITOR).click();
  const letters = await keysToLetters(writer.page, EDITOR);
  // Sends the sentence unmeasured, so that the texts of the rounds are not appended to it.
  await writer.page.keyboard.press('Enter');

  const [here, there] = [[] as number[], [] as number[]];
  for (let number = 0; number < MESSAGES; number++) {
    // The time makes each text its own, so an earlier round's message cannot satisfy `seenAt`.
    const text = `measured ${Date.now()}`;
    await writer.page.keyboard.type(text);
    // Both pages watch before Enter is pressed, or a fast message could be painted before anyone
    // looks.
    const seen = [writer, reader].map(({ page }) => page.evaluate(seenAt, text));
    await writer.page.keyboard.press('Enter');
    // Read before the next text is typed, while the last keydown is still Enter. Each page counts
    // from its own origin, so the origin is added: 1,000,000 + 5,000 here and 990,000 + 15,040
    // there are 40 ms apart.
    const pressed = await writer.page.evaluate(() => performance.timeOrigin + probe.lastInput['keydown']);
    const [own, other] = await Promise.all(seen);
    here.push(own - pressed);
    there.push(other - pressed);
  }
  await Promise.all([writer.close(), reader.close()]);

  // Opened without a person, this browser has an empty profile, yet it carries the probe like any
  // other.
  const bare = await stage.open();
  await bare.page.goto(stage.emptyPageUrl);
  await bare.page.evaluate(() => document.body.replaceChildren(document.createElement('p')));
  await bare.page.evaluate(() => (document.querySelector('p')!.contentEditable = 'true'));
  await bare.page.locator('p').focus();
  const floor = await keysToLetters(bare.page, 'p');
  await bare.close();
  return [
    { name: 'key press to character', unit: 'ms', value: median(letters), floor: median(floor) },
    { name: 'Enter to message on the screen', unit: 'ms', value: median(here), floor: median(floor) },
    {
      name: "Enter to the other client's screen",
      unit: 'ms',
      value: median(there),
      floor: median(floor) + (await stage.colleagues.timeToDeliver()),
    },
  ];
}

/** Mara and Lene's own conversation. */
export function commonChat({ server: { state }, colleagues }: Stage): string {
  const mara = state.users.find(({ first_name }) => first_name === 'Mara')!.id;
  const placesOf = (id: number) => state.chatMembersByUser.get(id).map(({ chat }) => chat);
  const others = new Set(placesOf(mara));
  // Being in the same place is not enough: channels and conversations with a third member are
  // passed over. The organisation must hold such a chat, as the `!` only quiets the type check.
  return placesOf(colleagues.readerId).find(
    (place) =>
      place.startsWith('conversation') && others.has(place) && state.chatMembersByChat.count(place) === 2,
  )!;
}

/**
 * The editor must be focused and empty, because the position in the sentence serves as the
 * expected length.
 */
async function keysToLetters(page: Page, editor: string): Promise<number[]> {
  const durations: number[] = [];
  for (const [at, letter] of [...LETTERS].entries()) {
    // The function runs in the page and sees nothing of this module, hence the selector and length
    // as arguments. For the third letter `at` is 2, so it waits until the text is longer than 2.
    const shown = page.evaluate(
      async ([selector, length]) => {
        const field = document.querySelector(selector)!;
        const end = await probe.painted(() => field.textContent.length > length);
        return end - probe.lastInput['keydown'];
      },
      [editor, at] as const,
    );
    await page.keyboard.press(letter === ' ' ? 'Space' : letter);
    // Awaited before the next key, which would otherwise overwrite `lastInput`.
    durations.push(await shown);
  }
  return durations;
}

/** The moment, comparable between pages, at which the text stands among the messages. */
const seenAt = async (text: string): Promise<number> => {
  // Looks through all messages, not just the last, so the order in which they stand does not
  // matter.
  const isThere = () =>
    [...document.querySelectorAll('app-chat-message .text')].some((one) => one.textContent.includes(text));
  return performance.timeOrigin + (await probe.painted(isThere));
};
