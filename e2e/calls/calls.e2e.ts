/*
 * Places real WebRTC calls between browser pages with fake cameras and microphones, and judges
 * them by what arrives, by which devices are open and by the calls the server has stored. `enter`
 * has to come first for each page: it makes the page's peer connection reachable, signs in and
 * waits until a call can ring there. After that a test calls, answers, measures with
 * `expectArriving` or `listen`, and ends with `expectEnded`, which also checks that no device
 * stays open. Faults and lost signals are set on the running server while the pages are in use.
 */
import type { Page } from '@playwright/test';
import type { TurnServerJson } from '../../client/base/protocol/calls';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { test as base, expect } from '../support/fixtures';
import { expectNoLiveTrack, openedTracks, watchTracks, withFakeDevices } from '../support/media';
import { openChat } from '../support/messages';
import { signIn } from '../support/sign-in';
import { withTurnServer } from './turn-server';
import { button, row } from '../support/steps';

const test = base.extend<{ relay: TurnServerJson }>({
  // The relay runs for as long as the test that asks for it, and the server is told of it through
  // its state. A test has to name `relay` among its arguments to get one, even if it makes no
  // further use of it.
  relay: ({ server }, use) => withTurnServer((relay) => use((server.state.turnServer = relay))),
});
test.use(withFakeDevices);

const [lene, mara] = demoAccounts;

/**
 * The window of a page after `enter`. `peer` is the connection created last, and is missing until
 * the first call creates one.
 */
interface Watched {
  peer: RTCPeerConnection;
}

const confirmError = (page: Page, name: string) =>
  page.getByRole('dialog', { name }).getByRole('button', { name: /^ok$/i }).click();
/**
 * The call at full size; once minimised, it is found in `app-draggable-window`.
 */
const callWindow = (page: Page) => page.locator('.call-pane');

/** A call rings only on devices that are listening when it is placed. */
async function expectCallable({ state, push }: RunningServer, page: Page, { email }: typeof lene) {
  await page.locator('app-call-host').waitFor({ state: 'attached' });
  const { id } = state.users.find((user) => user.email === email)!;
  // The last device of the account is taken for the one on this page. This holds only if no other
  // page signs in to the same account in the meantime.
  const newest = state.devices.filter(({ user_id }) => user_id === id).at(-1)!;
  await expect.poll(() => push.isConnected(newest.device_id)).toBe(true);
}

/**
 * Whatever watches the page is set up before signing in, because an init script takes effect only
 * in documents loaded after it was added. With the policy `relay` a connection can use nothing but
 * the relay, with `all` it may also be direct.
 */
async function enter(
  server: RunningServer,
  page: Page,
  account: typeof lene,
  iceTransportPolicy: RTCIceTransportPolicy,
) {
  await watchTracks(page);
  await page.addInitScript((iceTransportPolicy) => {
    // The proxy changes only how a connection is constructed: it forces the policy and keeps the
    // new object for the tests. Static members and `instanceof` go on working as before.
    window.RTCPeerConnection = new Proxy(RTCPeerConnection, {
      construct: (Peer, [configuration]) =>
        ((window as unknown as Watched).peer = new Peer({ ...configuration, iceTransportPolicy })),
    });
  }, iceTransportPolicy);
  await signIn(page, account);
  await expectCallable(server, page, account);
}

async function callMara(page: Page, kind: 'Voice call' | 'Video call'): Promise<void> {
  await page.getByRole('link', { name: 'Mara Lindqvist' }).first().click();
  await button(page, kind).click();
}

/** What has arrived so far: decoded frames, and the energy and the seconds of the sound that was played. */
const received = (page: Page) =>
  page.evaluate(async () => {
    // Adds up sound and picture over all incoming streams. A stream of sound has no frames and one
    // of pictures no energy, hence the zeros.
    const sums = { frames: 0, energy: 0, seconds: 0 };
    (await (window as unknown as Watched).peer.getStats()).forEach((report) => {
      if (report.type !== 'inbound-rtp') return;
      sums.frames += report.framesDecoded ?? 0;
      sums.energy += report.totalAudioEnergy ?? 0;
      sums.seconds += report.totalSamplesDuration ?? 0;
    });
    return sums;
  });

/**
 * The totals never start again during a connection, so they are compared with those at the
 * beginning: something has to arrive now, and not just have arrived earlier. More than three
 * further frames are needed, or a little more energy than silence brings.
 */
async function expectArriving(page: Page, what: 'frames' | 'energy'): Promise<void> {
  const before = (await received(page))[what];
  const least = what === 'frames' ? 3 : 0.001;
  await expect.poll(async () => (await received(page))[what]).toBeGreaterThan(before + least);
}

