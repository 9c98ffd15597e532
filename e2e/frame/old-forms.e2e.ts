/*
 * Opens the same form in two browsers, changes something different in each, saves one after the
 * other and reads the server state to see that both changes lasted. The table describes one form
 * per entry, and the loop below it runs the whole table once for each order of saving. Both forms
 * are open before the first save, so the second save comes from a form that still holds old
 * values. The entries of a run share one server state, so a record renamed by one entry keeps its
 * new name for those after it. The last test has both browsers change the same field, which must
 * lead to a question.
 */
import type { Page } from '@playwright/test';
import dayjs from 'dayjs';
import { answersOf, questionsOf } from '../../server/surveys/tables';
import type { RunningServer } from '../../server/start';
import { expect, test } from '../support/fixtures';
import { signIn } from '../support/sign-in';
import { button, choose, press } from '../support/steps';

type Step = (page: Page) => Promise<unknown>;

/** A form that is open in two browsers. Each saves one of the edits, and both must last, whoever saves first. */
interface Row {
  what: string;
  open: Step;
  /**
   * The position decides the browser: the first edit is made in page, the second in otherPage.
   */
  edits: [Step, Step];
  save: Step;
  /**
   * Reads the result straight from the server state. The number first is the index of the edit
   * that was saved first, 0 or 1, for results that depend on the order.
   */
  stored: (state: RunningServer['state'], first: number) => unknown;
  expected: unknown;
}

/**
 * The locator is resolved anew at each use, so the same call can mean a form now and a dialog
 * above it later.
 */
const dialog = (page: Page) => page.getByRole('dialog').last();
/**
 * The exclamation mark only quiets the type check. A record that lost its new name comes back as
 * undefined, and reading a field of it fails the test.
 */
const named = <T extends { name: string }>(
  table: { find(is: (one: T) => boolean): T | undefined },
  ...names: string[]
) => table.find(({ name }) => names.includes(name))!;
/**
 * A plain string matches part of a label in any case, so 'Name' also fits 'Last name'. The first
 * match in the document is taken.
 */
const fill = (label: string | RegExp, text: string) => (page: Page) =>
  page.getByRole('textbox', { name: label }).first().fill(text);
/**
 * Turns over whatever state it finds, so the expected values rest on the state in the server's
 * data.
 */
const flip = (role: 'switch' | 'button' | 'checkbox', name: string) => (page: Page) =>
  page.getByRole(role, { name, exact: true }).press('Space');
/**
 * No dialog may remain, so a question about a conflict makes this step fail as well. The wait also
 * keeps the second browser from saving too early.
 */
const saveDialog = async (page: Page) => {
  await press(dialog(page), 'Save');
  await expect(page.getByRole('dialog')).toHaveCount(0);
};
const savePage = async (page: Page) => {
  await press(page, 'Save');
  await expect(page.getByText('Your changes were saved.')).toBeVisible();
};

/**
 * The browser adds the # itself when the hash is set. The page is not loaded again, so the sign-in
 * stays.
 */
const go = (page: Page, address: string) => page.evaluate((hash) => (location.hash = hash), address);

/** Through the menu of a row of the administration. */
const fromTable = (path: string, name: string, entry: string) => async (page: Page) => {
  await go(page, `/company-settings/${path}`);
  await page.getByRole('row').filter({ hasText: name }).first().click({ button: 'right' });
  await choose(page, entry);
  await dialog(page).getByRole('textbox').first().waitFor();
};

