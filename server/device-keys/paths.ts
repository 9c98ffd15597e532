/*
 * Lets devices publish their encryption keys, and lets colleagues look these up, claim one-time
 * keys and send messages from device to device. A device has to upload its 'device' keys first:
 * that creates the record which later uploads extend and the other device paths read. Lookups of
 * other people's devices go through devicesOf, which yields nothing for those who are not
 * colleagues. Messages are both stored and pushed, so a device that was away can fetch them later.
 * The backup of session keys stands apart and is filed under the caller's own id.
 */
import type {
  DeviceKeysJson,
  DeviceListJson,
  DeviceMessageJson,
  OneTimeKeysJson,
  SessionKeyJson,
} from '../../client/base/protocol/keys';
import {
  json,
  jsonIntegers,
  jsonRecord,
  jsonRecords,
  jsonTexts,
  oneOf,
  optional,
  shortText,
  text,
} from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { areColleagues } from '../company/tables';
import { deviceRecordView, ownMxDevice, removeMxDevices, tellDeviceChange } from './devices';
import type { MxDeviceRecord, SessionKeyRecord } from './tables';

/**
 * The most messages one answer carries; the rest follow when the device asks again with the new
 * token.
 */
const PAGE = 100;
/** Every colleague is told the keys of a new device. */
const MAX_DEVICE_LENGTH = 10_000;

path(
  '/security/upload_keys',
  {
    mx_device_id: shortText,
    type: oneOf('device', 'onetime', 'fallback'),
    keys: jsonRecord,
    fingerprint_key_signature: optional(text),
  },
  (call, { mx_device_id, type, keys, fingerprint_key_signature }) => {
    const { state, user, device } = call;
    // The user id is part of the key, so two users may each have a device called "NEW".
    const id = `${user.id}/${mx_device_id}`;
    const listed = state.mxDevices.get(id);
    // This comes before the split by type, so one-time and fallback keys cannot slip in under
    // another session's name either.
    if (listed && listed.device_id !== device.device_id)
      refuse('no_permission', 'This is the name of another device');
    if (type === 'device') {
      const signature =
        fingerprint_key_signature || refuse('missing_values', 'The owner must sign their device');
      // Counted in characters of the JSON text plus the signature; exactly 10,000 still passes.
      if (JSON.stringify(keys).length + signature.length > MAX_DEVICE_LENGTH)
        refuse('data_too_large', 'These are more than the keys of a device');
      // A device that starts anew under another name no longer reads what is sent to the old one.
      if (!listed) removeMxDevices(call, user.id, device.device_id);
      // The session remembers its current name as well, beside the record in mxDevices.
      state.devices.update(device, { mx_device_id });
      // Uploading the device keys again under the same name also starts with no one-time and no
      // fallback key, so those have to be uploaded afterwards. Waiting messages stay in that case,
      // because removeMxDevices was not called.
      const record = state.mxDevices.put({
        id,
        user_id: user.id,
        device_id: device.device_id,
        mx_device_id,
        keys: JSON.stringify(keys),
        signature,
        onetime_keys: {},
        fallback_key: null,
        fallback_key_used: false,
      });
      tellDeviceChange(call, 'new_mx_device', user.id, [deviceRecordView(state, record)]);
      return { success: true };
    }
    // Without the device's own record there is nothing to attach these keys to.
    const record = listed ?? refuse('device_not_found', 'The keys of the device itself come first');
    // New one-time keys join those still unclaimed, and one with a known name replaces the old
    // value. A new fallback key replaces the former one and counts as unused again.
    if (type === 'onetime')
      state.mxDevices.update(record, { onetime_keys: { ...record.onetime_keys, ...keys } });
    else state.mxDevices.update(record, { fallback_key: keys, fallback_key_used: false });
    return { success: true };
  },
);

// A device that has published nothing gets 0 and false instead of a refusal.
path('/security/get_unclaimed_onetime_key_count', {}, (call) => {
  const own = ownMxDevice(call);
  return {
    unclaimed_onetime_key_count: Object.keys(own?.onetime_keys ?? {}).length,
    fallback_key_used: own?.fallback_key_used ?? false,
  };
});

