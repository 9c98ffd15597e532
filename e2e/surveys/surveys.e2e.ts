/*
 * These browser tests drive the survey pages of the client against a running server, from drafting
 * and publishing to answering, exporting and deletion. Small helpers wrap the repeated steps, and
 * each test signs in through openSurveys before it uses them. What the user sees is checked on the
 * page, and what was stored is read from the state of the server in the same process. Some tests
 * also change that state, or let the next call of a path fail, to bring about what a user can't
 * cause with clicks alone.
 */
import { readFile } from 'node:fs/promises';
import type { Page } from '@playwright/test';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { answersOf, questionsOf, voterIdsOf } from '../../server/surveys/tables';
import { choose, press, row as chatRow } from '../support/steps';
import { expectAccessible } from '../support/accessibility';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { expectToast } from '../support/toasts';

/**
 * Dialogs can lie on top of each other, and the last one in the page is taken as the one in front.
 * As a locator it is looked up anew at each use, so the same expression follows along when a
 * dialog opens or closes.
 */
const dialog = (page: Page) => page.getByRole('dialog').last();
const row = (page: Page, hasText: string) => page.getByRole('row').filter({ hasText });
/**
 * The exact name keeps a tab from being found by a part of a longer name. Unlike the helpers
 * above, this one clicks at once and returns the promise of the click.
 */
const tab = (page: Page, name: string) => page.getByRole('tab', { name, exact: true }).click();
/**
 * Presses a button in the footer of the front dialog only. The limit matters for a name like "Add
 * question", which the tests also press elsewhere on the page, where it means another question and
 * not the next step.
 */
const forward = (page: Page, name: string) => press(dialog(page).locator('app-modal-footer'), name);
/**
 * Gives a list and not the first match, so that a survey stored twice by a retry shows up as a
 * second entry.
 */
const pollsNamed = ({ state }: RunningServer, wanted: string) =>
  state.polls.filter(({ name }) => name === wanted);

async function openSurveys(page: Page, account = demoAccounts[0]): Promise<void> {
  await signIn(page, account);
  await page.getByRole('navigation', { name: 'Areas' }).getByRole('link', { name: 'Surveys' }).click();
}

/**
 * The actions of a survey are in its context menu, so this clicks its name with the right button
 * and then chooses the entry. The row must be in the list that is open.
 */
async function act(page: Page, survey: string, action: string): Promise<void> {
  await row(page, survey).getByText(survey).click({ button: 'right' });
  await choose(page, action);
}

/**
 * Without a text the option is saved with what the form holds already, which suits a question that
 * asks for dates. The wait for the button to go makes sure that the form is closed before the next
 * option is begun.
 */
async function addOption(page: Page, text?: string): Promise<void> {
  await press(page, 'Add option');
  if (text) await page.getByLabel("What's the option?").fill(text);
  await press(page, 'Save option');
  await expect(page.getByRole('button', { name: 'Save option' })).toBeHidden();
}

/**
 * Leaves the dialog at the question step, with the one question "Where?" and its options Roof and
 * Garden in this order. Nothing has been saved by then, so the tests can go on to a draft or to
 * the invitation.
 */
async function beginSurvey(page: Page): Promise<void> {
  await press(page, 'Create survey');
  await page.getByLabel('Survey name').fill('Summer party');
  await forward(page, 'Add question');
  await page.getByLabel("What's the question?").fill('Where?');
  for (const text of ['Roof', 'Garden']) await addOption(page, text);
}

/**
 * Expects the dialog at the question step and leaves it at the invitation, with one channel
 * chosen. The empty list is awaited before the tab is changed, so the click on "it-help" can't
 * meet results from before the search.
 */
async function inviteChannel(page: Page): Promise<void> {
  await forward(page, 'Invite');
  // Among the people, where the step begins, nobody is called so.
  await dialog(page).getByRole('searchbox').fill('it-help');
  await expect(dialog(page).getByRole('option')).toHaveCount(0);
  await tab(page, '#Channels');
  await dialog(page).getByText('it-help').click();
}

