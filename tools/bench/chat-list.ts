import type { Locator, Page } from 'playwright';
import type { ChatPlace } from '../../server/chats/tables';
import type { Stage } from './stage';

const FULL_PAGE = 30;

/** Encrypted conversations that fill a screen, those with the latest messages first. */
export function busyConversations({ server: { state }, colleagues }: Stage): ChatPlace[] {
  return state.chatMembersByUser
    .get(colleagues.readerId)
    .map(({ chat }) => chat)
    .filter((place) => place.startsWith('conversation'))
    .filter((place) => state.messagesByChat.count(place) > FULL_PAGE)
    .filter((place) => state.conversations.get(Number(place.split('/')[1]))?.encrypted);
}

/** The chat's entry in the list, scrolled into sight: the list draws only what is near. */
export async function entryOf(page: Page, place: ChatPlace): Promise<Locator> {
  const entry = page.locator(`app-chat-list-item a[href$="/${place}"]`);
  const scroller = page.locator('app-chat-list .scroller');
  for (let top = 0; !(await entry.count()); top += 400) {
    const isEnd = await scroller.evaluate((element, to) => {
      element.scrollTop = to;
      return element.scrollTop + 1 < to;
    }, top);
    // Older conversations come page by page.
    if (isEnd) top = Math.max(0, top - 800);
    await page.waitForTimeout(50);
  }
  return entry;
}

/** Opens a chat by its entry. Yields the time from the click until the window is full of readable messages. */
export async function openChat(page: Page, place: ChatPlace): Promise<number> {
  const entry = await entryOf(page, place);
  // Nobody clicks on a row that is not painted yet: the click would wait for the list to draw what was scrolled to.
  await entry.scrollIntoViewIfNeeded();
  await page.evaluate(() => probe.painted(() => true));
  const duration = page.evaluate(async () => {
    const texts = () => [...document.querySelectorAll('app-chat-message .text:not(.notice)')];
    const former = new Set(texts());
    const end = await probe.painted(() => {
      const shown = texts();
      if (!shown.length || shown.some((text) => former.has(text) || !text.childNodes.length)) return false;
      const { top } = document.querySelector('app-chat-scroller')!.getBoundingClientRect();
      return shown[0].getBoundingClientRect().top <= top;
    });
    return end - probe.lastInput['click'];
  });
  await entry.click();
  return duration;
}

/**
 * When the newest message of the open chat was painted, by the page's clock. Its reader scrolls along, as the list stops
 * at what they have not seen.
 */
export function newestShown(page: Page, text: string): Promise<number> {
  return page.evaluate(async (awaited) => {
    const scroller = document.querySelector('app-chat-scroller .scroller')!;
    const isThere = () => {
      scroller.scrollTop = 0;
      return [...document.querySelectorAll('app-chat-message .text')].at(-1)?.textContent.includes(awaited);
    };
    return performance.timeOrigin + (await probe.painted(isThere));
  }, text);
}
