import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';

import { injectDialogError } from '../modal/dialog-error';
import { DIALOG_PARTS } from '../modal/dialog-parts';
import { AlertComponent } from '../panels/alert.component';
import { ImageCropperComponent } from './image-cropper.component';

/** Stores a picture, a PNG data URL. Yields what went wrong, as text or as translation key, or nothing. */
export type StorePicture = (picture: string) => Promise<string | undefined>;

/** The dialog in which a chosen picture is cropped to a square. */
@Component({
  selector: 'app-image-picker',
  imports: [AlertComponent, DIALOG_PARTS, ImageCropperComponent],
  template: `
    <app-modal [width]="420" (close)="close.emit()">
      <app-modal-head>{{ 'dashboard.imagePicker.modal.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ 'dashboard.settings.profileInfo.profileImage.modal.description' | translate }}</p>
        <app-image-cropper
          [imageChangedEvent]="imageChangedEvent()"
          (imageCropped)="picture.set($event.base64 ?? '')"
        />
        @if (error(); as text) {
          <app-alert role="alert" type="danger">{{ text | translate }}</app-alert>
        }
      </app-modal-content>
      <app-modal-footer>
        <app-button
          type="button"
          text="dashboard.imagePicker.modal.save"
          data-test-id="image-picker_save_btn"
          buttonType="containedButton"
          [disabled]="!picture()"
          [loading]="isStoring()"
          (clicked)="save()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    :host {
      display: none;
    }

    p {
      margin-block-end: var(--space-4);
    }

    app-alert {
      margin-block-start: var(--space-4);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ImagePickerComponent {
  /** The change event of the file field in which the picture was chosen. The field must still hold the file. */
  readonly imageChangedEvent = input<Event | null>();
  /** The dialog stays until the picture is stored: nobody should have to choose and crop it again. */
  readonly store = input<StorePicture>();
  /** A PNG data URL of 512 by 512 pixels. */
  readonly onImageCropped = output<string>();
  readonly close = output<void>();
  private readonly lifetime = inject(DestroyRef);

  protected readonly picture = linkedSignal({ source: this.imageChangedEvent, computation: () => '' });
  protected readonly isStoring = signal(false);
  protected readonly error = injectDialogError();

  protected async save(): Promise<void> {
    if (this.isStoring()) return;
    const picture = this.picture();
    this.onImageCropped.emit(picture);
    this.error.set('');
    this.isStoring.set(true);
    const failure = await this.store()?.(picture);
    this.isStoring.set(false);
    if (failure) this.error.set(failure);
    else if (!this.lifetime.destroyed) this.close.emit();
  }
}
