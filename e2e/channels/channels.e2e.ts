/*
 * Takes channels through creation, editing, invitations, requests, leaving and removal, with the
 * user's page on one side and the server's state on the other. Faults are queued for a server
 * address just before the press that triggers the call: a refusal, an answer that gets lost, or
 * one that is held back until the test releases it. After such a fault the tests look at what the
 * dialog says and whether a further attempt ends in the right state. Other people act through a
 * second page or through a bare `Client`, which calls the server without a browser.
 */
import type { Locator, Page } from '@playwright/test';
import { join } from '../../server/company/create';
import { membershipOf } from '../../server/company/tables';
import { demoAccounts } from '../../server/demo/demo';
import { keyPairId } from '../../server/keys/tables';
import { createUser } from '../../server/people/create';
import type { RunningServer } from '../../server/start';
import { Client } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { choose, chooseFromMenu, openPanel, press, row } from '../support/steps';
import { expectToast } from '../support/toasts';

const mara = demoAccounts[1];
/**
 * The heading carries the # in front of the name, so comparisons have to include it.
 */
const title = (page: Page) => page.locator('app-chat-head').getByRole('heading');
const nameField = (page: Page) => page.getByRole('textbox', { name: 'Name', exact: true });
/**
 * Searches the state anew at each call, so a channel is found under the name it has at that
 * moment. The `!` hides that an unknown name gives undefined.
 */
const channelNamed = ({ state }: RunningServer, wanted: string) =>
  state.channels.find(({ name }) => name === wanted)!;

/** Whether something lies over it, such as the buttons that stay in view at the end of the window. */
const isCovered = (locator: Locator) =>
  locator.evaluate((element) => {
    // Tests a single point, 20 pixels from the left edge at half height: a box at left 100, top 40
    // and 30 high is probed at (120, 55). A child found there counts as the element itself. A
    // point outside the window finds nothing, which counts as covered.
    const { left, top, height } = element.getBoundingClientRect();
    return !element.contains(document.elementFromPoint(left + 20, top + height / 2));
  });

async function chooseType(page: Page, type: string): Promise<void> {
  await page.getByRole('combobox', { name: 'Channel type' }).click();
  await page.getByRole('option', { name: type }).click();
}

/**
 * Creates a channel of the type that the dialog proposes and writes the first message while the
 * server still holds back its answer. Words typed in that gap must neither be lost nor go
 * elsewhere, so the message has to appear in the new channel.
 */
async function createClosedChannel(
  page: Page,
  { faults }: RunningServer,
  name: string,
  message: string,
): Promise<void> {
  // The function given to a promise runs at once, so `answer` is set before the next line; the `!`
  // tells the compiler so.
  let answer!: () => void;
  faults.next('/channels/create', { heldUntil: new Promise<void>((resolve) => (answer = resolve)) });
  await press(page, 'New Channel');
  await nameField(page).fill(name);
  await press(page, 'Create');
  // Typed on the keyboard without aiming at a field, so the page itself must already have put the
  // focus where a message is written.
  await page.keyboard.type(message);
  await page.keyboard.press('Enter');
  answer();
  await expect(title(page)).toHaveText(`#${name}`);
  await expect(page.locator('app-chat-message')).toContainText(message);
}