// One survey passes through its whole life here, so the steps build on each other and can't be
// reordered. The first page belongs to the creator, the other one to an invitee, and both stay
// open to show that changes reach them without a reload.
test('a survey goes from draft to deletion, and is answered from the chat', async ({ page, otherPage }) => {
  test.slow();
  await openSurveys(page);
  await beginSurvey(page);
  // Moves Garden from the second place to the first by keyboard. The focus has to stay on the
  // moved option, so that a further key press would move the same one. The order is checked again
  // in the summary, where Garden comes before Roof.
  await page.getByRole('button', { name: 'Option Garden' }).press('Alt+ArrowUp');
  await expect(page.getByRole('button', { name: 'Option Garden' })).toBeFocused();
  await expectAccessible(page);
  await press(page, 'Add question');
  await expect(page.getByLabel("What's the question?")).toHaveValue('');
  await page.getByLabel("What's the question?").fill('When?');
  await page.getByRole('combobox', { name: 'Kind of question' }).click();
  await page.getByRole('option', { name: 'Date' }).click();
  // Saves a date option just as the form proposes it. The summary shows it as a time that ends at
  // 23:59.
  await addOption(page);
  await press(page, 'Add option');
  // The date is typed with the month first, and the summary shows the same day as 31.12.2099. Only
  // the start is filled in: the end at 23:59 comes from the form.
  await page.getByRole('combobox', { name: /^Start/ }).fill('12/31/2099, 09:00');
  await press(page, 'Save option');
  await page.getByRole('button', { name: 'Where?' }).click();
  await expect(page.getByLabel("What's the question?")).toBeFocused();
  await inviteChannel(page);
  // Closing the half-finished survey brings up the question what to do with it, and its answer
  // "Save as draft" is pressed next.
  await press(dialog(page), 'Close');
  await press(page, 'Save as draft');
  await expect(row(page, 'Summer party')).toContainText('Draft');
  await expectAccessible(page);

  // The invited channel is kept although its step is never shown.
  await act(page, 'Summer party', 'Edit');
  await press(dialog(page), 'Confirm');
  await expect(dialog(page).locator('app-survey-facts')).toContainText(/Channels\s*1/);
  // The options of both questions are expected in one list: the two places in their new order,
  // then the two dates in the order in which they were added.
  await expect(dialog(page).locator('app-answer-text')).toHaveText([
    /Garden/,
    /Roof/,
    /to 23:59/,
    /31.12.2099 from 09:00 to 23:59/,
  ]);
  await forward(page, 'Publish');
  await expect(row(page, 'Summer party')).toContainText('Active');

  // The results are opened before anybody has voted and stay open while the other user answers.
  // Only so does the later "1 vote" show that the open dialog follows the votes.
  await act(page, 'Summer party', 'Results');
  await signIn(otherPage, demoAccounts[1]);
  await chatRow(otherPage, 'it-help').click();
  await otherPage.getByRole('link', { name: 'Click here' }).last().click();
  await otherPage.getByRole('radio', { name: 'Roof' }).check();
  const pending = otherPage.locator('[role=row]', { hasText: 'Summer party' }).getByText(/\d+ pending/);
  // The number of pending answers depends on the members of the channel, so it is read before the
  // vote and not written down here. If it says 12 pending, 11 are expected once this user has
  // finished.
  const count = parseInt(await pending.innerText());
  await expectAccessible(otherPage);
  await press(otherPage, 'Next');
  await otherPage.getByRole('radio', { name: '23:59' }).first().check();
  await press(otherPage, 'Finish Survey');
  await expectToast(otherPage, 'Your answers were saved');
  await expect(pending).toHaveText(`${count - 1} pending`);

  await expect(page.locator('app-survey-question-item', { hasText: 'Roof' })).toContainText('1 vote');
  await press(dialog(page), 'Close');
  // The results are reached a second time, now from the notification about the survey.
  await page.getByRole('button', { name: /^Notifications/ }).click();
  await page.locator('app-notification-center').getByRole('button', { name: 'Click here' }).first().click();
  // The number of votes is itself a button, and opens a second dialog with the names of the
  // voters. Escape must close only that one, so one dialog, the results, is left.
  await press(page.locator('app-survey-question-item', { hasText: 'Roof' }), '1 vote');
  await expect(dialog(page)).toContainText('Mara');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await expectAccessible(page);
  await press(dialog(page), 'Close');

  // Opening and leaving the editor without a change must close it at once, without asking what to
  // do with the survey. Had a question come up, a dialog would still be there.
  await act(page, 'Summer party', 'Edit');
  await expect(page.getByLabel('Survey name')).toHaveValue('Summer party');
  await page.keyboard.press('Escape');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await act(page, 'Summer party', 'Edit');
  await page.getByLabel('Survey name').fill('Autumn party');
  await tab(page, 'Participants');
  await expect(dialog(page)).toContainText('Invited channels (1)');
  // The word is typed but nothing is chosen. Escape must leave the dialog open, as its tabs are
  // used next, and the change of tab then has to name the word that is left over. After Enter the
  // same change of tab goes through.
  await dialog(page).getByRole('searchbox').fill('control');
  await page.keyboard.press('Escape');
  await tab(page, 'Information');
  await expectToast(page, '“control” has not been chosen');
  await page.keyboard.press('Enter');
  await tab(page, 'Information');
  await forward(page, 'Save changes');
  // The other user's list shows the new name without any step on that page.
  await expect(row(otherPage, 'Autumn party')).toBeVisible();

  await act(page, 'Autumn party', 'Archive');
  await expect(row(page, 'Autumn party')).toBeHidden();
  await tab(page, 'Archive');
  // The wait for the download starts before the click that causes it. Begun afterwards, it could
  // miss the event and run into its timeout.
  const download = page.waitForEvent('download');
  await act(page, 'Autumn party', 'Export');
  // A line of the export holds the question, the option, the number of votes and then the voter.
  // The expected text breaks off after the first name, so the rest of the line is left open.
  expect(await readFile(await (await download).path(), 'utf8')).toContain('"Where?";"Roof";"1";"Mara');

  // Another survey is ticked before the deletion, which is chosen from the context menu of the
  // first. It must take the survey that was clicked and leave the ticked one, which is why Radios
  // is looked for at the end.
  await row(page, 'Radios').getByRole('checkbox').check();
  await act(page, 'Autumn party', 'Delete');
  await press(page, 'Delete Survey');
  await expect(row(page, 'Autumn party')).toBeHidden();
  await expect(row(page, 'Radios')).toBeVisible();
});

