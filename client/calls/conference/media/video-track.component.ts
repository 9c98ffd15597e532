import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  viewChildren,
} from '@angular/core';
import { Track } from 'livekit-client';
import type { LiveTrack } from './participant-signals';
import { reportVisibility } from './video-demand';

/** A camera fills the view. A screen is never cropped: a blurred copy fills the room around it. */
@Component({
  selector: 'app-video-track',
  template: `
    @if (isScreen()) {
      <video #player class="background" [muted]="true"></video>
    }
    <video #player class="main" [class.whole]="isScreen()" [muted]="true"></video>
  `,
  styles: `
    :host {
      overflow: hidden;
      contain: paint;
    }

    video {
      position: absolute;
      inset: 0;
      width: 100%;
      height: 100%;
      object-fit: cover;
    }

    .whole {
      object-fit: contain;
    }

    .background {
      filter: blur(15px) brightness(70%);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { 'aria-hidden': 'true' },
})
export class VideoTrackComponent {
  readonly trackRef = input.required<LiveTrack>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private readonly players = viewChildren<ElementRef<HTMLVideoElement>>('player');
  protected readonly isScreen = computed(() => this.trackRef().source === Track.Source.ScreenShare);

  constructor() {
    effect((onCleanup) => {
      const { track } = this.trackRef();
      for (const { nativeElement } of this.players()) {
        track?.attach(nativeElement);
        onCleanup(() => track?.detach(nativeElement));
      }
    });
    effect((onCleanup) => {
      const reference = this.trackRef();
      const observer = new IntersectionObserver((reports) =>
        reportVisibility(reference, this, reports.at(-1)!.isIntersecting),
      );
      observer.observe(this.element);
      onCleanup(() => {
        observer.disconnect();
        reportVisibility(reference, this, false);
      });
    });
  }
}
