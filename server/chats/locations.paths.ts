/*
 * Reads places out of message forms, lists those shared in a chat, and lets senders move or end
 * their live ones. Both changes pass requireOwnLive, which checks the sender, and end in
 * changeLive, which stores the new location and tells the chat's readers. Whether a live location
 * still runs is not stored: isRunning works it out from live_until, end and the clock at each
 * call.
 */
import type { LocationJson } from '../../client/base/protocol/messages';
import type { ObjectChange } from '../../client/base/protocol/push-events';
import { integer, optional, shortText } from '../kernel/fields';
import { path, type Call } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { placeFromForm, readersOf, requireMember, requireMessage, requireWriting } from './access';
import { tellChange } from './events';
import { messagesOf } from './messages';
import { isCiphertext } from './message-limits';
import { chatAt, type LocationRecord, type MessageRecord } from './tables';
import { unixNow } from '../kernel/clock';
import { userView } from '../people/views';

const LIVE_SECONDS = 3600;

/**
 * The pattern admits plain decimals only, so "1e2", "+5" and an empty string fail before Number
 * sees them. With a limit of 180, "-180" passes and "180.5" does not.
 */
const isDegrees = (value: string, most: number): boolean =>
  /^-?\d+(\.\d+)?$/.test(value) && Math.abs(Number(value)) <= most;

/** The place in a message; null without one. */
export function locationOf(form: {
  longitude?: string;
  latitude?: string;
  iv?: string;
  type: string;
}): LocationRecord | null {
  const { longitude, latitude, iv } = form;
  // The values are still strings here, so "0" on the equator counts as given, while an empty
  // string counts as missing.
  if (!longitude || !latitude) return null;
  // Both values must be ciphertext. A mixed pair is treated as plain and has to pass the range
  // check, since the server can check degrees only in readable values.
  const encrypted = isCiphertext(longitude) && isCiphertext(latitude);
  if (!encrypted && !(isDegrees(longitude, 180) && isDegrees(latitude, 90))) {
    refuse('invalid_value', 'This is no place on earth');
  }
  const now = unixNow();
  return {
    longitude,
    latitude,
    encrypted,
    iv: encrypted ? (iv ?? null) : null,
    last_update: now,
    live_until: form.type === 'livelocation' ? now + LIVE_SECONDS : null,
    end: null,
  };
}

path(
  '/message/users_locations',
  { conversation_id: optional(integer), channel_id: optional(integer) },
  (call, form) => {
    const { chat } = requireMember(call, placeFromForm(form));
    // Fixed places stay listed for as long as their message is; live ones drop out once they are
    // cancelled or run out.
    const isShared = ({ type, location }: Readonly<MessageRecord>) =>
      location && (type === 'location' || isRunning(location));
    return {
      locations: messagesOf(call, chat)
        .filter(isShared)
        .reverse()
        .map((message) => liveView(call, message)),
    };
  },
);

/**
 * The end is exclusive: a live location sent at 1000 has live_until 4600, runs at 4599 and is over
 * at 4600. Fixed places have no live_until and so never run.
 */
const isRunning = ({ live_until, end }: LocationRecord): boolean =>
  live_until !== null && end === null && live_until > unixNow();

const liveView = (call: Call, message: Readonly<MessageRecord>): Partial<LocationJson> => ({
  ...message.location,
  message_id: message.id,
  message_hash: message.hash,
  verification: message.verification,
  user_id: message.sender_id,
  user: userView(call, call.state.users.get(message.sender_id)!),
  is_live: !!message.location && isRunning(message.location),
  time: message.time,
  start: message.time,
});

path(
  '/message/update_live_location',
  { longitude: shortText, latitude: shortText, message_id: integer },
  (call, { message_id, longitude, latitude }) => {
    const { message, location, ...own } = requireOwnLive(call, message_id);
    requireWriting(own);
    if (!isRunning(location)) refuse('invalid_value', 'This live location is over');
    // The result serves only as a check: it refuses impossible degrees, and its encrypted flag is
    // compared with the stored one. Empty coordinates give null, which fails that comparison too.
    const place = locationOf({ longitude, latitude, type: message.type, iv: location.iv ?? undefined });
    if (place?.encrypted !== location.encrypted)
      refuse('invalid_value', 'The place must stay as secret as it was');
    // live_until is carried over from the old location, so updates do not prolong the sharing.
    return changeLive(call, message, { ...location, longitude, latitude, last_update: unixNow() }, 'updated');
  },
);

path('/message/cancel_live_location', { message_id: integer }, (call, { message_id }) => {
  // Unlike an update, cancelling needs neither requireWriting nor a location that still runs, so
  // it also works after the time has run out.
  const { message, location } = requireOwnLive(call, message_id);
  return changeLive(call, message, { ...location, end: unixNow() }, 'canceled');
});

function requireOwnLive(call: Call, messageId: number) {
  const { message, ...own } = requireMessage(call, messageId);
  const { location } = message;
  if (message.sender_id !== call.user.id || !location?.live_until || location.end !== null) {
    return refuse('no_permission', 'This is not a live location of yours');
  }
  return { ...own, message, location };
}

function changeLive(
  call: Call,
  message: Readonly<MessageRecord>,
  location: LocationRecord,
  event: ObjectChange['event'],
) {
  call.state.messages.update(message, { location });
  const chat = chatAt(call.state, message.chat)!;
  tellChange(call, readersOf(call.state, chat), event, 'live_location', () => liveView(call, message));
  return { success: true };
}
