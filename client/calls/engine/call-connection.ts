import { InternalCallState } from '@core/models/calls/call-state';
import {
  Browser,
  type BrowserSupportService,
  type MediaDeviceLists,
} from '@core/services/browser-support.service';
import { closeStream } from '@widgets/media/device-stream';
import type { Call } from './call';
import { CallError, CallType } from './call-enums';
import type { CallSignalsService } from './call-signals.service';

const { Closed, Connected, Connecting, Creating, Disconnected, Initialising, Quit, Ringing } =
  InternalCallState;

const callStates: Partial<Record<RTCPeerConnectionState, InternalCallState>> = {
  connecting: Connecting,
  connected: Connected,
  disconnected: Disconnected,
  closed: Closed,
};

export interface RemoteMedia {
  stream: MediaStream;
  kind: CallType;
}

/** What a connection reports to the engine. It reports nothing once its call has ended. */
export interface ConnectionEvents {
  stateChanged(state: InternalCallState): void;
  failed(error: CallError): void;
  localMediaOpened(stream: MediaStream): void;
  cameraLost(): void;
  remoteMediaStarted(media: RemoteMedia): void;
  log(message: string, ...details: unknown[]): void;
}

/** Asks for a constant bit rate in the first format line, whatever its codec. */
export const setOpt = (sdp: string): string => sdp.replace(/^a=fmtp:[^\r\n]*/m, '$&; cbr=1');

const exactly = (deviceId?: string) => (deviceId ? { deviceId: { exact: deviceId } } : true);

const microphoneGroup = (devices: MediaDeviceLists) =>
  devices.audioInputs.find(({ deviceId }) => deviceId === devices.audioInputId)?.groupId;

/** The WebRTC side of one call: offer and answer, candidates, microphone and camera. */
export class CallConnection {
  private readonly peer: RTCPeerConnection;
  /** The physical input that is, or is about to be, open. */
  private microphone?: string;
  private hasAnswer = false;

  /** Throws when the call cannot have a peer connection. */
  constructor(
    private readonly call: Call,
    configuration: RTCConfiguration,
    private readonly support: BrowserSupportService,
    private readonly signals: CallSignalsService,
    private readonly events: ConnectionEvents,
  ) {
    const peer = (this.peer = call.createPeerConnection(configuration));
    peer.onicecandidate = ({ candidate }) => candidate && this.onCandidate(candidate.toJSON());
    peer.ontrack = (event) => this.onTrack(event);
    peer.onconnectionstatechange = () => this.onConnectionState();
    peer.oniceconnectionstatechange = () => this.onIceState();
    peer.onicecandidateerror = ({ errorCode, errorText }) =>
      events.log('[VoIP]: ICE candidate error', errorCode, errorText);
  }

  createOffer(): Promise<void> {
    return this.negotiate(async () => {
      if (!(await this.putStreamOnConnection())) return;
      const offerToReceiveVideo = this.call.type === CallType.Video;
      const { type, sdp } = await this.peer.createOffer({ offerToReceiveAudio: true, offerToReceiveVideo });
      await this.peer.setLocalDescription({ type, sdp: setOpt(sdp ?? '') });
      if (this.isOpen) this.events.stateChanged(Initialising);
    });
  }

  createAnswer(): Promise<void> {
    return this.negotiate(async () => {
      if (!(await this.putStreamOnConnection())) return;
      await this.peer.setRemoteDescription({ type: 'offer', sdp: this.call.receiveOfferSDP });
      await this.peer.setLocalDescription(await this.peer.createAnswer());
      this.signals.sendDescription(this.call);
      this.call.processIncomingCandidatesIfPossible();
    });
  }

  /** Only the first answer counts. */
  receiveAnswer(sdp: string): Promise<void> {
    return this.negotiate(async () => {
      if (this.hasAnswer) return;
      this.hasAnswer = true;
      await this.peer.setRemoteDescription({ type: 'answer', sdp });
      if (this.isOpen) this.signals.sendCandidates(this.call);
      this.call.processIncomingCandidatesIfPossible();
    });
  }

  /** Follows the chosen microphone to another physical input, or to the same one that was pulled out and put back. */
  async onDeviceChange(): Promise<void> {
    const former = this.microphone;
    try {
      const group = microphoneGroup(await this.support.getDevices());
      const [track] = this.call.localMediaStream?.getAudioTracks() ?? [];
      if (!this.isOpen || !track) return;
      if (!group || !this.microphone || (group === this.microphone && track.readyState === 'live'))
        return this.events.log('[VoIP]: An Input Device Changed, but the chosen one is not affected');
      this.microphone = group;
      const stream = await navigator.mediaDevices.getUserMedia({ audio: { groupId: { exact: group } } });
      if (this.microphone === group) await this.call.updateStream(stream);
      else closeStream(stream);
    } catch (error) {
      this.microphone = former;
      console.error('[VoIP]: Could not switch the microphone:', error);
    }
  }

