/*
 * Starts the server with an edition set in its settings and checks that the formatting tools of a
 * public channel then offer a button for direction.
 */
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

test.use({ serverSettings: { edition: 'umbrel' } });

test('the settings file chooses the edition', async ({ page, server }) => {
  await signIn(page);
  const { id } = server.state.channels.find(({ type }) => type === 'public')!;
  await page.goto(`${server.url}/#/chats/messages/channel/${id}`);
  await page.getByRole('button', { name: 'Formatting' }).click();
  await expect(page.getByRole('button', { name: /direction/i })).toBeVisible();
});
