/*
 * Checks the notification panel, the notices of the desktop and those of the server, as they
 * arrive, change and are answered. The page under test belongs to one user, while other clients
 * act beside it through the server's interface, or a test writes straight into the server's
 * tables. The cards then have to follow without a reload. Where a card offers an action, tests
 * also let the first attempt fail, to see that the card stays until the matter is settled.
 */
import { devices, type Locator, type Page } from '@playwright/test';
import dayjs from 'dayjs';
import { memberOf, placeOfChat } from '../../server/chats/tables';
import { demoAccounts } from '../../server/demo/demo';
import { addNotice } from '../../server/notices/tables';
import { addNotification, type NotificationType } from '../../server/notifications/tables';
import { addRegistrationLink } from '../../server/registration/testing';
import type { RunningServer } from '../../server/start';
import { Client, post } from '../../server/testing';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { swipe } from '../support/swipe';
import { expectToast } from '../support/toasts';

const [lene, mara] = demoAccounts;
const bell = (page: Page) => page.getByRole('button', { name: 'Notifications' });
const card = (page: Page, name: string) => page.getByRole('article', { name });
const channel = ({ state }: RunningServer, wanted: string) =>
  state.channels.find(({ name }) => name === wanted)!;

/**
 * Signs in a demo user beside the browser, so that something can happen to the page from outside.
 * The password of the first account is used for everyone asked for here, and a first name that
 * nobody has fails at the destructuring.
 */
async function colleague(server: RunningServer, firstName: string): Promise<Client> {
  const { email } = server.state.users.find(({ first_name }) => first_name === firstName)!;
  return Client.signIn(server, email, lene.password);
}

/** An hour for the control room. */
function hourFrom(time: dayjs.Dayjs, server: RunningServer) {
  const { id, company_id } = channel(server, 'control-room');
  // Counted in seconds, so adding 3600 to a start at 14:00 gives an end at 15:00.
  const start = time.unix();
  return {
    ...{ type: 'channel', company_id, invite_user_ids: '[]', invite_channel_ids: `[${id}]` },
    ...{ start, end: start + 3600, allday: '0', no_notification: '0', repeat: 'none', created_dst: false },
  };
}

/**
 * Signing in raises the card "New device" by itself. Waiting for exactly one such card means that
 * the list has loaded before a test goes on, and gives a known count to start from.
 */
async function openPanel(page: Page): Promise<void> {
  await signIn(page);
  await bell(page).click();
  await expect(card(page, 'New device')).toHaveCount(1);
}

test('what happens elsewhere appears in the open panel, and an invitation stays until it is answered', async ({
  page,
  server,
}) => {
  await openPanel(page);
  // A second login of the same user, seen from the panel as one more device: the count goes from 1
  // to 2.
  const { user } = await colleague(server, 'Lene');
  await expect(card(page, 'New device')).toHaveCount(2);
  server.state.channels.update(channel(server, 'control-room'), { visible: true });
  const pavel = await colleague(server, 'Pavel');
  await pavel.call('/channels/join', { channel_id: channel(server, 'control-room').id, password: '' });
  await expect(card(page, 'Membership request')).toContainText('#control-room.');
  const { id } = channel(server, 'safety-first');
  const ifeoma = await colleague(server, 'Ifeoma');
  // Sixty lines of text would push the buttons out of sight if the card grew with them, which the
  // check of "Accept" in the viewport rules out.
  const [users, text] = [JSON.stringify([{ id: user.id }]), 'A line of many\n'.repeat(60)];
  await ifeoma.call('/channels/createInvite', { channel_id: id, users, text });
  const invitation = card(page, 'Channel invitation').filter({ hasText: 'safety-first' });
  await expect(invitation).toContainText('invited you to the channel safety-first.');
  await expect(invitation.getByRole('button', { name: 'Accept' })).toBeInViewport();
  await expect(page.locator('app-notification-bell .badge')).toHaveText('4');
  await expectAccessible(page);

  // Refuses the next attempt only. The invitation has to survive it, since the second click needs
  // the same button.
  server.faults.next('/channels/acceptInvite', { refuse: 'operation_failed' });
  await invitation.getByRole('button', { name: 'Accept' }).click();
  await expectToast(page, 'Request failed');
  await invitation.getByRole('button', { name: 'Accept' }).click();
  await expect(page).toHaveURL(new RegExp(`channel/${id}$`));
  await expect(invitation).toBeHidden();

  // By now a single invitation is left, so the locator needs no filter. The key is pressed on a
  // button that disappears with its card; the focus then has to move to the panel instead of
  // getting lost, and Escape closes the panel from there.
  await card(page, 'Channel invitation').getByRole('button', { name: 'Decline' }).press('Enter');
  await expect(card(page, 'Channel invitation')).toBeHidden();
  await expect(page.locator('app-notification-center')).toBeFocused();
  await page.keyboard.press('Escape');
  await expect(page.locator('app-notification-center')).toBeHidden();
});