path('/security/query_device_keys', { query: jsonRecords }, (call, { query }) => ({
  device_keys: query.flatMap(({ user_id, mx_user_id, mx_device_ids }): DeviceKeysJson | [] => {
    const { state } = call;
    // Either kind of id will do; the numeric one is tried first.
    const user =
      state.users.get(user_id as number) ?? state.users.find((other) => other.mx_user_id === mx_user_id);
    // An unknown user drops out of the answer, while one who is no colleague stays in it with
    // empty lists.
    if (!user) return [];
    const devices = devicesOf(call, user.id, mx_device_ids as string[] | undefined);
    return {
      user_id: user.id,
      mx_user_id: user.mx_user_id,
      devices: devices.map(({ keys }) => JSON.parse(keys) as unknown),
      signatures: devices.map(({ mx_device_id, signature }) => ({ mx_device_id, key_signature: signature })),
    };
  }),
}));

// Unknown ids are left out. No names are passed to devicesOf, so a colleague's whole list comes
// back.
path('/security/query_devices', { user_ids: jsonIntegers }, (call, { user_ids }) => ({
  devices: user_ids
    .flatMap((id) => call.state.users.get(id) ?? [])
    .map((user): DeviceListJson => ({
      user_id: user.id,
      mx_user_id: user.mx_user_id,
      mx_device_ids: devicesOf(call, user.id).map(({ mx_device_id }) => mx_device_id),
    })),
}));

path('/security/claim_onetime_keys', { query: jsonRecords }, (call, { query }) => ({
  onetime_keys: query.map(({ user_id, mx_device_ids }): OneTimeKeysJson => ({
    user_id,
    onetime_keys: devicesOf(call, user_id as number, mx_device_ids as string[]).flatMap((device) => {
      // Claiming changes the record, so asking twice uses up two keys. A device with neither a
      // one-time nor a fallback key is left out.
      const key = claimKey(call, device);
      return key ? { mx_device_id: device.mx_device_id, signed_olm_key_object: key } : [];
    }),
  })),
}));

path('/security/send_device_to_device_messages', { messages: jsonRecords }, (call, { messages }) => {
  const { state, push, user } = call;
  // The filter does the sending as it goes: true marks a message as invalid, false means it was
  // stored and pushed. One bad message does not hold up the others, and success stays true.
  const invalid = messages.filter(({ user_id, mx_device_id, payload }) => {
    // A missing name still makes a list of one, which matches no device; an empty list would have
    // matched them all.
    const [device] = devicesOf(call, user_id as number, [mx_device_id as string]);
    const { type, content } = (payload ?? {}) as { type?: string; content?: unknown };
    // An empty object passes as content, but null, 0 or an empty text does not.
    if (!device || typeof type !== 'string' || !content) return true;
    const receiver = { user_id: device.user_id, mx_device_id: device.mx_device_id };
    const message = state.deviceMessages.add({ ...receiver, sender: user.mx_user_id, type, content });
    // The push carries the stored id, the same one that the list path later uses as its token.
    push.notifyDevice(device.device_id, 'device_to_device_message', {
      id: message.id,
      sender: user.mx_user_id,
      type,
      content,
    });
    return false;
  });
  return { success: true, invalid };
});

path(
  '/security/list_device_to_device_messages',
  { last_request_token: optional(text) },
  (call, { last_request_token }) => {
    const { state, user } = call;
    const own = ownMxDevice(call);
    // No token, or one that is no number, counts as 0: nothing is confirmed and the list starts at
    // the beginning.
    const last = Number(last_request_token) || 0;
    const waiting = own ? state.deviceMessagesByDevice.get(`${user.id}/${own.mx_device_id}`) : [];
    // With the token the device confirms that it has everything up to there.
    for (const { id } of waiting) if (id <= last) state.deviceMessages.delete(id);
    // With messages 1 to 150 waiting in order, the first call returns 1 to 100 and the token
    // "100". The next call, with that token, deletes those and returns 101 to 150.
    const page = waiting.filter(({ id }) => id > last).slice(0, PAGE);
    // When nothing is left the token stays where it was, so the device can go on using it.
    return {
      request_token: String(page.at(-1)?.id ?? last),
      device_to_device_messages: page.map(({ id, sender, type, content }): DeviceMessageJson => ({
        id,
        sender,
        type,
        content,
      })),
    };
  },
);

