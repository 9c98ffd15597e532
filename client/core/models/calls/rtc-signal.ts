/*
 * Models the signals that set up and end a call, and builds them from parsed JSON. Session
 * description, candidates and receipts each have a plain and an encrypted field; `deserialize`
 * copies both forms as they come and decrypts nothing.
 */
import { integerOr, text, type Json } from '../reading';

export enum RtcSignalType {
  Offer = 'offer',
  Ringing = 'ringing',
  Answer = 'answer',
  Accept = 'accept',
  Decline = 'decline',
  Quit = 'quit',
  Candidate = 'candidate',
  Occupied = 'occupied',
  AnswerReceived = 'answer_received',
  CandidateReceived = 'candidate_received',
}

/** Base64 texts. */
export interface EncryptedSignalPart {
  ciphertext: string;
  iv: string;
}

/** What the two ends of a call tell each other through the push server. */
export class RTCSignal {
  callId = 0;
  fromUserId = 0;
  toUserId = 0;
  deviceId = '';
  signalType!: RtcSignalType;
  sdp?: string | null;
  encryptedSDP?: EncryptedSignalPart;
  /** By the ids that their sender gave them. */
  candidates?: Map<string, RTCIceCandidateInit>;
  encryptedCandidates?: EncryptedSignalPart;
  /** Ids of the candidates that arrived. */
  receivedCandidates?: string[] | null;
  encryptedReceivedCandidates?: EncryptedSignalPart;

  static deserialize(json: Json): RTCSignal {
    const signal = new RTCSignal();
    signal.callId = integerOr(json.call_id, 0);
    signal.fromUserId = integerOr(json.fromUserId, 0);
    signal.toUserId = integerOr(json.toUserId, 0);
    signal.deviceId = text(json.deviceId);
    signal.signalType = json.signalType;
    signal.sdp = json.sdp;
    signal.encryptedSDP = json.encryptedSDP;
    // An object `{ "a": c }` becomes a map from "a" to c. Without candidates the field stays
    // undefined, which `serialiseCandidates` passes on.
    if (json.candidates) signal.candidates = new Map(Object.entries(json.candidates));
    signal.encryptedCandidates = json.encryptedCandidates;
    signal.receivedCandidates = json.receivedCandidates;
    signal.encryptedReceivedCandidates = json.encryptedReceivedCandidates;
    return signal;
  }

  /**
   * `JSON.stringify` writes a Map as `{}` and would lose its entries, so they go back into a plain
   * object under the same ids.
   */
  get serialiseCandidates(): Record<string, RTCIceCandidateInit> | undefined {
    return this.candidates && Object.fromEntries(this.candidates);
  }
}
