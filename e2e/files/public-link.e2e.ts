/*
 * Takes a protected link from a wrong password to the right one on its public page, after a
 * signed-in client has created the link by calling the server directly.
 */
import { demoAccounts } from '../../server/demo/demo';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { press, savedBy } from '../support/steps';

test('the page of a protected link keeps neither the last error nor the password', async ({
  page,
  server,
}) => {
  const owner = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
  const file = server.state.files.find(({ owner_id, ext }) => owner_id === owner.user.id && ext === 'txt')!;
  const { payload } = await owner.call('/share/create', { file_id: file.id, password: 'open sesame' });
  await page.goto(payload.share.url);
  const password = page.getByLabel('Password');
  await password.fill('open barley');
  await press(page, 'Download');
  await expect(page.getByRole('alert')).toHaveText('The password is not correct.');
  await expectAccessible(page);
  await password.fill('open sesame');
  const [name, text] = await savedBy(page, () => press(page, 'Download'));
  expect([name, text.length]).toEqual([file.name, file.size_byte]);
  // Checked only after the download: the success itself has to empty the alert that the wrong
  // attempt filled, and the password field along with it.
  await expect(page.getByRole('alert')).toHaveText('');
  await expect(password).toHaveValue('');
});
