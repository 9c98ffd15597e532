/*
 * Turns requests about device keys and device messages into server calls, and reads the answers
 * into typed records. Each request sends its fields through the inherited `call` together with a
 * reader for the payload. Device keys take one more step: every device in the answer must pass a
 * format check and a check of its own signature, or it is dropped from the list. Errors from the
 * server travel as ApiError values in the stream, so subscribers have to tell them from results.
 */
import { inject } from '@angular/core';
import { type Json, integer, listOfValues, text } from '@core/models/reading';
import { type ApiError, required } from '@core/request/api-error';
import { json, RetryStrategy } from '@core/request/base-api.service';
import { type Observable, concatMap, of } from 'rxjs';
import { DeviceEncryption } from './device-encryption';
import { KeyApiService, succeeded } from './key-api.service';
import { type D2DMessage, type MxDeviceKeys, MxKeyUploadType, type MxUser } from './key-records';

const D2D_TIMEOUT = 10_000;
/** The server sends at most this many messages at once. */
const D2D_PAGE = 100;

export interface UserDeviceKeys {
  userId: MxUser;
  devices: MxDeviceKeys[];
}

/** The server's paths for the keys of devices and for the messages between them. */
export abstract class DeviceKeyApi extends KeyApiService {
  private readonly devices = inject(DeviceEncryption);

  uploadMxKeys(
    keys: object,
    type: MxKeyUploadType,
    fingerprintKeySignature?: string,
  ): Observable<true | ApiError> {
    // This throws at the call itself, before there is an Observable, so an error handler in the
    // stream does not see it. Other key types may come without the signature, which is then sent
    // as undefined.
    if (type === MxKeyUploadType.Device && !fingerprintKeySignature) {
      const rule = `fingerprintKeySignature is required if type "${type}"`;
      throw new Error(`[ERROR] SecurityService.uploadMxKeys ${rule}`);
    }
    const fields = {
      mx_device_id: this.session.mxDeviceId,
      type,
      keys: json(keys),
      fingerprint_key_signature: fingerprintKeySignature,
    };
    return this.call('/security/upload_keys', fields, succeeded);
  }

  /**
   * The count is required, while a missing fallback flag simply reads as false.
   */
  getMxUnclaimedOTKeyCount(): Observable<
    { unclaimedOTKeyCount: number; fallbackKeyUsed: boolean } | ApiError
  > {
    return this.call('/security/get_unclaimed_onetime_key_count', {}, (payload: Json) => ({
      unclaimedOTKeyCount: required(integer(payload.unclaimed_onetime_key_count)),
      fallbackKeyUsed: !!payload.fallback_key_used,
    }));
  }

  /** Only devices that prove to hold their own keys. An empty list of device ids asks for all devices. */
  queryDeviceKeys(
    wanted: readonly (readonly [MxUser, readonly string[]])[],
  ): Observable<UserDeviceKeys[] | ApiError> {
    // Empty values become undefined instead of being sent as 0, an empty text or an empty list. A
    // user with id 5, no mxId and no device ids is thus asked for by `user_id` 5 alone.
    const query = wanted.map(([user, deviceIds]) => ({
      user_id: user.id || undefined,
      mx_user_id: user.mxId || undefined,
      mx_device_ids: deviceIds.length ? deviceIds : undefined,
    }));
    const read = ({ device_keys }: Json) => required<Json[]>(device_keys);
    // The devices are checked asynchronously after the answer has been read, and an ApiError
    // passes through unchanged. The order of users stays that of the answer, because Promise.all
    // keeps it.
    return this.call('/security/query_device_keys', { query: json(query) }, read).pipe(
      concatMap((answer) =>
        Array.isArray(answer) ? Promise.all(answer.map((entry) => this.checkDevices(entry))) : of(answer),
      ),
    );
  }

  /**
   * Users are asked for by numeric id alone; the mxId of the argument is not sent, but the result
   * carries the one from the server.
   */
  queryDevices(users: readonly MxUser[]): Observable<{ userId: MxUser; devices: string[] }[] | ApiError> {
    return this.call(
      '/security/query_devices',
      { user_ids: json(users.map(({ id }) => id)) },
      ({ devices }) =>
        required<Json[]>(devices).map((entry) => ({
          userId: { id: integer(entry.user_id), mxId: entry.mx_user_id },
          devices: listOfValues<string>(entry.mx_device_ids),
        })),
    );
  }

