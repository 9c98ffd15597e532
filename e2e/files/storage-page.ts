/*
 * Drives the storage page for the tests, where opening it, using a row's menu and selecting all
 * find their row by its exact name. openStorage has to come first, as it signs in and returns only
 * once a known file is listed.
 */
import type { Page } from '@playwright/test';
import type { RunningServer } from '../../server/start';
import { expect } from '../support/fixtures';
import { signIn } from '../support/sign-in';

/**
 * Exact, so that "Minutes" does not also find the row of "Minutes 2".
 */
export const row = (page: Page, name: string) =>
  page.getByRole('row').filter({ has: page.getByText(name, { exact: true }) });
export async function openStorage(page: Page): Promise<void> {
  await signIn(page);
  await page.locator('app-navigation a[href$="/cloud"]').click();
  await expect(row(page, 'Radio channels.txt')).toBeVisible();
}

export async function chooseFromMenu(page: Page, name: string, entry: string): Promise<void> {
  await row(page, name).click({ button: 'right' });
  await page.getByRole('menuitem', { name: entry, exact: true }).click();
}

export async function select(page: Page, ...names: string[]): Promise<void> {
  for (const name of names) await row(page, name).press('Space');
}

export function upload(page: Page, files: Record<string, string | Buffer>): Promise<void> {
  // A string is written as UTF-8, and '' makes a file of 0 bytes.
  const picked = Object.entries(files).map(([name, content]) => ({
    name,
    mimeType: '',
    buffer: Buffer.from(content),
  }));
  return page.locator('app-cloud-head input[type=file]').setInputFiles(picked);
}

/** The first of that name in a personal storage, which is Lene's. */
export const storedFile = ({ state }: RunningServer, name: string) =>
  state.files.find((file) => file.name === name && file.space.startsWith('personal'))!;
