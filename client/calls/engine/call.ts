import type { CallJson, TurnServerJson } from '@base/protocol/calls';
import type { ByteSource } from '@base/crypto/constants';
import { InternalCallState } from '@core/models/calls/call-state';
import { User } from '@core/models/people/user';
import { integerOr, type Loose, modelOf, text, timeOrNone } from '@core/models/reading';
import { closeStream } from '@widgets/media/device-stream';
import { CallDirection, type CallStatus, CallType } from './call-enums';

export type Candidates = Map<string, RTCIceCandidateInit>;

export class TurnServer extends modelOf<TurnServerJson>()({
  /** With its scheme, without a port. */
  stunTurnUrl: text,
  port: text,
  username: text,
  password: text,
}) {
  get iceServer(): RTCIceServer {
    const address = `${this.stunTurnUrl}:${this.port}`;
    return {
      urls: [address, `${address}?transport=tcp`],
      username: this.username,
      credential: this.password,
    };
  }
}

/** The server's record of a call, and what this client keeps for it: candidates, connection and local media. */
export class Call {
  /** None until the server has created the call. */
  id?: number;
  verification = '';
  caller!: User;
  callee!: User;
  targetType = '';
  targetId = 0;
  type = CallType.Audio;
  createdAt: Date | null = null;
  status?: CallStatus;
  turnServer?: TurnServer;
  /** Settles when the server has answered the request for a TURN server, or has failed to. */
  turnServerRequest?: Promise<void>;
  /** The conversation's chat key. */
  encryptionKey?: ByteSource;

  direction = CallDirection.Incoming;
  internalCallState = InternalCallState.Idle;
  /** When this client first read the server's record. Time-outs count from here: the server's clock may differ. */
  arrivedAt?: number;
  acceptedAt?: number;
  callStart?: number;
  receiveOfferSDP?: string;
  answerReceivedConfirmed = false;
  peerConnection?: RTCPeerConnection;
  localMediaStream?: MediaStream;

  private firstRinging?: number;
  private lastRinging = 0;
  private readonly incomingCandidates: Candidates = new Map();
  private readonly processedIncomingCandidateKeys = new Set<string>();
  private readonly undeliveredCandidates: Candidates = new Map();
  private isMuted = false;
  private isVideoStopped = false;

  get isOutgoing(): boolean {
    return this.direction === CallDirection.Outgoing;
  }

  get callingPartner(): User {
    return this.isOutgoing ? this.callee : this.caller;
  }

  /** The local candidates that the partner has not acknowledged yet, in the order of their gathering. */
  get outgoingCandidates(): Candidates {
    return new Map(this.undeliveredCandidates);
  }

  initOutgoing(targetId: number, targetType: string, type: CallType, caller: User, callee: User): this {
    this.verification = crypto.randomUUID();
    this.direction = CallDirection.Outgoing;
    this.internalCallState = InternalCallState.Creating;
    return Object.assign(this, { targetId, targetType, type, caller, callee });
  }

  /** Null for a record that is empty, belongs to another call or lacks one of its two users. */
  deserialize(json: Loose<CallJson>): this | null {
    if (!json || (this.verification && json.verification !== this.verification)) return null;
    this.verification = text(json.verification);
    this.id = integerOr(json.id, 0);
    if (!json.caller || !json.callee) return null;
    this.caller = new User().deserialize(json.caller);
    this.callee = new User().deserialize(json.callee);
    this.targetType = text(json.target);
    this.targetId = integerOr(json.target_id, 0);
    // No answer may turn the user's voice call into one with the camera.
    if (!this.isOutgoing) this.type = json.type === CallType.Video ? CallType.Video : CallType.Audio;
    this.createdAt = timeOrNone(json.created_at);
    this.status = json.status;
    if (json.turn_server) this.turnServer = new TurnServer().deserialize(json.turn_server);
    this.arrivedAt ??= Date.now();
    return this;
  }

  /** A call without an id matches nothing. */
  hasId(id: number | undefined): boolean {
    return !!id && id === this.id;
  }

