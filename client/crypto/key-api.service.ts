/*
 * Maps key requests to server calls: each method names a path, the fields to send and a reader
 * that shapes the payload, and yields a typed value or an ApiError. Errors are thus values in the
 * stream, which callers must tell apart from results; only a broken argument rule throws at the
 * call itself. Device keys take a longer way, since queryDeviceKeys passes each user's answer
 * through checkDevices and checkDevice before anyone sees it.
 */
import type {
  DeviceKeysJson,
  DeviceListJson,
  DeviceMessageJson,
  OneTimeKeysJson,
  PublicKeyJson,
} from '@base/protocol/keys';
import { Injectable, inject } from '@angular/core';
import { type KeyPairEntry, type MasterKeyEntry, privateKeyField } from '@base/crypto/user-keys';
import { type Json, type Loose, integer, listOf, listOfValues, text } from '@core/models/reading';
import { type KeyFormat, RSAKeyModel, type RSAKeyType } from '@core/models/keys/rsa-key';
import { ApiError, required } from '@core/request/api-error';
import { BaseApiService, json, RetryStrategy } from '@core/request/base-api.service';
import { type Observable, concatMap, of } from 'rxjs';
import { DeviceEncryption } from './device-encryption';
import {
  type D2DMessage,
  type KeyBackupRecord,
  MissingKey,
  type MissingKeys,
  type MxDeviceKeys,
  MxKeyUploadType,
  type MxUser,
  type PersonalAccessKey,
  type UserPublicKey,
} from './key-records';

/**
 * The template types turn both key types into their plain string values, so a caller can write
 * 'signing' or 'pem'.
 */
type KeyTypeName = `${RSAKeyType}`;
type KeyFormatName = `${KeyFormat}`;

const D2D_TIMEOUT = 10_000;
/** The server sends at most this many messages at once. */
const D2D_PAGE = 100;

/**
 * A user stays listed even if none of their devices passed the checks; `devices` is then empty.
 */
export interface UserDeviceKeys {
  userId: MxUser;
  devices: MxDeviceKeys[];
}

/** Yields true for an answer that says so, and makes every other one an `ApiError`. */
export function succeeded(payload: Json): true {
  // A missing payload fails too, thanks to `?.`. The literal `true` lets this serve directly as a
  // reader.
  if (!payload?.success) throw new ApiError();
  return true;
}

/**
 * The server's paths for the keys of users, chats, files and devices, and for the messages between devices. What needs a
 * key to ask is in `SecurityService`.
 */
@Injectable({ providedIn: 'root' })
export class KeyApiService extends BaseApiService {
  private readonly devices = inject(DeviceEncryption);

  /** The account password's bcrypt hash. Who signs in by another way may have none. */
  getPassword(): Observable<string | ApiError> {
    return this.call('/security/get_password', {}, ({ password }) => text(password));
  }

  /** Null only when the server says that there is no such key. */
  getPrivateKey(type: KeyTypeName, format: KeyFormatName): Observable<RSAKeyModel | null | ApiError> {
    // Thrown at the call, before there is an Observable, so error handling in a pipe does not see
    // it. KeyMaker asks for 'encryption' as 'pem' and for 'signing' as 'jwk'.
    if (type === 'signing' && format === 'pem') {
      throw new Error('[ERROR] SecurtiyService.getPrivateKey Signing Key is only stored as JWK.');
    }
    // With emptyPayload the reader has to cope with no payload, hence `?.`; readers of ordinary
    // calls mostly destructure it straight away.
    const read = (payload: Json) => new RSAKeyModel().deserialize(payload?.keys);
    return this.call('/security/get_private_key', { format, type }, read, { emptyPayload: true });
  }

  /**
   * The private key field is derived from the whole entry, the others are copied. The reader
   * ignores the payload, so an answer that is no error counts as stored.
   */
  storeKeyPair(entry: KeyPairEntry): Observable<true | ApiError> {
    const { publicKey, type, format, signature } = entry;
    const fields = {
      private_key: privateKeyField(entry),
      public_key: publicKey,
      type,
      format,
      signature,
    };
    return this.call('/security/store_key_pair', fields, () => true as const, { emptyPayload: true });
  }

  /** The server forgets all keys of the user. */
  resetEncryption(): Observable<true | ApiError> {
    // KeyMaker.generateKeys keeps the new key set on the device before it calls this, so an upload
    // cut short after the reset can be finished at the next start. Keep that order.
    return this.call('/security/reset_encryption', {}, () => true as const, { emptyPayload: true });
  }

