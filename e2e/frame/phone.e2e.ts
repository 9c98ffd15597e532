import { devices } from '@playwright/test';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
test.use({ userAgent, viewport, hasTouch, isMobile });

test('on a phone, each page of the settings and the administration leads back to their list', async ({
  page,
}) => {
  await signIn(page);
  for (const [area, entry] of [
    ['client-settings/email', 'Language'],
    ['company-settings/info', 'Contact groups'],
  ]) {
    await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
    const link = page.getByRole('link', { name: entry, exact: true });
    await link.tap();
    await expect(page.getByRole('heading', { name: entry, exact: true })).toBeVisible();
    await expect(link).toBeHidden();
    await expectAccessible(page);
    await page.getByRole('button', { name: 'Back', exact: true }).tap();
    await expect(link).toBeVisible();
    await expect(page.getByRole('navigation', { name: 'Areas' })).toBeVisible();
  }
});

test('on a phone, an area without a list leads back to the navigation bar', async ({ page }) => {
  await signIn(page);
  const navigation = page.getByRole('navigation', { name: 'Areas' });
  for (const [area, title] of [
    ['cloud', 'Files'],
    ['marketplace', 'Marketplace'],
    ['surveys', 'Surveys'],
  ]) {
    await page.evaluate((hash) => (location.hash = hash), `#/${area}`);
    await page.getByRole('heading', { name: title, exact: true }).tap();
    await expect(navigation).toBeHidden();
    await page.getByRole('button', { name: 'Back', exact: true }).tap();
    await expect(navigation).toBeVisible();
  }
});
