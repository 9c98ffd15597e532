/*
 * Drives the main window against a simulated desktop. Each test starts a `FakeDesktop`, sometimes
 * with a platform or replaced runtime functions, then emits events as the system would or calls
 * the bridge as the page would. What the shell did in return is read from `callsOf`, which lists
 * the arguments of each recorded call. Hiding and quitting ask the page first and so finish later:
 * `settled` has to be awaited before their calls are counted.
 */
import assert from 'node:assert/strict';
import { readFileSync, writeFileSync } from 'node:fs';
import { it } from 'node:test';
import texts from '../i18n/en.json';
import type { Leaving, MenuEntry, NotificationOptions, TrayOptions } from '../runtime/desktop-runtime';
import { FakeDesktop, settled } from '../testing/fake-desktop';
import { DEEP_LINK_FETCH } from './deep-links';

it('opens where it was, unless its title bar could not be reached there', async (test) => {
  const desktop = new FakeDesktop(test);
  await desktop.start();
  // The title bar counts as 32 high, and 100 by 16 of it must lie on a display. At -8, -8 it still
  // shows 24 of its height, and at x -700 it shows 300 of its width. At x -1500 it ends at -500,
  // and at y -100 it ends at -68, both outside. 1900 and 1075 leave too little at the far edges.
  for (const [x, y, isKept] of [
    [300, 200, true],
    [-8, -8, true],
    [-700, 500, true],
    [-1500, 0, false],
    [1900, 0, false],
    [0, 1075, false],
    [0, -100, false],
  ] as const) {
    // The height of 10 is raised to the minimum of 600, while the width of 1000 is above its
    // minimum of 850 and stays.
    writeFileSync(desktop.configFile, JSON.stringify({ bounds: { x, y, width: 1000, height: 10 } }));
    const [{ options }] = (await desktop.start()).windows;
    assert.deepEqual(
      [options.x, options.y, options.width, options.height],
      isKept ? [x, y, 1000, 600] : [0, 0, 1260, 900],
    );
  }
});

it('hides on a close, and closes with its bounds stored on a quit or an update', async (test) => {
  for (const way of ['quit', 'update']) {
    const desktop = new FakeDesktop(test);
    const { windows, runtime, bridge, callsOf } = await desktop.start();
    let [refusals, ends] = [0, 0];
    bridge.onHangUp(() => ends++);
    const close = () => windows[0].emit('close', { preventDefault: () => refusals++ });
    close();
    // The window hides only after the page has been asked, so the first close must run to its end
    // before the program starts to quit.
    await settled();
    if (way === 'quit') runtime.emit('before-quit');
    else bridge.installUpdate();
    await settled();
    close();
    // The first close is refused and hides the window. By the second, `willQuitApp` is set, so it
    // is let through, stores the bounds and calls `quit` itself.
    assert.deepEqual([refusals, callsOf('hide').length, callsOf('quit').length], [1, 1, 1]);
    // Whoever is in a call hears of each.
    assert.equal(ends, way === 'quit' ? 2 : 1);
    assert.deepEqual(
      JSON.parse(readFileSync(desktop.configFile, 'utf8')).bounds,
      windows[0].placement().bounds,
    );
  }
});

