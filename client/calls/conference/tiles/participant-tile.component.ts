/*
 * Draws one participant: a shared screen if there is one, otherwise the camera, and initials while
 * that source has no track. Signals derived from the participant input supply the tracks and the
 * speaking state, so the tile adapts when it is given another participant. Hovering reveals the
 * connection quality, and a click is only reported, leaving the parent to decide what it does.
 */
import { ChangeDetectionStrategy, Component, computed, input, output, signal } from '@angular/core';
import { IconComponent } from '@kit/icon/icon.component';
import { createIsSpeakingObserver } from '@livekit/components-core';
import { TranslatePipe } from '@ngx-translate/core';
import { type Participant, Track } from 'livekit-client';
import { startWith } from 'rxjs';
import { follow, trackOf } from '../media/participant-signals';
import { VideoTrackComponent } from '../media/video-track.component';
import { AudioTrackVisualizerComponent } from './audio-track-visualizer.component';
import { ConnectionStatusIndicatorComponent } from './connection-status-indicator.component';

/**
 * The values also serve as CSS classes on the host, and the template compares against 'full'. The
 * input takes them as plain strings, so templates need not import the enum.
 */
export enum ParticipantTileStyleEnum {
  Full = 'full',
  /** Has its name in the corner, and no camera beside a shared screen. */
  Medium = 'medium',
}

/**
 * "north  sea team" becomes "NS". The double space yields an empty part, which has to be filtered
 * out because it has no first character to put in upper case. Destructuring takes a whole code
 * point, so an emoji is not cut in half. An empty name gives an empty string.
 */
export const initialsOf = (name: string): string =>
  name
    .split(' ')
    .filter(Boolean)
    .slice(0, 2)
    .map(([first]) => first.toUpperCase())
    .join('');

/** One participant's picture, name and state. Their voice is played by the conference's host. */
@Component({
  selector: 'app-participant-tile',
  imports: [
    AudioTrackVisualizerComponent,
    ConnectionStatusIndicatorComponent,
    IconComponent,
    TranslatePipe,
    VideoTrackComponent,
  ],
  template: `
    @let main = screen() ?? camera();
    @let second = screen() && tileStyle() === 'full' ? camera() : undefined;
    @if (!main?.track) {
      <span class="initials" aria-hidden="true">{{ initials() }}</span>
    }
    <!-- A view stays while its video is published: only it can ask for the video again. -->
    @if (main) {
      <app-video-track class="main-video-track" [trackRef]="main" />
    }
    @if (second) {
      <app-video-track class="second-video-track" [trackRef]="second" />
    }
    <app-connection-status-indicator [participant]="participant()" [forceShow]="showConnectionStatus()" />
    <div class="name-bar">
      <app-icon [icon]="microphone() ? 'micNormal' : 'micOff'" />
      <bdi class="cut">{{ name() }}</bdi>
      @if (microphone()?.track; as voice) {
        <app-audio-track-visualizer [track]="voice" />
      } @else if (!microphone()) {
        <span class="visually-hidden">{{ 'dashboard.conference.muted' | translate }}</span>
      }
    </div>
    @if (canFocus()) {
      <button
        type="button"
        [attr.aria-label]="'dashboard.conference.focus' | translate: { name: name() }"
        (click)="participantClick.emit()"
      ></button>
    }
  `,
  styleUrl: './participant-tile.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[class]': 'tileStyle()',
    '[class.is-speaking]': 'isSpeaking()',
    '(pointerenter)': 'showConnectionStatus.set(true)',
    '(pointerleave)': 'showConnectionStatus.set(false)',
  },
})
export class ParticipantTileComponent {
  readonly participant = input.required<Participant>();
  readonly tileStyle = input<`${ParticipantTileStyleEnum}`>('full');
  /** Makes the tile a button that shows the participant large. */
  readonly canFocus = input(false);
  /**
   * Comes from the button that exists only with canFocus. It carries no value, as the parent knows
   * whose tile it is.
   */
  readonly participantClick = output<void>();

  protected readonly camera = trackOf(this.participant, Track.Source.Camera);
  /**
   * Takes precedence over the camera even while it has no track yet; the initials then show in the
   * meantime. In the full style the camera appears as a second picture beside it.
   */
  protected readonly screen = trackOf(this.participant, Track.Source.ScreenShare);
  /**
   * Has three cases in the template: nothing published shows the muted icon and its hidden text, a
   * publication without a track shows only the normal icon, and one with a track adds the moving
   * bars.
   */
  protected readonly microphone = trackOf(this.participant, Track.Source.Microphone);
  /**
   * The observer reports changes only, so the current state is put first. Otherwise someone
   * already speaking would not be marked until their next change.
   */
  protected readonly isSpeaking = follow(this.participant, (one) =>
    createIsSpeakingObserver(one).pipe(startWith(one.isSpeaking)),
  );
  /**
   * An empty name falls back as well, not just a missing one, so the initials are then "U".
   */
  protected readonly name = computed(() => this.participant().name || 'User');
  protected readonly initials = computed(() => initialsOf(this.name()));
  protected readonly showConnectionStatus = signal(false);
}
