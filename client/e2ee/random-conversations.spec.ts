/*
 * Plays a random course of writes, reads, pushes, membership changes, crashes, logouts and key
 * renewals against a `DeviceServer` in memory, then checks who can read what. Each message that
 * gets written goes into `sent`, with the devices that should be able to read it and the users who
 * must not. After the last step the faults stop, the signed-in devices read all messages, and two
 * lists have to be empty: texts that a reader misses, and texts shown to an outsider.
 */
import { sleep } from '@base/sleep';
import { ChatHistorySharingTypes } from '@core/models/chats/chat';
import type { WireEvent } from './model/mx-event';
import { DeviceServer, userRef } from './testing/device-server';
import { type TestDevice, TestDevices } from './testing/test-devices';

const USERS = [1, 2, 3, 4, 5];
const STEPS = 120;
/** Messages on devices. */
const ENOUGH_READ = 20;
const { All, MembersOnly, PendingMembers } = ChatHistorySharingTypes;

interface Sent {
  message: WireEvent;
  text: string;
  sender: TestDevice;
  /** The listed devices of those who could read the channel when the message was written. */
  readers: TestDevice[];
  /** Those of them that had no one-time key yet. */
  unreachable: TestDevice[];
  /**
   * Ids of users, not devices, so that a device created after the message is checked for leaks as
   * well.
   */
  outsiders: number[];
}

/** The seed fixes the course of events; how the devices' own work interleaves with it differs from run to run. */
function randomNumbers(seed: number): () => number {
  let state = Math.imul(seed, 2654435761);
  // `>>> 0` makes the state unsigned, so the result runs from 0 up to, but not including, 1. With
  // five items a draw of 0.99 picks index 4, never 5.
  return () => (state = (Math.imul(state, 1664525) + 1013904223) >>> 0) / 2 ** 32;
}

