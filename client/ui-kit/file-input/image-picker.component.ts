import { ChangeDetectionStrategy, Component, input, linkedSignal, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { ButtonEnum } from '../button/button-styles';
import { ButtonComponent } from '../button/button.component';
import {
  ModalContentComponent,
  ModalFooterComponent,
  ModalHeadComponent,
} from '../modal/modal-slots.component';
import { ModalComponent } from '../modal/modal.component';
import { ImageCropperComponent } from './image-cropper.component';

/** The dialog in which a chosen picture is cropped to a square. */
@Component({
  selector: 'app-image-picker',
  imports: [
    ButtonComponent,
    ImageCropperComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    TranslatePipe,
  ],
  template: `
    <app-modal [width]="420" (close)="close.emit()">
      <app-modal-head>{{ 'dashboard.imagePicker.modal.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ 'dashboard.settings.profileInfo.profileImage.modal.description' | translate }}</p>
        <app-image-cropper
          [imageChangedEvent]="imageChangedEvent()"
          (imageCropped)="picture.set($event.base64 ?? '')"
        />
      </app-modal-content>
      <app-modal-footer>
        <app-button
          type="button"
          text="dashboard.imagePicker.modal.save"
          data-test-id="image-picker_save_btn"
          [buttonType]="looks.ContainedButton"
          [disabled]="!picture()"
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
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ImagePickerComponent {
  /** The change event of the file field in which the picture was chosen. The field must still hold the file. */
  readonly imageChangedEvent = input<Event | null>();
  /** A PNG data URL of 512 by 512 pixels. */
  readonly onImageCropped = output<string>();
  readonly close = output<void>();

  protected readonly looks = ButtonEnum;
  protected readonly picture = linkedSignal({ source: this.imageChangedEvent, computation: () => '' });

  protected save(): void {
    this.onImageCropped.emit(this.picture());
    this.close.emit();
  }
}
