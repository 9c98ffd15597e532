/*
 * Renders a stop icon with the recorded time, and opens the target's upload dialog on a click.
 * Target and time are derived from signals of the ScreenCapturerService, and without a target
 * nothing is rendered.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { minutesAndSeconds } from '../elapsed-time';
import { ScreenCapturerService } from './screen-capturer.service';

/** Says in the icon column that the screen is being recorded, or was, and leads back to the recording's dialog. */
@Component({
  selector: 'app-recording-sign',
  imports: [IconButtonComponent],
  template: `
    @if (target(); as target) {
      <div>
        <app-icon-button
          hoverText="dashboard.navigation.titles.screenRecording"
          balloonPosition="left"
          icon="stopCircle"
          (clicked)="target.openUploadDialog()"
        />
        <span role="timer" dir="ltr">{{ duration() }}</span>
      </div>
    }
  `,
  styles: `
    :host {
      display: contents;
    }

    div {
      display: grid;
      justify-items: center;
      color: var(--danger);
      font: var(--type-meta);
      --icon-ink: var(--danger);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class RecordingSignComponent {
  protected readonly capturer = inject(ScreenCapturerService);

  /**
   * The running recording goes first, then the target that has waited longest, as new ones are
   * appended. A capture without a chat has no dialog, so it falls through to the waiting ones.
   */
  protected readonly target = computed(
    () => this.capturer.currentCapture()?.chat ?? this.capturer.waitingFor().at(0),
  );
  /**
   * The service keeps the last duration after a stop, so a waiting recording still shows its time.
   */
  protected readonly duration = computed(() => minutesAndSeconds(this.capturer.durationInSec()));
}
