/*
 * Renders two call controls whose look, label and icon follow the inputs, and passes each press on
 * as an event. It keeps no state of its own, so a button changes its face only once the parent
 * feeds back a new `hasVideo` or `hasAudio`.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { CallControlComponent } from '../call-control.component';

/** The camera and the microphone button. */
@Component({
  selector: 'app-device-toggles',
  imports: [CallControlComponent],
  template: `
    <app-call-control
      [look]="hasVideo() ? 'plain' : 'filled'"
      [label]="hasVideo() ? 'shared.components.call.cameraOff' : 'shared.components.call.cameraOn'"
      [icon]="hasVideo() ? 'videocam' : 'videoOff'"
      [disabled]="disabled()"
      (clicked)="toggleVideo.emit()"
    />
    <app-call-control
      [look]="hasAudio() ? 'plain' : 'filled'"
      [label]="hasAudio() ? 'shared.components.call.mute' : 'shared.components.call.unmute'"
      [icon]="hasAudio() ? 'micNormal' : 'micOff'"
      [disabled]="disabled()"
      (clicked)="toggleAudio.emit()"
    />
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeviceTogglesComponent {
  readonly hasVideo = input.required<boolean>();
  readonly hasAudio = input.required<boolean>();
  /**
   * Blocks both buttons together; a parent that leaves it out gets them enabled.
   */
  readonly disabled = input(false);
  readonly toggleVideo = output<void>();
  readonly toggleAudio = output<void>();
}
