/*
 * Plays conferences through in real browser pages and checks both what each page shows and what
 * its media really does. A page passes through `enter`, which hooks tracks, peer connections and
 * sockets before signing in, then `openJoinDialog` and `join`; the checks read the hooked objects
 * back from the window. The tests also reach into the server's state from their own process, to
 * remove a member or to break the connection to the relay. Participant counts and audible voices
 * are exact numbers, so the order in which people join, mute and leave decides what each later
 * step must find.
 */
import { devices, type Page } from '@playwright/test';
import { dismiss } from '../../server/chats/membership';
import { ConferenceServer } from '../../server/conferences/conference-server';
import { demoAccounts } from '../../server/demo/demo';
import type { RunningServer } from '../../server/start';
import { expectAccessible } from '../support/accessibility';
import { expect, openPage, test } from '../support/fixtures';
import { expectNoLiveTrack, openedTracks, shrinkVideo, watchTracks, withFakeDevices } from '../support/media';
import { bubble, openChat } from '../support/messages';
import { signIn } from '../support/sign-in';
import { button } from '../support/steps';
import { touch } from '../support/swipe';
import { expectToast } from '../support/toasts';

// The clipboard permissions belong to the first test, which presses "Copy link" and reads the text
// back.
test.use({
  ...withFakeDevices,
  // Filming four pages of moving video would take more time than the conference itself.
  trace: { mode: 'retain-on-failure', screenshots: false },
  serverSettings: { developerFlags: ['livekit'] },
  permissions: ['camera', 'microphone', 'clipboard-read', 'clipboard-write'],
});

// On a busy machine the relay may need longer to start than a client waits for an answer.
test.beforeEach(({ server }) => server.state.conferenceServer.endpoint());

/**
 * What `enter` leaves on the window of a page. It lives as long as the document does: after a full
 * page load the init script runs again and starts with an empty list.
 */
interface Watched {
  /**
   * In the order of their creation; a peer stays in the list after its connection has ended.
   */
  peers: RTCPeerConnection[];
  /**
   * The latest socket opened with "/rtc?" in its address, and undefined until there is one. After
   * a reconnect it is the new socket, so closing it breaks the connection in use.
   */
  signalSocket: WebSocket;
}

/**
 * The text is matched as a part, so a first name is enough to find the tile that shows a full
 * name.
 */
const tile = (page: Page, name: string) => page.locator('app-participant-tile', { hasText: name });
/**
 * Takes the first user with this first name. The `!` only quiets the compiler: a misspelt name
 * fails where the result is first read.
 */
const userOf = ({ state }: RunningServer, name: string) =>
  state.users.find((user) => user.first_name === name)!;

/**
 * Prepares a page and signs it in, and has to be the first step for it. Init scripts reach only
 * documents that are loaded after they were added, so the hooks must stand before `signIn`; on a
 * page that already runs the app they would record nothing.
 */
async function enter(page: Page, server: RunningServer, name: string): Promise<void> {
  await watchTracks(page);
  await page.addInitScript(() => {
    const watched = window as unknown as Watched;
    watched.peers = [];
    // `push` returns the new length, so the index is that length less one: with two peers kept, it
    // returns 3, and `peers[2]` is the one just made. The app gets that real peer back.
    window.RTCPeerConnection = new Proxy(RTCPeerConnection, {
      construct: (Peer, [configuration]) => watched.peers[watched.peers.push(new Peer(configuration)) - 1],
    });
    // Only construction is intercepted. Constants such as `WebSocket.OPEN` are still read through
    // the proxy, and the app works with a genuine socket.
    window.WebSocket = new Proxy(WebSocket, {
      construct(Socket, [url, protocols]) {
        const socket = new Socket(url, protocols);
        if (socket.url.includes('/rtc?')) watched.signalSocket = socket;
        return socket;
      },
    });
  });
  // The accounts used here share the password of the first demo account, so only the address
  // differs.
  await signIn(page, { email: userOf(server, name).email, password: demoAccounts[0].password });
}

/**
 * Stops before joining. The presses are made in the given order inside the dialog, so they decide
 * whether camera and microphone are on at the moment of entry; without any, the page joins silent
 * and unseen.
 */