const rows: Row[] = [
  {
    what: 'a user',
    open: fromTable('user', 'Amira', 'Edit user'),
    edits: [
      async (page) => {
        await page.getByRole('group', { name: 'Roles' }).locator('input').click();
        await page.getByRole('option', { name: 'Manager' }).click();
        await page.keyboard.press('Escape');
      },
      fill('Last name', 'Nyberg'),
    ],
    save: saveDialog,
    // Finding the user by the new last name proves one edit, the count of roles the other. If the
    // added role were undone, the count would be 1.
    stored: (state) => {
      const { id } = state.users.find(({ last_name }) => last_name === 'Nyberg')!;
      return state.membershipsByUser.first(id)!.role_ids.length;
    },
    expected: 2,
  },
  {
    what: 'a role',
    open: fromTable('permissions', 'Member', 'Edit role'),
    edits: [flip('checkbox', 'Create surveys'), fill('Name', 'Colleague')],
    save: saveDialog,
    // The permission is there at first and one edit removes it. An old form that sent all its
    // values would bring it back and give true.
    stored: (state) => named(state.roles, 'Colleague').permissions.includes('create_polls'),
    expected: false,
  },
  {
    what: 'a contact group',
    open: fromTable('user-groups', 'Field service', 'Edit contact group'),
    edits: [flip('switch', 'Create channel'), fill('Name', 'Outdoor service')],
    save: saveDialog,
    stored: (state) => named(state.channels, 'Outdoor service')?.type,
    expected: 'contactgroup',
  },
  {
    what: 'a channel',
    open: fromTable('channels', 'canteen', 'Edit'),
    edits: [flip('switch', 'Event information'), fill('Name', 'kitchen')],
    save: saveDialog,
    stored: (state) => named(state.channels, 'kitchen').show_activities,
    expected: false,
  },
  {
    what: 'an organisation',
    open: async (page) => {
      await go(page, '/company-settings/company');
      await page.getByLabel('Storage in MB').waitFor();
    },
    edits: [(page) => page.getByLabel('Storage in MB').fill('2048'), fill('Name', 'Norrvik Power')],
    save: savePage,
    // The quota is stored as 1024 times the number typed, so 2048 becomes 2097152.
    stored: (state) => named(state.companies, 'Norrvik Power').quota,
    expected: 2048 * 1024,
  },
  {
    what: 'the settings',
    open: async (page) => {
      await go(page, '/company-settings/settings');
      await page.locator('app-toggle button').first().waitFor();
    },
    edits: [
      flip('button', 'Users can manage their devices'),
      (page) => page.locator('app-toggle button').first().press('Space'),
    ],
    save: savePage,
    // Both switches start on and each browser turns one off. Were the second save to send its old
    // values too, one of them would be on again, such as [true, false].
    stored: ({ companies }) => {
      const { device_login_management, manual_account_creation } = companies.get(1)!.settings;
      return [device_login_management, manual_account_creation];
    },
    expected: [false, false],
  },
  {
    what: 'an event',
    open: async (page) => {
      await go(page, '/calendar/daily/2021-05-12');
      await page.locator('.sheet').getByRole('button', { name: 'Dentist', exact: true }).click();
      await press(page.getByRole('dialog', { name: 'Dentist' }), 'More');
      await choose(page, 'Edit');
    },
    edits: [
      async (page) => {
        // The date is typed with the month first, and Enter confirms it. It moves the event from
        // the 12th to the 14th, so a lost edit would show as 12.
        const start = page.getByRole('combobox', { name: /^From/ });
        await start.fill('5/14/2021, 10:00');
        await start.press('Enter');
      },
      fill('Description', 'Bring the X-rays'),
    ],
    save: saveDialog,
    stored: (state) => {
      const { start, description } = named(state.events, 'Dentist');
      return [dayjs.unix(start).date(), description];
    },
    expected: [14, 'Bring the X-rays'],
  },
  {
    what: 'a survey',
    open: async (page) => {
      await go(page, '/surveys');
      await page.getByRole('tab', { name: 'Yours', exact: true }).click();
      await page.getByRole('row').filter({ hasText: 'Training wishes' }).click({ button: 'right' });
      await choose(page, 'Edit');
      await page.getByLabel('Survey name').waitFor();
    },
    edits: [
      async (page) => {
        await press(dialog(page).locator('app-modal-footer'), 'Add question');
        await press(page, 'Add option');
        await page.getByLabel("What's the option?").fill('Climbing');
        await press(page, 'Save option');
      },
      (page) => page.getByLabel('Survey name').fill('Courses'),
    ],
    save: async (page) => {
      await press(dialog(page), 'Close');
      await press(page, 'Save draft');
      await expect(page.getByRole('dialog')).toHaveCount(0);
    },
    // The order counts in this comparison: the three old options must stay in place, none doubled,
    // with the new one at the end.
    stored: (state) =>
      answersOf(state, questionsOf(state, named(state.polls, 'Courses'))[0]).map((one) => one.answer_text),
    expected: ['Control systems', 'Working at height', 'Leading a team', 'Climbing'],
  },
  {
    what: 'a share link',
    open: async (page) => {
      await go(page, '/cloud');
      await page.getByRole('row').filter({ hasText: 'Radio channels.txt' }).click({ button: 'right' });
      await choose(page, 'Generate link');
      await button(page, 'Generate Link').waitFor();
    },
    edits: [
      async (page) => {
        // Only this browser sets a password, so the link shows whose save created it. With the
        // order [0, 1] it has a hash, with [1, 0] it has none.
        await dialog(page).locator('app-toggle button').last().press('Space');
        await dialog(page).locator('input[type=password]').fill('open sesame');
      },
      () => Promise.resolve(),
    ],
    save: async (page) => {
      await press(page, 'Generate Link');
      await expect(dialog(page).getByLabel('Address of the link')).toHaveValue(/^http/);
      await press(dialog(page), 'Close dialog');
    },
    // The second one finds the link of the first.
    stored: ({ shareLinks }, first) => (shareLinks.all().at(-1)!.password_hash !== null) === (first === 0),
    expected: true,
  },
  {
    what: 'a broadcast list',
    open: async (page) => {
      await go(page, '/broadcasts');
      await press(page.locator('app-broadcasts-wrapper'), 'Site contacts');
      await press(page.locator('app-broadcast-head'), 'More');
      await choose(page, 'Edit');
      await page.getByLabel('Name of the list').waitFor();
    },
    edits: [
      (page) => page.getByRole('option', { name: 'Mara' }).click(),
      (page) => page.getByLabel('Name of the list').fill('Visitors'),
    ],
    save: saveDialog,
    stored: (state) => named(state.broadcastLists, 'Visitors').member_ids.length,
    expected: 3,
  },
];