/** The energy of the next three seconds of sound, in which an open microphone beeps several times. */
async function listen(page: Page): Promise<number> {
  // Time is counted in sound played and not by the clock: from 10 seconds, it waits until more
  // than 13 have been played. Silence counts too, so a muted microphone gives an energy close to
  // zero.
  const before = await received(page);
  await expect.poll(async () => (await received(page)).seconds).toBeGreaterThan(before.seconds + 3);
  return (await received(page)).energy - before.energy;
}

/** Loses the first signal of each kind from each user, and returns all that were sent. */
function dropFirstSignals({ push }: RunningServer) {
  const signals: Record<string, unknown>[] = [];
  // Bound, because the original is called below as a plain function and would otherwise lose its
  // `this`.
  const notify = push.notify.bind(push);
  push.notify = (users, event, ...args) => {
    const signal = args[0] as Record<string, unknown>;
    // Has to be worked out before the signal is added to the list, or each would be found to
    // repeat itself. The first from Lene of a given type is lost; the next from her of that type
    // gets through, while Mara's first is lost as well.
    const isRepeated = signals.some((one) =>
      ['signalType', 'fromUserId'].every((key) => one[key] === signal?.[key]),
    );
    if (event === 'signal') signals.push(signal);
    // Other events pass untouched, and so does `quit`, even the first time.
    if (event !== 'signal' || isRepeated || signal['signalType'] === 'quit') notify(users, event, ...args);
  };
  // The list goes on growing after this returns, so the test can look at it once the call is up.
  return signals;
}

/**
 * Closing the window is not enough: a microphone or camera left running fails here too.
 */
async function expectEnded(...pages: Page[]): Promise<void> {
  for (const page of pages) {
    await expect(page.locator('app-call')).toHaveCount(0);
    await expectNoLiveTrack(page);
  }
}

test('a relayed voice call survives lost signals, and mute holds for a new microphone', async ({
  page,
  otherPage,
  server,
  relay,
}) => {
  await Promise.all([enter(server, page, lene, 'relay'), enter(server, otherPage, mara, 'relay')]);
  // Comes after both have signed in and before the call, so that it catches the call's very first
  // signals.
  const signals = dropFirstSignals(server);
  await openChat(otherPage, 'control-room');
  await otherPage.keyboard.type('Tonight do not ');
  await callMara(page, 'Voice call');
  await expect(callWindow(page)).toContainText('Ringing');
  await expect(otherPage.getByRole('dialog', { name: 'Lene Marwick' })).toContainText('is calling you');
  // The ringing must not take the focus: the sentence is begun before the call and finished while
  // it rings.
  await otherPage.keyboard.type('switch off');
  await expect(otherPage.locator('app-chat-input .ql-editor')).toHaveText('Tonight do not switch off');
  // Ringing alone opens no microphone; that has to wait for the answer.
  expect(await openedTracks(otherPage)).toEqual([]);
  await expect(button(otherPage, 'Answer')).toBeEnabled();
  await button(otherPage, 'Answer').press('Enter');
  for (const one of [page, otherPage]) {
    await expect(callWindow(one).getByRole('timer')).toBeVisible();
    await expectArriving(one, 'energy');
  }
  await expectAccessible(otherPage);
  const configuration = await page.evaluate(() => (window as unknown as Watched).peer.getConfiguration());
  expect(configuration.iceServers).toMatchObject([{ credential: relay.password }]);
  // Mara has not opened the conversation, and still her answer is encrypted.
  expect(signals.filter(({ sdp, encryptedSDP }) => sdp && !encryptedSDP)).toEqual([]);

  await button(page, 'Mute microphone').click();
  // Asks again until three seconds are silent, since a beep from before the mute may still fall
  // into the first measurement.
  await expect.poll(() => listen(otherPage)).toBeLessThan(0.0001);
  // Turns the list of devices round and announces a change, as if another microphone had taken
  // first place. The app must close the old one and open the new.
  await page.evaluate(async () => {
    const devices = (await navigator.mediaDevices.enumerateDevices()).reverse();
    navigator.mediaDevices.enumerateDevices = async () => devices;
    navigator.mediaDevices.dispatchEvent(new Event('devicechange'));
  });
  await expect.poll(() => openedTracks(page)).toEqual(['audio ended', 'audio live']);
  // Measured once and without trying again, because the new microphone must be silent from its
  // first moment.
  expect(await listen(otherPage)).toBeLessThan(0.0001);
  await button(page, 'Unmute microphone').click();
  await expectArriving(otherPage, 'energy');

  await button(otherPage, 'Hang up').click();
  await expectEnded(page, otherPage);
  // It neither calls again nor sends what has been begun.
  await page.keyboard.press('Enter');
  await page.keyboard.type('Thank you');
  await expect(page.getByRole('textbox', { name: 'Write to' })).toHaveText('Thank you');
  // One entry in the list means that the Enter above has not placed another call.
  await expect.poll(() => server.state.calls.all().map(({ status }) => status)).toEqual(['ended']);
});

