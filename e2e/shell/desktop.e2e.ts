/*
 * Drives the desktop program on a virtual desktop and, in the last tests, the web client with an
 * imitated bridge in an ordinary browser. The tests act inside the page and also from outside,
 * with window tools and signals, and judge by windows, log, files and the addresses handed to the
 * desktop. Much of that changes outside the page and without notice, so it is polled, and several
 * helpers return functions that can be asked again. The steps of the first test share one window,
 * its position and a keyring, and need their order.
 */
import { once } from 'node:events';
import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { createServer, type RequestListener } from 'node:http';
import type { AddressInfo } from 'node:net';
import { join } from 'node:path';
import type { Page } from '@playwright/test';
import type { ShellBridge } from '../../client/base/shell-bridge';
import { demoAccounts } from '../../server/demo/demo';
import type { VirtualDesktop } from '../../tools/desktop/virtual-desktop';
import { row, upload } from '../files/storage-page';
import { expectAccessible } from '../support/accessibility';
import { test as base } from '../support/fixtures';
import { signIn, signInWithForm } from '../support/sign-in';
import { expect, logIn, test as withDesktop } from './desktop-fixture';
import { httpProxy, socksProxy } from '../../tools/proxies';

declare const ShellBridge: ShellBridge;

const [lene, mara] = demoAccounts;

const test = withDesktop.extend<{ site(answer: RequestListener): Promise<string> }>({
  // eslint-disable-next-line no-empty-pattern
  site: async ({}, use) => {
    const server = createServer();
    // Port 0 lets the system pick a free port, which is known only once the server listens.
    await once(server.listen(0, '127.0.0.1'), 'listening');
    // The handler is attached when a test calls site. Each test does so once; a second call would
    // put another listener beside the first on the same port.
    await use(
      async (answer) => `http://127.0.0.1:${(server.on('request', answer).address() as AddressInfo).port}`,
    );
    // Closing only stops new connections, so those that a browser still holds open are cut as
    // well.
    server.close().closeAllConnections();
  },
});

const composer = (page: Page) => page.getByRole('textbox', { name: 'Write to' });
const loginField = (page: Page) => page.locator('input[name=email]');
const kinds = (desktop: VirtualDesktop) => async () =>
  (await desktop.windows()).map(({ kind }) => kind).sort();
/**
 * The folder may not exist before the first download, which counts as empty.
 */
const files = (desktop: VirtualDesktop) => () =>
  existsSync(desktop.downloads) ? readdirSync(desktop.downloads).sort() : [];

async function openChat(page: Page, name: string): Promise<void> {
  await page.getByRole('link', { name }).first().click();
  await expect(composer(page)).toBeVisible();
}

async function write(page: Page, text: string): Promise<void> {
  await composer(page).fill(text);
  await composer(page).press('Enter');
}