  /** Throws without a TURN server. The configuration's own servers are never used for a call. */
  createPeerConnection(configuration: RTCConfiguration): RTCPeerConnection {
    if (this.peerConnection) return this.peerConnection;
    if (!this.turnServer) throw new Error('The call has no TURN server.');
    const connection = new RTCPeerConnection({ ...configuration, iceServers: [this.turnServer.iceServer] });
    if (this.isOutgoing) connection.addTransceiver('audio');
    if (this.isOutgoing && this.type === CallType.Video) connection.addTransceiver('video');
    return (this.peerConnection = connection);
  }

  /** Returns the ids to acknowledge. */
  addIncomingCandidate(candidates: Candidates): string[] {
    for (const [id, candidate] of candidates) this.incomingCandidates.set(id, candidate);
    this.processIncomingCandidatesIfPossible();
    return [...candidates.keys()];
  }

  /** A candidate that the connection rejects is tried again the next time. */
  processIncomingCandidatesIfPossible(): void {
    if (!this.peerConnection?.remoteDescription) return;
    const processed = this.processedIncomingCandidateKeys;
    for (const [id, candidate] of this.incomingCandidates) {
      if (processed.has(id)) continue;
      processed.add(id);
      this.peerConnection.addIceCandidate(candidate).catch(() => processed.delete(id));
    }
  }

  addOutgoingCandidate(candidate: RTCIceCandidateInit): string {
    const id = crypto.randomUUID();
    this.undeliveredCandidates.set(id, candidate);
    return id;
  }

  outgoingCandidateReceivedCdByCallingPartner(ids: readonly unknown[]): void {
    for (const id of ids) this.undeliveredCandidates.delete(text(id).toLowerCase());
  }

  receiveRinging(): void {
    this.lastRinging = Date.now();
    this.firstRinging ??= this.lastRinging;
  }

  /** Whether the callee never rang, has stopped ringing or has rung for too long. Milliseconds. */
  callTimedOut(stillRingingIn: number, ringingLongerThan: number): boolean {
    const now = Date.now();
    if (this.firstRinging === undefined) return now - (this.arrivedAt ?? now) > ringingLongerThan;
    return now - this.lastRinging > stillRingingIn || now - this.firstRinging > ringingLongerThan;
  }

  /** Holds for later tracks too. */
  mute(isMuted: boolean): void {
    this.isMuted = isMuted;
    this.applyChoices();
  }

  /** Holds for later tracks too. */
  disableVideoVisibility(isStopped: boolean): void {
    this.isVideoStopped = isStopped;
    this.applyChoices();
  }

  /** A stream that opens after the call has ended is stopped. */
  putStreamOnConnection(stream: MediaStream): void {
    if (!this.peerConnection) return closeStream(stream);
    closeStream(this.localMediaStream);
    this.localMediaStream = stream;
    this.applyChoices();
    for (const track of stream.getTracks()) this.peerConnection.addTrack(track, stream);
  }

  /** Switches to another microphone or camera. */
  async updateStream(stream: MediaStream): Promise<void> {
    const [track] = stream.getTracks();
    const sender = this.senderOf(track.kind);
    const local = this.localMediaStream;
    if (!sender || !local) return closeStream(stream);
    for (const former of local.getTracks()) {
      if (former.kind !== track.kind) continue;
      former.stop();
      local.removeTrack(former);
    }
    local.addTrack(track);
    this.applyChoices();
    await sender.replaceTrack(track);
  }

  /** As a camera that is switched off does: the partner would else go on looking at its last picture. */
  async sendBlack(): Promise<void> {
    const canvas = document.createElement('canvas');
    const context = canvas.getContext('2d')!;
    await this.senderOf('video')?.replaceTrack(canvas.captureStream().getVideoTracks()[0]);
    // Only what is drawn from now on is sent.
    context.fillRect(0, 0, canvas.width, canvas.height);
  }

  destruct(): void {
    closeStream(this.localMediaStream);
    this.peerConnection?.close();
    this.localMediaStream = undefined;
    this.peerConnection = undefined;
  }

  private senderOf(kind: string): RTCRtpSender | undefined {
    return this.peerConnection?.getSenders().find(({ track }) => track?.kind === kind);
  }

  private applyChoices(): void {
    for (const track of this.localMediaStream?.getTracks() ?? [])
      track.enabled = track.kind === 'audio' ? !this.isMuted : !this.isVideoStopped;
  }
}
