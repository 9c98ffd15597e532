import { readFile } from 'node:fs/promises';
import type { Locator, Page } from '@playwright/test';

/** A chat in the list. */
export const row = (page: Page, name: string): Locator =>
  page.getByRole('complementary', { name: 'Chats' }).getByRole('link', { name });

export const button = (scope: Page | Locator, name: string): Locator =>
  scope.getByRole('button', { name, exact: true });

export const press = (scope: Page | Locator, name: string): Promise<void> => button(scope, name).click();

export const choose = (page: Page, name: string): Promise<void> =>
  page.getByRole('menuitem', { name, exact: true }).click();

export async function chooseFromMenu(page: Page, chat: string, entry: string): Promise<void> {
  await row(page, chat).click({ button: 'right' });
  await choose(page, entry);
}

/** Opens a side panel of the open chat through its information. */
export async function openPanel(page: Page, name: string): Promise<Locator> {
  const sidebar = page.locator('app-chat-messages-sidebar');
  await page
    .locator('app-chat-head')
    .getByRole('button', { name: /information/i })
    .click();
  await sidebar.getByText(name, { exact: true }).click();
  return sidebar;
}

/** Which file the browser saves after this press: its name, and what it holds. */
export async function savedBy(page: Page, act: () => Promise<void>): Promise<[string, string]> {
  const [download] = await Promise.all([page.waitForEvent('download'), act()]);
  return [download.suggestedFilename(), await readFile(await download.path(), 'latin1')];
}

/** The page that opens in a tab of its own after this press. */
export async function openedBy(page: Page, act: () => Promise<void>): Promise<Page> {
  const [opened] = await Promise.all([page.context().waitForEvent('page'), act()]);
  return opened;
}

/** A file as a person picks it. */
export interface Picked {
  name: string;
  mimeType: string;
  buffer: Buffer;
}

/** Drags with the left button from the middle of an element. Playwright's own mouse takes the files out of a drag. */
export async function drag(source: Locator, [right, down]: [number, number]): Promise<void> {
  await source.hover();
  const { x, y, width, height } = (await source.boundingBox())!;
  const [left, top] = [x + width / 2, y + height / 2];
  const page = source.page();
  const mouse = await page.context().newCDPSession(page);
  const send = (type: 'mousePressed' | 'mouseMoved' | 'mouseReleased', part: number) =>
    mouse.send('Input.dispatchMouseEvent', {
      type,
      x: left + right * part,
      y: top + down * part,
      button: 'left',
      buttons: type === 'mouseReleased' ? 0 : 1,
      clickCount: 1,
    });
  await send('mousePressed', 0);
  for (const part of [0.5, 0.9, 1]) await send('mouseMoved', part);
  await send('mouseReleased', 1);
  await mouse.detach();
}

/** Fires the events of a paste or a drag that carries the files. */
export function carry(target: Locator, types: string[], files: Picked[]): Promise<void> {
  const plain = files.map(({ name, mimeType, buffer }) => ({ name, mimeType, bytes: [...buffer] }));
  return target.evaluate(
    (element, { types, plain }) => {
      const data = new DataTransfer();
      for (const { name, mimeType: type, bytes } of plain)
        data.items.add(new File([new Uint8Array(bytes)], name, { type }));
      const init = { bubbles: true, cancelable: true, clipboardData: data, dataTransfer: data };
      for (const type of types)
        element.dispatchEvent(type === 'paste' ? new ClipboardEvent(type, init) : new DragEvent(type, init));
    },
    { types, plain },
  );
}
