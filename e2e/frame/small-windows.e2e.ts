import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { row } from '../support/steps';

test('a window that gets narrow keeps the open chat in sight, and what is half typed', async ({ page }) => {
  await signIn(page);
  await row(page, 'control-room').click();
  const composer = page.locator('app-chat-input').getByRole('textbox');
  await composer.fill('Half a sent');
  await page.setViewportSize({ width: 320, height: 640 });
  await expect(composer).toBeInViewport({ ratio: 1 });
  await expect(row(page, 'control-room')).toBeHidden();
  await composer.press('End');
  await composer.pressSequentially('ence');
  await page.setViewportSize({ width: 1280, height: 800 });
  await expect(composer).toHaveText('Half a sentence');
  await expect(row(page, 'control-room')).toBeVisible();
});