async function openJoinDialog(page: Page, ...presses: string[]): Promise<void> {
  await page.getByRole('link', { name: 'control-room' }).first().click();
  await button(page, 'Video call').click();
  await expect(page.getByRole('dialog')).toContainText('#control-room');
  for (const name of presses) await button(page, name).click();
}

/**
 * `count` includes the page that joins: whoever comes first passes 1. Waiting for the number makes
 * sure that this page knows of the others before the test goes on.
 */
async function join(page: Page, count: number): Promise<void> {
  await button(page, 'Join conference').click();
  await expect(button(page, `${count} Participant(s)`)).toBeVisible();
}

/**
 * Works from the full room and from the minimised one. The first press only asks, the second
 * confirms; afterwards neither view may be left, nor a camera or microphone still open.
 */
async function leave(page: Page): Promise<void> {
  await button(page, 'Leave conference').click();
  await button(page, 'Leave').click();
  await expect(page.locator('app-conference-room, app-minimized-conference')).toHaveCount(0);
  await expectNoLiveTrack(page);
}

/** The controls are held in sight: their fading, which a timer starts, would be reported as poor contrast. */
async function expectAccessibleRoom(page: Page): Promise<void> {
  await page
    .locator('app-conference-room > :is(header, footer)')
    .evaluateAll((bars) => bars.forEach(({ style }) => (style.opacity = '1')));
  await expectAccessible(page);
}

/**
 * One frame above zero would also be true of a frozen picture, so the count is read twice. If it
 * stands at 12 after the first wait, it must reach at least 14. `view` has to match a single main
 * video, since `evaluate` refuses several.
 */
async function expectMoving(page: Page, view: string): Promise<void> {
  const frames = () =>
    page
      .locator(`${view} video.main`)
      .evaluate((one: HTMLVideoElement) => one.getVideoPlaybackQuality().totalVideoFrames);
  await expect.poll(frames).toBeGreaterThan(0);
  const before = await frames();
  await expect.poll(frames).toBeGreaterThan(before + 1);
}

/**
 * Counts the videos that the page is being sent at this moment. `currentDirection` is null before
 * negotiation and "inactive" once a transmission was stopped, so neither kind is counted.
 */
const receivedVideos = (page: Page) =>
  page.evaluate(
    () =>
      (window as unknown as Watched).peers
        .flatMap((peer) => peer.getTransceivers())
        .filter(
          ({ currentDirection, receiver }) =>
            currentDirection === 'recvonly' && receiver.track.kind === 'video',
        ).length,
  );

/** Waits until exactly so many players run with sound, and a beep has come through each. */
async function expectVoices(page: Page, count: number): Promise<void> {
  // Its source text is sent to the page in the first use below, so it must not refer to anything
  // outside itself. A player without a stream yields undefined and one without audio tracks yields
  // 0, and the filter drops both.
  const findPlayers = () =>
    [...document.querySelectorAll<HTMLMediaElement>('audio, video')].filter(
      ({ muted, paused, srcObject }) =>
        !muted && !paused && (srcObject as MediaStream)?.getAudioTracks().length,
    );
  await expect.poll(() => page.evaluate(`(${findPlayers})().length`)).toBe(count);
  const players = await page.evaluateHandle(findPlayers);
  // Listens to the streams one after another until each has given a sample above 0.01. The window
  // of 32768 samples covers about 0.7 seconds at 48 kHz, far more than the 50 ms between two
  // looks, so a short beep is not missed. Silence keeps the loop running until the test times out.
  const heard = await players.evaluate(async (all) => {
    const context = new AudioContext();
    const streams = all.map(({ srcObject }) => srcObject as MediaStream);
    for (const stream of streams) {
      const analyser = new AnalyserNode(context, { fftSize: 32768 });
      context.createMediaStreamSource(stream).connect(analyser);
      // Starts out filled with zeros, so at least one real measurement is made before the loop can
      // end.
      const samples = new Float32Array(analyser.fftSize);
      while (!samples.some((sample) => sample > 0.01)) {
        await new Promise((resolve) => setTimeout(resolve, 50));
        analyser.getFloatTimeDomainData(samples);
      }
    }
    await context.close();
    // Counted by track, so two players with the same voice give 1 and fail a check for 2. For a
    // count of 0 there is nothing to listen to, and the empty set matches at once.
    return new Set(streams.map((stream) => stream.getAudioTracks()[0].id)).size;
  });
  expect(heard).toBe(count);
}

