/*
 * Lets the user choose the devices for calls and whether notifications are muted during a call.
 * The device settings are a component of their own with the save event; the toggle is placed
 * inside it and reports its change through `hasOtherChanges`. The toggle works on a copy, which
 * reaches the session only when that event arrives.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal, viewChild } from '@angular/core';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { FormCare } from '@kit/modal/form-care';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { DeviceSettingsComponent } from '@widgets/media/device-settings.component';
import { leaveUnless } from '../leave-unless';

/** The devices that calls use. */
@Component({
  selector: 'app-voip-settings',
  imports: [CardComponent, DeviceSettingsComponent, SettingsPageComponent, ToggleComponent, TranslatePipe],
  template: `
    <app-settings-page title="dashboard.settings.voip.title" icon="phone">
      @if (isOffered()) {
        <app-device-settings
          [hasOtherChanges]="muteNotificationsDuringCall() !== formerNotificationsDuringCall()"
          (saved)="save()"
        >
          <app-card title="dashboard.settings.voip.other">
            <app-toggle
              [labelOn]="'dashboard.settings.notifications.notificationsDuringCall' | translate"
              [(value)]="muteNotificationsDuringCall"
            />
          </app-card>
        </app-device-settings>
      }
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class VoipSettingsComponent {
  private readonly session = inject(TolvarinService);
  private readonly company = inject(Store).selectSignal(selectActiveCompany);

  /**
   * Without an active company this is undefined, which hides the settings just as false does.
   */
  protected readonly isOffered = computed(() =>
    this.company()?.hasMarketplaceTool(MarketplaceToolsEnum.Voip),
  );
  /**
   * The value last saved. It starts equal to the one below, and the toggle counts as changed while
   * the two differ.
   */
  protected readonly formerNotificationsDuringCall = signal(this.session.muteNotificationsDuringCall);
  protected readonly muteNotificationsDuringCall = signal(this.session.muteNotificationsDuringCall);
  private readonly devices = viewChild(DeviceSettingsComponent);

  constructor() {
    // While the settings are not offered there is no child component, so `devices()` is undefined
    // and nothing is asked.
    inject(FormCare).askWhile(() => !!this.devices()?.isEdited());
    leaveUnless(this.isOffered);
  }

  protected save(): void {
    this.session.muteNotificationsDuringCall = this.muteNotificationsDuringCall();
    // Taken from the session after the write, so that the comparison starts again from what the
    // session now holds.
    this.formerNotificationsDuringCall.set(this.session.muteNotificationsDuringCall);
  }
}
