import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';

/** Whether the desktop client starts when the user logs in to their computer. */
@Component({
  selector: 'app-start-settings',
  imports: [
    AlertComponent,
    CardComponent,
    InfoBannerComponent,
    SettingsPageComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  template: `
    <app-settings-page title="dashboard.settings.start.title" icon="autoPlay">
      <app-card description="dashboard.settings.start.description">
        @if (shell) {
          <app-toggle
            [labelOn]="'dashboard.settings.start.active' | translate"
            [labelOff]="'dashboard.settings.start.deactive' | translate"
            [value]="startsAtLogin"
            [disabled]="isLocked"
            (valueChange)="toggleAutoLaunch($event)"
          />
          @if (isLocked) {
            <app-info-banner [text]="'dashboard.settings.start.locked' | translate" />
          }
        } @else {
          <app-alert type="danger">{{ 'dashboard.settings.start.notSupported' | translate }}</app-alert>
        }
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class StartSettingsComponent {
  protected readonly shell = inject(ShellBridgeService).shellBridge;
  protected readonly isLocked = inject(TolvarinService).autoStartFromRegistry !== null;

  protected readonly startsAtLogin = !!this.shell?.getAutolauncherState();

  protected toggleAutoLaunch(starts: boolean): void {
    if (starts) this.shell?.activateAutolauncher();
    else this.shell?.deactivateAutolauncher();
  }
}
