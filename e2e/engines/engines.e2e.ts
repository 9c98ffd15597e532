/*
 * Takes Firefox and WebKit through one round of the app, from signing in to logging out, with a
 * second user in Playwright's browser as partner. The same test is declared once for each engine
 * and skipped where its packages are missing. The engine object is made before the test, started
 * inside it and closed afterwards, whatever the outcome. Messages and files go in both directions,
 * so what one browser encrypts the other has to read.
 */
import { randomBytes } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { demoAccounts } from '../../server/demo/demo';
import { installHint, missingPackages, OTHER_BROWSERS } from '../../tools/debian-packages';
import { expect, test } from '../support/fixtures';
import { bubble, openChat, write } from '../support/messages';
import { signIn } from '../support/sign-in';
import { type Engine, ENTER, Firefox, WebKit } from './engine';

for (const [name, Browser] of Object.entries({ Firefox, WebKit }))
  test.describe(name, () => {
    const missing = missingPackages(OTHER_BROWSERS[name as keyof typeof OTHER_BROWSERS]);
    test.skip(!!missing.length, installHint(missing));

    let engine: Engine;
    // A new object for each test, because the constructor creates the profile folder and close
    // deletes it.
    test.beforeEach(() => void (engine = new Browser()));
    test.afterEach(async () => {
      const info = test.info();
      // The trace shows the other browser only.
      const picture = info.errors.length ? await engine.picture().catch(() => undefined) : undefined;
      // The picture was taken before close, while there is still a window. If the engine never
      // started, taking it fails quietly and nothing is attached.
      if (picture) await info.attach('window', { body: picture, contentType: 'image/png' });
      await engine.close();
    });

    /** These browsers click at a place, and what lay there may move. */
    const openBy = (control: string, name: string, opened: string, text?: string) =>
      expect(async () => {
        // Click and check are repeated together. The ten seconds give the view time to open before
        // the next click.
        await engine.click(control, name);
        await expect.poll(() => engine.shows(opened, text), { timeout: 10_000 }).toBe(true);
      }).toPass();

    test('signs in, writes, receives, saves a large file, shows a PDF and logs out', async ({
      server,
      otherPage: mara,
    }) => {
      const [lene] = demoAccounts;
      const large = { name: 'survey.bin', mimeType: '', buffer: randomBytes(9 * 1024 ** 2) };
      const minutes = await readFile('server/demo/files/Protokoll.pdf');
      // The two sign-ins do not depend on each other, and starting a browser takes time, so they
      // run side by side.
      await Promise.all([engine.start(), signIn(mara, demoAccounts[1])]);
      await openChat(mara, 'Lene Marwick');

      await engine.open(server.url);
      await engine.type('input[name=email]', lene.email + ENTER);
      await engine.type('input[name=password]', lene.password + ENTER);
      await engine.click('button', 'Use encryption password');
      await engine.type('input[type=password]', lene.keyPassword + ENTER);
      await engine.click('[role=dialog] button', 'Close');
      await openBy('app-chat-list a', 'Mara Lindqvist', 'app-chat-head', 'Mara Lindqvist');
      await engine.type('app-chat-input [role=textbox]', `Is this the survey?${ENTER}`);
      await bubble(mara, 'Is this the survey?').waitFor();

      await write(mara, 'No, this one:');
      await engine.see('app-chat-message', 'No, this one:');
      await mara.getByRole('button', { name: 'Attachment' }).click();
      const dialog = mara.getByRole('dialog', { name: 'Send files' });
      await dialog
        .locator('input[type=file]')
        .setInputFiles([large, { name: 'Minutes.pdf', mimeType: 'application/pdf', buffer: minutes }]);
      await dialog.getByRole('button', { name: 'Send', exact: true }).click();
      // Gives undefined while the file does not exist, so polling can begin before the download
      // does.
      const saved = () => readFile(join(engine.home, large.name)).catch(() => undefined);
      await engine.see('app-chat-message button', 'Minutes.pdf');
      await expect(async () => {
        await engine.click('app-chat-message button', large.name);
        // A file that is still being written is not equal yet, and polling goes on. After 15
        // seconds the button is clicked again.
        await expect.poll(async () => (await saved())?.equals(large.buffer), { timeout: 15_000 }).toBe(true);
      }).toPass();

      await openBy('app-chat-message button', 'Minutes.pdf', 'app-pdf-viewer iframe');
      // Searches see one document at a time, so the text of the PDF is found only from within the
      // frame. The frame must be left again before the search for the log-out button.
      await engine.enterFrame('app-pdf-viewer iframe');
      await engine.see('.textLayer', 'Protokoll');
      await engine.leaveFrames();

      await engine.open(`${server.url}/#/client-settings/sign-out`);
      await engine.click('app-sign-out-settings button', 'Log out');
      await engine.click('[role=dialog] button', 'Log out');
      // The sign-in form shows that logging out has finished.
      await engine.see('input[name=email]');
    });
  });
