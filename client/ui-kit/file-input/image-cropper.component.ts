import { ChangeDetectionStrategy, Component, input, linkedSignal, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { type ImageCroppedEvent, ImageCropperComponent as Cropper } from 'ngx-image-cropper';

import { AlertComponent } from '../panels/alert.component';

/** A frame over a chosen picture. The arrow keys move it, and resize it together with Shift. */
@Component({
  selector: 'app-image-cropper',
  imports: [AlertComponent, Cropper, TranslatePipe],
  template: `
    @if (hasFailed()) {
      <app-alert type="danger">{{ 'dashboard.imagePicker.unreadable' | translate }}</app-alert>
    } @else {
      <!-- The cropper measures from the left in every language. -->
      <image-cropper
        dir="ltr"
        format="png"
        output="base64"
        alignImage="center"
        imageAltText=""
        [cropperFrameAriaLabel]="'dashboard.imagePicker.modal.title' | translate"
        [imageChangedEvent]="imageChangedEvent()"
        [aspectRatio]="aspectRatio()"
        [maintainAspectRatio]="maintainAspectRatio()"
        [resizeToWidth]="resizeToWidth()"
        [resizeToHeight]="resizeToHeight()"
        (imageCropped)="imageCropped.emit($event)"
        (loadImageFailed)="hasFailed.set(true)"
      />
    }
  `,
  styles: `
    :host {
      display: block;
      max-width: 300px;
      margin-inline: auto;
      --cropper-outline-color: var(--scrim);
      --cropper-overlay-color: var(--raised);
    }

    image-cropper {
      max-height: 50vh;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ImageCropperComponent {
  readonly aspectRatio = input(1);
  readonly maintainAspectRatio = input(true);
  readonly resizeToWidth = input(512);
  readonly resizeToHeight = input(512);
  /** The change event of the file field in which the picture was chosen. The field must still hold the file. */
  readonly imageChangedEvent = input<Event | null>();
  /** After every change of the frame; `base64` is a PNG data URL. */
  readonly imageCropped = output<ImageCroppedEvent>();

  protected readonly hasFailed = linkedSignal({ source: this.imageChangedEvent, computation: () => false });
}
