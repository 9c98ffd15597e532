/*
 * Gives each test that asks for one a virtual desktop tied to its own server, along with a more
 * patient expect and a login through the form. A desktop is started before the test body and
 * closed after it.
 */
import type { Page, TestInfo } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { VirtualDesktop } from '../../tools/desktop/virtual-desktop';
import { test as base, expect as quickly } from '../support/fixtures';
import { signInWithForm } from '../support/sign-in';

/** Starting a whole browser may stand behind one expectation. */
export const expect = quickly.configure({ timeout: 90_000 });

/** Each is a computer of its own. */
export const test = base.extend<{ desktop: VirtualDesktop; otherDesktop: VirtualDesktop }>({
  desktop: ({ server }, use, info) => provideDesktop(server.url, use, info),
  otherDesktop: ({ server }, use, info) => provideDesktop(server.url, use, info),
});

async function provideDesktop(url: string, use: (desktop: VirtualDesktop) => Promise<void>, info: TestInfo) {
  // Triples the time limit of the test.
  info.slow();
  const desktop = await VirtualDesktop.start(url);
  await use(desktop);
  // The logs are printed only for an unexpected outcome, cut to their last 4000 characters.
  if (info.status !== info.expectedStatus)
    console.error(desktop.log.slice(-4000), desktop.syncLog.slice(-4000));
  await desktop.close();
}

export async function logIn(page: Page): Promise<void> {
  await signInWithForm(page, { ...demoAccounts[0], stays: true });
  // The news of the version.
  await page.getByRole('button', { name: 'Close dialog' }).click();
}