test("the card of a channel's event follows its new name, and is counted only until it was seen", async ({
  page,
  server,
}) => {
  await signIn(page, mara);
  const creator = await colleague(server, 'Lene');
  // Taking the start of the day first fixes the time at 14:00 whenever the test runs, and the day
  // after today makes the card say "Tomorrow".
  const event = hourFrom(dayjs().add(1, 'day').startOf('day').hour(14), server);
  const { id: event_id } = (await creator.call('/events/create', { ...event, name: 'Review' })).payload.event;
  await bell(page).click();
  await expect(card(page, 'Appointment')).toContainText('Tomorrow | 14:00Lene Marwick invited you');
  // The edit sends all fields of the event again, with the id that the creation returned and a new
  // name.
  await creator.call('/events/edit', { ...event, event_id, name: 'Second look' });
  await expect(card(page, 'Appointment')).toContainText('to the appointment Second look.');
  // The card changed while the panel was open, so it counts as seen and the bell shows no number.
  await expect(page.locator('app-notification-bell .badge')).toHaveCount(0);
});

test('the second click of a pair leaves the card alone that has moved under the pointer', async ({
  page,
}) => {
  await openPanel(page);
  const cards = page.locator('app-notification-bubble');
  const count = await cards.count();
  const deletion = cards.first().getByRole('button', { name: 'Delete notification' });
  // Measured once: the later clicks go to the same point of the screen, where another card has
  // moved up in the meantime.
  const { x, y } = (await deletion.boundingBox())!;
  await page.mouse.click(x + 9, y + 9);
  await expect(cards).toHaveCount(count - 1);
  // A click count of 2 makes this the second half of a double click. It must not delete the card
  // that now lies there.
  await page.mouse.down({ clickCount: 2 });
  await page.mouse.up({ clickCount: 2 });
  await page.mouse.click(x + 9, y + 9);
  // With 6 cards at first, 5 are left after the first click and 4 after this one. If the second
  // half of the double click had counted, there would be 3.
  await expect(cards).toHaveCount(count - 2);
});

test('an invitation says whether its key is signed by its sender', async ({ page, server }) => {
  const { state } = server;
  const council = channel(server, 'Works council');
  const [invite] = state.invites.all();
  // The recipient's own membership of the works council supplies a key together with a signature
  // that really belongs to it.
  const member = memberOf(state, placeOfChat(council), invite.recipient_id)!;
  const { key, key_signature, key_sender } = member;
  // The key and its signature were copied above, because the membership goes now: an invitation is
  // meant for somebody who is not in the channel yet.
  state.chatMembers.delete(member.id);
  // The sender has to be the one who signed the key, or the signature would be checked against the
  // wrong person.
  state.invites.update(invite, { channel_id: council.id, sender_id: key_sender!, key, key_signature });
  await openPanel(page);
  await expect(card(page, 'Channel invitation')).toContainText('Signature valid');

  await bell(page).click();
  // Turns the key round while its signature stays as it was, as "abc" would become "cba", so the
  // two no longer fit.
  state.invites.update(state.invites.get(invite.id)!, { key: [...key!].reverse().join('') });
  // The panel was closed before the change and is opened again here, so that the card is built
  // from the changed invitation.
  await bell(page).click();
  await expect(card(page, 'Channel invitation')).toContainText('Signature invalid');
});

