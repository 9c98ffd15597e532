import { inject, Injectable } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { allPages } from '@api/page';
import { PromiseCache } from '@base/promise-cache';
import { ChannelMembersFilter, ChatHistorySharingTypes } from '@core/models/chats/chat';
import { DeviceVerification, type MxDeviceInfo } from '@core/models/keys/mx-device-info';
import { type Json, listOfValues } from '@core/models/reading';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { SecurityService } from '@crypto/security.service';
import { Subject } from 'rxjs';
import { type DevicesByUser, type MxUserRef } from '../model/devices';
import { JsonKeyMap } from '../model/json-key-map';
import { OlmAccountService } from '../olm/olm-account.service';
import { answerOf } from '../platform/answer';
import { Sequence, Task } from '../platform/timers';
import { deviceOf, isVouchedFor } from './genuine-device';
import { type TrackedChatRecord, TrackedState } from './tracked-state';

const MEMBER_PAGE = 100;
const REFRESH_DELAY_MS = 1000;

/** What the tracker reads of a chat. */
export interface ChatToTrack {
  id: number;
  mxRoomId: string;
  cryptoProperties?: TrackedChatRecord['chatCryptoProps'];
}

/**
 * Knows who may read an encrypted channel and which devices they have. Lookups, events and refreshes take turns, so an
 * event that arrives during a query is applied after it, and whoever asks after an event sees its outcome.
 */
@Injectable({ providedIn: 'root' })
export class DeviceTrackerService {
  private readonly channels = inject(ChannelsService);
  private readonly security = inject(SecurityService);
  private readonly push = inject(SocketConnectionService);
  private readonly account = inject(OlmAccountService);
  private readonly state = inject(TrackedState);

  /** A device of the user has come, or has been signed with their present keys: it may hold keys that others lack. */
  readonly ownDeviceVerified$ = new Subject<void>();
  /** The Matrix id of a chat. */
  readonly membersChanged$ = new Subject<string>();

  private publicSigningKey!: CryptoKey;
  /** False while events may have been missed: a chat's members and devices are then asked for at every use. */
  private isCurrent = false;
  private connectionChanges = 0;
  private readonly foundUsers = new PromiseCache<string, MxUserRef>();
  private readonly turns = new Sequence();
  private readonly refreshing = new Task('DeviceTrackerService.refresh failed', () => this.refresh());

  setSigningKey(publicSigningKey: CryptoKey): void {
    this.publicSigningKey = publicSigningKey;
    this.inTurn(() => this.verifyAgain());
  }

  init(publicSigningKey: CryptoKey): void {
    this.publicSigningKey = publicSigningKey;
    this.inTurn(async () => {
      await this.state.load();
      await this.verifyAgain();
    });
    void this.refresh();
    // Events are unsigned, so they only say what to ask the server for again.
    for (const name of [SocketEvent.NewMxDevice, SocketEvent.RemovedMxDevice])
      this.push.on(name, (records: Json) => this.inTurn(() => this.onDevicesChanged(listOfValues(records))));
    this.push.on(SocketEvent.ObjectChange, (change: Json) => {
      if (change?.event === 'members_changed')
        this.inTurn(() => this.onMembersChanged(change.object?.mx_room_id));
    });
    this.push.connected$.subscribe((isConnected) => {
      this.isCurrent = false;
      this.connectionChanges++;
      if (isConnected) this.refreshing.debounce(REFRESH_DELAY_MS);
    });
  }

  /** The devices of all who may read the chat, this user's too. Fails when the server is needed and cannot be asked. */
  async getDevicesInChat(
    { id, mxRoomId, cryptoProperties }: ChatToTrack,
    force = false,
  ): Promise<DevicesByUser> {
    // Before its own turn, so that the events which arrive until the answer take theirs first.
    const isUpToDate = !force && (await this.push.isUpToDate());
    return this.turns.add(async () => {
      const wanted = { chatId: id, chatMxId: mxRoomId, chatCryptoProps: cryptoProperties ?? null };
      const tracked = this.state.chats.get(mxRoomId);
      const isKnown = tracked?.chatId === id && includesPending(tracked) === includesPending(wanted);
      if (isKnown && this.isCurrent && isUpToDate) return this.lookUp(tracked.users, false);
      const users = await this.getUsersInChatWithWhomeToShare(id, includesPending(wanted));
      const devices = await this.lookUp(users, true);
      this.state.setTrackedChat({ ...wanted, users });
      return devices;
    });
  }

