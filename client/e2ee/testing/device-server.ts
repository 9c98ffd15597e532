/*
 * Stands in for the server by keeping devices, keys, memberships and backups in maps and answering
 * from them at once. `callsOf` gives one caller its view of this shared state. A message between
 * devices goes through `carry` into the inbox of its receiver, where it stays until a later
 * listing confirms it, and into `unpushed`, from which a test may push it. Changes of members and
 * devices, by contrast, are announced to all `listeners` immediately.
 */
import { Chat, ChatHistorySharingTypes, CryptoProperties } from '@core/models/chats/chat';
import type { Json } from '@core/models/reading';
import { ApiError } from '@core/request/api-error';
import type { D2DMessage, KeyBackupRecord, MxDeviceKeys } from '@crypto/key-records';
import type { MxUserRef } from '../model/devices';
import type { WireEvent } from '../model/mx-event';

export const ROOM = '!vault:test';
export const userRef = (id: number): MxUserRef & { id: number } => ({ id, mxId: `@${id}:test` });

export interface ListedDevice {
  userId: number;
  keys: MxDeviceKeys;
  signature: string;
  oneTimeKeys: Map<string, Json>;
  fallbackKey?: Json;
  fallbackKeyUsed?: boolean;
  inbox: D2DMessage[];
}

export type Fault = 'refused' | 'gone' | 'lost answer';
/**
 * Only 'refused' carries a value. The other two faults give the same error, so a caller cannot
 * tell whether its request took effect.
 */
export const refusal = (fault: Fault) =>
  new ApiError().deserialize(fault === 'refused' ? { value: 'ERROR' } : null);

interface Caller {
  userId: number;
  mxDeviceId: string;
}

/** A server in memory with one encrypted channel. Messages between devices are pushed only when the test says so. */
export class DeviceServer {
  readonly members = new Set<number>();
  /** The inviter by the invited: open invitations, and those that were accepted. */
  readonly invitations = new Map<number, number>();
  readonly invitedBy = new Map<number, number>();
  readonly properties = new CryptoProperties();
  /** By Matrix device id. */
  readonly devices = new Map<string, ListedDevice>();
  readonly messages: WireEvent[] = [];
  /** By user and session id. */
  readonly backups = new Map<string, KeyBackupRecord>();
  /**
   * `push` takes nothing off this queue; the test removes what it has delivered, or leaves it to
   * be pushed twice.
   */
  readonly unpushed: { deviceId: string; message: D2DMessage }[] = [];
  /** Every message between devices that the server has taken. */
  readonly carried: { deviceId: string; message: D2DMessage }[] = [];
  /** The Matrix id of a user whom the lists of devices leave out. */
  leftOut = '';
  readonly listeners = new Set<(event: string, payload: Json, deviceId?: string) => void>();
  /**
   * The calls of `callsOf` do not ask this themselves. The default means no fault.
   */
  fault: (call: string, caller: Caller) => Fault | false | undefined = () => undefined;
  private lastId = 0;

  constructor(members: number[], shareHistory = ChatHistorySharingTypes.MembersOnly) {
    for (const id of members) this.members.add(id);
    this.properties.shareHistory = shareHistory;
  }

  /**
   * Ids start at 1 and only rise. The tokens of `listDeviceToDeviceMessages` depend on both.
   */
  nextId(): number {
    return ++this.lastId;
  }

  chatFor(userId: number): Chat {
    // Each chat is new, but all share one `properties` object, so a later change of it shows in
    // chats already handed out. The membership is a snapshot.
    const chat = Object.assign(new Chat(), { id: 1, mxRoomId: ROOM, cryptoProperties: this.properties });
    const inviter = this.invitedBy.get(userId);
    chat.membership.isMember = this.members.has(userId);
    chat.membership.invitedByMxUserId = inviter ? userRef(inviter).mxId : '';
    return chat;
  }

  push(event: string, payload: Json, deviceId?: string): void {
    // Each listener gets a copy of its own and cannot alter the server's state or what the next
    // one sees.
    for (const listener of this.listeners) listener(event, structuredClone(payload), deviceId);
  }

  setMember(userId: number, isMember: boolean): void {
    // Read before the deletion below. If user 1 has invited user 4, joining moves that entry to
    // `invitedBy`; leaving, or joining without an open invitation, clears both. The change is
    // pushed even if the membership stays as it was.
    const inviter = this.invitations.get(userId);
    this.invitations.delete(userId);
    this.invitedBy.delete(userId);
    if (isMember && inviter) this.invitedBy.set(userId, inviter);
    this.members[isMember ? 'add' : 'delete'](userId);
    const change = {
      event: 'members_changed',
      object: { id: 1, mx_room_id: ROOM },
      users: [...this.members],
    };
    this.push('object_change', change);
  }

  removeDevice(mxDeviceId: string): void {
    const device = this.devices.get(mxDeviceId);
    this.devices.delete(mxDeviceId);
    if (device)
      this.push('removed_mx_device', [{ mx_user_id: device.keys.user_id, mx_device_id: mxDeviceId }]);
  }

  carry(sender: number, deviceId: string, type: string, content: Json): void {
    // One object is shared by inbox, queue and record, so a test can compare messages by identity.
    // For a device that is not listed, only the inbox is skipped.
    const message = { id: this.nextId(), sender: userRef(sender).mxId, type, content };
    this.devices.get(deviceId)?.inbox.push(message);
    this.unpushed.push({ deviceId, message });
    this.carried.push({ deviceId, message });
  }