/**
 * The id and the owner are not taken from the client; the path derives them from the caller.
 */
type SentSessionKey = Omit<SessionKeyRecord, 'id' | 'user_id'>;
const sessionKeys = json<SentSessionKey[]>(
  'a JSON list of session keys',
  (value): value is SentSessionKey[] => {
    const names = ['chat_mx_id', 'session_id', 'ciphertext', 'iv', 'signature'] as const;
    // One faulty key fails the whole list. For a null entry the integer test is already false, so
    // key[name] is never read on it.
    return (
      Array.isArray(value) &&
      (value as SentSessionKey[]).every(
        (key) =>
          Number.isInteger(key?.first_message_index) && names.every((name) => typeof key[name] === 'string'),
      )
    );
  },
);

path('/security/store_session_keys', { keys: sessionKeys }, ({ state, user }, { keys }) => {
  for (const key of keys) {
    const id = `${user.id}/${key.chat_mx_id}/${key.session_id}`;
    // A lower first index opens more: with 5 stored, a key from 8 is skipped, and one from 3 or
    // again from 5 takes its place.
    const former = state.sessionKeys.get(id);
    // The key that opens more of the session's messages stays.
    if (former && former.first_message_index < key.first_message_index) continue;
    // Picked by name, so that extra fields in the sent JSON are not stored.
    const { chat_mx_id, session_id, first_message_index, ciphertext, iv, signature } = key;
    state.sessionKeys.put({
      id,
      user_id: user.id,
      chat_mx_id,
      session_id,
      first_message_index,
      ciphertext,
      iv,
      signature,
    });
  }
  return { success: true };
});

// Looks only under the caller's own id. Sessions without a backup are missing from the answer, so
// it can be shorter than the request.
path(
  '/security/get_session_keys',
  { chat_mx_id: text, session_ids: jsonTexts },
  ({ state, user }, { chat_mx_id, session_ids }) => ({
    session_keys: session_ids
      .flatMap((session) => state.sessionKeys.get(`${user.id}/${chat_mx_id}/${session}`) ?? [])
      .map(({ id: _id, user_id: _owner, ...key }): SessionKeyJson => key),
  }),
);

/** A colleague's devices, all or the named ones. */
function devicesOf(
  { state, user }: Call,
  userId: number,
  names?: readonly string[],
): Readonly<MxDeviceRecord>[] {
  // The answer is the same as for a colleague without devices, so callers need no separate case.
  if (!areColleagues(state, user.id, userId)) return [];
  // An empty list of names counts as none given and selects every device.
  return state.mxDevicesByUser
    .get(userId)
    .filter(({ mx_device_id }) => !names?.length || names.includes(mx_device_id));
}

/** Gives out a key that nobody else gets; the fallback key serves when all are gone. */
function claimKey({ state, push }: Call, device: Readonly<MxDeviceRecord>): Record<string, unknown> | null {
  // Names such as "signed_curve25519:1" keep the order in which they were added, so the first is
  // the oldest.
  const [name, ...left] = Object.keys(device.onetime_keys);
  if (!name) {
    // The fallback key is not removed: later claims get the same one until the device uploads
    // another.
    state.mxDevices.update(device, { fallback_key_used: true });
    return device.fallback_key;
  }
  // The record is rebuilt without the claimed key before anything is returned, so the next claim
  // finds a different one.
  const { [name]: key, ...onetime_keys } = device.onetime_keys;
  state.mxDevices.update(device, { onetime_keys });
  // Of three keys, one is claimed and the device hears 2, so it can tell when to upload more.
  push.notifyDevice(device.device_id, 'one_time_key_claimed', { newOneTimeKeyCount: left.length });
  return { [name]: key };
}