test('a relayed video call is answered on one of two devices, and goes on while minimised', async ({
  page,
  otherPage,
  server,
  relay: _relay,
}) => {
  // Opens in the same browser context as Mara's other page, and becomes her second device once she
  // has signed in there too.
  const thirdPage = await otherPage.context().newPage();
  await thirdPage.goto(server.url);
  await Promise.all([enter(server, page, lene, 'relay'), enter(server, otherPage, mara, 'relay')]);
  // Waits for the sign-ins above because `expectCallable` looks for Mara's newest device. If both
  // her pages signed in at once, one could be taken for the other.
  await enter(server, thirdPage, mara, 'relay');
  await callMara(page, 'Video call');
  await expect(callWindow(thirdPage)).toContainText('is calling you with video');
  await button(otherPage, 'Answer').click();
  // Once the call is answered elsewhere, the ringing ends here, and neither camera nor microphone
  // has been opened.
  await expectEnded(thirdPage);
  expect(await openedTracks(thirdPage)).toEqual([]);
  await thirdPage.close();
  for (const one of [page, otherPage]) {
    await expect(callWindow(one).getByRole('timer')).toBeVisible();
    await expectArriving(one, 'frames');
    await expectArriving(one, 'energy');
  }
  await expectAccessible(page);
  // The picture of the other person takes the place of the video, so it tells whether her camera
  // is coming through.
  const avatar = callWindow(page).locator('app-profile-image');
  await button(otherPage, 'Turn camera off').click();
  await expect(avatar).toBeVisible();
  await button(otherPage, 'Turn camera on').click();
  await expect(avatar).toHaveCount(0);

  // Her camera with its microphone is pulled out and put back.
  await otherPage.evaluate(() => {
    // A track stopped by a script does not report that it has ended, so the event is sent by hand,
    // as it would come when a device is unplugged.
    for (const { track } of (window as unknown as Watched).peer.getSenders()) {
      track!.stop();
      track!.dispatchEvent(new Event('ended'));
    }
  });
  await expect(avatar).toBeVisible();
  await otherPage.evaluate(() => navigator.mediaDevices.dispatchEvent(new Event('devicechange')));
  // When the devices are back, the sound returns by itself, but the camera stays off until she
  // turns it on.
  await expectArriving(page, 'energy');
  await button(otherPage, 'Turn camera on').click();
  await expect(avatar).toHaveCount(0);
  await expectArriving(page, 'frames');

  await button(page, 'Minimise').click();
  // State 4 means that the video has enough data to play on, so the picture is really running in
  // the small window.
  await expect(page.locator('app-draggable-window video')).toHaveJSProperty('readyState', 4);
  // Exactly one player may be heard: with none the call would be silent, with two the voice would
  // be doubled.
  const audible = await page
    .locator('audio, video')
    .evaluateAll(
      (players: HTMLMediaElement[]) => players.filter(({ muted, paused }) => !muted && !paused).length,
    );
  expect(audible).toBe(1);
  await button(page, 'Voice call').click();
  await confirmError(page, "You're already making a call");
  // The second attempt has left no trace on the server.
  expect(server.state.calls.size).toBe(1);

  await page.keyboard.press('Control+k');
  await button(page, 'Enlarge').click();
  await expect(callWindow(page).getByRole('timer')).toBeVisible();
  // Going back in the browser leaves the large window, but the call has to go on in the small one.
  await page.goBack();
  await expect(page.locator('app-draggable-window video')).toHaveJSProperty('readyState', 4);
  await button(page, 'Enlarge').click();
  await button(otherPage, 'Hang up').click();
  await expectEnded(page, otherPage);
  await expect(page.locator('app-draggable-window')).toHaveCount(0);
});

