import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { NotificationCenterService } from '@messaging/notifications/notification-center.service';

/** Opens the notification center and counts what waits for an answer there. */
@Component({
  selector: 'app-notification-bell',
  imports: [IconButtonComponent],
  template: `
    <app-icon-button
      hoverText="dashboard.chats.sidebar.chatNotifications.head"
      balloonPosition="left"
      [class.notification-animation]="isAnimated() && count()"
      icon="notificationBell"
      [badge]="count()"
      [iconBtnIsSelected]="sidebar.activeSidebarType() === panel"
      (clicked)="sidebar.setActiveSidebarType(panel)"
    />
  `,
  styles: `
    :host {
      display: flex;
    }

    @media (prefers-reduced-motion: no-preference) {
      .notification-animation {
        animation: ring 120s linear infinite;
      }
    }

    @keyframes ring {
      0.1%,
      0.3%,
      0.5% {
        rotate: 12deg;
      }
      0.2%,
      0.4% {
        rotate: -12deg;
      }
      0.6% {
        rotate: 0deg;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class NotificationBellComponent {
  protected readonly sidebar = inject(RightSidebarService);
  protected readonly count = toSignal(inject(NotificationCenterService).openNotificationsCount$);
  protected readonly isAnimated = toSignal(inject(TolvarinService).notificationAnimation$);

  protected readonly panel = ActiveSidebarTypeEnum.Notifications;
}
