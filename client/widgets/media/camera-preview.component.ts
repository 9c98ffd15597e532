import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { deviceStream } from './device-stream';

/** The mirrored picture of one camera. The camera is on only while this is shown. */
@Component({
  selector: 'app-camera-preview',
  imports: [TranslatePipe],
  template: `
    <video
      autoplay
      playsinline
      [muted]="true"
      [srcObject]="stream()"
      [attr.aria-label]="'shared.components.media.preview' | translate"
    ></video>
  `,
  styles: `
    :host {
      display: block;
      aspect-ratio: 16 / 9;
      overflow: hidden;
      border-radius: var(--radius-m);
      background: var(--sunken);
    }

    video {
      display: block;
      width: 100%;
      height: 100%;
      object-fit: cover;
      scale: -1 1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CameraPreviewComponent {
  /** None keeps the preview dark. */
  readonly deviceId = input<string | null>();
  protected readonly stream = deviceStream('video', this.deviceId);
}
