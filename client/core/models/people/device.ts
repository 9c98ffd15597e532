import type { DeviceJson } from '@base/protocol/people';
import { flag, integerOrZero, modelOf, text } from '../reading';

/** One login device of a user. */
export class Device extends modelOf<DeviceJson>()({
  id: integerOrZero,
  userId: integerOrZero,
  /** made by the client */
  deviceId: text,
  mxDeviceId: text,
  encryption: flag,
  appName: text,
  connected: flag,
  ipAddress: text,
  /** unix seconds, as is `lastRequest` */
  lastLogin: integerOrZero,
  lastRequest: integerOrZero,
  lease: integerOrZero,
  socketId: text,
  keyTransferSupport: flag,
  callable: flag,
}) {}