// Uses the same leftover search word twice: going back to the questions works in spite of it,
// while going on to the summary is stopped with a message that names the word.
test('half a name keeps nobody from going back, but the survey does not go on without it', async ({
  page,
}) => {
  await openSurveys(page);
  await beginSurvey(page);
  await forward(page, 'Invite');
  await dialog(page).getByRole('searchbox').fill('ilse');
  await expect(dialog(page).getByRole('option')).toHaveText([/Ilse/]);
  await forward(page, 'Back to questions');
  // The question typed before is still there, so going back has lost nothing.
  await expect(page.getByLabel("What's the question?")).toHaveValue('Where?');
  await forward(page, 'Invite');
  await dialog(page).getByRole('searchbox').fill('ilse');
  await forward(page, 'Confirm');
  await expectToast(page, '“ilse” has not been chosen');
});

test('whoever may invite nobody to a survey reads so, and keeps it as a draft', async ({ page, server }) => {
  const { roles } = server.state;
  // The roles are changed before the sign-in. They keep create_polls and lose the permissions that
  // begin with "invite_", so that the user can still begin a survey but gets no further than the
  // invitation.
  for (const role of roles.filter(({ permissions }) => permissions.includes('create_polls')))
    roles.update(role, { permissions: role.permissions.filter((name) => !name.startsWith('invite_')) });
  await openSurveys(page);
  await beginSurvey(page);
  await forward(page, 'Invite');
  await expect(dialog(page)).toContainText('You do not have permission for this.');
  await expect(dialog(page)).not.toContainText('it-help');
  await page.keyboard.press('Escape');
  await press(page, 'Save as draft');
  await expect(row(page, 'Summer party')).toContainText('Draft');
});

