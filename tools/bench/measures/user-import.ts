/*
 * Builds a semicolon-separated list out of the server's own state, takes it through the import
 * wizard in Lene's browser, and yields two figures. `reach` times single steps from click to
 * paint; only the step that ends at the conflicts is kept. The longest task comes from the probe's
 * record, cut to what began after the file was about to be chosen. The steps must run in the
 * wizard's order, since each waits for what the one before it brings up.
 */
import { writeFile } from 'node:fs/promises';
import { allMembersOf } from '../../../server/people/directory';
import type { Figure } from '../figures';
import type { Stage } from '../stage';

/** A list of all 10,000 people is read and compared with the organisation; the plan is not started. */
export async function measureUserImport(stage: Stage): Promise<Figure[]> {
  // Someone with id 25 and no tag becomes `X25;…;Region 6;25`, as 25 % 20 + 1 is 6.
  const rows = allMembersOf(stage.server.state, 1).map(({ id, first_name, last_name, user, membership }) =>
    [membership.tag || `X${id}`, first_name, last_name, user.email, `Region ${(id % 20) + 1}`, id].join(';'),
  );
  // Handed over as bytes, the list would be decoded by the driver on the page's thread.
  const file = 'dist/bench-users.csv';
  await writeFile(file, ['ID;Firstname;Lastname;E-Mail;Contact group;Extension', ...rows].join('\n'));
  const desk = await stage.enter();
  const { page } = desk;
  const press = (name: string | RegExp) => page.getByRole('button', { name, exact: true }).last().click();
  /** From the click until the step with this heading is painted. */
  const reach = async (button: string, heading: string) => {
    // Started but not awaited, so the page is already watching when the click comes; awaiting it
    // here would wait for a heading that only the click brings. `lastInput` is read after the
    // paint, when it holds this click: painted at 5300, clicked at 5000, gives 300.
    const duration = page.evaluate(async (text) => {
      const isThere = () => document.querySelector('app-user-wizard h3')?.textContent?.includes(text);
      return (await probe.painted(isThere)) - probe.lastInput['click'];
    }, heading);
    await press(button);
    return duration;
  };

  await page.evaluate(() => (location.hash = '#/company-settings/user'));
  await press('Import');
  await page.getByRole('checkbox', { name: 'User comparison' }).click();
  await page.locator('app-user-wizard [aria-busy]').waitFor({ state: 'detached' });
  await reach('Confirm', 'Upload your list');
  // Taken on the page's own clock, which the starts of the long tasks share, so that tasks from
  // loading the client can be left out.
  const from = await page.evaluate(() => performance.now());
  await page.locator('app-user-wizard input[type=file]').setInputFiles(file);
  await press('Next');
  await reach('Confirm', 'Check the list');
  await press('Next');
  await page.getByRole('radio', { name: 'By external ID' }).check();
  await press('Next');
  await press(/^Member/);
  const comparison = await reach('Next', 'Conflict users');
  // These durations are dropped, but long tasks during these steps still count.
  for (const heading of ['New users', 'Users to deactivate', 'Users to update']) await reach('Next', heading);
  const tasks = (await page.evaluate(() => probe.longTasks)).filter(({ start }) => start > from);
  await desk.close();
  return [
    { name: 'compare a list of 10,000 people', unit: 'ms', value: comparison },
    {
      name: 'longest task, reading and comparing 10,000 rows',
      unit: 'ms',
      value: Math.max(0, ...tasks.map(({ duration }) => duration)),
    },
  ];
}
