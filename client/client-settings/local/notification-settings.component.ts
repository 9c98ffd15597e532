import { ChangeDetectionStrategy, Component, DestroyRef, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { TranslatePipe } from '@ngx-translate/core';
import { fromEvent } from 'rxjs';

/** How this client draws attention to news. */
@Component({
  selector: 'app-notification-settings',
  imports: [AlertComponent, CardComponent, SettingsPageComponent, ToggleComponent, TranslatePipe],
  template: `
    <app-settings-page title="dashboard.settings.notifications.title" icon="notificationBell">
      <app-card description="dashboard.settings.notifications.description">
        <div class="stack">
          <app-toggle
            [labelOn]="'dashboard.settings.notifications.notifications.stateActive' | translate"
            [labelOff]="'dashboard.settings.notifications.notifications.stateDeactive' | translate"
            [value]="session.desktopNotifications"
            (valueChange)="toggleNotices($event)"
          />
          @if (session.desktopNotifications && isBlocked()) {
            <app-alert type="danger">{{ 'dashboard.settings.notifications.blocked' | translate }}</app-alert>
          }
        </div>
      </app-card>
      <app-card description="dashboard.settings.notificationAnimation.description">
        <app-toggle
          [labelOn]="'dashboard.settings.notifications.notificationAnimation.stateActive' | translate"
          [labelOff]="'dashboard.settings.notifications.notificationAnimation.stateDeactive' | translate"
          [value]="session.notificationAnimation"
          (valueChange)="session.notificationAnimation = $event"
        />
      </app-card>
    </app-settings-page>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NotificationSettingsComponent {
  protected readonly session = inject(TolvarinService);
  private readonly inShell = !!inject(ShellBridgeService).shellBridge;
  private readonly lifetime = inject(DestroyRef);

  /** The browser refuses notifications. The desktop program asks no browser. */
  protected readonly isBlocked = signal(false);

  constructor() {
    if (!this.inShell) void this.followPermission();
  }

  protected toggleNotices(on: boolean): void {
    this.session.desktopNotifications = on;
    // Browsers only ask in answer to a click.
    if (on && !this.inShell && 'Notification' in window && Notification.permission === 'default')
      void Notification.requestPermission();
  }

  private async followPermission(): Promise<void> {
    const read = () =>
      this.isBlocked.set(!('Notification' in window) || Notification.permission === 'denied');
    read();
    const status = await navigator.permissions.query({ name: 'notifications' }).catch(() => null);
    if (status) fromEvent(status, 'change').pipe(takeUntilDestroyed(this.lifetime)).subscribe(read);
  }
}
