import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { InternalCallState } from '@core/models/calls/call-state';
import { type Sound, soundFile, SpeakerService } from '@widgets/media/speaker';
import { first, fromEvent, merge, pairwise } from 'rxjs';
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

  private readonly players: Record<Sound, HTMLAudioElement> = {
    ringing: new Audio(),
    dial: new Audio(),
    end: new Audio(),
    busy: new Audio(),
  };
  /** Each with a mark of its own, as it may be stopped and start again. */
  private readonly playing = new Map<Sound, symbol>();

  constructor() {
    merge(...['click', 'keydown'].map((press) => fromEvent(document, press, { capture: true })))
      .pipe(first(), takeUntilDestroyed())
      .subscribe(() => this.unlock());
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

  /** Some browsers let only those players sound later that were loaded in a press. */
  private unlock(): void {
    for (const sound of Object.keys(PLAYS) as Sound[])
      if (!this.playing.has(sound)) this.players[sound].load();
  }

  private async play(sound: Sound): Promise<void> {
    const player = this.players[sound];
    const mark = Symbol();
    const isWanted = () => this.playing.get(sound) === mark;
    // A page that the user has not touched yet may refuse to play.
    const start = () => player.play().catch(() => isWanted() && this.stop(sound));
    let playsLeft = PLAYS[sound];
    player.src = soundFile(sound);
    player.loop = playsLeft === Infinity;
    player.onended = () => (--playsLeft ? start() : this.stop(sound));
    this.playing.set(sound, mark);
    await this.speakers.route(player);
    if (isWanted()) await start();
  }

  private stop(sound: Sound): void {
    if (this.playing.delete(sound)) this.players[sound].pause();
  }
}