it('asks before it quits, updates or hides in the middle of something, and stays on a no', async (test) => {
  let tray!: TrayOptions;
  const asked: string[] = [];
  const answers = [false, true];
  const { windows, bridge, callsOf } = await new FakeDesktop(test).start({
    runtime: {
      // Keeps the options, because the test quits through the tray's last entry.
      createTray: (options) => ((tray = options), { destroy: () => undefined }),
      confirm: async ({ text, yes }) => (asked.push(`${text} ${yes}`), answers.shift()!),
    },
  });
  // Sets what the page objects to, tries to leave, and yields how often `step` has been called so
  // far, not just in this attempt.
  const go = async (
    objections: Partial<Record<Leaving, string | boolean>>,
    leave: () => void,
    step: string,
  ) => {
    windows[0].objection = async (to) => objections[to] ?? false;
    leave();
    await settled();
    return callsOf(step).length;
  };
  const quit = (beforeunload: string | boolean) =>
    go({ beforeunload }, () => tray.entries.at(-1)!.click(), 'quit');
  // The first question gets a no, so the count stays 0. `true` is an objection without words,
  // asked with the general text and answered yes. `false` is no objection: it quits without a
  // question and uses up no answer.
  assert.deepEqual([await quit('Busy.'), await quit(true), await quit(false)], [0, 1, 2]);
  assert.deepEqual(asked.splice(0), ['Busy. Quit Tolvarin', `${texts.unfinished} Quit Tolvarin`]);

  // A no and a yes for the first two attempts to hide, then a no for the update. The third attempt
  // to hide asks nothing.
  answers.push(false, true, false);
  let ends = 0;
  bridge.onHangUp(() => ends++);
  // `beforeunload` objects throughout, so that `hide(false)` can only succeed if hiding heeds
  // `beforehide` alone.
  const hide = (beforehide: string | boolean) =>
    go(
      { beforehide, beforeunload: true },
      () => windows[0].emit('close', { preventDefault: () => undefined }),
      'hide',
    );
  // The elements are evaluated in order, so each `ends` is read right after the attempt before it:
  // a no must leave the call running, and a yes ends it.
  assert.deepEqual(
    [await hide('In a call.'), ends, await hide('In a call.'), ends, await hide(false)],
    [0, 0, 1, 1, 2],
  );
  assert.equal(await go({ beforeunload: 'Busy.' }, () => bridge.installUpdate(), 'quitAndInstall'), 0);
  assert.deepEqual(asked, ['In a call. Hang up', 'In a call. Hang up', 'Busy. Quit Tolvarin']);
});

it('ends a page that hangs only when it would keep the program from quitting', async (test) => {
  const { windows, runtime } = await new FakeDesktop(test).start();
  let ends = 0;
  // The first time, `willQuitApp` is still false and the hang is only logged. After `before-quit`
  // the same event destroys the window.
  windows[0].on('closed', () => ends++).emit('unresponsive');
  assert.equal(ends, 0);
  runtime.emit('before-quit');
  windows[0].emit('unresponsive');
  assert.equal(ends, 1);
});

it('loads a crashed page anew, after a pause if it was not the first', async (test) => {
  const { windows, callsOf } = await new FakeDesktop(test).start();
  const { timers } = test.mock;
  // The clock must start at the real time. From 0, the initial `lastReload` of 0 would look like a
  // recent reload, and even the first crash would wait 60 seconds.
  timers.enable({ apis: ['setTimeout', 'Date'], now: Date.now() });
  const reloadsAfter = (time: number) => (timers.tick(time), callsOf('reload').length);
  const crash = () => windows[0].emit('page-gone', 'crashed');
  crash();
  assert.equal(reloadsAfter(1), 1);
  crash();
  // The second crash comes right after a reload, so it waits the full 60 seconds: nothing after
  // 50,000 ms, and the reload after 10,000 more.
  assert.deepEqual([reloadsAfter(50_000), reloadsAfter(10_000)], [1, 2]);
  crash();
  // The user has loaded it.
  windows[0].emit('loaded');
  // `loaded` has cleared the pending timer, so the count stays at 2 although the pause is long
  // over.
  assert.equal(reloadsAfter(70_000), 2);
});

it('hands a deep link out once, and never logs it', async (test) => {
  const desktop = new FakeDesktop(test);
  const url = 'tolvarin://join?email=%20a@b.example&token=secret';
  // The first two arguments are passed over: one has a single slash, and the comparison of the
  // other is case-sensitive.
  const { windows, runtime, post } = await desktop.start({
    system: { args: ['tolvarin:/x', 'Tolvarin://x', url] },
  });
  const fetchLink = () => post('request', DEEP_LINK_FETCH, []);
  windows[0].emit('loaded');
  // The address stays as it came, while the e-mail is decoded and loses its leading space.
  // Fetching clears the stored link, so the second answer is null.
  assert.deepEqual([fetchLink(), fetchLink()], [{ url, email: 'a@b.example', token: 'secret' }, null]);
  // Stands for a reload. The first load took the link out of the arguments, so it is not found
  // again.
  windows[0].emit('loaded');
  assert.equal(fetchLink(), null);
  runtime.emit('second-start', ['tolvarin://other']);
  assert.deepEqual(fetchLink(), { url: 'tolvarin://other' });
  assert.doesNotMatch(desktop.log, /secret/);
});