test('a public channel is created, and edited with a picture that is then removed', async ({
  page,
  server,
}) => {
  await signIn(page);
  await press(page, 'New Channel');
  await expect(nameField(page)).toBeFocused();
  await nameField(page).fill('canteen');
  await chooseType(page, 'Public');
  await page.getByLabel('Channel terms').fill('Be kind.');
  await press(page, 'Create');
  await expect(page.getByRole('alert')).toHaveText('A channel with this name already exists.');
  await expectAccessible(page);
  await nameField(page).fill('hedge');
  server.faults.next('/channels/create', 'lost answer');
  await press(page, 'Create');
  await expect(page.getByRole('alert')).toContainText('not known whether this was done');
  // With its answer lost, "hedge" may exist by now, so the next attempt takes another name. The
  // spaces around it must be trimmed, since the title is later compared with "#garden".
  await nameField(page).fill(' garden ');
  server.faults.next('/channels/create', { refuse: 'operation_failed' });
  await press(page, 'Create');
  await expect(page.getByRole('alert')).toContainText('could not be created');
  let answer = () => {};
  server.faults.next('/channels/create', { heldUntil: new Promise<void>((done) => (answer = done)) });
  // Once the request is under way, neither Escape nor Cancel takes it back: after the answer the
  // channel opens and no dialog is left behind.
  await press(page, 'Create');
  await page.keyboard.press('Escape');
  await press(page, 'Cancel');
  answer();
  await expect(title(page)).toHaveText('#garden');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // The terms were typed once, before three failed attempts, so finding them here shows that the
  // form kept its content throughout.
  expect(channelNamed(server, 'garden')).toMatchObject({
    type: 'public',
    visible: true,
    disclaimer: 'Be kind.',
  });

  await chooseFromMenu(page, 'garden', 'Edit channel');
  await nameField(page).fill('orchard');
  await page.getByRole('switch', { name: 'Restrict writing' }).click();
  await page.locator('app-channel-image input').setInputFiles('assets/images/notice.png');
  await press(page, 'Save picture');
  await expect(page.locator('app-channel-image img')).toBeVisible();
  await expectAccessible(page);
  server.faults.next('/channels/edit', { refuse: 'no_permission' });
  // In a low window the message could end up beneath the buttons that stay in view, so its being
  // there is not enough and its position is checked too.
  await page.setViewportSize({ width: 1280, height: 600 });
  await press(page, 'Save changes');
  await expect(page.getByRole('alert')).toHaveText('You do not have permission for this.');
  expect(await isCovered(page.getByRole('alert'))).toBe(false);
  server.faults.next('/channels/edit', 'lost answer');
  await press(page, 'Save changes');
  await expect(page.getByRole('alert')).toContainText('not known whether this was done');
  // The picture travels in a call of its own, so its answer can be lost although the edit itself
  // went through. The new name and the picture must both be shown all the same.
  server.faults.next('/channels/setImage', 'lost answer');
  await press(page, 'Save changes');
  await expect(row(page, 'orchard').locator('img')).toBeVisible();
  expect(channelNamed(server, 'orchard').writable).toBe('selected');

  await chooseFromMenu(page, 'orchard', 'Edit channel');
  await press(page, 'Change the picture');
  await choose(page, 'Delete');
  await press(page, 'Automatic deletion is off');
  const days = page.getByLabel('Days until deletion');
  // Measured before the window shrinks. With the field at 500.4 and 40 high, the new window height
  // is 541 + 5 = 546, which puts the field right at the lower edge.
  const { y, height } = (await days.boundingBox())!;
  // The field ends where the window does, under the buttons that stay in view there.
  await page.setViewportSize({ width: 1280, height: Math.ceil(y + height) + 5 });
  // Reaching the field by keyboard must scroll it clear of the buttons, or its user would type
  // into something hidden.
  await page.keyboard.press('Tab');
  await expect(days).toBeFocused();
  expect(await isCovered(days)).toBe(false);
  await days.hover();
  // Turning the wheel over the focused number field must scroll and not change the number. The
  // saved value proves it: still 30 days, kept in seconds as 2,592,000.
  await page.mouse.wheel(0, 100);
  await press(page, 'Save changes');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  expect(channelNamed(server, 'orchard').message_ttl).toBe(30 * 86_400);
  await expect(row(page, 'orchard').locator('img')).toHaveCount(0);
});

test('a channel with a password is created from the overview, its password changed, and the channel joined', async ({
  page,
  otherPage,
  server,
}) => {
  await signIn(page);
  await press(page, 'Channels');
  await press(page, 'New channel');
  await nameField(page).fill('vault');
  await chooseType(page, 'Password protected');
  await page.getByLabel('Channel password').fill('first');
  await page.getByLabel('Repeat the password').fill('first');
  await press(page, 'Create');
  await expect(title(page)).toHaveText('#vault');

  await chooseFromMenu(page, 'vault', 'Edit channel');
  // A channel that has a password offers fields for a new one, again with a repetition that has to
  // match.
  await page.getByLabel('New password', { exact: true }).fill('second');
  await page.getByLabel('Repeat the new password').fill('second');
  await press(page, 'Save changes');
  await expect(page.getByRole('dialog')).toHaveCount(0);

  await signIn(otherPage, mara);
  const { id } = channelNamed(server, 'vault');
  // Opens the channel by its address, as a link would. Mara is no member, so the password dialog
  // comes up, and she gives the changed password.
  await otherPage.evaluate((hash) => (location.hash = hash), `/chats/messages/channel/${id}`);
  // Enter comes before the page has drawn the button as ready.
  await otherPage.getByRole('dialog').getByLabel('Password', { exact: true }).fill('second');
  await otherPage.keyboard.press('Enter');
  await expect(otherPage.locator('app-chat-input')).toBeVisible();
});

