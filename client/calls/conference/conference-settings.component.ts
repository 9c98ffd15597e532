/*
 * Wraps the device settings in a modal and passes what is saved on to the conference. Closing the
 * dialog emits `closed` alone, whereas saving emits `saved` and then `closed`.
 */
import { ChangeDetectionStrategy, Component, inject, output } from '@angular/core';
import type { PreferredDevices } from '@core/session/ui-settings';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { DeviceSettingsComponent } from '@widgets/media/device-settings.component';
import { ConferenceService } from './conference.service';

/** The device settings as a dialog. A running conference follows what is saved. */
@Component({
  selector: 'app-conference-settings',
  imports: [DeviceSettingsComponent, DIALOG_PARTS],
  template: `
    <app-modal [width]="560" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.conference.settingsModal.title' | translate }}</app-modal-head>
      <app-modal-content><app-device-settings (saved)="apply($event)" /></app-modal-content>
    </app-modal>
  `,
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ConferenceSettingsComponent {
  readonly saved = output<void>();
  /** Also after saving. */
  readonly closed = output<void>();
  private readonly conference = inject(ConferenceService);

  /**
   * Works without a running conference as well: `switchDevices` moves only sources that have a
   * track, so in the join dialog it changes nothing. `saved` comes before `closed`, so that the
   * parent can take up the new devices before it removes the dialog.
   */
  protected apply(devices: PreferredDevices): void {
    this.conference.switchDevices(devices);
    this.saved.emit();
    this.closed.emit();
  }
}