it('keeps a deep link on macOS when a text that is no link follows', async (test) => {
  const { windows, runtime, post } = await new FakeDesktop(test, 'darwin').start();
  // The listener for `open-url` is added only at the first `loaded`. Without this line both
  // addresses would go unheard.
  windows[0].emit('loaded');
  // The second text must be dropped before it is stored, as storing null would wipe the link that
  // the page has yet to fetch.
  for (const address of ['tolvarin://join', 'no link']) runtime.emit('open-url', address);
  assert.deepEqual(post('request', DEEP_LINK_FETCH, []), { url: 'tolvarin://join' });
});

it('reports the key of the notification that was clicked, and marks the taskbar while anything is unread', async (test) => {
  const shown: NotificationOptions[] = [];
  const [closed, clicked]: string[][] = [[], []];
  const showNotification = (options: NotificationOptions) => (
    shown.push(options),
    { close: () => closed.push(options.title) }
  );
  const { bridge, callsOf } = await new FakeDesktop(test, 'win32').start({ runtime: { showNotification } });
  const listener = (key: string) => clicked.push(key);
  bridge.onNotificationClicked(listener);
  // The key doubles as the title, so that the lists of closed and clicked notifications can be
  // compared by it.
  for (const key of ['a', 'b']) bridge.showNotification('', key, '', key, false);
  shown[0].click();
  bridge.removeListener('notify-icon-click', listener);
  shown[1].click();
  // Closing removes the key from the map, so neither the second `b` nor an unknown key closes
  // anything.
  for (const key of ['b', 'b', 'unknown']) bridge.closeNotification(key);
  assert.deepEqual([clicked, closed], [['a'], ['b']]);
  // Its page may not know it any more.
  bridge.signalLogout();
  assert.deepEqual(closed, ['b', 'a']);

  for (const count of [3, 0]) bridge.updateBadgeCount(count);
  assert.deepEqual(
    callsOf('setOverlayIcon').map(([file]) => file && file.endsWith('badge.png')),
    [true, null],
  );
});

it('has a menu in the language of the system on macOS, and takes no lock there', async (test) => {
  const runtime = { locale: () => 'de-AT', takeSingleInstanceLock: async () => false };
  const { callsOf } = await new FakeDesktop(test, 'darwin').start({ runtime });
  const [[menu]] = callsOf('setApplicationMenu') as MenuEntry[][][];
  assert.deepEqual(
    menu.map(({ label }) => label),
    ['Tolvarin', 'Bearbeiten', 'Anzeigen', 'Fenster', 'Hilfe'],
  );
  assert.equal(menu[0].submenu!.at(-1)!.label, 'Tolvarin beenden');
});

it('offers what can be done with a text, and has no keys that quit without a question', async (test) => {
  const { windows, callsOf } = await new FakeDesktop(test).start();
  const replaced: string[] = [];
  const replaceWord = (word: string) => replaced.push(word);
  windows[0].emit('text-menu', { isEditable: true, suggestions: ['word'], replaceWord });
  windows[0].emit('text-menu', { isEditable: false, suggestions: [], replaceWord });
  // Each call's first argument is the menu: first the one for the editable field, then the one for
  // plain text.
  const [[field], [selection]] = callsOf('popUpMenu') as MenuEntry[][][];
  field[0].click!();
  assert.deepEqual(replaced, ['word']);
  // Entries without a role, such as the suggested word, become an empty list here and drop out.
  assert.deepEqual(
    [field, selection].map((menu) => menu.flatMap(({ role }) => role ?? [])),
    [['cut', 'copy', 'paste', 'selectAll'], ['copy']],
  );
  const roles = (callsOf('setApplicationMenu')[0][0] as MenuEntry[])[0].submenu!.map(({ role }) => role);
  assert.ok(roles.includes('zoomIn') && !roles.some((role) => role === 'quit' || role === 'toggleDevTools'));
});