test('a group of more than a hundred gets the key of a closed channel', async ({
  page,
  otherPage,
  server,
}) => {
  const { state } = server;
  const { company_id } = channelNamed(server, 'canteen');
  const maraId = state.users.find(({ email }) => email === mara.email)!.id;
  // The group ends up with Mara and the 104 people created below, 105 in all, so one round of a
  // hundred would not reach everybody.
  const group_ids = [state.groups.add({ company_id, name: 'All shifts', description: '' }).id];
  state.memberships.update(membershipOf(state, maraId, company_id)!, { group_ids });
  // Creating people on the server gives them no keys. Mara's are copied to each of them under an
  // id built from the new owner, so that a channel key can be encrypted for everyone in the group.
  const keyPairs = state.keyPairs.filter(({ user_id }) => user_id === maraId);
  for (let number = 0; number < 104; number++) {
    const { id } = createUser(state, {
      password: '',
      first_name: 'Extra',
      last_name: `${number}`,
      email: `${number}@example.org`,
    });
    join(state, company_id, id, [], { group_ids });
    // Borrowed keys, which the server does not vouch for.
    for (const pair of keyPairs)
      state.keyPairs.put({ ...pair, id: keyPairId(id, pair.type, pair.format), user_id: id });
  }

  await signIn(page);
  await createClosedChannel(page, server, 'shift-plan', 'Only for members');
  await chooseFromMenu(page, 'shift-plan', 'Invite members');
  await page.getByRole('option', { name: 'All shifts' }).click();
  await expectAccessible(page);
  // The members of the group are asked for when the invitation is sent. If that fails, nothing
  // goes out, and the dialog stays open for another press.
  server.faults.next('/groups/list_members', { refuse: 'operation_failed' });
  await press(page, 'Send invitation');
  await expect(page.getByText('The invitation could not be sent.')).toBeVisible();
  // Who has never signed in has no key that the channel's could be encrypted for.
  const late = createUser(state, {
    password: '',
    first_name: 'Late',
    last_name: 'Starter',
    email: 'l@s.org',
  });
  // Joins the group between the two attempts, so the second one must fetch the members again
  // instead of relying on an earlier list.
  join(state, company_id, late.id, [], { group_ids });
  await press(page, 'Send invitation');
  // One person without a key holds up the whole invitation until the sender decides to go on
  // without them.
  await expect(page.getByRole('dialog', { name: 'Nobody was invited' })).toContainText('Late Starter');
  await press(page, 'Invite the others');
  await press(page, 'Continue');
  await expect(page.getByText('The invitation was sent.')).toBeVisible();
  const invites = state.invitesByChannel.get(channelNamed(server, 'shift-plan').id);
  // Mara and the 104 others, each with an encrypted key and its signature. The late starter is not
  // among them.
  expect(invites.filter(({ key, key_signature }) => key && key_signature)).toHaveLength(105);

  await signIn(otherPage, mara);
  await otherPage.locator('app-notification-bell').getByRole('button').click();
  await press(otherPage.getByRole('article').filter({ hasText: 'shift-plan' }), 'Accept');
  // The message was written before Mara was a member, so she can read it only if the key in her
  // invitation really opens the channel.
  await expect(otherPage.getByText('Only for members')).toBeVisible();
});