  /** Users are matched by their Matrix id; the result names them with both ids. */
  getUsersDevices(users: readonly MxUserRef[], force = false): Promise<DevicesByUser> {
    return this.turns.add(() => this.lookUp(users, force));
  }

  /** One device of a user. The server is asked when the known ones lack it. */
  findDevice(mxId: string, matches: (device: MxDeviceInfo) => boolean) {
    const find = () => {
      const tracked = this.state.users.get(mxId);
      const deviceInfo = tracked?.devices.find(matches);
      return tracked && deviceInfo ? { userId: tracked.user, deviceInfo } : null;
    };
    return this.turns.add(async () => {
      if (!find()) await this.lookUp([{ id: null, mxId }], true);
      return find();
    });
  }

  /** Both ids of a user of whom only one is at hand; null when the server does not know them. */
  async findUser(wanted: { id: number } | { mxId: string }): Promise<MxUserRef | null> {
    const isWanted = ({ id, mxId }: MxUserRef) =>
      !!id && !!mxId && ('id' in wanted ? id === wanted.id : mxId === wanted.mxId);
    const tracked = [...this.state.users.values()].map(({ user }) => user);
    const known = [this.account.user, ...tracked].find(isWanted);
    if (known) return known;
    return this.foundUsers.get(JSON.stringify(wanted), async () => {
      const query = [[{ id: null, mxId: '', ...wanted }, []]] as const;
      const answer = await answerOf(this.security.queryDeviceKeys(query));
      return answer.map(({ userId }) => userId as MxUserRef).find(isWanted) ?? null;
    });
  }

  /** Catches up with the server. After a failure nothing is tracked, and each chat is learnt anew when it is used. */
  refresh(): Promise<boolean> {
    return this.turns.add(async () => {
      const { connectionChanges } = this;
      try {
        await this.refreshMembers();
        await this.refreshDevices();
        return true;
      } catch (error) {
        console.error(
          "[ERROR] DeviceTrackerService.refresh failed to refresh list of chats and users' devices, see error ",
          error,
        );
        this.state.reset();
        return false;
      } finally {
        this.isCurrent = this.push.connected && connectionChanges === this.connectionChanges;
      }
    });
  }

  private inTurn(work: () => Promise<void>): void {
    void this.turns.add(() =>
      work().catch((error: unknown) => {
        console.error('[ERROR] DeviceTrackerService failed to follow a change and starts anew', error);
        this.state.reset();
      }),
    );
  }

  private async getUsersInChatWithWhomeToShare(chatId: number, withPending: boolean): Promise<MxUserRef[]> {
    const { Members, MembershipPending } = ChannelMembersFilter;
    const listing = { limit: MEMBER_PAGE, sorting: [], fields: ['id', 'mx_user_id'] };
    const users: MxUserRef[] = [this.account.user];
    // The invited first: somebody who accepts between the two lists is then in both, not in neither.
    for (const filter of withPending ? [MembershipPending, Members] : [Members]) {
      const page = (offset: number) => this.channels.members(chatId, { ...listing, filter, offset });
      users.push(...(await answerOf(allPages(page))));
    }
    return uniqueUsers(users);
  }

  private async lookUp(users: readonly MxUserRef[], force: boolean): Promise<DevicesByUser> {
    const known = this.state.users;
    const missing = uniqueUsers(users).filter(({ mxId }) => force || !known.has(mxId));
    if (missing.length) {
      const answer = await answerOf(this.security.queryDeviceKeys(missing.map((user) => [user, []])));
      const answered = new Map(answer.map((entry) => [entry.userId.mxId, entry]));
      for (const { id, mxId } of missing) {
        const entry = answered.get(mxId);
        const devices = (entry?.devices ?? []).flatMap((keys) => deviceOf(keys, mxId) ?? []);
        const userId = entry?.userId.id ?? id ?? known.get(mxId)?.user.id ?? null;
        if (userId !== null) await this.setTrackedUserDevices({ id: userId, mxId }, devices);
      }
    }
    return new JsonKeyMap(
      users
        .flatMap(({ mxId }) => known.get(mxId) ?? [])
        .map(({ user, devices }) => [user, new Map(devices.map((device) => [device.deviceId, device]))]),
    );
  }

