import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';

/** How this client draws attention to news. */
@Component({
  selector: 'app-notification-settings',
  imports: [CardComponent, SettingsPageComponent, ToggleComponent, TranslatePipe],
  template: `
    <app-settings-page title="dashboard.settings.notifications.title" icon="notificationBell">
      <app-card description="dashboard.settings.notifications.description">
        <app-toggle
          [labelOn]="'dashboard.settings.notifications.notifications.stateActive' | translate"
          [labelOff]="'dashboard.settings.notifications.notifications.stateDeactive' | translate"
          [value]="session.desktopNotifications"
          (valueChange)="session.desktopNotifications = !!$event"
        />
      </app-card>
      <app-card description="dashboard.settings.notificationAnimation.description">
        <app-toggle
          [labelOn]="'dashboard.settings.notifications.notificationAnimation.stateActive' | translate"
          [labelOff]="'dashboard.settings.notifications.notificationAnimation.stateDeactive' | translate"
          [value]="session.notificationAnimation"
          (valueChange)="session.notificationAnimation = !!$event"
        />
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NotificationSettingsComponent {
  protected readonly session = inject(TolvarinService);
}
