/*
 * Keeps the participants of one conference and tells each of them about the others. A socket's
 * messages go through listen() into the participant's own queue, where handle() acts on them. When
 * somebody joins, leaves, mutes or offers media, changed() broadcasts the new description and has
 * supply() bring each receiver's tracks up to date. A timer runs while anybody is present, to find
 * silent clients and changes in who speaks.
 */
import { DisconnectReason, LeaveRequest_Action, SignalRequest } from '@livekit/protocol';
import type { WebSocket } from 'ws';
import { type Admission, type Credentials, signToken } from '../access-token';
import { Participant } from './participant';
import { dismiss, newSid, type Signal } from './signals';

const PING_SECONDS = 5;
const SILENT_SECONDS = 30;
const LOOK_MS = 200;

/** Passes each participant's tracks on to all others. */
export class Room {
  private readonly sid = newSid('RM');
  /** By identity. */
  private readonly participants = new Map<string, Participant>();
  /**
   * Those last reported as speaking, so that look() can broadcast the changes alone.
   */
  private readonly speakers = new WeakSet<Participant>();
  private timer?: NodeJS.Timeout;

  constructor(
    private readonly name: string,
    private readonly credentials: Credentials,
  ) {}

  join(admission: Admission, socket: WebSocket): void {
    const former = this.participants.get(admission.identity);
    // The newer client takes over the identity. If the former one was alone, removing it also
    // stops the timer, which is started again below.
    if (former) this.remove(former, DisconnectReason.DUPLICATE_IDENTITY);
    const participant = new Participant(admission, socket);
    // Sent before the participant enters the map: otherParticipants must not list the newcomer
    // itself, and no broadcast should reach it ahead of this message.
    participant.send({
      case: 'join',
      value: {
        room: { sid: this.sid, name: this.name },
        participant: participant.describe(),
        otherParticipants: this.everybody().map((other) => other.describe()),
        serverInfo: { version: '1.9.0', protocol: 15 },
        subscriberPrimary: true,
        pingInterval: PING_SECONDS,
        pingTimeout: SILENT_SECONDS,
      },
    });
    this.participants.set(admission.identity, participant);
    this.timer ??= setInterval(() => this.look(), LOOK_MS);
    this.listen(participant, socket);
    this.changed(participant);
  }

  /** A client whose socket broke keeps its seat and its peer connections. */
  resume({ identity }: Admission, socket: WebSocket): void {
    const participant = this.participants.get(identity);
    // There is nothing left to resume, so the client is told to connect afresh and not to give up.
    if (!participant) return dismiss(socket, DisconnectReason.STATE_MISMATCH, LeaveRequest_Action.RECONNECT);
    participant.socket.terminate();
    participant.socket = socket;
    participant.send({ case: 'reconnect', value: {} });
    // Signals sent while the socket was broken were dropped, so the client gets the present state
    // of everybody in the room.
    participant.send({
      case: 'update',
      value: { participants: this.everybody().map((one) => one.describe()) },
    });
    this.listen(participant, socket);
    participant.enqueue(() => participant.repeatOffer());
  }

  expel(identity: string): void {
    const participant = this.participants.get(identity);
    if (participant) this.remove(participant, DisconnectReason.PARTICIPANT_REMOVED);
  }

  private listen(participant: Participant, socket: WebSocket): void {
    socket.on('message', (frame: Buffer) => {
      participant.heardAt = Date.now();
      // Decoding happens inside the step, so that a malformed frame ends in the queue's catch and
      // not as an uncaught error in the socket's listener.
      participant.enqueue(() => this.handle(participant, SignalRequest.fromBinary(frame)));
    });
  }

  private async handle(from: Participant, { message }: SignalRequest): Promise<void> {
    switch (message.case) {
      case 'addTrack':
        return from.announce(message.value);
      case 'offer':
        await from.answerOffer(message.value.sdp, message.value.id);
        // Whoever was removed during the wait has already been announced as gone.
        return from.isClosed ? undefined : this.changed(from);
      case 'answer':
        return from.acceptAnswer(message.value.sdp);
      case 'trickle':
        return from.addCandidate(message.value);
      case 'subscription':
        for (const sid of message.value.trackSids)
          if (message.value.subscribe) from.declined.delete(sid);
          else from.declined.add(sid);
        // Called directly, because this step already runs in the receiver's own queue.
        return this.supply(from);
      case 'mute':
        // Muting changes the flag alone: the track stays with its receivers, who learn of it from
        // the update.
        for (const { info } of from.publications.values())
          if (info.sid === message.value.sid) info.muted = message.value.muted;
        return this.changed(from);
      case 'ping':
        return from.send({ case: 'pong', value: BigInt(Date.now()) });
      case 'pingReq':
        from.send({ case: 'pongResp', value: { lastPingTimestamp: message.value.timestamp } });
        // Each such ping brings a fresh token for the same admission, which the client can use
        // when it connects again.
        return from.send({ case: 'refreshToken', value: signToken(from.admission, this.credentials) });
      case 'leave':
        return this.remove(from, DisconnectReason.CLIENT_INITIATED);
    }
  }

  private remove(participant: Participant, reason: DisconnectReason): void {
    // The order matters. The participant leaves the map first, so that the broadcast goes to those
    // who remain, and it is closed before changed(), so that it is described as disconnected and
    // without tracks.
    this.participants.delete(participant.admission.identity);
    dismiss(participant.socket, reason);
    participant.close();
    this.changed(participant);
    if (this.participants.size) return;
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private changed(participant: Participant): void {
    this.broadcast({ case: 'update', value: { participants: [participant.describe()] } });
    // Each receiver works out its own difference in its own queue, so that one slow negotiation
    // does not hold up the others.
    for (const one of this.everybody()) one.enqueue(() => this.supply(one));
  }

  private supply(receiver: Participant): Promise<void> {
    const others = this.everybody().filter((one) => one !== receiver);
    return receiver.receive(others.flatMap(({ publications }) => [...publications.values()]));
  }

  /** Finds who has vanished, and who began or stopped speaking. */
  private look(): void {
    // The list is a copy, so removing somebody during the loop does not disturb it.
    for (const one of this.everybody()) {
      if (Date.now() - one.heardAt > SILENT_SECONDS * 1000) this.remove(one, DisconnectReason.SIGNAL_CLOSE);
      // A participant removed just above has no publications left, so if it was speaking, the
      // others are told that it stopped.
      const active = [...one.publications.values()].some(({ isSpeaking }) => isSpeaking);
      if (active === this.speakers.has(one)) continue;
      if (active) this.speakers.add(one);
      else this.speakers.delete(one);
      this.broadcast({
        case: 'speakersChanged',
        value: { speakers: [{ sid: one.sid, active, level: +active }] },
      });
    }
  }

  private broadcast(signal: Signal): void {
    for (const one of this.everybody()) one.send(signal);
  }

  private everybody(): Participant[] {
    return [...this.participants.values()];
  }
}
