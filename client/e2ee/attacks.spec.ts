/*
 * Checks who ends up with Megolm keys when the member list, the device list and the pushed events
 * change or disagree. Every test starts with a new DeviceServer, users 1 and 2 and a device for
 * each. The history tests let a third user collect and request keys, then look at what that user
 * can read. The table at the end looks at the addressees of what the server carried after Ann's
 * second message.
 */
import { IndexedDBStore } from '@core/databases/indexed-db-schema';
import { ChatHistorySharingTypes } from '@core/models/chats/chat';
import { InboundSessionsService } from './megolm/inbound-sessions.service';
import type { WireEvent } from './model/mx-event';
import { CryptoDatabase } from './platform/crypto-database';
import { DeviceServer, ROOM, userRef } from './testing/device-server';
import { type TestDevice, TestDevices } from './testing/test-devices';

const MALLORY = 3;

let server: DeviceServer;
let devices: TestDevices;
let ann: TestDevice;
let bob: TestDevice;

beforeEach(async () => {
  server = new DeviceServer([1, 2]);
  devices = new TestDevices(server);
  [ann, bob] = await devices.add(1, 2);
});
afterEach(() => devices.close());

async function invite(userId: number): Promise<void> {
  server.invitations.set(userId, 1);
  await ann.window.service.megolmShareHistoryWithUsers(server.chatFor(1), [userRef(userId)]);
  // Sharing may still be queued when the call returns; an empty queue means that Ann has nothing
  // left to send.
  await devices.until(async () => !(await countOf(ann, IndexedDBStore.CryptoDB_D2DMsgQueue)));
}

const countOf = async (device: TestDevice, store: IndexedDBStore) =>
  (await device.window.get(CryptoDatabase).getAll(store)).length;

/** What a device reads that takes every key it gets, and asks Ann for those that it lacks. */
async function steal(device: TestDevice, message: WireEvent): Promise<string | null> {
  // Fetching comes first, because a key that has just arrived may be parked and must be taken
  // before the message is read.
  const takeKeys = async () => {
    await device.window.service.retrieveD2DMessages();
    await device.window.get(InboundSessionsService).takeParkedKeys(ROOM);
    return device.read(message);
  };
  // A key may have come unasked. Otherwise the device requests it, Ann handles the request and
  // empties her queue, and a second try decides.
  const text = await takeKeys();
  if (text) return text;
  const { session_id, sender_key } = message.content;
  const body = { room_id: ROOM, session_id, sender_key };
  const request = { action: 'request', requesting_device_id: device.mxDeviceId, body };
  server.carry(device.userId, ann.mxDeviceId, 'm.room_key_request', request);
  await ann.window.service.retrieveD2DMessages();
  await devices.until(async () => !(await countOf(ann, IndexedDBStore.CryptoDB_D2DMsgQueue)));
  return takeKeys();
}

describe('in a channel that shares its history', () => {
  beforeEach(() => (server.properties.shareHistory = ChatHistorySharingTypes.All));

  it('somebody who was invited by mistake cannot read on with the running key', async () => {
    const [mallory] = await devices.add(MALLORY);
    const before = await bob.write('before');
    await ann.read(before);
    // Ann can only pass on a session that she holds, so Bob's message must have reached her before
    // the invitation.
    await devices.until(() => ann.window.shown.has(before.message_id!));
    await invite(MALLORY);
    // This success proves that the key was delivered, so the null after the removal cannot come
    // from a failed delivery.
    expect(await steal(mallory, before)).toBe('before');
    server.setMember(MALLORY, false);
    expect(await steal(mallory, await bob.write('after'))).toBeNull();
  });

  it('the server gets no history for a device that it makes up after the invitation', async () => {
    const old = await ann.write('old');
    await invite(MALLORY);
    // The device is added only after the sharing has ended, so Ann could not have seen it then.
    const [planted] = await devices.add(MALLORY);
    server.setMember(MALLORY, true);
    expect(await steal(planted, old)).toBeNull();
  });

  it('a removed guest whom the server lists again gets nothing that was written meanwhile', async () => {
    const [mallory] = await devices.add(MALLORY);
    await invite(MALLORY);
    // User 3 joins and leaves before the message is written, and is listed again only afterwards.
    for (const isMember of [true, false]) server.setMember(MALLORY, isMember);
    const meanwhile = await ann.write('meanwhile');
    server.invitations.set(MALLORY, 1);
    server.setMember(MALLORY, true);
    expect(await steal(mallory, meanwhile)).toBeNull();
  });
});

// Each row holds a title, a change made between Ann's two messages, and whether Bob's device
// should get the second key. The first two rows push events that the lists do not bear out; the
// last two alter the lists and push nothing.
it.each<[string, () => unknown, boolean]>([
  [
    'a forged event names another member',
    () =>
      server.push('object_change', {
        event: 'members_changed',
        object: { id: 1, mx_room_id: ROOM },
        users: [1, 2, MALLORY],
      }),
    true,
  ],
  [
    'a forged event gives a member another device',
    async () => {
      const [planted] = await devices.add(2);
      const { keys, signature } = planted.listed!;
      // The device was made for user 2. With its listing moved to user 3, only the event below
      // still presents it as Bob's.
      planted.listed!.userId = MALLORY;
      const names = { mx_user_id: keys.user_id, mx_device_id: keys.device_id };
      server.push('new_mx_device', [{ ...names, signature, mx_device_key: JSON.stringify(keys) }]);
    },
    true,
  ],
  ['the event of a removal is held back', () => server.members.delete(2), false],
  ['the event of a log-out is held back', () => server.devices.delete(bob.mxDeviceId), false],
])('when %s, the next key goes to those whom the lists name', async (_, deceive, isBobThere) => {
  await devices.add(MALLORY);
  // The second message then needs a new session, so its key has to be sent and the addressees
  // become visible.
  server.properties.rotateAfterMessages = 1;
  await ann.write('1');
  await deceive();
  // Drops what the first message sent, which would otherwise be counted below.
  server.carried.length = 0;
  await ann.write('2');
  expect(server.carried.map(({ deviceId }) => deviceId)).toEqual(isBobThere ? [bob.mxDeviceId] : []);
});