  /** The calls of `SecurityService` and `ChannelsService` that the device encryption makes. */
  callsOf(caller: Caller) {
    // Looked up anew on each call, since `addDevice` replaces the entry and `removeDevice` drops
    // it.
    const own = () => this.devices.get(caller.mxDeviceId);
    const devicesOf = (userId: number) =>
      [...this.devices.values()].filter((device) => device.userId === userId);
    const idOf = ({ id, mxId }: MxUserRef) => id ?? parseInt(mxId.slice(1));
    const security = {
      uploadMxKeys: (keys: Json, type: string, signature: string) => {
        // The device keys must come first: the other kinds are stored on the entry that this
        // creates.
        if (type === 'device') this.addDevice(caller, keys, signature);
        else if (type === 'fallback') Object.assign(own()!, { fallbackKey: keys, fallbackKeyUsed: false });
        else for (const [name, key] of Object.entries(keys)) own()!.oneTimeKeys.set(name, key);
        return true;
      },
      getMxUnclaimedOTKeyCount: () => ({
        unclaimedOTKeyCount: own()?.oneTimeKeys.size ?? 0,
        fallbackKeyUsed: !!own()?.fallbackKeyUsed,
      }),
      queryDevices: (users: MxUserRef[]) =>
        users
          .filter(({ mxId }) => mxId !== this.leftOut)
          .map((userId) => ({
            userId,
            devices: devicesOf(idOf(userId)).map(({ keys }) => keys.device_id),
          })),
      // Does not heed `leftOut`, unlike `queryDevices`. The signature goes into `unsigned`, which
      // `verifySignature` excludes from the signed text.
      queryDeviceKeys: (wanted: [MxUserRef][]) =>
        wanted.map(([user]) => ({
          userId: userRef(idOf(user)),
          devices: devicesOf(idOf(user)).map(({ keys, signature }) => ({
            ...keys,
            unsigned: { tl_signature: signature },
          })),
        })),
      claimOneTimeKeys: (wanted: [number, string[]][]) =>
        wanted.map(([userId, ids]) => ({
          userId,
          OTKeys: ids.map((mxDeviceId) => ({ mxDeviceId, key: this.claim(mxDeviceId) })),
        })),
      sendDeviceToDeviceMessages: (contents: Map<MxUserRef, Map<string, Json[]>>, type: string) => {
        for (const byDevice of contents.values())
          for (const [deviceId, payloads] of byDevice)
            for (const content of payloads) this.carry(caller.userId, deviceId, type, content);
        return [];
      },
      listDeviceToDeviceMessages: (token: string | null) => {
        const device = own();
        // The token confirms all messages up to its id, and a null token counts as 0 and confirms
        // none. Asking again with the same token repeats the page, so a lost answer loses nothing.
        // With 250 waiting, the pages hold 100, 100 and 50, and only the third is the last.
        if (device) device.inbox = device.inbox.filter(({ id }) => id > Number(token));
        const messages = structuredClone(device?.inbox.slice(0, 100) ?? []);
        return {
          messages,
          requestToken: String(messages.at(-1)?.id ?? Number(token)),
          last: messages.length < 100,
        };
      },
      storeSessionKeys: (records: KeyBackupRecord[]) => {
        for (const record of records) this.backups.set(`${caller.userId}/${record.session_id}`, record);
        return true;
      },
      // Ids without a backup are left out of the answer. Records lie under the user, so all
      // devices of one user share them.
      getSessionKeys: (_room: string, ids: string[]) =>
        ids.flatMap((id) => this.backups.get(`${caller.userId}/${id}`) ?? []),
    };
    const channels = {
      members: (_id: number, { filter }: { filter: string }) => {
        // The refusal is returned, not thrown.
        if (!this.members.has(caller.userId)) return refusal('refused');
        const items = [...(filter === 'members' ? this.members : this.invitations.keys())].map(userRef);
        return { items, received: items.length };
      },
      infos: () => this.chatFor(caller.userId),
      listInvites: () => {
        const inviter = this.invitations.get(caller.userId);
        return inviter ? [{ channel: { mxRoomId: ROOM }, sender: userRef(inviter) }] : [];
      },
    };
    return { security, channels };
  }

  private addDevice({ userId, mxDeviceId }: Caller, keys: MxDeviceKeys, signature: string): void {
    // A repeated upload keeps the waiting messages but drops the one-time keys and the fallback
    // key.
    const inbox = this.devices.get(mxDeviceId)?.inbox ?? [];
    this.devices.set(mxDeviceId, { userId, keys, signature, oneTimeKeys: new Map(), inbox });
    this.push('new_mx_device', [
      { mx_user_id: keys.user_id, mx_device_id: mxDeviceId, signature, mx_device_key: JSON.stringify(keys) },
    ]);
  }

  private claim(mxDeviceId: string): Json {
    const device = this.devices.get(mxDeviceId);
    // A map keeps the order of insertion, so the first entry is the oldest. With keys A and B, the
    // first claim gives A and reports 1 left, the second gives B and reports 0, and further ones
    // get the fallback key, which is not used up.
    const [oldest] = device?.oneTimeKeys ?? [];
    if (device && !oldest) device.fallbackKeyUsed = true;
    if (!device || !oldest) return device?.fallbackKey;
    device.oneTimeKeys.delete(oldest[0]);
    this.push('one_time_key_claimed', { newOneTimeKeyCount: device.oneTimeKeys.size }, mxDeviceId);
    return { [oldest[0]]: oldest[1] };
  }
}
