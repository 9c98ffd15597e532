import {
  ChangeDetectionStrategy,
  Component,
  type ElementRef,
  input,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { ImagePickerComponent, type StorePicture } from './image-picker.component';

/** Asks for a picture and lets it be cropped, once `open()` is called in a click. It shows nothing of its own. */
@Component({
  selector: 'app-image-chooser',
  imports: [ImagePickerComponent],
  template: `
    <input
      #field
      hidden
      type="file"
      [accept]="accept()"
      (change)="imageChangedEvent.set(field.files?.length ? $event : null)"
    />
    @if (imageChangedEvent(); as event) {
      @defer (on immediate) {
        <app-image-picker
          [imageChangedEvent]="event"
          [store]="store()"
          (onImageCropped)="onImageCropped.emit($event)"
          (close)="cancelImageChange()"
        />
      }
    }
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ImageChooserComponent {
  readonly accept = input('image/png,image/x-png,image/jpeg,image/gif,image/svg+xml');
  /** The crop dialog stays until the picture is stored. */
  readonly store = input<StorePicture>();
  /** A PNG data URL of 512 by 512 pixels. */
  readonly onImageCropped = output<string>();

  protected readonly imageChangedEvent = signal<Event | null>(null);
  private readonly field = viewChild.required<ElementRef<HTMLInputElement>>('field');

  open(): void {
    this.field().nativeElement.click();
  }

  protected cancelImageChange(): void {
    // Otherwise choosing the same file again would not count as a change.
    this.field().nativeElement.value = '';
    this.imageChangedEvent.set(null);
  }
}
