/*
 * Turns a participant's microphone track into a stream and plays it on an audio element. Signals
 * drive it: another track gives another stream, and the effect then ends the former attempt to
 * play and starts a new one. If the browser refuses, the attempt waits for a press and is counted
 * in `silencedVoices` meanwhile.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  type ElementRef,
  inject,
  input,
  viewChild,
} from '@angular/core';
import { SpeakerDirective } from '@widgets/media/speaker';
import { type Participant, Track } from 'livekit-client';
import { defer, EMPTY, finalize, first, fromEvent, merge, type Observable, retry } from 'rxjs';
import { ConferenceService } from '../conference.service';
import { trackOf } from './participant-signals';

/** On phones, only elements that can be clicked send a click. */
const PRESSES = ['click', 'keydown', 'touchend'];

/** Plays a participant's voice. The library does not get the element, since it would choose the speaker itself. */
@Component({
  selector: 'app-audio-track',
  imports: [SpeakerDirective],
  template: '<audio #player appSpeaker autoplay></audio>',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AudioTrackComponent {
  private readonly conference = inject(ConferenceService);

  readonly participant = input.required<Participant>();

  private readonly player = viewChild.required<ElementRef<HTMLAudioElement>>('player');
  private readonly microphone = trackOf(this.participant, Track.Source.Microphone);
  /**
   * Null while the microphone is muted or not received, which empties the player and starts no
   * playback.
   */
  private readonly stream = computed(() => {
    const track = this.microphone()?.track;
    return track ? new MediaStream([track.mediaStreamTrack]) : null;
  });

  constructor() {
    effect((onCleanup) => {
      const player = this.player().nativeElement;
      player.srcObject = this.stream();
      if (!player.srcObject) return;
      const isRefused = ({ name }: DOMException) => name === 'NotAllowedError';
      // `defer` calls `play()` anew at each retry. An error other than a refusal gets `EMPTY`, on
      // which `retry` completes quietly.
      const playing = defer(() => player.play())
        .pipe(retry({ delay: (error) => (isRefused(error) ? this.nextPress() : EMPTY) }))
        .subscribe();
      onCleanup(() => playing.unsubscribe());
    });
  }

  /** Some browsers let a sound begin only during a press. */
  private nextPress(): Observable<unknown> {
    const { silencedVoices } = this.conference;
    // `finalize` takes this back after a press as well as after an unsubscribe. Two waiting voices
    // make 2, and one click brings both back to 0.
    silencedVoices.update((count) => count + 1);
    return merge(...PRESSES.map((press) => fromEvent(document, press, { capture: true }))).pipe(
      first(),
      finalize(() => silencedVoices.update((count) => count - 1)),
    );
  }
}