test('somebody whose request is confirmed reads the closed channel, and an invited person shows as pending', async ({
  page,
  otherPage,
  server,
}) => {
  await signIn(page);
  await createClosedChannel(page, server, 'budget', 'Figures for next year');
  await chooseFromMenu(page, 'budget', 'Edit channel');
  await page.getByLabel('Description', { exact: true }).fill('Planning');
  await press(page, 'Save changes');
  await expect(page.locator('app-chat-head')).toContainText('Planning');
  await chooseFromMenu(page, 'budget', 'Invite members');
  await expect(page.getByRole('searchbox')).toBeFocused();
  await page.getByRole('option', { name: 'Tobias Ferrenbach' }).click();
  // Tobias can be picked from the list, but sending reports that he has no key yet. He stays
  // chosen until he is removed by hand.
  await press(page, 'Send invitation');
  await expect(page.getByText('That needs their own key')).toBeVisible();
  await press(page, 'OK');
  await press(page, 'Remove Tobias Ferrenbach');
  await page.getByRole('option', { name: 'Petra Szolnay' }).click();
  await page.getByLabel('Message (optional)').fill('Welcome');
  await page.keyboard.press('Escape');
  // Declining to discard must give the focus back to the form, because the next step sends it with
  // Enter alone.
  await press(page.getByRole('dialog', { name: 'Discard changes' }), 'Cancel');
  server.faults.next('/channels/createInvite', 'lost answer');
  await page.keyboard.press('Enter');
  await expect(page.getByText('not known whether this was done')).toBeVisible();
  await page.keyboard.press('Enter');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  // Enter was pressed twice, the first time with a lost answer. An array is matched by its length
  // too, so exactly one invitation may exist.
  expect(server.state.invitesByChannel.get(channelNamed(server, 'budget').id)).toMatchObject([
    { text: 'Welcome' },
  ]);
  const panel = await openPanel(page, 'Pending invitations');
  await press(panel, 'Invite');
  const search = page.getByRole('dialog').getByRole('searchbox');
  await search.fill('petra');
  // Petra's invitation is still open, and the search says why she is missing instead of finding
  // nobody.
  await expect(page.getByText('Already a member or invited: Petra Szolnay')).toBeVisible();
  await search.fill('');
  await page.getByRole('option', { name: 'Ilse Okoro' }).click();
  // Choosing Ilse must have put the focus back into the search field, since these keys are not
  // aimed at any element.
  await page.keyboard.type('yusuf');
  // Whoever is in a hurry takes Yusuf for chosen.
  await press(page, 'Send invitation');
  // A name that is typed but not chosen stops the sending. Otherwise Ilse alone would be invited
  // and Yusuf silently forgotten.
  await expectToast(page, '“yusuf” has not been chosen');
  await expect(page.getByRole('option')).toHaveText([/Yusuf/]);
  await page.keyboard.press('Enter');
  const { state } = server;
  const { id: yusuf } = state.users.find(({ first_name }) => first_name === 'Yusuf')!;
  // Yusuf leaves the company after he was chosen, so the choice on the page is out of date when it
  // is sent.
  state.memberships.delete(state.membershipsByUser.first(yusuf)!.id);
  await press(page, 'Send invitation');
  await expect(page.getByText('Yusuf Adelmann can no longer be chosen')).toBeVisible();
  await press(page, 'OK');
  await page.getByRole('button', { name: 'Remove Yusuf Adelmann' }).click();
  await press(page, 'Send invitation');
  await expect(panel).toContainText('Ilse Okoro');

  await signIn(otherPage, mara);
  const address = `#/chats/messages/channel/${channelNamed(server, 'budget').id}`;
  const open = () => otherPage.evaluate((hash) => (location.hash = hash), address);
  await open();
  await press(otherPage, 'Request access');
  await expect(otherPage.getByRole('button', { name: 'Request sent' })).toBeVisible();
  // Moves Mara's page elsewhere so that `open` works again later: setting the hash to the value it
  // already has would not navigate.
  await row(otherPage, 'control-room').click();
  const tobias = await Client.signIn(server, demoAccounts[2].email, demoAccounts[2].password);
  // For a closed channel, joining with an empty password files a request, so Tobias now waits
  // beside Mara.
  await tobias.call('/channels/join', { channel_id: channelNamed(server, 'budget').id, password: '' });
  await press(panel, 'Back');
  await panel.getByText('Membership requests').click();
  const requests = panel.getByRole('listitem');
  await requests.filter({ hasText: 'Tobias' }).getByRole('button', { name: 'Decline' }).press('Enter');
  await expect(requests).toHaveText([/Mara/]);
  // One press too many lets nobody in.
  for (const key of ['Enter', 'ArrowRight', 'ArrowRight', 'Enter']) await page.keyboard.press(key);
  // The extra presses turned Mara's request down as well and did not accept it, which is why she
  // has to ask again below.
  await expect(panel).toContainText('No further requests');
  await open();
  await press(otherPage, 'Request access');
  await panel.getByText('Mara').hover();
  await press(panel, 'Accept');
  await expect(panel).toContainText('No further requests');
  await row(otherPage, 'budget').click();
  // Accepting the request must hand over the channel's key too, since this message is older than
  // her membership.
  await expect(otherPage.getByText('Figures for next year')).toBeVisible();

  // Mara may invite, so she can let the next one in.
  const jonas = await Client.signIn(server, 'jonas.hallerfeld@norrvik.example', mara.password);
  const channel_id = channelNamed(server, 'budget').id;
  await jonas.call('/channels/join', { channel_id, password: '' });
  await row(otherPage, 'control-room').click();
  await row(otherPage, 'budget').click();
  await press(await openPanel(otherPage, 'Membership requests'), 'Accept');
  // The key is delivered by Mara's page after she accepts, so it reaches the record of the new
  // member with a delay and has to be polled.
  await expect.poll(() => state.chatMembers.get(`channel/${channel_id}/${jonas.user.id}`)?.key).toBeTruthy();
});

