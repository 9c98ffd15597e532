import { AxeBuilder } from '@axe-core/playwright';
import { expect, type Page } from '@playwright/test';

/** Fails on every critical or serious finding of axe-core in what the page shows now, and on links that lead nowhere. */
export async function expectAccessible(page: Page): Promise<void> {
  // Text that is still fading in would be reported for its contrast.
  await page.waitForFunction(() =>
    document
      .getAnimations()
      .filter(({ timeline, playState }) => timeline === document.timeline && playState === 'running')
      .every(({ effect }) => Number(effect!.getComputedTiming().endTime) > 2000),
  );
  const { violations } = await new AxeBuilder({ page }).setLegacyMode().options({ iframes: false }).analyze();
  const findings = violations
    .filter(({ impact }) => impact === 'critical' || impact === 'serious')
    .flatMap(({ id, nodes }) => nodes.map(({ html }) => `${id}: ${html.slice(0, 200)}`));
  expect(findings).toEqual([]);
  expect(await deadLinks(page)).toEqual([]);
}

/**
 * The links out of the client whose click the page would cancel. Each is clicked without following it; links within the
 * client are canceled by its router, which goes there itself.
 */
const deadLinks = (page: Page): Promise<string[]> =>
  page.evaluate(() => {
    // The desktop program cancels each click, and has the system open the address.
    if ('ShellBridge' in window) return [];
    const [here] = location.href.split('#');
    const isCanceled = (link: HTMLAnchorElement) => {
      const click = new MouseEvent('click', { bubbles: true, cancelable: true });
      // Keeps the browser from following it. From here on only the page's own calls count.
      click.preventDefault();
      let isAsked = false;
      click.preventDefault = () => void (isAsked = true);
      Object.defineProperty(click, 'defaultPrevented', { get: () => isAsked });
      link.dispatchEvent(click);
      return isAsked;
    };
    return [...document.querySelectorAll<HTMLAnchorElement>('a[href]')]
      .filter((link) => link.href.split('#')[0] !== here && isCanceled(link))
      .map(({ outerHTML }) => outerHTML.slice(0, 200));
  });
