/*
 * Shows one track in two video elements and reports whether they are on screen, which decides if a
 * remote video is received. Two effects follow `trackRef`, and each undoes its work before it runs
 * for a new reference and when the component goes away.
 */
import {
  ChangeDetectionStrategy,
  Component,
  effect,
  ElementRef,
  inject,
  input,
  viewChildren,
} from '@angular/core';
import type { LiveTrack } from './participant-signals';
import { reportVisibility } from './video-demand';

/** The whole picture. A blurred copy fills the room around it. */
@Component({
  selector: 'app-video-track',
  template: `
    <video #player class="background" [muted]="true"></video>
    <video #player class="main" [muted]="true"></video>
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
    }

    .main {
      object-fit: contain;
    }

    .background {
      object-fit: cover;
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

  constructor() {
    effect((onCleanup) => {
      const { track } = this.trackRef();
      for (const { nativeElement } of this.players()) {
        track?.attach(nativeElement);
        // Closes over the track that was attached, since `trackRef` already holds the next one
        // when this runs.
        onCleanup(() => track?.detach(nativeElement));
      }
    });
    effect((onCleanup) => {
      const reference = this.trackRef();
      // Several reports can arrive at once, and the last one is the present state. `this` tells
      // this view from others of the same publication.
      const observer = new IntersectionObserver((reports) =>
        reportVisibility(reference, this, reports.at(-1)!.isIntersecting),
      );
      observer.observe(this.element);
      onCleanup(() => {
        observer.disconnect();
        // A view that is gone must not go on counting as visible, or the video would stay
        // subscribed.
        reportVisibility(reference, this, false);
      });
    });
  }
}
