import { inject, Injectable } from '@angular/core';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { LogCategory, LoggerService } from '@core/logging/logger.service';
import { InternalCallState } from '@core/models/calls/call-state';
import { type RTCSignal, RtcSignalType } from '@core/models/calls/rtc-signal';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SocketService } from '@messaging/events/socket.service';
import { BehaviorSubject, interval, Subscription, timer } from 'rxjs';
import type { Call } from './call';
import { CallConnection, type RemoteMedia } from './call-connection';
import { CallError, CallReaction, CallType, errorDialogs } from './call-enums';
import { CallSignalsService } from './call-signals.service';
import { askForDevices, findDeviceError } from './voip-support';

const { Closed, Connected, Connecting, Creating, Declined, Disconnected, Idle, Initialising, Occupied } =
  InternalCallState;
const { Quit, Ringing } = InternalCallState;

const RESEND_MS = 1000;
const REFUSED_MS = 1000;
const OCCUPIED_MS = 3000;
/** No caller waits this long: a call that still rings then has lost its caller. */
const ABANDONED_MS = 40_000;

/**
 * The engine of one-to-one calls: it holds at most one call and runs its state machine. Signals may get lost, so each is
 * repeated until the partner reacts. Whatever waits goes on only for the call that it began with.
 */
@Injectable({ providedIn: 'root' })
export class ActiveCallService {
  private readonly session = inject(TolvarinService);
  private readonly support = inject(BrowserSupportService);
  private readonly signals = inject(CallSignalsService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly logger = inject(LoggerService);

  readonly $activeCall = new BehaviorSubject<Call | null>(null);
  /** Published before a call is removed, so that `activeCall` is still the one that a state belongs to. */
  readonly $callState = new BehaviorSubject(Idle);
  /** Seconds since the call was first connected. */
  readonly $callDuration = new BehaviorSubject<number | null>(null);
  readonly $audioIsMuted = new BehaviorSubject(false);
  readonly $videoIsStopped = new BehaviorSubject(false);
  readonly $minimized = new BehaviorSubject(false);
  readonly $localMediaStream = new BehaviorSubject<MediaStream | null>(null);
  readonly $remoteMediaStreamReceived = new BehaviorSubject<RemoteMedia | null>(null);
  private call: Call | null = null;
  /** The callee's own call to this user, placed while this user was calling them. */
  private crossingCall: Call | null = null;
  private connection?: CallConnection;
  /** The timers of the active call. */
  private timers = new Subscription();

  constructor() {
    this.$callState.subscribe((state) => (this.session.callState = state));
    this.$audioIsMuted.subscribe((isMuted) => this.call?.mute(isMuted));
    this.$videoIsStopped.subscribe((isStopped) => {
      this.call?.disableVideoVisibility(isStopped);
      if (!isStopped) void this.connection?.onCameraOn();
    });
    this.support.onDeviceChange$.subscribe(() => void this.connection?.onDeviceChange());
    inject(SocketService).callSignaling$.subscribe((signal) => void this.handleRTCSignal(signal));
    inject(SocketConnectionService).on(SocketEvent.Disconnect, () => {
      if (this.isRingingHere) this.removeActiveCall();
    });
  }

  get activeCall(): Call | null {
    return this.call;
  }

  get callState(): InternalCallState {
    return this.$callState.value;
  }

  /** From the answer on, also while the line is interrupted. */
  get isTalking(): boolean {
    return [Connecting, Connected, Disconnected].includes(this.callState);
  }

  get endsWithPage(): boolean {
    return !!this.call && !this.isRingingHere;
  }

  /** Whether this user has called that one and still waits for an answer. */
  isCalling(userId: number): boolean {
    const isWaiting = [Creating, Initialising, Ringing, Occupied].includes(this.callState);
    return isWaiting && !!this.call?.isOutgoing && this.call.callee.id === userId;
  }

  newOutgoingCall(call: Call): void {
    this.begin(call, Creating);
  }

  /** Ignored during another call; its offers are then answered with "occupied". */
  newIncomingCall(call: Call): void {
    if (this.isRingingFor(call.caller.id) && Number(call.id) > Number(this.call?.id)) this.removeActiveCall();
    if (!this.isCalling(call.caller.id)) this.begin(call, Initialising);
    else if (!this.crossingCall?.hasId(call.id)) this.crossingCall = call;
  }

  async outgoingCallCreatedOnServer(call: Call): Promise<void> {
    this.settleCrossing();
    if (!this.isCreating(call)) return;
    const connection = await this.connect(call, CallError.CouldNotCreateOnServer);
    await connection?.createOffer();
  }

  callCouldNotCreateOnServer(call: Call): void {
    if (this.isCreating(call)) this.fail(CallError.CouldNotCreateOnServer);
  }

  /** The call goes without a signal or a report. */
  callRefusedByServer(call: Call): void {
    if (this.isCreating(call)) this.timers.add(timer(REFUSED_MS).subscribe(() => this.removeActiveCall()));
  }

  async reactToCall(reaction: CallReaction): Promise<void> {
    if (reaction === CallReaction.Accept) await this.acceptCall();
    else if (reaction === CallReaction.Decline) this.setState(Quit);
  }

  /** Without an answer to a call that only rings here, which may go on ringing on the user's other devices. */
  leave(): void {
    if (this.isRingingHere) this.removeActiveCall();
    else if (this.call) this.setState(Quit);
  }

  async handleRTCSignal(signal: RTCSignal): Promise<void> {
    const { call, crossingCall } = this;
    const { callId, fromUserId, signalType } = signal;
    if (crossingCall?.hasId(callId)) return this.onCrossingSignal(crossingCall, signal);
    if (!call) return;
    if (!call.hasId(callId)) {
      const isAwaited = this.isCalling(fromUserId) || this.isRingingFor(fromUserId);
      if (callId && signalType === RtcSignalType.Offer && !isAwaited)
        this.signals.send(call, RtcSignalType.Occupied, { callId, toUserId: fromUserId });
      return;
    }
    if (fromUserId !== call.caller.id && fromUserId !== call.callee.id) return;
    if (!(await this.signals.open(call, signal)) || call !== this.call) return;
    this.log('[VoIP]: Received signal', signalType);
    // Only the caller reports a call given up: from the callee, the server takes the same word for a no.
    if (signalType === RtcSignalType.Quit) this.leave();
    else if (signalType === RtcSignalType.Decline) this.setState(Declined);
    else if (fromUserId === call.callingPartner.id) this.onPartnerSignal(call, signal);
    else if (signalType === RtcSignalType.Accept && signal.deviceId) {
      // Windows that share a session are one device.
      if (signal.deviceId !== this.session.deviceId || this.isRingingHere) this.removeActiveCall();
    }
  }

  private get isUnanswered(): boolean {
    return this.callState === Initialising || this.callState === Ringing;
  }

  private get isRingingHere(): boolean {
    return this.isUnanswered && !this.call?.isOutgoing;
  }

  /** If that user calls again, the call that rings is lost, perhaps with their page: the next one takes its place. */
  private isRingingFor(callerId: number): boolean {
    return this.isRingingHere && this.call?.caller.id === callerId;
  }

  private isCreating(call: Call): boolean {
    return call === this.call && this.callState === Creating;
  }

  private onPartnerSignal(
    call: Call,
    { signalType, sdp, deviceId, candidates, receivedCandidates }: RTCSignal,
  ) {
    switch (signalType) {
      case RtcSignalType.Offer:
        if (call.isOutgoing || !sdp) return;
        call.receiveOfferSDP = sdp;
        this.setState(Ringing);
        // The caller repeats the offer, while the timers of a hidden page are slow.
        if (this.isRingingHere) this.signals.send(call, RtcSignalType.Ringing);
        return;
      case RtcSignalType.Ringing:
        if (!call.isOutgoing || !this.isUnanswered) return;
        call.receiveRinging();
        return this.setState(Ringing);
      case RtcSignalType.Answer:
        if (!call.isOutgoing || !sdp || !deviceId) return;
        this.signals.send(call, RtcSignalType.AnswerReceived);
        return void this.connection?.receiveAnswer(sdp);
      case RtcSignalType.AnswerReceived:
        if (!call.isOutgoing) call.answerReceivedConfirmed = true;
        return;
      case RtcSignalType.Candidate:
        if (!candidates) return;
        return this.signals.send(call, RtcSignalType.CandidateReceived, {
          receivedCandidates: call.addIncomingCandidate(candidates).map((id) => id.toLowerCase()),
        });
      case RtcSignalType.CandidateReceived:
        if (Array.isArray(receivedCandidates))
          call.outgoingCandidateReceivedCdByCallingPartner(receivedCandidates);
        return;
      case RtcSignalType.Occupied:
        this.setState(Occupied);
        // The callee's other devices ring until they are told of the end.
        this.timers.add(
          timer(OCCUPIED_MS).subscribe(() => this.callState === Occupied && this.setState(Quit)),
        );
        return this.settleCrossing();
    }
  }

  private async onCrossingSignal(crossing: Call, signal: RTCSignal): Promise<void> {
    const { Accept, Decline, Offer, Quit } = RtcSignalType;
    // The caller has given up, or the user has reacted on another device.
    if ([Accept, Decline, Quit].includes(signal.signalType)) this.crossingCall = null;
    if (signal.signalType !== Offer || !(await this.signals.open(crossing, signal)) || !signal.sdp) return;
    crossing.receiveOfferSDP = signal.sdp;
    if (crossing === this.crossingCall) this.settleCrossing();
  }

  /**
   * Two people have called each other. The call that the server created first goes on, and its callee answers without
   * being asked. Some clients do not know this rule and say that they are busy. Then their call goes on, but rings
   * first: this user has just read "busy", and does not expect to be heard.
   */
  private settleCrossing(): void {
    const { call: own, crossingCall: crossing } = this;
    if (!own?.id || !crossing?.id || !crossing.receiveOfferSDP) return;
    const isRefused = this.callState === Occupied;
    if (own.id < crossing.id && !isRefused) return;
    const choices = [this.$audioIsMuted, this.$videoIsStopped].map(
      (choice) => [choice, choice.value] as const,
    );
    this.setState(Quit);
    this.begin(crossing, Initialising);
    for (const [choice, value] of choices) choice.next(value);
    // Nobody's camera opens for a call that they placed without it.
    const isCovered = own.type === CallType.Video || crossing.type === CallType.Audio;
    if (isCovered && !isRefused) void this.answer(crossing);
    else this.setState(Ringing);
  }

  private begin(call: Call, state: InternalCallState): void {
    if (this.call) return;
    this.call = call;
    this.$activeCall.next(call);
    this.setState(state);
  }

  private setState(state: InternalCallState): void {
    const { call, isRingingHere } = this;
    if (!call) return this.$callState.next(Idle);
    if (state === Ringing && this.callState !== Creating && this.callState !== Initialising) return;
    call.internalCallState = state;
    if (state === Connecting || state === Connected) this.crossingCall = null;
    if (state !== Closed) this.$callState.next(state);
    if (state === Initialising) {
      this.timers.add(interval(RESEND_MS).subscribe(() => this.resend(call)));
      this.resend(call);
    }
    if (state === Connected && call.callStart === undefined) this.countDuration(call);
    if (state === Quit) this.sendLeaving(call, isRingingHere);
    if (state === Quit || state === Declined) this.removeActiveCall();
    else if (call === this.call) this.$activeCall.next(call);
  }

  private sendLeaving(call: Call, isDeclining: boolean): void {
    if (!isDeclining) return this.signals.send(call, RtcSignalType.Quit);
    for (const { id } of [call.caller, call.callee])
      this.signals.send(call, RtcSignalType.Decline, { toUserId: id });
  }

  private resend(call: Call): void {
    const isOverdue = (since = Infinity) => Date.now() - since > ABANDONED_MS;
    if (this.isRingingHere) {
      if (isOverdue(call.arrivedAt)) return this.removeActiveCall();
      this.signals.send(call, RtcSignalType.Ringing);
    } else if (this.isUnanswered) {
      const { stillRingingInTimeout, ringingLongerThanTimeout } = this.session;
      if (call.callTimedOut(stillRingingInTimeout, ringingLongerThanTimeout))
        return this.fail(CallError.NotReachable);
      this.signals.sendDescription(call);
    } else if (!call.isOutgoing && this.callState === Connecting && call.callStart === undefined) {
      if (isOverdue(call.acceptedAt)) return this.fail(CallError.Unknown);
      if (!call.answerReceivedConfirmed) this.signals.sendDescription(call);
    }
    this.signals.sendCandidates(call);
    call.processIncomingCandidatesIfPossible();
  }

  private countDuration(call: Call): void {
    const start = (call.callStart = Date.now());
    const count = () => this.$callDuration.next(Math.round((Date.now() - start) / 1000));
    this.timers.add(interval(1000).subscribe(count));
  }

  private async acceptCall(): Promise<void> {
    const { call, support } = this;
    if (!call?.receiveOfferSDP || !this.isRingingHere) return;
    const found = await askForDevices(support, call.type);
    if (call !== this.call || !this.isRingingHere) return;
    const error = found && findDeviceError(found, call.type, support.browser);
    if (error) return this.fail(error, found.isRefusalExplained);
    if (!support.isVoipAvailable) return this.fail(CallError.BrowserNotSupported);
    await this.answer(call);
  }

  private async answer(call: Call): Promise<void> {
    call.acceptedAt = Date.now();
    this.setState(Connecting);
    this.signals.send(call, RtcSignalType.Accept, { toUserId: call.callee.id });
    const connection = await this.connect(call, CallError.Unknown);
    await connection?.createAnswer();
  }

  /** Null when the call has ended: meanwhile, or now with the given error. */
  private async connect(call: Call, errorOnFailure: CallError): Promise<CallConnection | null> {
    if (!call.turnServer) await call.turnServerRequest;
    if (call !== this.call) return null;
    try {
      this.connection = new CallConnection(call, this.session.rtcConfiguration, this.support, this.signals, {
        stateChanged: (state) => this.setState(state),
        failed: (error) => this.fail(error),
        localMediaOpened: (stream) => this.$localMediaStream.next(stream),
        cameraLost: () => this.$videoIsStopped.next(true),
        remoteMediaStarted: (media) => this.$remoteMediaStreamReceived.next(media),
        log: (message, ...details) => this.log(message, ...details),
      });
      return this.connection;
    } catch (error) {
      console.error('[VoIP]: The peer connection could not be created:', error);
      this.fail(errorOnFailure);
      return null;
    }
  }

  private fail(error: CallError, isExplained = false): void {
    // The user may be writing beside the minimised call.
    if (!isExplained) this.dialogs.showError(errorDialogs[error], undefined, true);
    this.setState(Quit);
  }

  /** Sends nothing. The next call starts with microphone and camera on. */
  private removeActiveCall(): void {
    this.timers.unsubscribe();
    this.timers = new Subscription();
    this.call?.destruct();
    this.call = this.crossingCall = null;
    this.connection = undefined;
    this.$callState.next(Idle);
    this.$activeCall.next(null);
    for (const value of [this.$callDuration, this.$localMediaStream, this.$remoteMediaStreamReceived])
      value.next(null);
    for (const choice of [this.$audioIsMuted, this.$videoIsStopped, this.$minimized]) choice.next(false);
  }

  private log(message: string, ...details: unknown[]): void {
    this.logger.ephemeral(message, LogCategory.VoIP, ...details);
  }
}