test('a person chats, closes the window, is told of news, and finds everything again after quitting', async ({
  desktop,
  page: colleague,
}) => {
  // The same keyring is handed to later starts, which need it to read what this run stored.
  const keyring = await desktop.startKeyring();
  const first = await desktop.startShell(keyring);
  const { page } = first;
  await Promise.all([logIn(page), signIn(colleague, mara)]);
  await Promise.all([openChat(page, 'Mara Lindqvist'), openChat(colleague, 'Lene Marwick')]);
  await write(page, 'Greetings from the desktop, ask rota@norrvik.example');
  await page.getByRole('link', { name: 'rota@norrvik.example' }).click();
  await expect.poll(() => desktop.opened).toEqual(['mailto:rota@norrvik.example']);
  await expect(colleague.locator('app-chat-message').filter({ hasText: 'from the desktop' })).toBeVisible();

  const [{ id }] = await desktop.windows();
  // The numbers are gravity, left, top, width and height, so the poll below waits for a width of
  // 1100 at index 2.
  await desktop.run('wmctrl', ['-ir', id, '-e', '0,120,60,1100,760']);
  const bounds = async () => (await desktop.windows())[0]?.bounds;
  await expect.poll(async () => (await bounds())[2]).toBe(1100);
  // Later steps compare with the reported bounds, not the requested ones, since a window manager
  // may shift a window.
  const placed = await bounds();
  // Records each notification while still raising the real one. Push returns the new length, so
  // the first notification gives 1 and is read back at index 0. The handle keeps the list within
  // reach of later steps.
  const shown = await page.evaluateHandle(() => {
    const notifications: Notification[] = [];
    window.Notification = new Proxy(Notification, {
      construct: (Real, [title, options]) => notifications[notifications.push(new Real(title, options)) - 1],
    });
    return notifications;
  });
  // Compares the last count in the log with the nearest earlier one that differs: 2, 3, 3 gives 3
  // - 2 = 1. Without two different counts the result is NaN, and the poll goes on.
  const lastBadgeChange = () => {
    const counts = [...desktop.log.matchAll(/badge count (\d+)/g)].map((match) => Number(match[1]));
    return counts.at(-1)! - counts.findLast((count) => count !== counts.at(-1))!;
  };

  await test.step('hidden, it goes on receiving', async () => {
    await desktop.closeWindow('main');
    await expect.poll(kinds(desktop)).not.toContain('main');
    // The message is sent only when the page itself knows that it has lost the focus, as a client
    // may treat news in a focused chat as read.
    await expect.poll(() => page.evaluate(() => document.hasFocus())).toBe(false);
    await write(colleague, 'Are you still there?');
    await expect
      .poll(() => shown.evaluate((all) => all.map(({ body }) => body).join()))
      .toContain('Are you still there?');
    await expect.poll(lastBadgeChange).toBe(1);
    // The click is dispatched on the recorded object, so no notification area is needed to bring
    // the window back.
    await shown.evaluate((all) => all.at(-1)!.dispatchEvent(new Event('click')));
    await expect.poll(kinds(desktop)).toContain('main');
    await expect.poll(() => page.evaluate(() => document.hasFocus())).toBe(true);
  });

  await test.step('a second start shows it, as large as it was', async () => {
    const setState = (change: string) =>
      desktop.run('wmctrl', ['-ir', id, '-b', `${change},maximized_vert,maximized_horz`]);
    const width = async () => (await bounds())?.[2];
    await setState('add');
    // The width of a maximized window on this desktop.
    await expect.poll(width).toBe(1600);
    await desktop.closeWindow('main');
    await expect.poll(kinds(desktop)).toEqual([]);
    desktop.spawnShell(keyring);
    await expect.poll(width).toBe(1600);
    // Back from maximized, the window must return to its former place, so the large size must not
    // have replaced the remembered one.
    await setState('remove');
    await expect.poll(bounds).toEqual(placed);
  });

  await test.step('a second start shows the same page', async () => {
    await desktop.closeWindow('main');
    await expect.poll(kinds(desktop)).not.toContain('main');
    // The second process ends by itself with code 0 and no signal, while the first one shows its
    // window.
    expect(await once(desktop.spawnShell(keyring), 'exit')).toEqual([0, null]);
    await expect.poll(bounds).toEqual(placed);
    // The list lives in the memory of the page, so a reload would have lost it.
    expect(await shown.evaluate((all) => all.length)).toBeGreaterThan(0);
  });

  const storedDrafts = () =>
    page.evaluate(() => Object.entries(localStorage).find(([name]) => /messageStore/i.test(name))?.[1]);
  const before = await storedDrafts();
  await composer(page).fill('Not sent yet');
  // Quitting waits until the draft has reached the storage, or the next start might find nothing.
  await expect.poll(storedDrafts).not.toBe(before);
  await first.quit();

  await test.step('without the keyring it says so and leaves the stored data alone', async () => {
    // The program ends only after its message window is closed, so the exit is listened for first
    // and awaited last.
    const ended = once(desktop.spawnShell(), 'exit');
    await desktop.closeWindow('yad');
    expect(await ended).toEqual([1, null]);
  });

  const { page: again } = await desktop.startShell(keyring);
  await openChat(again, 'Mara Lindqvist');
  // The draft also shows that the start without the keyring did no harm to the stored data.
  await expect(composer(again)).toHaveText('Not sent yet');
  await expect.poll(bounds).toEqual(placed);
  // The id must appear neither in the configuration nor in the log, so both are searched as one
  // text.
  const machineId = await again.evaluate(() => ShellBridge.getMachineIDSync());
  expect(readFileSync(desktop.configFile, 'utf8') + desktop.log).not.toContain(machineId);

  await test.step('a screenshot becomes a file to send', async () => {
    await again.getByRole('button', { name: 'Attachment' }).click();
    // The wait begins before the click, because the new window could otherwise open unnoticed.
    const opened = again.context().waitForEvent('page');
    await again.getByRole('button', { name: 'Take Screenshot' }).click();
    const capture = await opened;
    await capture.waitForURL(/screenshot\.html/);
    // The window may be gone before a click has reported back.
    await capture
      .getByRole('button', { name: 'Take screenshot' })
      .evaluate((button: HTMLElement) => void setTimeout(() => button.click()));
    // Ten digits and dashes fit a day written as year, month and day, and eight fit a time of day.
    await expect(again.getByRole('button', { name: /^screenshot-[\d-]{10} [\d-]{8}\.jpg/ })).toBeVisible();
    await expect.poll(kinds(desktop)).toEqual(['main']);
  });
});