test('the notice of a membership that ends follows its end, also one moved while offline or elsewhere', async ({
  page,
  server,
}) => {
  const { state, push } = server;
  const { id: user_id } = state.users.find(({ email }) => email === lene.email)!;
  const membership = state.membershipsByUser.first(user_id)!;
  const endIn = (year: number) => {
    // Months count from 0, so 5 is June. Noon in UTC keeps the date at the 15th in time zones that
    // are less than 12 hours away, and the division turns milliseconds into seconds.
    const expiry = Date.UTC(year, 5, 15, 12) / 1000;
    state.memberships.update(membership, { membership_expiry: expiry, expiry_notice: { expiry, time: 0 } });
  };
  endIn(2098);
  addNotification(state, user_id, 'membership_expires', membership.id);
  await openPanel(page);
  await expect(card(page, 'Membership expires')).toContainText('15.06.2098');
  // The end moves while the page has no connection, so no push can report it. After the connection
  // is back, the page has to find out by itself that 2098 has become 2099.
  push.dropConnections();
  endIn(2099);
  push.restore();
  await expect(card(page, 'Membership expires')).toContainText('15.06.2099');

  const { clientKey: client_key, deviceId: device_id } = await colleague(server, 'Lene');
  // The link belongs to the company of the membership in question and is redeemed by Lene's second
  // client, not by the page, whose card has to go all the same.
  const { key: token } = addRegistrationLink(state, { company_id: membership.company_id });
  await post(server, '/register/activate', { token, user_id, client_key, device_id });
  await expect(card(page, 'Membership expires')).toBeHidden();
});

test('panel and chat agree on a key request, which stays until the key has arrived', async ({
  page,
  server,
}) => {
  await openPanel(page);
  await page.getByRole('link', { name: 'control-room' }).click();
  await expect(page.locator('app-chat-message').first()).toBeVisible();
  const room = channel(server, 'control-room');
  const asking = await Client.signIn(server, mara.email, mara.password);
  await asking.call('/security/reset_content_key', { channel_id: room.id });
  // The request shows in two places, as a line in the open chat and as a card in the panel. Both
  // must appear, and both must go once it is settled.
  const notice = page.locator('app-chat-keys').getByRole('status');
  await expect(notice).toBeVisible();
  const confirm = card(page, 'Key request').getByRole('button', { name: 'Confirm' });

  // The first confirmation fails, and the second click finds the card still there.
  server.faults.next('/security/set_missing_key', { refuse: 'operation_failed' });
  await confirm.click();
  await expectToast(page, 'Request failed');
  await confirm.click();
  await expect(card(page, 'Key request')).toBeHidden();
  await expect(notice).toBeHidden();
  // Asks the server as well, since both views could vanish without the request having been met.
  expect(memberOf(server.state, placeOfChat(room), asking.user.id)!.key_requested).toBeNull();
});

test('each card that offers a way leads to its place', async ({ page, server }) => {
  const { state } = server;
  const { id: userId } = state.users.find(({ email }) => email === lene.email)!;
  const room = channel(server, 'control-room');
  // One that Lene has not answered yet.
  const poll = state.polls.find(({ name }) => name === 'Winter on-call rota')!;
  const event = state.events.find(({ type }) => type === 'channel')!;
  const membership = state.membershipsByUser.first(userId)!;
  const expiry = Date.UTC(2099, 5, 15, 12) / 1000;
  state.memberships.update(membership, { membership_expiry: expiry, expiry_notice: { expiry, time: 0 } });
  const dialog = page.getByRole('dialog').filter({ hasText: poll.name });
  // A row holds the type, the id of its subject, the title of the card, the address it leads to
  // and, where the address alone says too little, something that must be visible there. Three rows
  // share one dialog, which is told apart below by identity.
  const ways: [NotificationType, number, title: string, RegExp, Locator?][] = [
    ['membership_expires', membership.id, 'Membership expires', /client-settings\/companies/],
    [
      'membership_request',
      room.id,
      'Membership request',
      new RegExp(`channel/${room.id}$`),
      page.getByRole('region', { name: 'Membership requests' }),
    ],
    [
      'event_invite',
      event.id,
      'Appointment',
      /calendar\/(daily|monthly)\/\d/,
      page.getByRole('main').getByText(event.name).first(),
    ],
    ['poll_exists_while_joined', room.id, 'Active surveys', /surveys$/],
    ['poll_invited', poll.id, 'Survey invitation', /surveys/, dialog],
    ['poll_edited', poll.id, 'Survey edited', /surveys/, dialog],
    ['poll_answered', poll.id, 'Survey answered', /surveys/, dialog],
  ];
  // Written before the login, so that the panel finds the cards when it first loads.
  for (const [type, subject] of ways) addNotification(state, userId, type, subject);
  await openPanel(page);
  await expect(card(page, 'Membership expires')).toContainText(/Norrvik.* expires on 15\.06\.2099\./);

  for (const [, , title, address, shown] of ways) {
    // The bell opens and closes in turn, so it is clicked only when the last way has closed the
    // panel; otherwise the click would hide it.
    if (await page.locator('app-notification-center').isHidden()) await bell(page).click();
    await page.getByRole('article', { name: title, exact: true }).first().locator('footer button').click();
    // The title is passed as the message, so that a failure names the card it belongs to.
    await expect(page, title).toHaveURL(address);
    if (shown) await expect(shown, title).toBeVisible();
    // An open dialog would cover the next card. Waiting until it is gone also keeps the next row,
    // which may expect the same dialog, from being satisfied by the old one.
    if (shown === dialog) {
      await dialog.getByRole('button', { name: 'Close' }).first().click();
      await expect(dialog).toBeHidden();
    }
  }
});