// The numbers follow from who sends what: Lene has her microphone on, Mara camera and microphone,
// Ilse and Henrik neither. Ilse therefore hears two voices and receives one video, while Lene
// hears Mara alone.
test('three meet and share a screen, and a fourth joins by invitation', async ({
  page: lene,
  otherPage: mara,
  browser,
  server,
}) => {
  const [ilse, guest] = [await openPage(browser, server), await openPage(browser, server)];
  const channel = server.state.channels.find(({ name }) => name === 'control-room')!;
  // Henrik loses his place in the channel before he signs in, so the link in the invitation has to
  // be enough to let him in.
  dismiss(server, channel, userOf(server, 'Henrik').id);
  await Promise.all([lene, mara, ilse].map(shrinkVideo));
  await Promise.all([
    enter(lene, server, 'Lene'),
    enter(mara, server, 'Mara'),
    enter(ilse, server, 'Ilse'),
    enter(guest, server, 'Henrik'),
  ]);
  await openJoinDialog(lene, 'Unmute microphone');
  await join(lene, 1);
  await expect(button(lene, 'Switch layout')).toBeDisabled();
  await lene.locator('app-conference-room').getByRole('button', { name: 'Invite' }).click();
  // Her own name is searched on purpose: the person who invites must not be offered to herself.
  await lene.getByPlaceholder('Search by name').fill('Lene');
  await expect(lene.getByText('Nobody found')).toBeVisible();
  await expectAccessibleRoom(lene);
  await lene.keyboard.press('Escape');
  await openJoinDialog(mara, 'Turn camera on', 'Unmute microphone');
  await join(mara, 2);
  await openJoinDialog(ilse);
  await join(ilse, 3);
  await expectMoving(ilse, 'app-participant-tile:has-text("Mara")');
  await expectVoices(ilse, 2);
  expect(await receivedVideos(ilse)).toBe(1);
  // Ilse pressed nothing in the dialog, so her browser must never have opened a device, not even
  // for a moment.
  expect(await openedTracks(ilse)).toEqual([]);

  await button(ilse, 'Share screen').click();
  await expectMoving(lene, '.focused');
  await expect(lene.locator('.second-video-track')).toHaveCount(0);
  await expectAccessibleRoom(lene);
  // Sharing is ended from the minimised view, which shows that the small window controls it too
  // and that the screen track is released from there.
  await button(ilse, 'Minimise').click();
  await button(ilse, 'Stop sharing').click();
  await expect(lene.locator('.focused')).toHaveCount(0);
  await expectNoLiveTrack(ilse);
  await button(ilse, 'Enlarge').click();
  await button(lene, 'Show Mara Lindqvist large').click();
  // Enlarging Mara must not give her a second player with sound, since the count has to be exactly
  // one.
  await expectVoices(lene, 1);

  await button(lene, '3 Participant(s)').click();
  await lene.getByRole('tab', { name: 'Invite' }).click();
  await lene.getByPlaceholder('Search by name').fill('Henrik');
  await expect(lene.getByRole('button', { name: /^Invite / })).toHaveCount(1);
  await lene.getByRole('button', { name: /^Invite Henrik/ }).click();
  await expect(lene.getByRole('button', { name: 'Henrik' })).toContainText('Invited');
  await button(lene, 'Copy link').click();
  const copied = () => lene.evaluate(() => navigator.clipboard.readText());
  // Writing to the clipboard is asynchronous, so the text is read only after the toast has
  // reported it.
  await expectToast(lene, 'copied');
  expect(await copied()).toContain(server.url);
  await lene.getByRole('tab', { name: 'In the conference' }).click();
  await expect(lene.locator('.ringing')).toContainText('Henrik');
  await expectAccessibleRoom(lene);
  await lene.keyboard.press('Escape');
  // He hears of it, and the link that he gets is enough.
  await openChat(guest, 'Lene');
  await bubble(guest, 'Join me in the conference').getByRole('link').last().click();
  await join(guest, 4);
  await expectVoices(guest, 2);
  // Henrik's page vanishes without pressing anything, while Ilse leaves by the button. Both must
  // be gone from the count, which is 2 further down.
  await guest.goto('about:blank');
  await leave(ilse);
  for (const one of [ilse, guest]) await one.context().close();

  await button(lene, 'Minimise').click();
  const small = lene.locator('app-minimized-conference');
  await expect(small.getByRole('img', { name: '2 Participant(s)' })).toBeVisible();
  await expectVoices(lene, 1);
  await expectAccessible(lene);
  // Nobody looks at Mara now, so her video is dropped until the room shows it again.
  await expect.poll(() => receivedVideos(lene)).toBe(0);
  await small.getByRole('button', { name: 'Enlarge' }).click();
  await expect(small).toHaveCount(0);
  await expectMoving(lene, 'app-participant-tile:has-text("Mara")');

  // A broken socket is replaced, and the news of the room arrives on the new one.
  await lene.evaluate(() => (window as unknown as Watched).signalSocket.close(4000));
  await button(mara, 'Mute microphone').click();
  await expect(tile(lene, 'Mara')).toContainText('Microphone off');
  await expectVoices(lene, 0);
  await leave(mara);
  await expect(mara.getByRole('textbox', { name: 'Write to' })).toBeVisible();
  // Leaving has put Mara back in the channel, and one step back from there must reach the chat
  // list and not the room she left.
  await mara.goBack();
  await expect(mara).toHaveURL(/\/chats$/);
  // A step back out of the room does not end the stay: Lene lands in the minimised view and still
  // has to leave from it.
  await lene.goBack();
  await expect(small).toBeVisible();
  await leave(lene);
});

