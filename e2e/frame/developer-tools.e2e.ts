/*
 * Walks through the developer window before and after the login: its flags, its socket buttons and
 * a colour that has to outlast a reload, until the first toggle closes the window for good.
 */
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signInWithForm } from '../support/sign-in';

test.use({ serverSettings: { developerFlags: ['dev_tools_enabled'] } });

test('the developer window switches its flags and keeps a changed colour', async ({ page }) => {
  const tools = page.getByRole('dialog', { name: 'Developer Tools' });
  await page.getByRole('button', { name: 'Developer-Tools' }).click();
  await expect(tools.getByText('running')).toBeVisible();
  await page.keyboard.press('Escape');

  await signInWithForm(page);
  await page.getByRole('button', { name: 'Developer Settings' }).click();
  // Listing all toggles does not wait for them, so a label of the window is awaited first. The
  // first toggle is kept apart, as it switches off the window itself; 11 flags remain.
  const [master, ...flags] = await tools
    .getByText('VoIP', { exact: true })
    .waitFor()
    .then(() => tools.locator('app-toggle button').all());
  expect(flags).toHaveLength(11);
  await expectAccessible(page);
  const stored = () => page.evaluate(() => Object.keys(localStorage).length);
  const before = await stored();
  for (const flag of flags) await flag.click();
  // Each flag clicked adds a key of its own to the storage: 4 keys before make 15 after.
  expect(await stored()).toBe(before + 11);

  await tools.getByRole('button', { name: 'Disconnect' }).click();
  await expect(tools.getByRole('status')).toHaveText('disconnect');
  await tools.getByRole('button', { name: 'Connect', exact: true }).click();
  await expect(tools.getByLabel('Socket URL')).toBeHidden();

  await tools.getByRole('button', { name: 'Styles' }).click();
  await tools.getByLabel('--primary-100').fill('#123456');
  await tools.getByRole('button', { name: 'Apply' }).click();
  await page.reload();
  // Read after a reload, so the colour must come from what was stored, not from the running page.
  await expect(page.locator('html')).toHaveCSS('--primary-100', '#123456');
  await page.getByRole('button', { name: 'Change theme' }).click();
  await expect(page.locator('html')).toHaveClass(/theme--dark/);

  await page.getByRole('button', { name: 'Developer Settings' }).click();
  await master.click();
  await expect(tools).toBeHidden();
});