// Leaving is tried against a refusal, which keeps the dialog open with its message, and then
// against a lost answer, after which the dialog closes without a third press.
test('whoever leaves a closed channel as its last member leaves its messages there', async ({
  page,
  server,
}) => {
  await signIn(page);
  await createClosedChannel(page, server, 'budget', 'Figures for next year');
  await chooseFromMenu(page, 'budget', 'Leave Channel');
  const dialog = page.getByRole('dialog');
  server.faults.next('/channels/quit', { refuse: 'operation_failed' });
  await press(dialog, 'leave Channel');
  await expect(dialog.getByRole('alert')).toHaveText('Request failed');
  server.faults.next('/channels/quit', 'lost answer');
  await press(dialog, 'leave Channel');
  await expect(dialog).toHaveCount(0);
  await expect(row(page, 'budget')).toHaveCount(0);
  // The channel is still found by its name on the server although nobody is in it, and its
  // messages are kept with it.
  expect(server.state.messagesByChat.get(`channel/${channelNamed(server, 'budget')!.id}`)).not.toHaveLength(
    0,
  );
});

test('a waiting message and a draft are shown once more to somebody who was removed', async ({
  page,
  server,
}) => {
  const manager = await Client.signIn(server, demoAccounts[0].email, demoAccounts[0].password);
  const { user } = await Client.signIn(server, demoAccounts[1].email, demoAccounts[1].password);
  await signIn(page, { ...demoAccounts[1], stays: true });
  // Every attempt to send fails from here on, so the message stays waiting on the page while a
  // draft is begun after it.
  server.faults.every('/message/send', 'unavailable');
  for (const name of ['control-room', 'canteen']) {
    await row(page, name).click();
    await page.getByRole('textbox', { name: 'Write to' }).pressSequentially(`Words for ${name}`);
    await page.keyboard.press('Enter');
    await expect(row(page, name).getByText('Message not sent yet')).toBeVisible();
    await page.keyboard.type('Half a draft');
  }
  for (const name of ['control-room', 'canteen']) {
    const channel_id = channelNamed(server, name).id;
    const place = server.state.chatMembers.get(`channel/${channel_id}/${manager.user.id}`)!;
    server.state.chatMembers.update(place, { manager: true });
    // The two channels stand for two situations. In the first, the page is open and learns of the
    // removal at once; in the second it has been left, and must find out when it starts again.
    if (name === 'canteen') await page.goto('about:blank');
    await manager.call('/channels/removeUser', { channel_id, user_id: user.id });
    if (name === 'canteen') await page.goto(server.url);
    await expect(page.getByRole('dialog')).toContainText(`You are no longer in “${name}”`);
    // The unsent message comes first and the draft after it, in one text that can still be copied
    // or read before it is gone.
    await expect(page.getByRole('dialog')).toContainText(`Words for ${name} Half a draft`);
    await press(page, 'OK');
  }
  await page.reload();
  // Waiting for a chat row shows that the page has loaded. Without it, the check for no dialog
  // would already pass on an empty page.
  await expect(row(page, 'Lene Marwick')).toBeVisible();
  await expect(page.getByRole('dialog')).toHaveCount(0);
});