test('an exported survey speaks the language that its user has chosen', async ({ page }) => {
  await openSurveys(page);
  // Changing only the part of the address after the # moves between pages without loading the
  // client again, so the session stays and the new language applies to what is already running.
  await page.evaluate(() => (location.hash = '/client-settings/language'));
  await page.getByRole('radio', { name: 'Deutsch' }).check();
  await page.evaluate(() => (location.hash = '/surveys'));
  const download = page.waitForEvent('download');
  await act(page, 'Winter on-call rota', 'Exportieren');
  expect(await readFile(await (await download).path(), 'utf8')).toContain('"Frage";"Antwort"');
});

// Each round lets one call of the save fail and presses "Add" again. The first four names belong
// to a survey that is being created, while the edit calls concern what earlier rounds have already
// stored. The survey must be taken up again and not begun anew.
test('with each call of the save refused in turn, the retries end in one complete survey', async ({
  page,
  server,
}) => {
  await openSurveys(page);
  await beginSurvey(page);
  await inviteChannel(page);
  await forward(page, 'Confirm');
  for (const call of [
    'create',
    'create_question',
    'create_answer',
    'details',
    'edit',
    'edit_question',
    'edit_answer',
    'invite',
    'publish',
  ]) {
    // The name has to be a call that this attempt really makes. Otherwise the save would go
    // through, and the expected message would never come.
    server.faults.next(`/poll/${call}`, { refuse: 'operation_failed' });
    await forward(page, 'Add');
    await expect(dialog(page), call).toContainText('could not be saved');
    // Whatever has been stored so far, no survey of this name may be published before it is
    // complete.
    expect(pollsNamed(server, 'Summer party').filter(({ published_at }) => published_at)).toEqual([]);
    await press(page, 'Ok');
    await expect(page.getByRole('dialog')).toHaveCount(1);
  }
  await forward(page, 'Add');
  await expect(row(page, 'Summer party')).toContainText('Active');
  const { state } = server;
  // Nested by survey, question and option. The expected value thus means one survey with one
  // question and two options, and anything stored twice by a retry would add an entry on its
  // level.
  const stored = pollsNamed(server, 'Summer party').map((poll) =>
    questionsOf(state, poll).map((question) =>
      answersOf(state, question).map(({ answer_text }) => answer_text),
    ),
  );
  expect(stored).toEqual([[['Roof', 'Garden']]]);
});