  /** False when another device of the user is making keys. */
  lockKeyGeneration(): Observable<boolean | ApiError> {
    // An ApiError is truthy, so callers have to compare with `true`, as KeyMaker does.
    return this.call('/security/lock_key_generation', {}, ({ lock_created }) => !!lock_created);
  }

  /**
   * The type is checked again on what came back: with the default 'encryption', a signing key in
   * the answer is dropped. Only 'all' lets both kinds through, and the caller then tells them
   * apart by `type`.
   */
  getPublicKeys(
    userIds: readonly number[],
    type: KeyTypeName | 'all' = 'encryption',
  ): Observable<UserPublicKey[] | ApiError> {
    return this.call('/security/get_public_keys', { user_ids: json(userIds), type }, ({ public_keys }) =>
      listOfValues<Loose<PublicKeyJson>>(public_keys)
        .map(readPublicKey)
        .filter((key) => type === 'all' || key.type === type),
    );
  }

  storeMasterEncryptionKey(ciphertext: string, signature: string): Observable<true | ApiError> {
    return this.call('/security/store_master_encryption_key', { ciphertext, signature }, succeeded);
  }

  /**
   * The `?? {}` lets an answer without a master key be destructured. No ciphertext, or an empty
   * one, gives null rather than an entry that cannot be opened.
   */
  getMasterEncryptionKey(): Observable<MasterKeyEntry | null | ApiError> {
    const read = (payload: Json): MasterKeyEntry | null => {
      const { ciphertext, signature } = payload?.master_encryption_key ?? {};
      return ciphertext ? { ciphertext, signature: text(signature) } : null;
    };
    return this.call('/security/get_master_encryption_key', {}, read, { emptyPayload: true });
  }

  /**
   * The records go out as given, so the caller must have encrypted their session data under the
   * master key beforehand.
   */
  storeSessionKeys(keys: readonly KeyBackupRecord[]): Observable<true | ApiError> {
    return this.call('/security/store_session_keys', { keys: json(keys) }, succeeded);
  }

  getSessionKeys(chatMxId: string, sessionIds: readonly string[]): Observable<KeyBackupRecord[] | ApiError> {
    // Nothing to ask for: answers at once with an empty list and sends no request.
    if (!sessionIds.length) return of([]);
    const fields = { chat_mx_id: chatMxId, session_ids: json(sessionIds) };
    // Fields pass as sent, except that an index which integer reads as null becomes 0.
    return this.call('/security/get_session_keys', fields, ({ session_keys }) =>
      required<KeyBackupRecord[]>(session_keys).map((key) => ({
        ...key,
        first_message_index: integer(key.first_message_index) ?? 0,
      })),
    );
  }

  /** The chats whose key one member lacks, or every member who lacks one. */
  getMissingKeys(userId?: number): Observable<MissingKeys | ApiError> {
    // Without a userId the field is undefined, which is the question about every member. Missing
    // content is passed to listOf as undefined for both lists.
    return this.call('/security/get_missing_keys', { user_id: userId }, ({ content }) => ({
      channels: listOf(MissingKey, content?.channels),
      conversations: listOf(MissingKey, content?.conversations),
    }));
  }

  /** Replaces the user's own copies of chat keys; each map goes from chat id to copy. */
  setPersonalAccessKeys(
    channelKeys?: ReadonlyMap<number, PersonalAccessKey> | null,
    conversationKeys?: ReadonlyMap<number, PersonalAccessKey> | null,
  ): Observable<true | ApiError> {
    // Splits the records by member into two objects of the same shape. A channel map of 7 to {
    // key: 'k', signature: 's' } gives channels { 7: 'k' } in `keys` and channels { 7: 's' } in
    // `signatures`, so each key and its signature share a chat id.
    const members = (name: keyof PersonalAccessKey) => {
      // A null or undefined map becomes an empty object, so both names are present in what is
      // sent.
      const pick = (keys: typeof channelKeys) =>
        Object.fromEntries([...(keys ?? [])].map(([id, copy]) => [id, copy[name]]));
      return json({ channels: pick(channelKeys), conversations: pick(conversationKeys) });
    };
    const fields = { keys: members('key'), signatures: members('signature') };
    return this.call('/security/set_personal_access_keys', fields, succeeded);
  }

