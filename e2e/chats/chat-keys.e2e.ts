import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';

const [lene, mara] = demoAccounts;

async function openChat(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  await expect(page.locator('app-chat-head').getByRole('heading')).toContainText(name);
}

test('a bad key is replaced although neither member hears of the other', async ({
  page,
  otherPage: other,
  server,
}) => {
  const { state, faults } = server;
  const ids = [lene, mara].map(({ email }) => state.users.find((user) => user.email === email)!.id);
  const own = state.chatMembers.find(({ chat, user_id }) => {
    const members = state.chatMembersByChat.get(chat).map((member) => member.user_id);
    return (
      chat.startsWith('conversation') &&
      user_id === ids[0] &&
      members.length === 2 &&
      members.includes(ids[1])
    );
  })!;
  state.chatMembers.update(own, { key: btoa('damaged'), key_signature: null });
  await Promise.all([signIn(page), signIn(other, mara)]);
  // Both lists stay as they were loaded: only the record fetched with the chat tells what happened.
  faults.disconnectPush();

  await openChat(page, 'Mara Lindqvist');
  // Not the banner that confirms it: the notice of the lost connection may replace that at any moment.
  const answered = page.waitForResponse('**/security/reset_content_key');
  await page.getByRole('button', { name: 'Request', exact: true }).click();
  await (await answered).finished();
  expect(state.chatMembers.get(own.id)!.key_requested).not.toBeNull();
  await openChat(page, 'canteen');

  await openChat(other, 'Lene Marwick');
  const transmit = other.getByRole('button', { name: 'transmit' });
  await expect(transmit).toBeVisible();
  await expectAccessible(other);
  await transmit.click();
  await expect.poll(() => state.chatMembers.get(own.id)!.key_requested).toBeNull();

  await openChat(page, 'Mara Lindqvist');
  await expect(page.locator('app-chat-message').last()).not.toContainText('could not be decrypted');
  await expect(page.getByRole('dialog')).toHaveCount(0);
});
