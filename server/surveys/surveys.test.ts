/*
 * Starts one server with its demo data, signs in two of its accounts and checks the survey paths
 * through their replies. Some tests also change the server's state directly to reach a case that
 * the demo lacks. The tests share that server and run in the order they stand in, so each finds
 * what the earlier ones changed. Mara's invitation to the winter survey, for instance, must be
 * answered before a later test replaces the invitations of that survey.
 */
import assert from 'node:assert/strict';
import { after, before, it } from 'node:test';
import { admit, dismiss } from '../chats/membership';
import { demoAccounts } from '../demo/demo';
import { unixNow } from '../kernel/clock';
import { startServer, type RunningServer } from '../start';
import { Client, silent } from '../testing';
import { csvOf } from './export';
import { answersOf, questionsOf } from './tables';

let server: RunningServer;
let lene: Client;
let mara: Client;

before(async () => {
  server = await startServer({ log: silent });
  // The order of the demo accounts decides who is who: the first becomes lene, the second mara.
  [lene, mara] = await Promise.all(
    demoAccounts.slice(0, 2).map(({ email, password }) => Client.signIn(server, email, password)),
  );
});
after(() => server.close());

/**
 * Finds a survey by the beginning of its name and takes its first question with the answers in
 * their order. It reads the server's state, not a reply, so it also yields ids that the calling
 * client may not see.
 */
function sample(start: string) {
  const poll = server.state.polls.find(({ name }) => name.startsWith(start))!;
  const [question] = questionsOf(server.state, poll);
  return { poll, poll_id: poll.id, question_id: question.id, answers: answersOf(server.state, question) };
}

// An answer count is null only in an anonymous survey and for somebody other than its creator. The
// two rows for "How is" therefore differ because Lene created it and Mara did not.
it('tells counts and names only as far as the privacy allows', async () => {
  for (const [name, client, expected] of [
    ['Life in', mara, { counts: true, voters: true, participants: true }],
    ['Winter', lene, { counts: true, voters: true, participants: true }],
    ['Winter', mara, { counts: true, voters: false, participants: false }],
    ['How is', lene, { counts: true, voters: false, participants: false }],
    ['How is', mara, { counts: false, voters: false, participants: false }],
  ] as const) {
    const { poll_id, question_id } = sample(name);
    const [answer] = (await client.call('/poll/list_answers', { question_id })).payload.answers;
    const { participants } = (await client.call('/poll/details', { poll_id })).payload.poll;
    // An empty list stands for withheld names, so the first answer of each survey needs at least
    // one voter for a true to be possible.
    const told = {
      counts: answer.answer_count !== null,
      voters: answer.users.length > 0,
      participants: participants.length > 0,
    };
    assert.deepEqual(told, expected, name);
  }
});

it('lets all devices of a user list their surveys anew when one of them archives', async ({ mock }) => {
  // Everybody counts as online during this test. The spy on notify still runs the real method, and
  // both mocks end with the test.
  mock.method(server.push, 'isOnline', () => true);
  const notify = mock.method(server.push, 'notify');
  const { poll_id } = sample('Radios');
  await mara.call('/poll/archive', { poll_id, archive: true });
  const told = notify.mock.calls.map(({ arguments: [ids, , change] }) => [
    ids,
    (change as { event: string }).event,
  ]);
  // The whole list of calls is compared, so a second event or another recipient would fail as
  // well.
  assert.deepEqual(told, [[[mara.user.id], 'watched']]);
});

