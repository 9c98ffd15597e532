import type { Locator, Page } from '@playwright/test';

export const openChat = (page: Page, name: string): Promise<void> =>
  page.locator('app-chat-list').getByRole('link', { name }).first().click();

/** The newest bubble of the open chat that holds this text. */
export const bubble = (page: Page, text: string): Locator =>
  page.locator('app-chat-scroller app-chat-message').filter({ hasText: text }).last();

export async function write(page: Page, text: string): Promise<void> {
  await page.locator('app-chat-input').getByRole('textbox').fill(text);
  await page.keyboard.press('Enter');
  await bubble(page, text).locator('[data-icon^=done]').waitFor();
}

/** Opens a bubble's menu from the keyboard and picks an entry. */
export async function choose(message: Locator, entry: string): Promise<void> {
  await message.locator('.more').press('Enter');
  await message.page().getByRole('menuitem', { name: entry, exact: true }).click();
}
