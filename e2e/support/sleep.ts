import type { Page } from '@playwright/test';
import type { RunningServer } from '../../server/start';

/** The page's computer sleeps while others go on: its scripts stand still, and its connections break. */
export async function sleepWhile(
  page: Page,
  { faults }: RunningServer,
  others: () => Promise<void>,
): Promise<void> {
  const browser = await page.context().newCDPSession(page);
  await browser.send('Page.setWebLifecycleState', { state: 'frozen' });
  faults.disconnectPush();
  await others();
  faults.restorePush();
  await browser.send('Page.setWebLifecycleState', { state: 'active' });
  await browser.detach();
}