  /** Of several devices with one id the first stays. */
  private async setTrackedUserDevices(user: MxUserRef, listed: readonly MxDeviceInfo[]): Promise<void> {
    const devices = listed.filter(
      (device, at) => listed.findIndex(({ deviceId }) => deviceId === device.deviceId) === at,
    );
    if (user.mxId !== this.account.user.mxId) return this.state.setTrackedUser(user, devices);
    const verifiedIds = (known: readonly MxDeviceInfo[] = []) =>
      known.filter((device) => device.isVerified()).map(({ deviceId }) => deviceId);
    const known = [this.account.mxDeviceId, ...verifiedIds(this.state.users.get(user.mxId)?.devices)];
    await Promise.all(devices.map((device) => this.verifyOwn(device)));
    this.state.setTrackedUser(user, devices);
    if (verifiedIds(devices).some((id) => !known.includes(id))) this.ownDeviceVerified$.next();
  }

  /** What the user has signed with keys that they have replaced since no longer counts as theirs. */
  private async verifyAgain(): Promise<void> {
    const own = this.state.users.get(this.account.user.mxId);
    if (own) await this.setTrackedUserDevices(own.user, own.devices);
  }

  private async verifyOwn(device: MxDeviceInfo): Promise<void> {
    if (device.verified === DeviceVerification.Blocked) return;
    device.verified = (await isVouchedFor(device, this.account.user, this.publicSigningKey))
      ? DeviceVerification.Verified
      : DeviceVerification.Unverified;
  }

  private async refreshMembers(): Promise<void> {
    const reload = async (chat: TrackedChatRecord) => {
      try {
        const users = await this.getUsersInChatWithWhomeToShare(chat.chatId, includesPending(chat));
        this.state.setTrackedChat({ ...chat, users });
      } catch (error) {
        console.warn(
          '[warn] DeviceTrackerService.getUsersInChatWithWhomeToShare failed to load users with whome to share',
          error,
        );
        this.state.removeTrackedChat(chat.chatMxId);
      }
    };
    await Promise.all([...this.state.chats.values()].map(reload));
    this.state.removeUsersWithoutChat();
  }

  /** Keys are fetched only for users whose list of device ids has gained one, and for own devices that may be signed by now. */
  private async refreshDevices(): Promise<void> {
    const tracked = [...this.state.users.values()];
    if (!tracked.length) return;
    const answer = await answerOf(this.security.queryDevices(tracked.map(({ user }) => user)));
    const idsByUser = new Map(answer.map(({ userId, devices }) => [userId.mxId, devices]));
    const grown: MxUserRef[] = [];
    for (const { user, devices } of tracked) {
      const ids = idsByUser.get(user.mxId);
      if (!ids) {
        console.warn(
          `[WARN] DeviceTrackerService.refresh user "${user.mxId}" wasn't in the server response for "/security/query_devices".`,
        );
        continue;
      }
      const kept = devices.filter(({ deviceId }) => ids.includes(deviceId));
      const isOwn = user.mxId === this.account.user.mxId;
      if (kept.length < ids.length || (isOwn && kept.some((device) => !device.isVerified())))
        grown.push(user);
      else if (kept.length < devices.length) this.state.setTrackedUser(user, kept);
    }
    await this.lookUp(grown, true);
  }

  private async onDevicesChanged(records: readonly Json[]): Promise<void> {
    const { user: self } = this.account;
    const names = new Set(records.map((record) => record?.mx_user_id));
    for (const mxId of names) if (mxId !== self.mxId) this.state.removeTrackedUser(mxId);
    // The other device may hold keys that messages wait for.
    if (names.has(self.mxId)) await this.lookUp([self], true);
  }

  private async onMembersChanged(roomId: string): Promise<void> {
    this.state.removeTrackedChat(roomId);
    this.membersChanged$.next(roomId);
  }
}

/** Where new members can read what was written before, the invited get the keys of what is written until they accept. */
const includesPending = ({ chatCryptoProps }: Pick<TrackedChatRecord, 'chatCryptoProps'>): boolean =>
  [ChatHistorySharingTypes.PendingMembers, ChatHistorySharingTypes.All].some(
    (policy) => policy === chatCryptoProps?.shareHistory,
  );

const uniqueUsers = (users: readonly MxUserRef[]): MxUserRef[] => [
  ...new Map(users.filter(({ mxId }) => mxId).map(({ id, mxId }) => [mxId, { id, mxId }])).values(),
];