test.describe('on a phone', () => {
  // Single options instead of the whole descriptor, as its browser type may not be set inside a
  // describe group.
  const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
  test.use({ userAgent, viewport, hasTouch, isMobile });

  test('the panel makes way for the place that a card leads to', async ({ page }) => {
    await signIn(page);
    const more = page.getByRole('button', { name: 'Sidebar' });
    await expect(more).toHaveAccessibleDescription('unread');
    await page.getByRole('link', { name: 'control-room' }).tap();
    await swipe(page.locator('app-chat-message').last(), 350, 50);
    await bell(page).tap();
    await card(page, 'Channel invitation').getByRole('button', { name: 'Accept' }).tap();
    await expect(page.locator('app-chat-head')).toContainText('night-shift');
    // On this small screen the panel would hide the channel just joined, so accepting has to close
    // it too.
    await expect(page.locator('app-notification-center')).toBeHidden();
  });

  test('a card shows the page that it leads to, not the list beside it', async ({ page, server }) => {
    const { state } = server;
    const { id: userId } = state.users.find(({ email }) => email === lene.email)!;
    const membership = state.membershipsByUser.first(userId)!;
    const expiry = Date.UTC(2099, 5, 15, 12) / 1000;
    state.memberships.update(membership, { membership_expiry: expiry, expiry_notice: { expiry, time: 0 } });
    addNotification(state, userId, 'membership_expires', membership.id);
    // An event of a channel is picked, and its card is the one that "Show" is tapped on below.
    addNotification(state, userId, 'event_invite', state.events.find(({ type }) => type === 'channel')!.id);
    await signIn(page);
    await page.getByRole('link', { name: 'control-room' }).tap();
    await swipe(page.locator('app-chat-message').last(), 350, 50);
    await bell(page).tap();
    await card(page, 'Appointment').getByRole('button', { name: 'Show' }).tap();
    await expect(page.locator('app-daily-view')).toBeVisible();
    await swipe(page.locator('app-daily-view'), 350, 50);
    await page.getByRole('button', { name: 'Manage account' }).tap();
    await expect(page.locator('app-companies-overview')).toBeVisible();
    // The settings have a list and a page; the tap must bring up the page, with the list out of
    // sight.
    await expect(page.locator('app-settings-nav')).toBeHidden();
  });

  test('the card of an appointment and its line in the chat show it in its day, not the list of calendars', async ({
    page,
    server,
  }) => {
    const creator = await colleague(server, 'Lene');
    // Two events on one fixed day, twelve hours apart. The later one lies far down the day, so
    // merely opening the day at its start need not show it.
    for (const [hour, name] of [
      ['10:00', 'Round'],
      ['22:00', 'Night shift'],
    ])
      await creator.call('/events/create', { ...hourFrom(dayjs(`2021-05-12T${hour}`), server), name });
    await signIn(page, mara);
    await page.getByRole('button', { name: 'Sidebar' }).tap();
    await bell(page).tap();
    // Both events raise a card with the same title, so the name of the event has to tell them
    // apart.
    const invitation = card(page, 'Appointment').filter({ hasText: 'Night shift' });
    await invitation.getByRole('button', { name: 'Show' }).tap();
    const event = page.getByRole('main').getByRole('button', { name: 'Night shift' });
    // An element scrolled out of sight still counts as visible; being in the viewport proves that
    // the day was scrolled to the event.
    await expect(event).toBeInViewport();

    // Leaves the calendar, so that the line in the chat has to find the event anew and does not
    // profit from the view opened by the card.
    await page.evaluate(() => (location.hash = '/chats'));
    await page.getByRole('link', { name: 'control-room' }).tap();
    await page.locator('app-chat-meta-message', { hasText: 'Night shift' }).getByRole('link').tap();
    await expect(event).toBeInViewport();
  });
});

