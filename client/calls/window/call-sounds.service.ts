import { inject, Injectable } from '@angular/core';
import { InternalCallState } from '@core/models/calls/call-state';
import { type Sound, soundFile, SpeakerService } from '@widgets/media/speaker';
import { pairwise } from 'rxjs';
import { ActiveCallService } from '../engine/active-call.service';

const { Disconnected, Initialising, Occupied, Quit, Ringing } = InternalCallState;

const PLAYS: Record<Sound, number> = { ringing: Infinity, dial: Infinity, end: 1, busy: 3 };

/** The sound that a call's new state starts. */
function soundFor(state: InternalCallState, before: InternalCallState, isOutgoing: boolean) {
  if (!isOutgoing && (state === Initialising || state === Ringing)) return 'ringing';
  if (!isOutgoing) return state === Disconnected ? 'end' : null;
  if (state === Ringing) return 'dial';
  if (state === Occupied) return 'busy';
  return (state === Quit || state === Disconnected) && before !== Occupied ? 'end' : null;
}

/**
 * Ringing and dial tone last as long as their state. End sound and busy tone play out, also after the call, unless the
 * next one rings or is answered.
 */
@Injectable({ providedIn: 'root' })
export class CallSoundsService {
  private readonly speakers = inject(SpeakerService);

  private readonly playing = new Map<Sound, HTMLAudioElement>();

  constructor() {
    const engine = inject(ActiveCallService);
    engine.$callState.pipe(pairwise()).subscribe(([before, state]) => {
      const call = engine.activeCall;
      // A call that fails while it is created has never been shown or heard.
      const isShown = call && before !== InternalCallState.Creating;
      const sound = isShown ? soundFor(state, before, call.isOutgoing) : null;
      const isNext = sound === 'ringing' || state === InternalCallState.Connecting;
      for (const one of this.playing.keys())
        if (one !== sound && (isNext || PLAYS[one] === Infinity)) this.stop(one);
      if (sound && !this.playing.has(sound)) void this.play(sound);
    });
  }

  private async play(sound: Sound): Promise<void> {
    const player = new Audio(soundFile(sound));
    const isWanted = () => this.playing.get(sound) === player;
    // A page that the user has not touched yet may refuse to play.
    const start = () => player.play().catch(() => isWanted() && this.stop(sound));
    let playsLeft = PLAYS[sound];
    player.loop = playsLeft === Infinity;
    player.onended = () => (--playsLeft ? start() : this.stop(sound));
    this.playing.set(sound, player);
    await this.speakers.route(player);
    if (isWanted()) await start();
  }

  private stop(sound: Sound): void {
    this.playing.get(sound)?.pause();
    this.playing.delete(sound);
  }
}