it('refuses votes and changes that no honest client sends', async () => {
  // map also hands over an index and the array, which sample ignores.
  const [life, aid, over, draft, secret] = ['Life in', 'First aid', 'Radios', 'Training', 'How is'].map(
    sample,
  );
  const vote = ({ question_id }: typeof life, ...answers: { id: number }[]) => ({
    question_id,
    answer_ids: JSON.stringify(answers.map(({ id }) => id)),
  });
  // Each row is one request and the short message it must be refused with. An answer of another
  // question is an invalid value. So are the two times: requireTimes refuses 0, and 10 ** 14 lies
  // beyond its limit of 253,402,300,799.
  for (const [client, path, form, refusal] of [
    [mara, 'store_user_answers', vote(life, life.answers[0], life.answers[1]), 'request_denied'],
    [mara, 'store_user_answers', vote(life, aid.answers[1]), 'invalid_value'],
    [mara, 'store_user_answers', vote(over, over.answers[1]), 'request_denied'],
    [lene, 'store_user_answers', vote(aid, aid.answers[0]), 'request_denied'],
    [lene, 'store_user_answers', vote(draft, draft.answers[0]), 'no_permission'],
    [mara, 'details', { poll_id: draft.poll_id }, 'no_permission'],
    [mara, 'delete', { poll_id: life.poll_id }, 'no_permission'],
    [mara, 'invite', { poll_id: life.poll_id, invite_to: 'users', invite_ids: '[]' }, 'no_permission'],
    [lene, 'delete_answer', { answer_id: life.answers[0].id }, 'request_denied'],
    [lene, 'edit', { poll_id: life.poll_id, name: 'Over', end_time: 0 }, 'invalid_value'],
    [lene, 'edit', { poll_id: life.poll_id, name: 'Never', start_time: 10 ** 14 }, 'invalid_value'],
    [lene, 'edit', { poll_id: secret.poll_id, name: 'Unmasked', privacy_type: 'open' }, 'request_denied'],
  ] as const)
    assert.equal(
      (await client.call(`/poll/${path}`, form)).status.short_message,
      refusal,
      JSON.stringify(form),
    );

  // Mara is one of the three who have filled this answer.
  assert.equal(
    (await mara.call('/poll/store_user_answers', vote(aid, aid.answers[0], aid.answers[0]))).status.value,
    'OK',
  );
  // voterIdsOf yields one voter for each vote record, however often its answer_ids repeat an id. A
  // second record for Mara would make this four.
  assert.equal(
    (await mara.call('/poll/list_answers', { question_id: aid.question_id })).payload.answers[0].answer_count,
    3,
  );
});

it('counts an invitation until it is seen, and lists it until it is answered', async () => {
  const { question_id, answers } = sample('Winter');
  const invitations = async () =>
    (await mara.call('/notifications/get', { limit: 99, offset: 0 })).payload.notifications.filter(
      ({ type }: { type: string }) => type === 'poll_invited',
    ).length;
  const count = async () => (await mara.call('/notifications/count')).payload.count;
  // Must be read before the list is fetched, because fetching marks the invitations as seen. With
  // 5 unseen notifications, 2 of them invitations, the count falls to 3.
  const unseen = await count();
  const before = await invitations();
  assert.equal(await count(), unseen - before);
  await mara.call('/poll/store_user_answers', { question_id, answer_ids: `[${answers[0].id}]` });
  assert.equal(await invitations(), before - 1);
});

it('an invited channel invites who joins it later, and no longer who leaves', async () => {
  const { state } = server;
  const { poll, poll_id } = sample('Winter');
  const channel = state.channels.find(({ name }) => name === 'Works council')!;
  // Replaces the former invitations, so that Mara's access hangs on the channel alone. The end
  // lies an hour ahead to keep the survey running when she joins.
  state.polls.update(poll, { invite_to: 'channels', invite_ids: [channel.id], end_time: unixNow() + 3600 });
  admit(server, channel, mara.user.id);
  const { notifications } = (await mara.call('/notifications/get', { limit: 1, offset: 0 })).payload;
  assert.equal(notifications[0].type, 'poll_exists_while_joined');
  assert.equal((await mara.call('/poll/details', { poll_id })).status.value, 'OK');
  dismiss(server, channel, mara.user.id);
  assert.equal((await mara.call('/poll/details', { poll_id })).status.short_message, 'no_permission');
});