test('a page that crashes comes back, raises notices, and its close button hides it', async ({ desktop }) => {
  const { page } = await desktop.startShell();
  await expect(loginField(page)).toBeVisible();
  // Questions go through this session because the page object of Playwright is of no use after a
  // crash.
  const devtools = await page.context().newCDPSession(page);
  const crashed = page.waitForEvent('crash');
  // The process dies before it can answer, so the command is not awaited and its failure is
  // dropped.
  devtools.send('Page.crash').catch(() => undefined);
  await crashed;
  const ask = async (expression: string) =>
    (await devtools.send('Runtime.evaluate', { expression, returnByValue: true })).result.value as unknown;
  // Until the page is back, every question to it fails.
  const isBack = () => ask("!!document.querySelector('input[name=email]')").catch(() => false);
  await expect.poll(isBack).toBe(true);

  // Assigned without a declaration, the list becomes a global that the later questions can read.
  await ask(`shown = []; Notification = new Proxy(Notification, {
    construct: (Real, [title, options]) => shown[shown.push(new Real(title, options)) - 1],
  })`);
  await ask("ShellBridge.showNotification('', 'News', 'text', 'key', true)");
  await expect.poll(() => ask('shown.map(({ title }) => title).join()')).toBe('News');
  await ask("ShellBridge.closeNotification('key')");
  await desktop.closeWindow('main');
  await expect.poll(kinds(desktop)).toEqual([]);

  devtools.send('Page.crash').catch(() => undefined);
  // One entry for each crash, the second with the window hidden. Before the first entry the match
  // is null and the count undefined.
  await expect.poll(() => desktop.log.match(/render-process-gone/g)?.length).toBe(2);
});

test('a start follows a run that quits while its page hangs', async ({ desktop }) => {
  const first = await desktop.startShell();
  const [window] = await desktop.windows();
  await desktop.run('wmctrl', ['-ir', window.id, '-e', '0,120,60,1100,760']);
  const bounds = async () => (await desktop.windows())[0]?.bounds;
  await expect.poll(async () => (await bounds())?.[2]).toBe(1100);
  const placed = await bounds();

  const devtools = await first.browser.newBrowserCDPSession();
  const { processInfo } = await devtools.send('SystemInfo.getProcessInfo');
  // A stopped process stays alive but runs nothing, so the page can neither answer nor take part
  // in quitting.
  for (const { type, id } of processInfo) if (type === 'renderer') process.kill(id, 'SIGSTOP');
  // Both begin without waiting for each other, so the new start meets a run that is still on its
  // way out.
  const [{ page }] = await Promise.all([desktop.startShell(), first.quit()]);
  await expect(loginField(page)).toBeVisible();
  await expect.poll(bounds).toEqual(placed);
});

