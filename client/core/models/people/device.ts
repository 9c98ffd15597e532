import type { DeviceJson } from '@base/protocol/people';
import { flag, integerOr, text, type Loose } from '../reading';

/** One login device of a user. */
export class Device {
  id = 0;
  userId = 0;
  /** made by the client */
  deviceId = '';
  mxDeviceId = '';
  encryption = false;
  appName = '';
  connected = false;
  ipAddress = '';
  /** unix seconds, as is `lastRequest` */
  lastLogin = 0;
  lastRequest = 0;
  lease = 0;
  socketId = '';
  keyTransferSupport = false;
  callable = false;

  deserialize(json: Loose<DeviceJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.userId = integerOr(json.user_id, 0);
    this.deviceId = text(json.device_id);
    this.mxDeviceId = text(json.mx_device_id);
    this.encryption = flag(json.encryption);
    this.appName = text(json.app_name);
    this.connected = flag(json.connected);
    this.ipAddress = text(json.ip_address);
    this.lastLogin = integerOr(json.last_login, 0);
    this.lastRequest = integerOr(json.last_request, 0);
    this.lease = integerOr(json.lease, 0);
    this.socketId = text(json.socket_id);
    this.keyTransferSupport = flag(json.key_transfer_support);
    this.callable = flag(json.callable);
    return this;
  }
}