test('a call from a profile is declined, fails with a message, and connects without a relay', async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([enter(server, page, lene, 'all'), enter(server, otherPage, mara, 'all')]);
  const { id } = server.state.users.find(({ email }) => email === mara.email)!;
  await page.goto(`${server.url}/#/contacts/profile/${id}`);
  await otherPage.goto(`${server.url}/#/contacts`);
  // Going to an address that differs only after the `#` does not load the page again, so this
  // does. The connection on which calls arrive is then new, and has to be waited for.
  await otherPage.reload();
  await expectCallable(server, otherPage, mara);
  await button(page, 'Voice call').click();
  await button(otherPage, 'Decline').click();
  await expectEnded(page, otherPage);

  server.faults.next('/call/create', 'unavailable');
  await button(page, 'Voice call').click();
  await confirmError(page, 'Call could not be created');

  await button(page, 'Voice call').click();
  await button(otherPage, 'Answer').click();
  await expect(callWindow(otherPage).getByRole('timer')).toBeVisible();
  await expectArriving(otherPage, 'energy');
  await button(page, 'Hang up').click();
  await expectEnded(page, otherPage);
  // The attempt that the server refused is not among the calls.
  await expect
    .poll(() => server.state.calls.all().map(({ status }) => status))
    .toEqual(['declined', 'ended']);

  // Makes the page behave like a computer without a camera: none is listed, and asking for one
  // fails as the browser would. Requests for sound alone still work.
  await otherPage.evaluate(() => {
    const { mediaDevices } = navigator;
    // The browser's own methods must be called on `mediaDevices`, so they are bound before being
    // replaced.
    const list = mediaDevices.enumerateDevices.bind(mediaDevices);
    mediaDevices.enumerateDevices = async () => (await list()).filter(({ kind }) => kind !== 'videoinput');
    const open = mediaDevices.getUserMedia.bind(mediaDevices);
    mediaDevices.getUserMedia = async (wanted) => {
      if (wanted?.video) throw new DOMException('Requested device not found', 'NotFoundError');
      return open(wanted);
    };
  });
  await button(page, 'Video call').click();
  await button(otherPage, 'Answer').click();
  await confirmError(otherPage, 'No camera detected');
  await expectEnded(page, otherPage);

  // Whoever is away finds the call in the notices, and in the conversation.
  await otherPage.context().grantPermissions(['notifications']);
  // Returns a handle and not a copy, so that each poll reads the notices added since. They are
  // written down as title and body, and still shown.
  const notices = await otherPage.evaluateHandle(() => {
    const shown: string[] = [];
    window.Notification = new Proxy(Notification, {
      construct: (Real, [title, options]) => {
        shown.push(`${title}: ${options.body}`);
        return new Real(title, options);
      },
    });
    return shown;
  });
  // With the conversation closed, the missed call can count as unread; opening it below clears the
  // mark.
  await otherPage.evaluate(() => (location.hash = '/chats'));
  const chat = row(otherPage, 'Lene Marwick');
  await expect(chat).not.toContainText(/unread/i);
  await button(page, 'Voice call').click();
  // It must have rung before the caller gives up, since the notice is for someone whose device did
  // ring.
  await expect(button(otherPage, 'Answer')).toBeVisible();
  await button(page, 'Hang up').click();
  await expectEnded(page, otherPage);
  await expect.poll(() => notices.jsonValue()).toContain('Lene Marwick: Missed call');
  await expect(chat).toContainText(/1 unread/i);
  await chat.click();
  await expect(otherPage.locator('app-chat-meta-message').last()).toContainText('ended the call');
  await expect(chat).not.toContainText(/unread/i);
});

test('two people who call each other get one call, which also ends while the server is away', async ({
  page,
  otherPage,
  server,
}) => {
  await Promise.all([enter(server, page, lene, 'all'), enter(server, otherPage, mara, 'all')]);
  await row(page, 'Mara Lindqvist').click();
  await row(otherPage, 'Lene Marwick').click();
  // Neither hears of the other's call before having placed their own.
  let release!: () => void;
  // Each page is left waiting when it asks for a call, until `release`. Both can thus place their
  // own before learning of the other's, which would be a matter of luck without this.
  server.faults.every('/call/get', { heldUntil: new Promise<void>((resolve) => (release = resolve)) });
  await Promise.all([page, otherPage].map((one) => button(one, 'Video call').click()));
  // Both must be calling before anything is released, or one page could still answer instead of
  // placing a call.
  for (const one of [page, otherPage]) await expect(callWindow(one)).toContainText('is being called');
  release();
  for (const one of [page, otherPage]) {
    await expect(callWindow(one).getByRole('timer')).toBeVisible();
    await expectArriving(one, 'frames');
  }
  // The server has stored two calls, of which one is taken and the other withdrawn, while both
  // pages show a running call.
  await expect
    .poll(() => server.state.calls.all().map(({ status }) => status))
    .toEqual(['accepted', 'canceled']);

  // No request succeeds any more and no push arrives, so the server cannot pass on the end of the
  // call. The page of the other person has to notice it over the connection between the two.
  server.faults.every('*', 'gone');
  server.faults.disconnectPush();
  await button(page, 'Hang up').click();
  await expectEnded(page, otherPage);
  // Hanging up without a server must not leave an error message behind either.
  await expect(otherPage.getByRole('dialog')).toHaveCount(0);
});