it('does not betray who took part in an anonymous survey when their invitation ends', async () => {
  const { poll, poll_id } = sample('How is');
  const count = async () => (await lene.call('/poll/details', { poll_id })).payload.poll.participants_count;
  const before = await count();
  const [{ user_id }] = server.state.votesByPoll.get(poll_id);
  // Lene may not see the voters here, so pollView counts them all, invited or not. Counting
  // invitees alone would lower the number by one at this point.
  server.state.polls.update(poll, { invite_ids: poll.invite_ids.filter((id) => id !== user_id) });
  assert.equal(await count(), before);
});

it('publishes no draft whose invitees have all left the organisation', async () => {
  const { poll, poll_id } = sample('Training');
  // The list is not empty, but its one id belongs to nobody, so the length of invite_ids cannot
  // decide whether there is somebody to invite.
  server.state.polls.update(poll, { invite_ids: [999_999] });
  assert.equal((await lene.call('/poll/publish', { poll_id })).status.short_message, 'missing_values');
});

it('invites nobody whom its author may not write to', async () => {
  const { state } = server;
  const { poll, poll_id } = sample('Training');
  const limited = state.groups.add({
    ...{ company_id: poll.company_id, name: 'Trainees', description: '', limit_communication: true },
  });
  // Whoever shares another organisation with her as well stays in reach.
  const membership = state.membershipsByCompany
    .get(poll.company_id)
    .find(({ user_id }) => user_id !== lene.user.id && state.membershipsByUser.count(user_id) === 1)!;
  const invite = async (group_ids: number[]) => {
    state.memberships.update(membership, { group_ids });
    const form = { poll_id, invite_to: 'users', invite_ids: `[${membership.user_id}]` };
    return (await lene.call('/poll/invite', form)).status.value;
  };
  // The elements are awaited one after the other, so the first invitation is over before the group
  // is taken away for the second.
  assert.deepEqual([await invite([limited.id]), await invite([])], ['FAILED', 'OK']);
});

// The second line of the export holds question, answer, count and names. Quotation marks are
// doubled, and an apostrophe goes before the equals sign at the start and before the @ after the
// semicolon, where a cell could begin if the text were split there. The last column stays empty
// because the survey is anonymous.
it('exports no formula, and no name of an anonymous survey', () => {
  const { state } = server;
  const { poll, answers } = sample('How is');
  state.pollAnswers.update(answers[0], { answer_text: '=SUM("1");@x' });
  assert.equal(
    csvOf({ state, user: lene.user }, poll).split('\r\n')[1],
    `"How were the last four weeks?";"'=SUM(""1"");'@x";"1";""`,
  );
});

it('exports days as people write them, wherever they were chosen', () => {
  const { state } = server;
  const { poll, answers } = sample('How is');
  state.pollQuestions.update(state.pollQuestions.get(answers[0].question_id)!, { type: 'date' });
  const exported = (start: string, end: string, allday: boolean) => {
    const [start_time, end_time] = [start, end].map((time) => Date.parse(time) / 1000);
    state.pollAnswers.update(answers[0], { allday, start_time, end_time });
    return csvOf({ state, user: lene.user }, poll).split('\r\n')[1].split(';')[1];
  };
  // These are the first and last second of 12 May at UTC+2. The next pair runs from midnight on 12
  // May to the end of 13 May at UTC-7, so neither depends on the zone of the server.
  assert.equal(exported('2027-05-11T22:00:00Z', '2027-05-12T21:59:59Z', true), '"12.5.2027"');
  assert.equal(exported('2027-05-12T07:00:00Z', '2027-05-14T06:59:59Z', true), '"12.5.2027 – 13.5.2027"');
  // Without a Z the times are parsed as local ones, so 10:00 comes out in every zone and only the
  // offset needs a pattern.
  assert.match(
    exported('2027-05-12T10:00:00', '2027-05-12T11:30:00', false),
    /^"12\.5\.2027 10:00 – 12\.5\.2027 11:30 \(UTC[+-]\d\d:\d\d\)"$/,
  );
});