test('a full option and a failed call name their questions, and the other answers are kept', async ({
  page,
  server,
}) => {
  const { state } = server;
  // Fetched before the browser begins, so that the test can later change the options of a question
  // and count their voters on the server.
  const questions = questionsOf(state, pollsNamed(server, 'Life in the new control room')[0]);
  await openSurveys(page, demoAccounts[1]);
  const mark = row(page, 'Life in the new control room').getByRole('img', { name: 'already participated' });
  // Finishing a different survey must not set the mark in the row of this one.
  await act(page, 'How is your workload?', 'Participate');
  await press(page, 'Finish Survey');
  await expect(mark).toHaveCount(0);
  await act(page, 'Life in the new control room', 'Participate');
  await page.getByRole('radio', { name: '07:00' }).check();
  // Whoever clicks twice skips no question.
  await page.getByRole('button', { name: 'Next' }).dblclick();
  for (const name of ['Desks', 'quiet corner', 'More lockers'])
    await page.getByRole('checkbox', { name }).check();
  await expect(page.getByRole('checkbox', { name: 'Dimmable' })).toBeDisabled();
  await press(page, 'Next');

  // The limit is lowered while the user is still answering. The third option, 07:00, already has
  // two voters, so a limit of 2 makes it full, and the choice made in the browser can't be stored
  // any more.
  state.pollAnswers.update(answersOf(state, questions[0])[2], { answer_limit: 2 });
  await press(page, 'Finish Survey');
  await expect(dialog(page)).toContainText('in question 1 has filled up');
  await press(page, 'Back to the survey');
  await press(page, 'Previous');
  // The answers to the second question must still be ticked, since only the first one was turned
  // down. The full option can't be chosen again, so another time is taken.
  await expect(page.getByRole('checkbox', { name: 'More lockers' })).toBeChecked();
  await press(page, 'Previous');
  await expect(page.getByRole('radio', { name: '07:00' })).toBeDisabled();
  await page.getByRole('radio', { name: '06:30' }).check();
  await press(page, 'Next');
  await press(page, 'Next');

  // This time the call itself is refused, once. The message names question 1, and the second press
  // of "Finish Survey" has to store the answers without another change by the user.
  server.faults.next('/poll/store_user_answers', { refuse: 'operation_failed' });
  await press(page, 'Finish Survey');
  await expect(dialog(page)).toContainText('question 1 could not be saved');
  await press(page, 'Back to the survey');
  await press(page, 'Finish Survey');
  await expect(page.getByRole('dialog')).toBeHidden();
  await expectToast(page, 'Your answers were saved');
  await expect(mark).toBeVisible();
  // Counts the voters of each option in the first two questions. The third time stays at the 2
  // that its limit allows, so the refused choice has left no vote behind. The third question is
  // left out, as it has not been answered yet.
  const counts = questions
    .slice(0, 2)
    .map((question) => answersOf(state, question).map((answer) => voterIdsOf(state, answer).length));
  expect(counts).toEqual([
    [2, 5, 2],
    [8, 5, 3, 1],
  ]);

  // The last question was skipped at first, and taking part again must allow it to be answered
  // later. With this vote its first option has six voters.
  await act(page, 'Life in the new control room', 'Participate');
  await press(page, 'Next');
  await press(page, 'Next');
  await dialog(page).getByRole('radio').first().check();
  await press(page, 'Finish Survey');
  await expectToast(page, 'Your answers were saved');
  expect(voterIdsOf(state, answersOf(state, questions[2])[0])).toHaveLength(6);

  await act(page, 'Winter on-call rota', 'Participate');
  await expect(dialog(page)).toContainText('Only the creator can see');
  await dialog(page).getByRole('checkbox').first().check();
  // An end time of 1 lies far in the past, so the survey ends while its dialog is open. The answer
  // then comes too late, and back in the survey there is no button left to finish it.
  state.polls.update(pollsNamed(server, 'Winter on-call rota')[0], { end_time: 1 });
  await press(page, 'Finish Survey');
  await expect(dialog(page)).toHaveText(/were saved\s*This survey is finished\s*Back/);
  await press(page, 'Back to the survey');
  await expect(page.getByRole('button', { name: 'Finish Survey' })).toBeHidden();
});

// The draft starts with three options, Control first and Working second. Moving Control down gives
// Working, Control and the third, and deleting the last leaves two. The stored order at the end
// must match, so moves, edits and removals all have to reach the server.
test('a reopened draft is stored with its options moved, changed and removed', async ({ page, server }) => {
  await openSurveys(page);
  await tab(page, 'Yours');
  await act(page, 'Training wishes', 'Edit');
  await forward(page, 'Add question');
  await expect(page.getByLabel("What's the question?")).toBeFocused();
  await page.getByRole('button', { name: 'Option Control' }).press('Alt+ArrowDown');
  await page.getByRole('button', { name: 'Delete option' }).last().click();
  // The limit is saved before the text, because the button is found by the old name "Option
  // Working", which is gone after the second round. Editing in two rounds also shows that a new
  // text keeps the limit of 3.
  for (const [field, value] of [
    ['Limit', '3'],
    ["What's the option?", 'Climbing'],
  ]) {
    await page.getByRole('button', { name: 'Option Working' }).click();
    await expect(page.getByLabel("What's the option?")).toBeFocused();
    await page.getByLabel(field, { exact: true }).fill(value);
    await press(page, 'Save option');
  }
  // Saving an option must not close the survey dialog. Closing that one then asks about the draft.
  await expect(page.getByRole('dialog')).toHaveCount(1);
  await press(dialog(page), 'Close');
  await press(page, 'Save draft');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  const [question] = questionsOf(server.state, pollsNamed(server, 'Training wishes')[0]);
  expect(answersOf(server.state, question)).toMatchObject([
    { answer_text: 'Climbing', answer_limit: 3 },
    { answer_text: 'Control systems', answer_limit: null },
  ]);
});