  /** Opens the camera anew if it was pulled out. */
  async onCameraOn(): Promise<void> {
    if (this.call.localMediaStream?.getVideoTracks()[0]?.readyState !== 'ended') return;
    try {
      const { videoInputId } = await this.support.getDevices();
      const stream = await navigator.mediaDevices.getUserMedia({ video: exactly(videoInputId) });
      this.watchCamera(stream);
      await this.call.updateStream(stream);
    } catch (error) {
      console.error('[VoIP]: Could not open the camera again:', error);
      if (!this.isOpen) return;
      this.events.cameraLost();
      void this.support.handlePermissionErr(false, true);
    }
  }

  private get isOpen(): boolean {
    return this.call.peerConnection === this.peer;
  }

  private async negotiate(steps: () => Promise<void>): Promise<void> {
    try {
      await steps();
    } catch (error) {
      if (!this.isOpen) return;
      console.error('[VoIP]: The negotiation failed:', error);
      this.events.failed(CallError.Unknown);
    }
  }

  /** False when the call has ended, for want of a device or meanwhile. */
  private async putStreamOnConnection(): Promise<boolean> {
    const stream = await this.getLocalStream().catch((error: unknown) => {
      console.error('[VoIP]: Could not put Stream on Connection:', error);
      if (this.isOpen) this.events.failed(CallError.AccessToInputDevice);
    });
    if (!stream) return false;
    this.call.putStreamOnConnection(stream);
    this.watchCamera(stream);
    if (this.isOpen) this.events.localMediaOpened(stream);
    return this.isOpen;
  }

  private watchCamera(stream: MediaStream): void {
    stream.getVideoTracks()[0]?.addEventListener('ended', () => {
      if (!this.isOpen) return;
      this.events.cameraLost();
      void this.call.sendBlack();
    });
  }

  private async getLocalStream(): Promise<MediaStream | undefined> {
    const devices = await this.support.getDevices();
    if (!this.isOpen) return undefined;
    this.microphone = microphoneGroup(devices);
    return navigator.mediaDevices.getUserMedia({
      audio: exactly(devices.audioInputId),
      video: this.call.type === CallType.Video && exactly(devices.videoInputId),
    });
  }

  /** While an outgoing call still rings, its candidates wait for the next resend. */
  private onCandidate(candidate: RTCIceCandidateInit): void {
    const { call } = this;
    const id = call.addOutgoingCandidate(candidate);
    const isWaiting = call.isOutgoing && [Creating, Initialising, Ringing].includes(call.internalCallState);
    if (this.isOpen && !isWaiting) this.signals.sendCandidates(call, new Map([[id, candidate]]));
  }

  private onTrack({ track, streams }: RTCTrackEvent): void {
    const media = { stream: streams[0] ?? new MediaStream([track]), kind: track.kind as CallType };
    track.onunmute = () => this.isOpen && this.events.remoteMediaStarted(media);
  }

  private onConnectionState(): void {
    if (!this.isOpen) return;
    const { connectionState } = this.peer;
    const state = callStates[connectionState];
    this.events.log('[VoIP]: Connection state', connectionState);
    if (connectionState === 'connected') this.watchForEnd();
    const wasConnected = this.call.callStart !== undefined;
    if (connectionState === 'failed')
      this.events.failed(wasConnected ? CallError.ConnectionLost : CallError.Unknown);
    else if (state) this.events.stateChanged(state);
  }

  /** A partner who hangs up closes the connection, which also tells it when the push server is away. */
  private watchForEnd(): void {
    const transport = this.peer.getReceivers()[0]?.transport;
    if (!transport) return;
    transport.onstatechange = () => {
      if (transport.state === 'closed' && this.isOpen) this.events.stateChanged(Quit);
    };
  }

  /** Older versions of Firefox report no connection state. */
  private onIceState(): void {
    const isUp = this.support.browser === Browser.Firefox && this.peer.iceConnectionState === 'connected';
    if (isUp && this.isOpen && [Connecting, Ringing].includes(this.call.internalCallState))
      this.events.stateChanged(Connected);
  }
}