let devices: TestDevices;
beforeEach(() => {
  for (const method of ['info', 'warn', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
});
afterEach(() => devices.close());

it.each([
  [1, MembersOnly],
  [2, MembersOnly],
  [3, All],
  [4, PendingMembers],
])(
  'lets members read everything and outsiders nothing (seed %i, %s)',
  { timeout: 120_000 },
  async (seed, policy) => {
    // The actions draw from `random`, faults and pushes from `luck`. How many calls the devices
    // make varies with timing; with one shared generator that would shift the choice of every
    // later action.
    const [random, luck] = [randomNumbers(seed), randomNumbers(-seed)];
    const pick = <T>(items: readonly T[], draw = random): T => items[Math.floor(draw() * items.length)];
    const server = new DeviceServer([1, 2, 3], policy);
    server.properties.rotateAfterMessages = 4;
    devices = new TestDevices(server);
    const signedIn = new Set(await devices.add(1, 1, 2, 3, 4, 5));
    // Set only after the first devices are added, so `add` meets no fault. From here on about 12
    // in 100 draws yield one.
    server.fault = () => luck() < 0.12 && pick(['refused', 'gone', 'lost answer'] as const, luck);

    const sent: Sent[] = [];
    const [givenHistory, everRemoved] = [new Set<number>(), new Set<number>()];
    const mayRead = (id: number) =>
      server.members.has(id) || (policy !== MembersOnly && server.invitations.has(id));
    const anyDevice = () => pick([...signedIn]);
    // Gives undefined when no signed-in device belongs to a member, as `pick` does for an empty
    // list. A stopped device is restarted to get a window.
    const memberWindow = () => {
      const device = pick([...signedIn].filter(({ userId }) => server.members.has(userId)));
      return device && { device, window: device.windows[0] ?? device.restart() };
    };

    const write = async () => {
      const { device: sender, window } = memberWindow() ?? {};
      if (!window) return;
      const readers = [...signedIn].filter((device) => mayRead(device.userId) && device.listed);
      // Noted before the write, because sending claims one-time keys and would change which
      // devices count as unreachable.
      const unreachable = readers.filter(({ listed }) => !listed!.oneTimeKeys.size && !listed!.fallbackKey);
      const text = `text ${sent.length}`;
      const attempt = () => window.write(text);
      // Three attempts at most. The race ends the step when the window closes midway, as the write
      // may then never settle.
      const message = await Promise.race([
        attempt()
          .catch(attempt)
          .catch(attempt)
          .catch(() => null),
        window.closed,
      ]);
      if (message)
        sent.push({
          message,
          text,
          sender,
          readers,
          unreachable,
          outsiders: USERS.filter((id) => !mayRead(id)),
        });
    };
    // Moves a user one step on: user 4 is first invited, then joins, then is removed. User 1 is
    // never drawn, so the channel keeps a member.
    const changeMembership = async () => {
      const id = pick(USERS.slice(1));
      if (server.members.has(id)) everRemoved.add(id);
      if (server.members.has(id) || server.invitations.has(id))
        return server.setMember(id, !server.members.has(id));
      const { device, window } = memberWindow() ?? {};
      if (!window) return;
      server.invitations.set(id, device.userId);
      server.setMember(1, true); // announces the change
      if (policy !== All) return;
      // Noted before the sharing is tried, since an interrupted one may still have sent keys. The
      // check for leaks passes over these users.
      givenHistory.add(id);
      const sharing = window.started.then(() =>
        window.service.megolmShareHistoryWithUsers(server.chatFor(device.userId), [userRef(id)]),
      );
      await Promise.race([sharing.catch(() => null), window.closed]);
    };
    const pushSome = () => {
      // Pushes in random order. A message taken off the queue is pushed for certain; one that
      // stays is pushed nine times in ten and can come again later, so devices meet duplicates.
      for (let count = server.unpushed.length; count > 0; count--) {
        const at = Math.floor(luck() * server.unpushed.length);
        const { deviceId, message } = server.unpushed[at];
        if (luck() < 0.7) server.unpushed.splice(at, 1);
        if (luck() < 0.9 || server.unpushed[at]?.message !== message)
          server.push('device_to_device_message', message, deviceId);
      }
    };
    const logOut = () => {
      const device = anyDevice();
      // At least four devices stay signed in.
      if (signedIn.size > 4 && signedIn.delete(device)) device.logOut();
    };
    // Outsiders try too.
    const read = () => void (sent.length && anyDevice().windows[0]?.read(pick(sent).message));
    const crashSoon = () => {
      const [window, steps] = [anyDevice().windows[0], Math.floor(random() * 40)];
      if (window) window.stepsToLive = steps;
    };
    /** The user has forgotten their key password, and unlocks each of their devices with the new one. */
    const renewKeys = () => {
      const id = pick(USERS);
      devices.renewKeys(id);
      for (const device of signedIn) if (device.userId === id) device.restart();
    };
    // Repeated entries weigh the choice: 5 of the 19 write, so about one step in four does.
    const actions = [
      ...[write, write, write, write, write, read, read, pushSome, pushSome, crashSoon, crashSoon],
      ...[changeMembership, changeMembership, logOut, renewKeys],
      () => devices.passTime(),
      () => anyDevice().stop(),
      () => anyDevice().restart(),
      () => signedIn.add(devices.create(pick(USERS))),
    ];
    // A key for a device without one-time keys is sent later, if its sender is still there and its reader a member.
    const isLost = ({ unreachable, sender }: Sent, reader: TestDevice) =>
      unreachable.includes(reader) &&
      (!signedIn.has(sender) || everRemoved.has(sender.userId) || everRemoved.has(reader.userId));
    const readable = () =>
      sent.flatMap((one) =>
        one.readers
          .filter((reader) => signedIn.has(reader) && !isLost(one, reader))
          .map((reader) => ({ ...one, reader })),
      );
    // Who writes last and logs out next differs from run to run: it ends once enough is left to read.
    for (let step = 0; step < STEPS || readable().length < ENOUGH_READ; step++) {
      await pick<() => unknown>(actions)();
      await sleep();
    }

    server.fault = () => false;
    // Infinity calls off a crash that `crashSoon` has set. Stopped devices are restarted, as the
    // checks below need a window on each.
    for (const device of signedIn) (device.windows[0] ?? device.restart()).stepsToLive = Infinity;
    const expected = readable();
    const readAll = () =>
      Promise.all([...signedIn].flatMap((device) => sent.map(({ message }) => device.read(message))));
    await readAll();
    const unread = () =>
      expected
        .filter(({ reader, message, text }) => reader.window.shown.get(message.message_id!) !== text)
        .map(({ reader, text }) => `${text} on ${reader.userId}/${reader.mxDeviceId}`);
    // A timeout is swallowed here so that the assertion below can name the missing texts and their
    // devices.
    await devices.until(() => !unread().length).catch(() => undefined);
    expect(unread()).toEqual([]);

    // Nobody has waited for the outsiders so far: a key that is on its way to them must arrive before they try.
    await Promise.all([...signedIn].map(({ window }) => window.service.retrieveD2DMessages()));
    await readAll();
    const leaks = sent.flatMap(({ message, text, outsiders }) =>
      [...signedIn]
        .filter(({ userId }) => outsiders.includes(userId) && !givenHistory.has(userId))
        .filter(({ window }) => window.shown.has(message.message_id!))
        .map(({ userId }) => `${text} read by ${userId}`),
    );
    expect(leaks).toEqual([]);
  },
);