test('a desktop notice shows formatted text without its marks, though the chats were never opened', async ({
  page,
  server,
}) => {
  await signIn(page);
  await page.goto(`${server.url}/#/calendar`);
  // Going to an address that differs only in its hash loads nothing new. The reload starts the
  // client on the calendar, with no chat opened since.
  await page.reload();
  await bell(page).waitFor();
  // A handle to the list inside the page, not a copy of it, so that later reads see what was added
  // in the meantime. It is set up after the reload, which would have thrown the replacement away.
  const bodies = await page.evaluateHandle(() => {
    const shown: string[] = [];
    // An ordinary function, because an arrow function cannot be called with "new".
    const Fake = function (_title: string, { body }: { body: string }) {
      shown.push(body);
    };
    Object.assign(window, { Notification: Object.assign(Fake, { permission: 'granted' }) });
    return shown;
  });
  const henrik = await colleague(server, 'Henrik');
  const { id: channel_id } = channel(server, 'field-service-east');
  // Written again until the push connection is there to bring it.
  await expect
    .poll(async () => {
      await henrik.call('/message/send', {
        target: 'channel',
        channel_id,
        type: 'text',
        text: '**Ice** ahead',
        encrypted: false,
      });
      // Undefined until the first notice has come, which keeps the poll going. The marks in
      // "**Ice** ahead" must be gone by then.
      return bodies.evaluate((all) => all[0]);
    })
    .toBe('Ice ahead');
});

test('where a page may raise no notices, they come by its service worker, and lead to their chat', async ({
  page,
  server,
}) => {
  // The faked permission below covers the page alone; the service worker needs the real one to
  // show a notice.
  await page.context().grantPermissions(['notifications']);
  // As Chrome does on phones.
  await page.addInitScript(() => {
    const Refusing = function () {
      // Takes the way over the page's own constructor out of play, so that a notice can come only
      // from the worker.
      throw new TypeError('Illegal constructor');
    };
    Object.assign(window, { Notification: Object.assign(Refusing, { permission: 'granted' }) });
  });
  await signIn(page);
  const henrik = await colleague(server, 'Henrik');
  const { id: channel_id } = channel(server, 'field-service-east');
  const notice = { target: 'channel', channel_id, type: 'text', text: 'Ice ahead', encrypted: false };
  const shown = () =>
    page.evaluate(async () => {
      // Collects the notices of all registrations, as the worker that raises them need not be the
      // only one.
      const workers = await navigator.serviceWorker.getRegistrations();
      const notices = await Promise.all(workers.map((worker) => worker.getNotifications()));
      return notices.flat().map(({ body }) => body);
    });
  // Written again until the push connection is there to bring it.
  await expect
    .poll(async () => {
      await henrik.call('/message/send', notice);
      return shown();
    })
    .toContain('Ice ahead');

  const worker = page
    .context()
    .serviceWorkers()
    .find((one) => one.url().includes('notices'))!;
  // The system's notices lie outside the page, where a test cannot click them. The event is
  // therefore made and dispatched inside the worker, with a notice that is really on show.
  await worker.evaluate(async () => {
    const { registration } = self as unknown as { registration: ServiceWorkerRegistration };
    const [notification] = await registration.getNotifications();
    const Click = (self as any).NotificationEvent as new (type: string, init: object) => Event;
    dispatchEvent(new Click('notificationclick', { notification }));
  });
  await expect(page).toHaveURL(new RegExp(`channel/${channel_id}$`));
  // The poll may have sent its message several times, so more than one notice can be open. The
  // single click has to clear them all.
  await expect.poll(shown).toEqual([]);
});

test('valid server notices show one after another, before any login', async ({ context, server }) => {
  // Of the three notices, the one with -1 must stay unseen: the first dialog already shows the
  // second text.
  addNotice(server.state, 'Long over', -1);
  addNotice(server.state, 'Maintenance <b>tonight</b>', 1);
  addNotice(server.state, 'New terms', 1);
  const page = await context.newPage();
  await page.goto(server.url);
  const dialog = page.getByRole('dialog', { name: 'Information' });
  // The tags are expected as plain characters, so the text of a notice must not be read as HTML.
  await expect(dialog).toContainText('Maintenance <b>tonight</b>');
  await dialog.getByRole('button', { name: 'Ok' }).click();
  await expect(dialog).toContainText('New terms');
  await page.keyboard.press('Escape');
  // After "Ok" brought the second notice, Escape ends the row. Nothing may follow, which also
  // shows that the first one was not merely put at the end.
  await expect(dialog).toBeHidden();
});