  /** Asks the members of one chat for its key again. */
  resetKey(channelId: number | null, conversationId: number | null): Observable<true | ApiError> {
    // The types do not enforce that one id is set and the other null; the caller sees to that.
    const fields = { channel_id: channelId, conversation_id: conversationId };
    return this.call('/security/reset_content_key', fields, () => true as const, { emptyPayload: true });
  }

  /** Key and IV are hex: the file's key, wrapped under the key of the chat that may read it. */
  setFileAccessKey(
    fileId: number,
    target: string,
    targetId: number,
    key: string,
    iv: string,
  ): Observable<true | ApiError> {
    const fields = { file_id: fileId, target, target_id: targetId, key, iv };
    return this.call('/security/set_file_access_key', fields, succeeded);
  }

  uploadMxKeys(
    keys: object,
    type: MxKeyUploadType,
    fingerprintKeySignature?: string,
  ): Observable<true | ApiError> {
    // A device upload without a signature over its fingerprint key is refused before any request.
    // For one-time and fallback keys the field may stay undefined.
    if (type === MxKeyUploadType.Device && !fingerprintKeySignature) {
      const rule = `fingerprintKeySignature is required if type "${type}"`;
      throw new Error(`[ERROR] SecurityService.uploadMxKeys ${rule}`);
    }
    // The keys are filed under the device id of the current session, so this can only upload for
    // the device in use.
    const fields = {
      mx_device_id: this.session.mxDeviceId,
      type,
      keys: json(keys),
      fingerprint_key_signature: fingerprintKeySignature,
    };
    return this.call('/security/upload_keys', fields, succeeded);
  }

  getMxUnclaimedOTKeyCount(): Observable<
    { unclaimedOTKeyCount: number; fallbackKeyUsed: boolean } | ApiError
  > {
    // An unreadable count goes to `required` instead of defaulting to 0, which would look like a
    // used-up supply of keys. A missing fallback flag simply reads as false.
    return this.call('/security/get_unclaimed_onetime_key_count', {}, (payload: Json) => ({
      unclaimedOTKeyCount: required(integer(payload.unclaimed_onetime_key_count)),
      fallbackKeyUsed: !!payload.fallback_key_used,
    }));
  }

  /** Only devices that prove to hold their own keys. An empty list of device ids asks for all devices. */
  queryDeviceKeys(
    wanted: readonly (readonly [MxUser, readonly string[]])[],
  ): Observable<UserDeviceKeys[] | ApiError> {
    // Ids that are null, 0 or empty turn into undefined. User { id: 5, mxId: null } with no device
    // ids gives user_id 5 and leaves the other two undefined.
    const query = wanted.map(([user, deviceIds]) => ({
      user_id: user.id || undefined,
      mx_user_id: user.mxId || undefined,
      mx_device_ids: deviceIds.length ? deviceIds : undefined,
    }));
    const read = ({ device_keys }: Json) => required<Loose<DeviceKeysJson>[]>(device_keys);
    // Only an array is checked further; an ApiError passes on unchanged. Promise.all keeps the
    // users in the order of the answer.
    return this.call('/security/query_device_keys', { query: json(query) }, read).pipe(
      concatMap((answer) =>
        Array.isArray(answer) ? Promise.all(answer.map((entry) => this.checkDevices(entry))) : of(answer),
      ),
    );
  }

  /**
   * Asks by numeric id only, so `mxId` alone is not enough here. The `userId` objects in the
   * result are new ones: match them by their ids, not by identity with those passed in. Unlike
   * queryDeviceKeys, this yields bare device ids and no keys.
   */
  queryDevices(users: readonly MxUser[]): Observable<{ userId: MxUser; devices: string[] }[] | ApiError> {
    return this.call(
      '/security/query_devices',
      { user_ids: json(users.map(({ id }) => id)) },
      ({ devices }) =>
        required<Loose<DeviceListJson>[]>(devices).map((entry) => ({
          userId: { id: integer(entry.user_id), mxId: entry.mx_user_id },
          devices: listOfValues<string>(entry.mx_device_ids),
        })),
    );
  }