test('the bin of an option deletes that one, also by a double click in a long list', async ({
  page,
  server,
}) => {
  const { state } = server;
  const [question] = questionsOf(state, pollsNamed(server, 'Training wishes')[0]);
  const [answer] = answersOf(state, question);
  // Puts 17 more options at the positions 3 to 19 straight into the state, which makes 20 with the
  // three of the draft. The ids from 1003 on keep them apart from the copied option.
  for (let position = 3; position < 20; position++)
    state.pollAnswers.put({ ...answer, id: 1000 + position, position, answer_text: `Course ${position}` });
  await openSurveys(page);
  await tab(page, 'Yours');
  await act(page, 'Training wishes', 'Edit');
  await forward(page, 'Add question');
  const options = dialog(page).locator('app-answer-text');
  await expect(options).toHaveCount(20);
  // Stands for the second bin in the list at the time of use. After a deletion it therefore means
  // the option that has moved up.
  const bin = page.getByRole('button', { name: 'Delete option' }).nth(1);
  // Both clicks land on the same spot, where the next option moves up at once. Only one may go, so
  // 19 must be left.
  await bin.dblclick();
  await expect(options).toHaveCount(19);
  // The mouse is sent to the place itself, so nothing waits or scrolls as with a click on the
  // locator. This later single click has to count again: the second and third options are gone,
  // and Course 3 stands second.
  const { x, y } = (await bin.boundingBox())!;
  await page.mouse.click(x + 9, y + 9);
  await expect(options).toHaveCount(18);
  await expect(options.nth(1)).toHaveText('Course 3');
});

// Here the calls reach the server but their answers are of no use to the client, which can't know
// what was stored. Retries must find the survey that exists, and a change made after its
// publication must be refused openly.
test('lost answers make no second survey, and changes that come too late are not reported as saved', async ({
  page,
  server,
}) => {
  test.slow();
  await openSurveys(page);
  await beginSurvey(page);
  await inviteChannel(page);
  await forward(page, 'Confirm');
  const addAndRead = async (message: string) => {
    await forward(page, 'Add');
    await expect(dialog(page)).toContainText(message);
    await press(page, 'Ok');
    await expect(page.getByRole('dialog')).toHaveCount(1);
  };
  // Walks back from the summary to the question, changes it and returns to the summary, so that
  // "Add" can be pressed again.
  const rename = async (question: string) => {
    await forward(page, 'Back to invite');
    await forward(page, 'Back to questions');
    await page.getByLabel("What's the question?").fill(question);
    await forward(page, 'Invite');
    await forward(page, 'Confirm');
  };
  // After the last round the survey is published on the server, although the client has only read
  // that it did not answer.
  for (const call of ['create', 'create_question', 'create_answer', 'publish']) {
    server.faults.next(`/poll/${call}`, 'wrong signature');
    await addAndRead('did not answer');
  }
  // The changed question can't be stored in a published survey, so the user is told. With the old
  // wording restored, the survey on the server is just what the user wants, and the same button
  // ends well.
  await rename('Where else?');
  await addAndRead('has already been published');
  await rename('Where?');
  await forward(page, 'Add');
  await expect(row(page, 'Summer party')).toContainText('Active');
  const { state } = server;
  const optionCounts = pollsNamed(server, 'Summer party').map((poll) =>
    questionsOf(state, poll).map((question) => answersOf(state, question).length),
  );
  // One survey with one question and two options: no retry has stored anything twice.
  expect(optionCounts).toEqual([[2]]);
});