  claimOneTimeKeys(
    wanted: readonly (readonly [number, readonly string[]])[],
  ): Observable<{ userId: number; OTKeys: { mxDeviceId: string; key: Json }[] }[] | ApiError> {
    // Unlike in queryDeviceKeys, an empty list of device ids is passed on as it is.
    const query = wanted.map(([user_id, mx_device_ids]) => ({ user_id, mx_device_ids }));
    return this.call('/security/claim_onetime_keys', { query: json(query) }, ({ onetime_keys }) =>
      required<Json[]>(onetime_keys).map((entry) => ({
        userId: entry.user_id,
        OTKeys: listOfValues<Json>(entry.onetime_keys).map(({ mx_device_id, signed_olm_key_object }) => ({
          mxDeviceId: mx_device_id,
          key: signed_olm_key_object,
        })),
      })),
    );
  }

  /** Yields the messages that the server refused. */
  sendDeviceToDeviceMessages(
    contents: ReadonlyMap<MxUser, ReadonlyMap<string, readonly object[]>>,
    type: string,
  ): Observable<Json[] | ApiError> {
    // Flattens user, device and payload into one list with an entry per payload. One user with two
    // devices, holding two payloads and one, gives three entries, each with its own address. A
    // device with an empty list contributes nothing.
    const messages = [...contents].flatMap(([user, devices]) =>
      [...devices].flatMap(([mx_device_id, payloads]) =>
        payloads.map((content) => ({
          user_id: user.id,
          mx_user_id: user.mxId,
          mx_device_id,
          payload: { content, type },
        })),
      ),
    );
    // The refused messages are read only after `succeeded` has accepted the payload, so an empty
    // list means that none were reported as refused.
    const read = (payload: Json) => succeeded(payload) && listOfValues<Json>(payload.invalid);
    return this.call('/security/send_device_to_device_messages', { messages: json(messages) }, read, {
      timeout: D2D_TIMEOUT,
      retry: RetryStrategy.RetryOnly,
    });
  }

  /** `last` goes by what the server sent, not by what could be read of it. */
  listDeviceToDeviceMessages(
    lastRequestToken: string | null,
  ): Observable<{ requestToken: string; messages: D2DMessage[]; last: boolean } | ApiError> {
    const fields = { last_request_token: lastRequestToken };
    return this.call('/security/list_device_to_device_messages', fields, (payload: Json) => {
      // Incomplete messages are filtered out of the result but still count for `last`. If 100
      // arrive and 3 lack a sender, the caller gets 97 and `last` is false, so it asks again; 99
      // sent would end the listing.
      const sent = required<Json[]>(payload.device_to_device_messages);
      return {
        requestToken: text(payload.request_token),
        messages: sent
          .filter(({ id, type, sender, content }) => id && type && sender && content)
          .map(({ id, type, sender, content }) => ({ id: integer(id) ?? 0, type, sender, content })),
        last: sent.length < D2D_PAGE,
      };
    });
  }

  private async checkDevices(entry: Json): Promise<UserDeviceKeys> {
    const userId: MxUser = { id: integer(entry.user_id), mxId: entry.mx_user_id };
    const valid = listOfValues<Json>(entry.devices).filter((device) =>
      this.devices.isValidDeviceKeys(device),
    );
    // Differing user ids only cause a warning. The devices stay in the list and are still checked
    // one by one against the mx user id of the entry.
    if (new Set(valid.map((device) => device.user_id)).size > 1) {
      console.warn(
        `[WARN] SecurityService.queryDeviceKeys found multiple 'user_id's in device_keys for user ${entry.user_id}`,
      );
    }
    // checkDevice turns its failures into null, so one broken device cannot reject the whole
    // batch.
    const checked = await Promise.all(valid.map((device) => this.checkDevice(device, entry)));
    return { userId, devices: checked.filter((device) => device !== null) };
  }

  /**
   * Yields the device if its signature holds under the key it names for itself, otherwise null.
   * The signature is checked against the user of the entry, not against the `user_id` inside the
   * device's own record.
   */
  private async checkDevice(device: MxDeviceKeys, entry: Json): Promise<MxDeviceKeys | null> {
    const name = `${entry.mx_user_id}:${device.device_id}`;
    try {
      const key = device.keys[`ed25519:${device.device_id}`];
      if (await this.devices.verifySignature(device, entry.mx_user_id, device.device_id, key)) {
        // Signatures come in a list beside the devices and are matched by device id. Exactly one
        // match counts: with none, or with two for the same device, it is unclear which applies,
        // and `tl_signature` is null.
        const own = listOfValues<Json>(entry.signatures).filter(
          ({ mx_device_id }) => mx_device_id === device.device_id,
        );
        // Replaces whatever `unsigned` the answer contained. The signature is handed on as sent;
        // only the device's own signature has been verified at this point.
        return { ...device, unsigned: { tl_signature: own.length === 1 ? own[0].key_signature : null } };
      }
      console.warn(
        `[WARN] SecurityService.queryDeviceKeys device key of device ${name} have invalid signature.`,
      );
    } catch (error) {
      console.error(
        `[ERROR] SecurityService.queryDeviceKeys an error occured while parsing device keys ${name}`,
        error,
      );
    }
    return null;
  }
}
