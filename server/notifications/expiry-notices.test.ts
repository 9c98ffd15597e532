/*
 * Checks when a membership's end is announced, when clients hear that it has come, and who manages
 * a channel afterwards. The first two tests call the functions directly with chosen times; the
 * third lets the running server's timer do the work.
 */
import assert from 'node:assert/strict';
import { it } from 'node:test';
import { putMember } from '../chats/membership';
import { addChannel } from '../chats/new-channel';
import { demoAccounts } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { startServer } from '../start';
import { Client, seedTwo, silent } from '../testing';
import { sendExpiryNotices, tellEnds } from './expiry-notices';

const DAY = 86_400;

it('announces the end of a membership once on each chosen day, and withdraws that when the end moves', async (test) => {
  const mails: string[] = [];
  const server = await startServer({ log: (line) => mails.push(line) });
  test.after(() => server.close());
  const { state, push } = server;
  const [lene, tobias] = await Promise.all(
    [demoAccounts[0], demoAccounts[2]].map(({ email, password }) => Client.signIn(server, email, password)),
  );
  const company = state.companies.get(1)!;
  state.companies.update(company, { settings: { ...company.settings, membership_expired_notify_2: 10 } });
  const endAt = (expiry: number) =>
    lene.call('/manage/set_user_company_membership_expiry', {
      company_id: 1,
      user_ids: JSON.stringify([tobias.user.id]),
      expiry,
    });
  const cards = async () => {
    const { notifications } = (await tobias.call('/notifications/get', { limit: 20, offset: 0 })).payload;
    return (notifications as { type: string; content: unknown }[])
      .filter(({ type }) => type === 'membership_expires')
      .map(({ content }) => content);
  };

  const start = unixNow();
  const expiry = start + 12 * DAY;
  await endAt(expiry);
  const daysWithMail: number[] = [];
  // Goes past the end on day 12, so that silence on days 12 and 13 is tested too.
  for (let day = 0; day <= 13; day++) {
    // The mocked clock covers this one call and is restored before the next request.
    const clock = test.mock.method(Date, 'now', () => (start + day * DAY) * 1000);
    sendExpiryNotices({ state, push, mail: () => daysWithMail.push(day) }, state.memberships.all());
    clock.mock.restore();
  }
  // Day 2 is 12 - 10, from the setting changed above; day 9 is three days before the end. On the
  // days between, the stored time of the last notice is later than the moments already due.
  assert.deepEqual(daysWithMail, [2, 9]);
  // Two mails but one card, since addNotification replaces an item of the same type and subject.
  assert.deepEqual(await cards(), [{ expiry, company_id: 1, company_name: company.name }]);

  await endAt(start + 100 * DAY);
  // The stored notice belongs to the old end, so expiryNoticeView yields nothing for it.
  assert.deepEqual(await cards(), []);

  // Notice moments for this end are already past, so the call itself sends the notice without
  // waiting for the watch.
  await endAt(start + DAY);
  assert.equal((await cards()).length, 1);
  assert.match(mails.at(-1)!, /Hello Tobias \S+, your membership of .+ ends on [\d-]{10} at \d\d:\d\d UTC\./);
});

it('tells open clients once that the time of a member has run out', async (test) => {
  const server = await startServer({ seed: seedTwo, log: silent });
  test.after(() => server.close());
  const online = test.mock.method(server.push, 'isOnline', () => true).mock;
  const told = test.mock.method(server.push, 'notify').mock;
  const [ada, ben] = server.state.memberships.all();
  const now = unixNow();
  // Returns each event followed by the ids it was sent to.
  const ends = (membership_expiry: number, deactivated: number | null, lastReview: number) => {
    told.resetCalls();
    tellEnds(server, [server.state.memberships.update(ben, { membership_expiry, deactivated })], lastReview);
    return told.calls.map(({ arguments: [ids, event] }) => [event, ...ids]);
  };
  const both = [
    ['online_status_change', ada.user_id],
    ['object_change', ben.user_id],
  ];
  assert.deepEqual(ends(now, null, now - 60), both);
  // Deactivated nine seconds after the end: the end came first and is still told.
  assert.deepEqual(ends(now - 9, now, now - 60), both);
  // An end no later than the last review was that review's to tell.
  assert.deepEqual(ends(now, null, now), []);
  // Left before the end, so there is nothing new to tell.
  assert.deepEqual(ends(now, now - 9, now - 60), []);
  assert.deepEqual(ends(now + DAY, null, now - 60), []);
  // They have closed the client between their end and the review.
  online.mockImplementation(() => false);
  assert.deepEqual(ends(now, null, now - 60), [both[0]]);
});

it('hands a channel on when the time of its only manager has run out', async (test) => {
  // Has to precede startServer, or the watch would hold a real interval that tick cannot move.
  test.mock.timers.enable({ apis: ['setInterval'] });
  const server = await startServer({ seed: seedTwo, log: silent });
  test.after(() => server.close());
  const { state } = server;
  const [ada, ben] = state.memberships.all();
  const channel = addChannel(state, { company_id: ada.company_id, name: 'Handed on', type: 'closed' });
  putMember(state, channel, ada.user_id, { manager: true });
  const { id } = putMember(state, channel, ben.user_id);
  // Written straight to the table, so that only the review can hand the channel on.
  state.memberships.update(ada, { membership_expiry: unixNow() });
  // The review hands channels on before its first await, so the result is there as soon as tick
  // returns.
  test.mock.timers.tick(60_000);
  assert.equal(state.chatMembers.get(id)!.manager, true);
});