test('the sort menu sorts, and whoever leaves a half-written survey reads what a button does', async ({
  page,
}) => {
  await openSurveys(page);
  await tab(page, 'Yours');
  const names = page.getByRole('row').locator('.name.cut');
  const before = await names.allInnerTexts();
  await press(page, 'Sort');
  await page.getByRole('menuitemradio', { name: 'Name' }).click();
  await page.keyboard.press('Escape');
  // Reading the texts does not wait, so the test first waits until the order differs from the one
  // before.
  await expect(names).not.toHaveText(before);
  // The names are expected from Z to A. The comparison sorts a copy, so the earlier list stays as
  // it was read.
  expect(await names.allInnerTexts()).toEqual(before.toSorted((a, b) => b.localeCompare(a)));

  await press(page, 'Create survey');
  await page.getByLabel('Survey name').fill('Half a survey');
  await dialog(page).locator('app-toggle button').click();
  // February has no 31st day, so the date can be typed but not used, and the way to the questions
  // is refused. Switching the end date off again afterwards takes the bad value out of the way.
  await page.getByRole('combobox', { name: 'End date' }).fill('31.02.2099');
  await page.keyboard.press('Enter');
  await press(page, 'Add question');
  await expectToast(page, "This date can't be used");
  await page.keyboard.press('Escape');
  await dialog(page).locator('app-toggle button').click();
  await page.keyboard.press('Escape');
  const buttons = dialog(page).locator('app-modal-footer').getByRole('button');
  // Leaving must offer exactly these two choices, in this order, and the last one is the one that
  // keeps the survey.
  await expect(buttons).toHaveText(['Delete', 'Save as draft']);
  await buttons.last().click();
  await expect(row(page, 'Half a survey')).toContainText('Draft');

  await act(page, 'Half a survey', 'Edit');
  await forward(page, 'Add question');
  await page.getByLabel("What's the question?").fill('Where?');
  // A draft may be saved with a single option, and it must be there on reopening. The rule of at
  // least two options applies only on the way to the invitation.
  await addOption(page, 'Roof');
  await page.keyboard.press('Escape');
  await press(page, 'Save draft');
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await act(page, 'Half a survey', 'Edit');
  await forward(page, 'Add question');
  await expect(page.getByRole('button', { name: 'Option Roof' })).toBeVisible();
  await forward(page, 'Invite');
  await expect(dialog(page)).toContainText('at least two options');
});

test('a bulk deletion takes only the ticked surveys, also from an invitee who is answering', async ({
  page,
  otherPage,
  server,
}) => {
  // The invitee has the survey open before it is deleted, so that the end of the test can show
  // what happens to a dialog whose survey is gone.
  await openSurveys(otherPage, demoAccounts[1]);
  await act(otherPage, 'Winter on-call rota', 'Participate');
  await expect(dialog(otherPage)).toContainText('I can cover');

  await openSurveys(page);
  await tab(page, 'Yours');
  const search = page.locator('app-surveys-overview app-search-input input');
  await search.fill('winter');
  await expect(row(page, 'Training wishes')).toBeHidden();
  // Ticked while the search hides the other surveys. When the search is cleared they must come
  // back unticked, or the deletion would take surveys that the user did not see.
  await page.getByRole('checkbox').first().check();
  await search.fill('');
  await expect(row(page, 'Training wishes').getByRole('checkbox')).not.toBeChecked();
  await row(page, 'Training wishes').getByRole('checkbox').check();
  await expect(page.getByText('2 survey selected')).toBeVisible();
  await page.locator('app-survey-list .selection').getByRole('button').click();
  await choose(page, 'Delete');
  // The answer to the deletion gets lost, so the user reads that the server did not answer. The
  // rows must still go, since the surveys are deleted, and the selection must be empty afterwards.
  server.faults.next('/poll/delete', 'lost answer');
  await press(page, 'Delete Surveys');
  await expect(dialog(page)).toContainText('did not answer');
  await press(page, 'OK');
  await expect(row(page, 'Winter')).toBeHidden();
  await expect(row(page, 'Training wishes')).toBeHidden();
  await expect(row(page, 'How is your workload?')).toBeVisible();
  await expect(page.getByText('survey selected')).toBeHidden();

  // The invitee is told and the dialog closes by itself, while the surveys that were not ticked
  // stay in the list.
  await expectToast(otherPage, 'This survey is no longer available.');
  await expect(otherPage.getByRole('dialog')).toBeHidden();
  await expect(row(otherPage, 'First aid')).toBeVisible();
  await expect(row(otherPage, 'Winter')).toBeHidden();
});
