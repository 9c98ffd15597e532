/*
 * Turns decrypted key events into one common record, or into null with a logged reason. A
 * forwarded key first passes the same checks as a direct one, and then has its origin fields
 * replaced by what the forwarding device states. `RoomKeysService` decides afterwards whether the
 * result is stored, parked or dropped.
 */
import { type Json, listOfValues } from '@core/models/reading';
import { areTexts, MxAlgorithm } from './devices';
import type { MxEvent } from './mx-event';
import { MxEventType } from './mx-event-type';

/**
 * Read here from incoming content and written by `RoomKeysService.forward`, so both sides must use
 * the same name.
 */
export const SHARED_HISTORY = 'org.matrix.msc3061.shared_history';

/** The key of a Megolm session, wherever it came from. */
export interface ReceivedRoomKey {
  roomId: string;
  sessionId: string;
  sessionKey: string;
  /** True for an exported key, which unlike a session key carries no signature. */
  exportFormat: boolean;
  /** The identity key of the device that created the session. */
  senderKey: string;
  keysClaimed: { ed25519?: string };
  /** Identity keys of the devices that forwarded the key, oldest first. */
  forwardingKeyChain: string[];
  extraSessionData: { sharedHistory?: boolean; untrusted?: boolean };
}

/**
 * Looks at the wire type and wire content, because `getType` and `getContent` answer for the
 * decrypted form once there is one.
 */
const isOlmEncrypted = (event: MxEvent): boolean =>
  !!event.getSenderKey() &&
  event.getWireType() === MxEventType.RoomMessageEncrypted &&
  event.getWireContent().algorithm === MxAlgorithm.Olm;

export function roomKeyFromEvent(event: MxEvent): ReceivedRoomKey | null {
  const content = event.getContent();
  if (!areTexts(content.room_id, content.session_key, content.session_id, content.algorithm))
    return refuse('key event is missing fields');
  if (!isOlmEncrypted(event)) return refuse('key event not properly encrypted');
  // `senderKey` comes from the Olm decryption and not from the content, so a direct key cannot
  // name another device as its creator.
  return {
    roomId: content.room_id,
    sessionId: content.session_id,
    sessionKey: content.session_key,
    exportFormat: false,
    senderKey: event.getSenderKey(),
    keysClaimed: event.getKeysClaimed(),
    forwardingKeyChain: [],
    extraSessionData: content[SHARED_HISTORY] === true ? { sharedHistory: true } : {},
  };
}

export function megolmForwardedChatKeyFromEvent(event: MxEvent): ReceivedRoomKey | null {
  // When this refuses, a second reason is logged below.
  const key = roomKeyFromEvent(event);
  const content = event.getContent();
  if (!key || !areTexts(content.sender_key, content.sender_claimed_ed25519_key))
    return refuse("couldn't parse forwarded room key");
  // The spread comes first so that the later fields win. The creator is now only what the
  // forwarder claims, hence `untrusted`, and the forwarder's own key ends the chain: a chain of A,
  // forwarded by B, becomes A, B.
  return {
    ...key,
    exportFormat: true,
    senderKey: content.sender_key,
    keysClaimed: { ed25519: content.sender_claimed_ed25519_key },
    forwardingKeyChain: [...readKeyChain(content.forwarding_curve25519_key_chain), event.getSenderKey()],
    extraSessionData: { ...key.extraSessionData, untrusted: true },
  };
}

export const readKeyChain = (chain: Json): string[] =>
  listOfValues<string>(chain).filter((key) => areTexts(key));

/**
 * Returns null instead of throwing, so callers can end in one expression and a malformed event is
 * not treated as a failure.
 */
function refuse(reason: string): null {
  console.error(`[ERROR] MegolmEncryptionService.onChatKeyEvent ${reason}`);
  return null;
}
