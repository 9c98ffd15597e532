/*
 * Holds the server's end of one client's two peer connections and turns its signals into WebRTC
 * steps. On the publishing connection the client makes the offers: announce() notes a track, and
 * answerOffer() pairs it with the media that arrives and makes a Publication of it. On the
 * receiving one this side makes the offers, once receive() has changed the set of tracks sent.
 * Steps that negotiate belong in enqueue(), which runs them one after another and skips them once
 * close() was called.
 */
import {
  type AddTrackRequest,
  ParticipantInfo,
  ParticipantInfo_State,
  SignalTarget,
  TrackInfo,
  type TrickleRequest,
} from '@livekit/protocol';
import wrtc from '@roamhq/wrtc';
import type { WebSocket } from 'ws';
import type { Admission } from '../access-token';
import { Publication } from './publication';
import { newSid, send, sentMedia, type Signal } from './signals';

/** One client, with a peer connection on which it publishes and one on which it receives. */
export class Participant {
  readonly sid = newSid('PA');
  /** By the id of their media section. */
  readonly publications = new Map<string, Publication>();
  /** The sids of the tracks that it does not want. */
  readonly declined = new Set<string>();
  /**
   * Renewed by each message from the client; the room removes a participant that has been silent
   * for more than 30 seconds.
   */
  heardAt = Date.now();
  isClosed = false;

  private readonly publisher = this.createConnection(SignalTarget.PUBLISHER);
  private readonly subscriber = this.createConnection(SignalTarget.SUBSCRIBER);
  /** Tracks that were announced and have not arrived yet, by the client's ids. */
  private readonly announced = new Map<string, TrackInfo>();
  private readonly senders = new Map<Publication, RTCRtpSender>();
  /**
   * True from the start, so that the first receive() makes an offer even when nobody else sends a
   * track.
   */
  private needsOffer = true;
  /**
   * Counts up with each description, so that a later one can be told from an earlier one.
   */
  private version = 0;
  private work: Promise<unknown> = Promise.resolve();

  constructor(
    readonly admission: Admission,
    public socket: WebSocket,
  ) {
    // The two channels give the first offer something to negotiate while there are no tracks yet.
    this.subscriber.createDataChannel('_reliable');
    this.subscriber.createDataChannel('_lossy', { ordered: false, maxRetransmits: 0 });
  }

  describe(): ParticipantInfo {
    return new ParticipantInfo({
      sid: this.sid,
      identity: this.admission.identity,
      name: this.admission.name,
      state: this.isClosed ? ParticipantInfo_State.DISCONNECTED : ParticipantInfo_State.ACTIVE,
      version: ++this.version,
      permission: { canPublish: true, canSubscribe: true },
      tracks: [...this.publications.values()].map(({ info }) => info),
    });
  }

  send(signal: Signal): void {
    send(this.socket, signal);
  }

  /** Negotiation takes several steps, which must not interleave. */
  enqueue(step: () => unknown): void {
    // The catch keeps the chain alive: a failed step is logged and the next one still runs. A step
    // that fails because of close() stays silent.
    this.work = this.work
      .then(() => this.isClosed || step())
      .catch((error: unknown) => this.isClosed || console.warn(`Conference relay: ${String(error)}`));
  }

  announce({ cid, type, name, source, muted, width, height }: AddTrackRequest): void {
    const track = new TrackInfo({ sid: newSid('TR'), type, name, source, muted, width, height });
    // Kept under the client's own id, by which answerOffer() finds it again in the media sections
    // of a later offer.
    this.announced.set(cid, track);
    this.send({ case: 'trackPublished', value: { cid, track } });
  }

  /** An offer is also the only sign that a track was withdrawn. */
  async answerOffer(sdp: string, id: number): Promise<void> {
    await this.publisher.setRemoteDescription({ type: 'offer', sdp });
    const answer = await this.publisher.createAnswer();
    await this.publisher.setLocalDescription(answer);
    this.send({ case: 'answer', value: { type: 'answer', sdp: answer.sdp, id } });
    const sent = sentMedia(sdp);
    // A section that is gone from the offer, or sends no more, ends its publication.
    for (const [mid, publication] of this.publications) {
      if (sent.some((media) => media.mid === mid)) continue;
      publication.close();
      this.publications.delete(mid);
    }
    for (const { mid, trackId } of sent) {
      const info = this.announced.get(trackId);
      const track = this.publisher.getTransceivers().find((one) => one.mid === mid)?.receiver.track;
      // Tracks published earlier have already left the announced map, so a renegotiation passes
      // over them and does not publish them twice.
      if (!info || !track) continue;
      this.announced.delete(trackId);
      this.publications.get(mid)?.close();
      this.publications.set(mid, new Publication(this.sid, info, track));
    }
  }

  async acceptAnswer(sdp: string): Promise<void> {
    await this.subscriber.setRemoteDescription({ type: 'answer', sdp });
    // Changes made while the last offer was unanswered were held back by offer(). The connection
    // is stable again, so they can go out now.
    await this.offer();
  }

  async addCandidate({ target, candidateInit }: TrickleRequest): Promise<void> {
    const connection = target === SignalTarget.PUBLISHER ? this.publisher : this.subscriber;
    await connection.addIceCandidate(JSON.parse(candidateInit));
  }

  /** Makes the client receive exactly these tracks, except those that it declined. */
  async receive(available: Publication[]): Promise<void> {
    const wanted = available.filter(({ info }) => !this.declined.has(info.sid));
    // Publications are compared as objects. With A and B being sent and B and C wanted, A is
    // removed and C added, and a single offer covers both.
    for (const [publication, sender] of this.senders) {
      if (wanted.includes(publication)) continue;
      this.subscriber.removeTrack(sender);
      this.senders.delete(publication);
      this.needsOffer = true;
    }
    for (const publication of wanted.filter((one) => !this.senders.has(one))) {
      this.senders.set(publication, this.subscriber.addTrack(publication.track, publication.createStream()));
      this.needsOffer = true;
    }
    await this.offer();
  }

  /** An offer or its answer may have been lost with the former socket. */
  repeatOffer(): void {
    if (this.subscriber.signalingState !== 'have-local-offer') return;
    this.send({ case: 'offer', value: { type: 'offer', sdp: this.subscriber.localDescription?.sdp } });
  }

  close(): void {
    // Set first, so that queued steps are skipped from here on and describe() reports the client
    // as disconnected.
    this.isClosed = true;
    for (const publication of this.publications.values()) publication.close();
    this.publications.clear();
    this.publisher.close();
    this.subscriber.close();
  }

  private async offer(): Promise<void> {
    // While an offer is unanswered the flag stays set, and acceptAnswer() comes back here.
    if (!this.needsOffer || this.subscriber.signalingState !== 'stable') return;
    this.needsOffer = false;
    const offer = await this.subscriber.createOffer();
    await this.subscriber.setLocalDescription(offer);
    this.send({ case: 'offer', value: { type: 'offer', sdp: offer.sdp } });
  }

  private createConnection(target: SignalTarget): RTCPeerConnection {
    const connection = new wrtc.RTCPeerConnection({ bundlePolicy: 'max-bundle' });
    connection.onicecandidate = ({ candidate: found }) => {
      // A null candidate marks the end of gathering and is not passed on.
      if (!found) return;
      const { candidate, sdpMid, sdpMLineIndex } = found;
      const candidateInit = JSON.stringify({ candidate, sdpMid, sdpMLineIndex });
      this.send({ case: 'trickle', value: { target, candidateInit } });
    };
    return connection;
  }
}
