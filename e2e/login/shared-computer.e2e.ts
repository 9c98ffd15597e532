/*
 * Signs two people in within one browser, one with a session that stays, and checks that new tabs,
 * drafts and a log-out do not mix them up. Senders are checked in the server's state, the draft on
 * the page itself.
 */
import { demoAccounts } from '../../server/demo/demo';
import { expect, test } from '../support/fixtures';
import { openChat } from '../support/messages';
import { logOut, signIn, signInWithForm } from '../support/sign-in';

test('two people at one computer keep apart what they write, also over the log-out of the one who stays signed in', async ({
  page,
  server,
}) => {
  const [lene, mara] = demoAccounts;
  await signInWithForm(page, lene);
  const staying = await page.context().newPage();
  await staying.goto(`${server.url}/settings.json`);
  await signIn(staying, { ...mara, stays: true });

  const chat = page.getByRole('link', { name: 'canteen' }).first();
  for (const [button, modifiers] of [
    ['left', ['Control']],
    ['middle', []],
  ] as const) {
    // Both kinds of click open a new tab, which must belong to Lene although Mara is the one who
    // stays signed in. The wait starts before the click, or the tab could open unnoticed.
    const opened = page.context().waitForEvent('page');
    await chat.click({ button, modifiers: [...modifiers] });
    const tab = await opened;
    await tab.getByRole('textbox', { name: 'Write to' }).fill(`By the ${button} button`);
    await tab.keyboard.press('Enter');
    await expect
      .poll(() => server.state.messages.find(({ text }) => text === `By the ${button} button`)?.sender_id)
      .toBe(server.state.users.find(({ email }) => email === lene.email)!.id);
    await tab.close();
  }

  await openChat(page, 'canteen');
  // Never sent, so it has to survive Mara's log-out and a reload.
  await page.getByRole('textbox', { name: 'Write to' }).fill('Half a thought');
  await logOut(staying);
  await expect(staying.getByRole('heading', { name: 'Welcome' })).toBeVisible();
  await page.reload();
  await expect(page.getByRole('textbox', { name: 'Write to' })).toHaveText('Half a thought');
});