test('page and downloads go through the chosen proxy, and only whole files stay', async ({
  desktop,
  server,
  site,
}) => {
  const [http, socks] = await Promise.all([httpProxy('ada:secret'), socksProxy()]);
  const store = await site((request, response) => {
    // Three outcomes by path: an error, a body that promises 99 bytes and breaks off after 4, and
    // a whole file. The connection is cut in the callback of the write, so that the 4 bytes are
    // handed over first.
    if (request.url === '/missing') response.writeHead(404).end();
    else if (request.url === '/cut')
      response.writeHead(200, { 'Content-Length': 99 }).write('half', () => response.destroy());
    else response.end('GIF89a and so on');
  });
  const { page } = await desktop.startShell();
  // Asks through the bridge, as the client would. The values travel in one array because evaluate
  // passes on a single argument.
  const save = (name: string, path: string) =>
    page.evaluate(
      ([file, address]) => ShellBridge.saveFile(file, address, true, 'key', 'device'),
      [name, store + path],
    );

  await page.getByRole('button', { name: 'Settings' }).click();
  await page.getByRole('button', { name: 'Show proxy settings' }).click();
  await page.getByRole('combobox', { name: 'Proxy type' }).click();
  await page.getByRole('option', { name: 'HTTP' }).click();
  for (const [name, value] of Object.entries({
    host: 'localhost',
    port: http.port,
    user: 'ada',
    password: 'secret',
  }))
    await page.locator(`app-proxy-settings-form input[name=${name}]`).fill(value);
  await expectAccessible(page);
  // Applying the settings loads the page anew, so the wait has to be in place before the click.
  await Promise.all([
    page.waitForEvent('load'),
    page.getByRole('button', { name: 'apply Proxy settings' }).click(),
  ]);
  await logIn(page);
  // Plain requests reach the proxy with their full address, tunnels only as host and port. The
  // poll after this waits for such a tunnel.
  expect(http.seen).toContain(`${server.url}/auth/login`);
  await expect.poll(() => http.seen).toContain(new URL(server.url).host);

  await save('picture.gif', '/whole');
  await expect.poll(() => desktop.opened).toEqual([join(desktop.downloads, 'picture.gif')]);
  expect(http.seen).toContain(`${store}/whole`);
  expect(http.seen.join()).not.toContain('tolvarin.localhost');
  // Chromium would ask its maker whether the password has leaked.
  expect(http.seen.join()).not.toContain('leakcheck');

  const choice = { type: 'socks5', host: '127.0.0.1', port: socks.port, user: '', pass: '' };
  expect(await page.evaluate((proxy) => ShellBridge.storeProxyConfig(proxy), choice)).toBe(true);
  // The script arrives whole but must not be opened, while the other two must leave no file
  // behind.
  await Promise.all([save('script.sh', '/whole'), save('cut.txt', '/cut'), save('missing.txt', '/missing')]);
  // One line for the script and one for each failed download; the pattern has to keep the spelling
  // of the log.
  await expect.poll(() => desktop.log.match(/Won't open file|dowloading file/g)?.length).toBe(3);
  await expect(page.getByText('“missing.txt” could not be saved.')).toBeVisible();
  // Both ports must turn up, that of the file store and that of the server, so downloads and page
  // have both moved to the new proxy.
  await expect
    .poll(() => socks.seen)
    .toEqual(expect.arrayContaining([store, server.url].map((url) => new URL(url).port)));

  await page.evaluate(() => {
    const href = URL.createObjectURL(new Blob(['saved by the page']));
    Object.assign(document.createElement('a'), { href, download: 'picture.gif' }).click();
  });
  // The name is taken, so the second picture gets a number. It sorts first because a space comes
  // before a dot.
  await expect.poll(files(desktop)).toEqual(['picture (1).gif', 'picture.gif', 'script.sh']);
  expect(desktop.opened).toHaveLength(1);
  expect(desktop.log).not.toContain('ada:secret');

  server.state.desktopReleases.add({ version: '99.0.0', url: `${server.url}/installer` });
  // The banner is shared with the news of the connection, which has just been made anew.
  await expect(async () => {
    // Both steps are repeated together. The short limit on the click lets a failed round end early
    // and ask for updates again.
    await page.evaluate(() => ShellBridge.checkForUpdates());
    await page.getByText('Update available!').first().click({ timeout: 5000 });
  }).toPass();
  await expect.poll(() => desktop.log).toContain('manuelle Installationsanfrage');
  await desktop.closeWindow('main');
  await expect.poll(kinds(desktop)).not.toContain('main');
  // The hidden page still runs and gets answers from the bridge.
  expect(await page.evaluate(() => ShellBridge.getPerformanceMetrics())).toHaveProperty('memoryUsage');
});

test('foreign pages get no bridge, and only known kinds of links are opened', async ({ desktop, site }) => {
  // Keeps each path that really reached the foreign server, for the check at the end.
  const visited: string[] = [];
  const foreign = await site(({ url }, response) => {
    visited.push(url!);
    // Answers like a provider after consent: it redirects to the return address with a code and a
    // state.
    if (url === '/granted') response.writeHead(302, { Location: '/back?code=abc&state=xyz' }).end();
    else response.writeHead(200, { 'Content-Type': 'text/html' }).end('<a href="/granted">Grant</a>');
  });
  const { page } = await desktop.startShell();
  // A mark in the page: it would be lost if any of the following steps made the page navigate or
  // reload.
  await loginField(page).fill('still here');
  // Runs inside the page or frame it is given to, so it may use only what exists there.
  const reach = () => Object.getOwnPropertyNames(window).filter((name) => /shell/i.test(name));
  expect(await page.evaluate(reach)).toEqual(['ShellBridge']);
  expect(
    await page.evaluate(() => {
      ShellBridge.activateAutolauncher();
      return ShellBridge.getAutolauncherState();
    }),
  ).toBe(true);
  await expect.poll(() => existsSync(join(desktop.home, '.config/autostart/Tolvarin.desktop'))).toBe(true);

  // Dispatching returns false once a listener has prevented the default, so true means that the
  // menu of the browser is left to appear.
  const offersBrowserMenu = (selector: string) =>
    page.locator(selector).evaluate((element) => {
      // A range measures the text itself, as the box of the element may be wider. Rounding up
      // keeps the point inside: 10.4 becomes 11.
      const text = document.createRange();
      text.selectNodeContents(element);
      const { left, top } = text.getBoundingClientRect();
      const place = { clientX: Math.ceil(left), clientY: Math.ceil(top) };
      const where = { ...place, bubbles: true, composed: true, cancelable: true };
      return element.dispatchEvent(new MouseEvent('contextmenu', where));
    });
  expect(await Promise.all(['h1', 'input[name=email]'].map(offersBrowserMenu))).toEqual([false, true]);
  // Works like the menu check: true means that nobody held the key back. 'Ctrl n' becomes the key
  // n with the control flag, while 'F1' stays as it is.
  const reachesBrowser = (keys: string) =>
    page.evaluate((init) => document.body.dispatchEvent(new KeyboardEvent('keydown', init)), {
      key: keys.replace('Ctrl ', ''),
      ctrlKey: keys.startsWith('Ctrl'),
      bubbles: true,
      cancelable: true,
    });
  const seen = await Promise.all(['Ctrl n', 'Ctrl T', 'F1', 'Ctrl v', 'n'].map(reachesBrowser));
  expect(seen).toEqual([false, false, false, true, true]);
  // With its text selected the heading offers the menu that it refused before, and the body still
  // does not.
  await page.locator('h1').selectText();
  expect(await Promise.all(['body', 'h1'].map(offersBrowserMenu))).toEqual([false, true]);

  await page.evaluate((address) => {
    for (const href of ['file:///etc/passwd', 'ssh://host', 'smb://host/share']) window.open(href);
    document.body
      .appendChild(
        Object.assign(document.createElement('a'), { href: 'mailto:a@b.example', target: '_blank' }),
      )
      .click();
    // Even the page's own attempt to leave ends in the desktop's hands, and the page stays where
    // it is.
    location.href = `${address}/left`;
  }, foreign);
  // Of five addresses three are opened; the file and ssh ones are dropped.
  await expect
    .poll(() => desktop.opened.sort())
    .toEqual([`${foreign}/left`, 'mailto:a@b.example', 'smb://host/share']);

  // This frame comes from the client's own origin and still must not see the bridge. Waiting for
  // its load makes sure that its content is there to be asked.
  const frame = await page.evaluateHandle(async () => {
    const inner = Object.assign(document.createElement('iframe'), { src: '/shell/windows/screenshot.html' });
    await new Promise((resolve) => (document.body.appendChild(inner).onload = resolve));
    return inner;
  });
  expect(await (await frame.contentFrame())!.evaluate(reach)).toEqual([]);

  // The promise is wrapped in an object because evaluateHandle would wait for a bare one, and it
  // settles only after the steps below.
  const result = await page.evaluateHandle(() => ({
    comes: new Promise((resolve) => ShellBridge.onOauthSuccess(resolve)),
  }));
  const opened = page.context().waitForEvent('page');
  await page.evaluate((address) => ShellBridge.useOauth(`${address}/?redirect_uri=${address}/back`), foreign);
  const provider = await opened;
  await expect(provider.getByRole('link', { name: 'Grant' })).toBeVisible();
  expect(await provider.evaluate(reach)).toEqual([]);
  // The click is put off so that evaluate can return before the window closes.
  await provider.evaluate(() => void setTimeout(() => document.links[0].click()));
  expect(await result.evaluate(({ comes }) => comes)).toEqual({ code: 'abc', state: 'xyz' });
  await expect.poll(kinds(desktop)).toEqual(['main']);

  // Neither address was requested: one went to the desktop, the other was caught on the way. The
  // comma ties the pattern to the start of a path, since the first query contains the return
  // address, too.
  expect(visited.join()).not.toMatch(/^\/left|,\/(left|back)/);
  await expect(loginField(page)).toHaveValue('still here');
});

/** One grey picture, in a format that browsers cannot read by themselves. */
function scannedPdf(): Buffer {
  const sizes =
    'ff51 0029 0000 00000008 00000008 00000000 00000000 00000008 00000008 00000000 00000000 0001 07 01 01';
  const coding = 'ff52 000c 00 00 0001 00 00 04 04 00 01 ff5c 0004 40 40';
  const tile = 'ff90 000a 0000 0000000f 00 01 ff93 00';
  // In latin1 each byte is one character, so the picture survives being joined into text and its
  // length counts bytes. The blanks only make the hex readable and have to go before decoding.
  const picture = Buffer.from(`ff4f ${sizes} ${coding} ${tile} ffd9`.replaceAll(' ', ''), 'hex').toString(
    'latin1',
  );
  const stream = (entries: string, data: string) =>
    `<<${entries}/Length ${data.length}>>stream\n${data}\nendstream`;
  // The position gives the number: the first entry becomes object 1, the last object 5. References
  // such as 5 0 R rely on this order.
  const objects = [
    '<</Type/Catalog/Pages 2 0 R>>',
    '<</Type/Pages/Kids[3 0 R]/Count 1>>',
    '<</Type/Page/Parent 2 0 R/MediaBox[0 0 9 9]/Contents 4 0 R/Resources<</XObject<</P 5 0 R>>>>>>',
    stream('', '9 0 0 9 0 0 cm /P Do'),
    stream(
      '/Subtype/Image/Width 8/Height 8/ColorSpace/DeviceGray/BitsPerComponent 8/Filter/JPXDecode',
      picture,
    ),
  ];
  const body = objects.map((object, at) => `${at + 1} 0 obj\n${object}\nendobj\n`).join('');
  return Buffer.from(`%PDF-1.5\n${body}trailer<</Root 1 0 R>>\n%%EOF`, 'latin1');
}

test('a scanned PDF shows its pictures', async ({ desktop }) => {
  const { page } = await desktop.startShell();
  await logIn(page);
  await page.locator('app-navigation a[href$="/cloud"]').click();
  await upload(page, { 'Scan.pdf': scannedPdf() });
  await row(page, 'Scan.pdf').click();
  const canvas = page.frameLocator('app-pdf-viewer iframe').locator('canvas').first();
  // Red, green, blue and opacity of the point in the centre. The picture is scaled to 9 by 9 and
  // fills the page, so its grey must show there once it is drawn.
  const middle = () =>
    canvas.evaluate((drawn: HTMLCanvasElement) => [
      ...drawn.getContext('2d')!.getImageData(drawn.width / 2, drawn.height / 2, 1, 1).data,
    ]);
  await expect.poll(middle).toEqual([128, 128, 128, 255]);
  const offersBrowserMenu = () =>
    canvas.evaluate((drawn) =>
      drawn.dispatchEvent(new MouseEvent('contextmenu', { bubbles: true, cancelable: true })),
    );
  expect(await offersBrowserMenu()).toBe(false);
});

test('single sign-on goes through a window of its own', async ({ desktop }) => {
  const { page } = await desktop.startShell();
  await loginField(page).fill(lene.email);
  await page.keyboard.press('Enter');
  // Listening starts before the button is pressed, so that the window cannot be missed.
  const opened = page.context().waitForEvent('page');
  await page.getByRole('button', { name: 'Single sign-on' }).click();
  const provider = await opened;
  await provider.getByLabel('Account password').fill(lene.password);
  // The window closes before a click would have returned.
  await provider.evaluate(() => void setTimeout(() => document.forms[0].submit()));
  await expect(page.getByRole('button', { name: 'Use encryption password' })).toBeVisible();
});

/** Has the client take its browser for the desktop program, whose policy holds these values. */
const pretendShell = (page: Page, policy: Record<string, unknown>) =>
  page.addInitScript((values) => {
    const answers: Record<string | symbol, unknown> = {
      getMachineIDSync: 'a'.repeat(32),
      getPlatform: 'win32',
      onOauthSuccess: () => undefined,
      onOauthError: () => undefined,
      getPerformanceMetrics: Promise.resolve(),
    };
    // Every name yields a function, so the client can call whatever it likes. An unknown call
    // returns undefined, and registry values are looked up by their name in the policy.
    const get = (_: object, call: string | symbol) => (name: string) =>
      call === 'getRegistryValueSync' ? values[name] : answers[call];
    Object.assign(window, { ShellBridge: new Proxy({}, { get }) });
  }, policy);

for (const webAppUrl of ['https://chat.fixed.example/web/', undefined])
  base.describe(`with ${webAppUrl ?? 'no address'} in the settings`, () => {
    // The setting holds for a whole group, which is why each of the two cases has a group of its
    // own.
    base.use({ serverSettings: { webAppUrl } });

    base('a registration code names the web client, and no other place', async ({ page }) => {
      await pretendShell(page, {});
      await signIn(page);
      await page.getByRole('button', { name: 'Invite users' }).click();
      await page.getByRole('searchbox', { name: 'Search roles' }).fill('Member');
      // Waits until the search has left one option, or Enter might pick a different role.
      await expect(page.getByRole('option')).toHaveText(['Member']);
      await page.keyboard.press('Enter');
      await page.getByRole('button', { name: 'Create registration code' }).click();
      const dialog = page.getByRole('dialog');
      await expect(dialog.locator('code')).toBeVisible();
      const links = await dialog
        .getByRole('link')
        .evaluateAll((all) => all.map((link) => link.getAttribute('href')));
      // With an address in the settings there is one link, that address followed by the
      // registration route; without one there is none.
      expect(links).toEqual(webAppUrl ? [`${webAppUrl}#/start/register`] : []);
    });
  });

base('a server that the policy names gets the push connection, too', async ({ page, server }) => {
  await pretendShell(page, { base_url: 'https://api.fixed.example', autoUpdate: true });
  // Nothing has to answer here, as the address of the attempted request is all that is checked.
  await page.route('https://push.fixed.example/**', (route) => route.abort());
  // Requests to the named server are answered by the test server: only the beginning of the
  // address is exchanged, and path and query stay.
  await page.route('https://api.fixed.example/**', async (route) => {
    const url = route.request().url().replace('https://api.fixed.example', server.url);
    await route.fulfill({ response: await route.fetch({ url }) });
  });
  // The reload brings the imitated bridge into the page. It returns once the response is there,
  // without waiting for the load to finish.
  await page.reload({ waitUntil: 'commit' });
  const socket = page.waitForRequest(/\/socket\.io\//);
  await signInWithForm(page, lene);
  // The push host follows from the policy, with push in the place of api.
  expect((await socket).url()).toContain('https://push.fixed.example/');
  // Requests may still be in the handlers when the test ends, and their failures must not count
  // against it.
  await page.unrouteAll({ behavior: 'ignoreErrors' });
});