for (const order of [
  [0, 1],
  [1, 0],
])
  test(`two people edit the same, and nothing is undone when number ${order[0] + 1} saves first`, async ({
    page,
    otherPage,
    server,
  }) => {
    const pages = [page, otherPage];
    const start = dayjs('2021-05-12T10:00').unix();
    // Moves the event to the day that its entry opens in the calendar. This happens before the
    // sign-in, so both clients load the new time, in seconds and one hour long.
    server.state.events.update(named(server.state.events, 'Dentist'), { start, end: start + 3600 });
    await Promise.all(pages.map((each) => signIn(each)));
    for (const { what, open, edits, save, stored, expected } of rows) {
      await test.step(what, async () => {
        // Both forms must be open before any edit or save, otherwise the second would already show
        // the first one's change.
        await Promise.all(pages.map(open));
        await Promise.all(pages.map((each, index) => edits[index](each)));
        // Saved strictly one after the other, since the order is what the test is about.
        for (const index of order) await save(pages[index]);
        expect(stored(server.state, order[0]), what).toEqual(expected);
      });
    }
  });

test('asks before it replaces what somebody else has made of the same field', async ({
  page,
  otherPage,
  server,
}) => {
  const pages = [page, otherPage];
  await Promise.all(pages.map((each) => signIn(each)));
  await Promise.all(pages.map(fromTable('permissions', 'Member', 'Edit role')));
  await fill('Name', 'Colleague')(page);
  await saveDialog(page);
  await fill('Name', 'Fellow')(otherPage);
  await press(dialog(otherPage), 'Save');
  await expect(dialog(otherPage)).toContainText('has also changed: Name.');
  await press(dialog(otherPage), 'Back');
  // Going back must write nothing, so the role still has the name that the first browser gave it.
  expect(named(server.state.roles, 'Colleague')).toBeDefined();
  // The form is still based on the old name, so saving asks again, and only Replace lets the
  // second name win.
  await press(dialog(otherPage), 'Save');
  await press(dialog(otherPage), 'Replace');
  await expect(otherPage.getByRole('dialog')).toHaveCount(0);
  expect(named(server.state.roles, 'Fellow')).toBeDefined();
});
