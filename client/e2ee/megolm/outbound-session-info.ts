import type { MxUserRef, UserDevice } from '../model/devices';
import { DefaultMap } from '../model/json-key-map';

/** How an outbound session has been used and who holds it; decides when it must be replaced. */
export class MxOutboundSessionInfo {
  useCount = 0;
  /** By user, then by device id. */
  readonly sharedWithDevices = new DefaultMap<
    MxUserRef,
    Map<string, { deviceKey: string; messageIndex: number }>
  >(() => new Map());
  /** Devices that have the key, or will get it as soon as they can be reached. */
  private readonly meantFor = new Set<string>();

  constructor(
    readonly sessionId: string,
    readonly sharedHistory: boolean,
    readonly creationTime = Date.now(),
  ) {}

  needsRotation(maxMessages: number, maxAgeMs: number): boolean {
    return this.useCount >= maxMessages || Date.now() - this.creationTime >= maxAgeMs;
  }

  markMeantFor(device: UserDevice): void {
    this.meantFor.add(deviceIdentity(device));
  }

  markSharedWithDevice(device: UserDevice, messageIndex: number): void {
    const { userId, deviceInfo } = device;
    this.markMeantFor(device);
    this.sharedWithDevices
      .getOrCreate(userId)
      .set(deviceInfo.deviceId, { deviceKey: deviceInfo.getIdentityKey()!, messageIndex });
  }

  /** False as well when the device has other keys by now. */
  isSharedWith({ userId, deviceInfo }: UserDevice): boolean {
    const shared = this.sharedWithDevices.get(userId)?.get(deviceInfo.deviceId);
    return !!shared && shared.deviceKey === deviceInfo.getIdentityKey();
  }

  /** A device that holds the key has left the chat. */
  sharedWithTooManyDevices(devicesInChat: readonly UserDevice[]): boolean {
    const present = new Set(devicesInChat.map(deviceIdentity));
    return [...this.meantFor].some((identity) => !present.has(identity));
  }

  /** A device of another member lacks the key. The user's own devices join a running session. */
  notSharedWithAllDevices(devicesInChat: readonly UserDevice[], ownMxId: string): boolean {
    return devicesInChat.some((device) => device.userId.mxId !== ownMxId && !this.isSharedWith(device));
  }
}

export const deviceIdentity = ({ userId, deviceInfo }: UserDevice): string =>
  JSON.stringify([userId.mxId, deviceInfo.deviceId, deviceInfo.getIdentityKey()]);
