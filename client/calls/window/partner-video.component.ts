/*
 * Plays the partner's stream and lays the avatar over it while the picture is black. A timer
 * copies the current frame to a tiny canvas, and the reading of its pixels sets the signal that
 * shows or removes the avatar. Apart from that, the resize event of the video element records
 * whether the picture is upright, from which the styles choose between filling the space and
 * fitting into it.
 */
import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  input,
  numberAttribute,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import type { User } from '@core/models/people/user';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { interval } from 'rxjs';

/**
 * The avatar can come or go up to this long after the camera changes.
 */
const CHECK_MS = 500;
const SAMPLE_PX = 8;
/** Coding turns some of the black into almost black. A camera in the dark still shows noise. */
const DARKEST = 4;

/** The partner's moving picture, or their avatar while their camera is off. */
@Component({
  selector: 'app-partner-video',
  imports: [ProfileImageComponent],
  template: `
    <video
      #video
      id="remote-video"
      autoplay
      playsinline
      [class.upright]="isUpright()"
      [muted]="true"
      [srcObject]="stream()"
      [attr.aria-label]="partner().name"
      (resize)="isUpright.set(video.videoHeight > video.videoWidth)"
    ></video>
    @if (isCameraOff()) {
      <div><app-profile-image [user]="partner()" [sizePx]="avatarPx()" /></div>
    }
  `,
  styles: `
    :host {
      position: relative;
      display: block;
    }

    video {
      display: block;
      width: 100%;
      height: 100%;
      max-height: inherit;
      object-fit: cover;
    }

    /* Between a phone and a desktop, filling the whole page would leave a part of the face. */
    @media (orientation: landscape) {
      :host(.remote) video.upright {
        object-fit: contain;
      }
    }

    @media (orientation: portrait) {
      :host(.remote) video:not(.upright) {
        object-fit: contain;
      }
    }

    div {
      position: absolute;
      inset: 0;
      display: grid;
      place-items: center;
      background: var(--desk);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PartnerVideoComponent {
  readonly partner = input.required<User>();
  readonly stream = input.required<MediaStream | null>();
  readonly avatarPx = input(160, { transform: numberAttribute });

  /**
   * A required view query throws if it is read before the view exists, so it is read in the timer
   * and not in the constructor itself.
   */
  private readonly video = viewChild.required<ElementRef<HTMLVideoElement>>('video');
  protected readonly isCameraOff = signal(false);
  protected readonly isUpright = signal(false);
  private readonly sample = new OffscreenCanvas(SAMPLE_PX, SAMPLE_PX).getContext('2d', {
    willReadFrequently: true,
  })!;

  constructor() {
    // A camera that is switched off goes on sending, and no signal tells of it: only the black picture does.
    interval(CHECK_MS)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.isCameraOff.set(this.isBlack(this.video().nativeElement)));
  }

  private isBlack(video: HTMLVideoElement): boolean {
    // Without a known size there is no frame to judge. The untouched canvas would read as black
    // and bring up the avatar before the picture arrives.
    if (!video.videoWidth) return false;
    this.sample.drawImage(video, 0, 0, SAMPLE_PX, SAMPLE_PX);
    const { data } = this.sample.getImageData(0, 0, SAMPLE_PX, SAMPLE_PX);
    // Four bytes make a pixel, and the fourth is its opacity, which is skipped. A pixel of 4, 3, 0
    // still counts as black, while a single 5 in one colour ends the search and means that the
    // camera is on.
    return data.every((value, at) => at % 4 === 3 || value <= DARKEST);
  }
}
