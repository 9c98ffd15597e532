import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { SpeakerDirective } from '@widgets/media/speaker';
import { type Participant, Track } from 'livekit-client';
import { trackOf } from './participant-signals';

/** Plays a participant's voice. The library does not get the element, since it would choose the speaker itself. */
@Component({
  selector: 'app-audio-track',
  imports: [SpeakerDirective],
  template: '<audio appSpeaker autoplay [srcObject]="stream()"></audio>',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AudioTrackComponent {
  readonly participant = input.required<Participant>();

  private readonly microphone = trackOf(this.participant, Track.Source.Microphone);
  protected readonly stream = computed(() => {
    const track = this.microphone()?.track;
    return track ? new MediaStream([track.mediaStreamTrack]) : null;
  });
}