  /**
   * A one-time key is meant for a single Olm session, so claim only for sessions about to be
   * opened. The signed key object is handed on as sent, without the signature check that
   * queryDeviceKeys makes.
   */
  claimOneTimeKeys(
    wanted: readonly (readonly [number, readonly string[]])[],
  ): Observable<{ userId: number; OTKeys: { mxDeviceId: string; key: Json }[] }[] | ApiError> {
    const query = wanted.map(([user_id, mx_device_ids]) => ({ user_id, mx_device_ids }));
    return this.call('/security/claim_onetime_keys', { query: json(query) }, ({ onetime_keys }) =>
      required<Loose<OneTimeKeysJson>[]>(onetime_keys).map((entry) => ({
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
    // Flattens user, device and payload into one list: one user with two devices and three
    // payloads each gives six messages. All of them share `type`, and a device with no payloads
    // adds none.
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
    // succeeded either throws or returns true, so `&&` goes on to the list of refused messages. An
    // ordinary success can thus still carry refusals, which the caller has to look at.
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
    // Pass null to start without a token, then the requestToken of each answer, until `last` is
    // true.
    const fields = { last_request_token: lastRequestToken };
    return this.call('/security/list_device_to_device_messages', fields, (payload: Json) => {
      // Kept apart from the filtered list so that its length still tells how full the page was. Of
      // 100 sent with 3 unusable, 97 are returned and `last` is false; counting the 97 would end
      // the listing too early. A final page of exactly 100 costs one more request.
      const sent = required<Loose<DeviceMessageJson>[]>(payload.device_to_device_messages);
      // Messages without an id, type, sender or content are left out silently. An id that is
      // present but that integer reads as null becomes 0.
      return {
        requestToken: text(payload.request_token),
        messages: sent
          .filter(({ id, type, sender, content }) => id && type && sender && content)
          .map(({ id, type, sender, content }) => ({ id: integer(id) ?? 0, type, sender, content })),
        last: sent.length < D2D_PAGE,
      };
    });
  }

  /**
   * Shape comes first and signatures second, because checkDevice reads into `keys` and relies on
   * the device id being there.
   */
  private async checkDevices(entry: Loose<DeviceKeysJson>): Promise<UserDeviceKeys> {
    const userId: MxUser = { id: integer(entry.user_id), mxId: entry.mx_user_id };
    const valid = listOfValues<Json>(entry.devices).filter((device) =>
      this.devices.isValidDeviceKeys(device),
    );
    // More than one user id only causes a warning; the devices go on to the signature check, which
    // uses the user id of the entry.
    if (new Set(valid.map((device) => device.user_id)).size > 1) {
      console.warn(
        `[WARN] SecurityService.queryDeviceKeys found multiple 'user_id's in device_keys for user ${entry.user_id}`,
      );
    }
    // checkDevice turns its failures into null, so one bad device does not cost the user the
    // others.
    const checked = await Promise.all(valid.map((device) => this.checkDevice(device, entry)));
    return { userId, devices: checked.filter((device) => device !== null) };
  }

  /**
   * Checks a device's signature with the key the device itself supplies. That proves possession of
   * the key, not that the user approved the device; for that question the result carries
   * tl_signature, which is not verified here.
   */
  private async checkDevice(
    device: MxDeviceKeys,
    entry: Loose<DeviceKeysJson>,
  ): Promise<MxDeviceKeys | null> {
    const name = `${entry.mx_user_id}:${device.device_id}`;
    try {
      // Key names join algorithm and device id, so device ABC has its key under "ed25519:ABC".
      const key = device.keys[`ed25519:${device.device_id}`];
      if (await this.devices.verifySignature(device, entry.mx_user_id, device.device_id, key)) {
        // The signatures stand beside the devices in the answer and are matched by device id.
        // Exactly one match is used; none, or two and more, gives null, so no choice is made
        // between rival signatures.
        const own = listOfValues<Json>(entry.signatures).filter(
          ({ mx_device_id }) => mx_device_id === device.device_id,
        );
        // Written after the spread, so any `unsigned` that came with the device is replaced and
        // tl_signature can only stem from the entry.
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
    // Reached both after an invalid signature and after an exception; checkDevices filters the
    // null out.
    return null;
  }
}

/**
 * An unreadable user id becomes 0, so the record stays in the list but fits no real user.
 */
function readPublicKey(sent: Loose<PublicKeyJson>): UserPublicKey {
  const key: UserPublicKey = {
    userId: integer(sent.user_id) ?? 0,
    format: text(sent.format),
    type: sent.type,
    publicKey: text(sent.public_key),
  };
  // The type decides which signature is read, since different parties make them: the server for
  // signing keys, the user for encryption keys. Any type other than 'signing' takes the second
  // branch.
  return sent.type === 'signing'
    ? { ...key, publicKeyCASignature: text(sent.public_key_ca_signature) }
    : { ...key, publicKeySignature: text(sent.public_key_signature) };
}
