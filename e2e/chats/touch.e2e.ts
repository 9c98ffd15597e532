/*
 * Drives the chats by touch, on an emulated phone and, in the last test, on a tablet whose browser
 * reports itself as a desktop one. The tests sign in first and then act through taps, long presses
 * and swipes on the real page. Since one gesture must not set off the effect of another, the
 * checks also cover what has to stay hidden after it.
 */
import { devices } from '@playwright/test';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { row } from '../support/steps';
import { swipe, touch } from '../support/swipe';

const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
test.use({ userAgent, viewport, hasTouch, isMobile });

test('on a phone a long press opens the menu of a message, and a swipe the navigation', async ({ page }) => {
  await signIn(page);
  await page.getByRole('link', { name: 'Mara Lindqvist' }).first().tap();
  const bubble = page
    .locator('app-chat-message .place')
    .filter({ has: page.locator('.text') })
    .last();
  // A plain tap must leave the .more button of the bubble invisible; here the long press is the
  // way to the menu.
  await bubble.locator('.text').last().tap();
  await expect(bubble.locator('.more')).toHaveCSS('opacity', '0');
  await expectAccessible(page);

  const finger = (screenX: number) => [{ identifier: 1, screenX, screenY: 300 }];
  // No touchend follows until the menu is visible, so the finger counts as resting, and the
  // retrying assertion waits out the press.
  await bubble.dispatchEvent('touchstart', { changedTouches: finger(50) });
  await expect(page.getByRole('menuitem', { name: 'Copy text' })).toBeVisible();
  await bubble.dispatchEvent('touchend', { changedTouches: finger(50) });
  await page.keyboard.press('Escape');

  await expect(page.getByRole('navigation', { name: 'Areas' })).toBeHidden();
  await swipe(bubble, 50, 250);
  await expect(page.getByRole('navigation', { name: 'Areas' })).toBeVisible();
});

test('on a phone, a swipe back returns the list of chats that a swipe has put away', async ({ page }) => {
  await signIn(page);
  const chat = row(page, 'Mara Lindqvist');
  const beside = page.locator('app-chat-default');
  await swipe(chat, 250, 50);
  await expect(chat).toBeHidden();
  // The row is hidden by now, so further swipes start on app-chat-default. The list went first and
  // the navigation second; they return in reverse order.
  await swipe(beside, 250, 50);
  await expect(page.getByRole('navigation', { name: 'Areas' })).toBeHidden();
  await swipe(beside, 50, 250);
  await expect(page.getByRole('navigation', { name: 'Areas' })).toBeVisible();
  await swipe(beside, 50, 250);
  await expect(chat).toBeVisible();
});

test('a finger that slips a little still taps', async ({ page }) => {
  await signIn(page);
  await page.evaluate(() => (location.hash = '#/contacts'));
  await page.locator('app-contact-list').getByText('Mara Lindqvist').tap();
  const profile = page.locator('app-user-profile');
  await touch(profile.getByRole('button', { name: 'Message' }), [[4.5, 0]]);
  await expect(page.locator('app-chat-head')).toContainText('Mara Lindqvist');
});

test.describe('on a tablet that passes for a computer', () => {
  // Replaces these two options alone; hasTouch and isMobile from the top of the file stay in
  // force.
  test.use({ userAgent: devices['Desktop Safari'].userAgent, viewport: { width: 820, height: 1180 } });

  test('the open chat shows the menu of its row', async ({ page }) => {
    await signIn(page);
    await row(page, 'Mara Lindqvist').tap();
    await page.locator('app-chat-list-item').getByRole('button', { name: 'More' }).tap();
    await page.getByRole('menuitem', { name: 'Mark as unread' }).tap();
    await expect(row(page, 'Mara Lindqvist')).toContainText('unread');
  });
});