// Closes the dialog in both ways, by a step back and by Escape. The last step back is the real
// check: had Escape left an entry of the dialog in the history, it would lead there and not to the
// chat list.
test('a step back from the dialog before a conference leads to the chat, and nothing leads back into the dialog', async ({
  page,
  server,
}) => {
  await enter(page, server, 'Greta');
  const composer = page.getByRole('textbox', { name: 'Write to' });
  await openJoinDialog(page);
  await page.goBack();
  await expect(page.getByRole('dialog')).toHaveCount(0);
  await expect(composer).toBeVisible();
  await openJoinDialog(page);
  await page.keyboard.press('Escape');
  await expect(composer).toBeVisible();
  await page.goBack();
  await expect(page).toHaveURL(/\/chats$/);
});

test('only what the user switched on is open, whatever becomes of the conference', async ({
  page,
  server,
}) => {
  // `openedTracks` gives texts such as "video live". Tracks that were stopped are filtered out, so
  // what was open earlier does not disturb the comparison.
  const liveTracks = async () => (await openedTracks(page)).filter((track) => track.endsWith('live'));
  await enter(page, server, 'Lene');
  await page.getByRole('link', { name: 'Conferences' }).click();
  await expect(page.getByText('Conferences start in a channel')).toBeVisible();
  await page.goBack();
  await openJoinDialog(page, 'Turn camera on');
  // The camera already runs in the dialog, before anything was joined, and switching it off there
  // must end the track and not just hide the picture.
  await expect.poll(liveTracks).toEqual(['video live']);
  await expectAccessible(page);
  await button(page, 'Turn camera off').click();
  await expectNoLiveTrack(page);

  await button(page, 'Unmute microphone').click();
  // The working conference server is kept aside while another with an address that cannot be
  // reached takes its place. It has to be put back before the second attempt, which uses the same
  // dialog.
  const { conferenceServer } = server.state;
  server.state.conferenceServer = new ConferenceServer({
    url: 'ws://127.0.0.1:1',
    key: 'key',
    secret: 'secret',
  });
  await button(page, 'Join conference').click();
  await expectToast(page, 'You could not join the conference');
  server.state.conferenceServer = conferenceServer;
  await join(page, 1);
  // The microphone was switched on before the failed attempt and not pressed since, so its state
  // has outlived the failure.
  await expect(button(page, 'Mute microphone')).toBeVisible();

  await button(page, 'Audio and video settings').click();
  await page.getByRole('slider').fill('40');
  await page.getByRole('button', { name: /^Save/ }).click();
  // Saving the settings must leave the microphone as the one open device; the camera was off and
  // may not be opened by it.
  await expect.poll(liveTracks).toEqual(['audio live']);
  await expect(button(page, 'Turn camera on')).toBeVisible();

  // The same seat is taken again, as by another window, so the server ends this stay.
  await page.evaluate(() => void new WebSocket((window as unknown as Watched).signalSocket.url));
  await expect(page.getByText('You are no longer in the conference')).toBeVisible();
  await expect(button(page, 'Turn camera on')).toBeDisabled();
  await expectNoLiveTrack(page);
});

