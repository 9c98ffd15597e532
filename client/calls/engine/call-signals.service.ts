import { inject, Injectable } from '@angular/core';
import { RTCSignal, RtcSignalType } from '@core/models/calls/rtc-signal';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { SocketService } from '@messaging/events/socket.service';
import { first } from 'rxjs';
import type { Call } from './call';
import { decryptSignal, encryptSignal, hasPayload } from './signal-cipher';

/** These are sent once. Whatever else gets lost is repeated. */
const LEAVING = [RtcSignalType.Quit, RtcSignalType.Decline];

/** Sends and opens the signals of a call, under its chat key. */
@Injectable({ providedIn: 'root' })
export class CallSignalsService {
  private readonly session = inject(TolvarinService);
  private readonly socket = inject(SocketService);
  private readonly connection = inject(SocketConnectionService);
  private readonly developerTools = inject(DeveloperToolsService);

  /** To the calling partner, unless `fields` names somebody else. */
  send(call: Call, signalType: RtcSignalType, fields: Partial<RTCSignal> = {}): void {
    const signal = Object.assign(new RTCSignal(), {
      callId: call.id,
      fromUserId: this.session.userInfo?.id,
      deviceId: this.session.deviceId,
      toUserId: call.callingPartner.id,
      signalType,
      ...fields,
    });
    const emit = () => this.socket.emitCallSignal(signal, !this.refusesPlainSignals());
    // The server drops what comes before it knows this session again, and the partner would ring on.
    if (LEAVING.includes(signalType) && !this.connection.connected)
      return void this.connection.connected$.pipe(first(Boolean)).subscribe(emit);
    // Without a wait, so that a closing page still gets its "quit" out.
    if (!hasPayload(signal)) return emit();
    if (call.encryptionKey) return void encryptSignal(signal, call.encryptionKey).then(emit);
    console.warn('[WARN] The chat this call belongs to is not encrypted. No encryption key defined');
    emit();
  }

  /** The offer of an outgoing call or the answer of an incoming one, once it is made. */
  sendDescription(call: Call): void {
    const { Offer, Answer } = RtcSignalType;
    const sdp = call.peerConnection?.localDescription?.sdp;
    if (sdp) this.send(call, call.isOutgoing ? Offer : Answer, { sdp });
  }

  sendCandidates(call: Call, candidates = call.outgoingCandidates): void {
    if (candidates.size) this.send(call, RtcSignalType.Candidate, { candidates });
  }

  /** Decrypts a received signal. False when it must not be used. */
  async open(call: Call, signal: RTCSignal): Promise<boolean> {
    if ((await decryptSignal(signal, call.encryptionKey)) || !this.refusesPlainSignals()) return true;
    console.error(
      '[ERROR][VOIP] ActiveCallService.handleRTCSignal RTC Event wasnt encypted and VoIP Backwards compatibility disabled',
    );
    return false;
  }

  private refusesPlainSignals(): boolean {
    return this.developerTools.isFlagEnabled(DeveloperFlags.VoIPDisableBackwardsCompatiblity);
  }
}