test('somebody who is removed from the channel is out of its conference, camera and all', async ({
  page: lene,
  otherPage: mara,
  server,
}) => {
  await Promise.all([enter(lene, server, 'Lene'), enter(mara, server, 'Mara')]);
  await openJoinDialog(lene);
  await join(lene, 1);
  // At its full size, a camera is published in several layers.
  await openJoinDialog(mara, 'Turn camera on');
  await join(mara, 2);
  await expectMoving(lene, 'app-participant-tile:has-text("Mara")');

  // The membership ends on the server while Mara's camera is running. Her page does nothing
  // itself, so the server has to end her stay, and the page has to release the camera in answer.
  dismiss(
    server,
    server.state.channels.find(({ name }) => name === 'control-room')!,
    userOf(server, 'Mara').id,
  );
  await expect(mara.getByText('You are no longer in the conference')).toBeVisible();
  await expectNoLiveTrack(mara);
  await expect(button(lene, '1 Participant(s)')).toBeVisible();
  // Nothing answers any more, as when a phone leaves the reach of its network.
  await lene.evaluate(() => {
    // The close event is delivered only after this function has returned, so the next attempt
    // already meets the replaced constructor. A bare `EventTarget` never opens, fails or closes,
    // which leaves the app waiting without an answer.
    (window as unknown as Watched).signalSocket.close(4000);
    window.WebSocket = new Proxy(WebSocket, { construct: () => new EventTarget() });
  });
  await expect(lene.getByText('Connecting…')).toBeVisible({ timeout: 10_000 });
  await button(lene, 'Minimise').click();
  await expect(lene.locator('app-minimized-conference')).toContainText('Connecting…');
});

test.describe('on a phone', () => {
  // Only these four are taken because the device entry also names a browser type, which Playwright
  // does not let a `describe` group set.
  const { userAgent, viewport, hasTouch, isMobile } = devices['Pixel 7'];
  test.use({ userAgent, viewport, hasTouch, isMobile });

  test('a tap where the controls have faded brings them back and presses none', async ({ page, server }) => {
    await enter(page, server, 'Lene');
    await openJoinDialog(page);
    await join(page, 1);
    const controls = page.locator('app-conference-room > footer');
    // Installed only once the conference stands, so that joining runs on real time. A timer set
    // earlier would not obey `runFor`, hence the tap on the heading comes after this line.
    await page.clock.install();
    await page.locator('app-conference-room h1').tap();
    await page.clock.runFor(4000);
    await expect(controls).toHaveCSS('opacity', '0');

    // Faded controls keep their place, so the finger comes down exactly where the microphone
    // button is. The touch may wake the controls but must not reach the button.
    await touch(button(page, 'Unmute microphone'), [], () => page.clock.runFor(100));
    await page.clock.runFor(100);
    await expect(controls).toHaveCSS('opacity', '1');
    await button(page, 'Turn camera on').tap();
    // This list is not filtered for live tracks, so a microphone opened by the first touch would
    // show up here beside the camera.
    await expect.poll(() => openedTracks(page)).toEqual(['video live']);

    await page.clock.runFor(4000);
    // The controls have had time to fade again. Whichever bar receives the keyboard focus must
    // become visible, or the focus would sit on something unseen.
    await page.keyboard.press('Tab');
    await expect(page.locator('app-conference-room > :has(:focus-visible)')).toHaveCSS('opacity', '1');
  });
});
