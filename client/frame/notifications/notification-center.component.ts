/*
 * Shows the notifications held by NotificationCenterService and asks it for page 0 on creation and
 * again whenever newNotification$ emits, while scrolling calls loadNext without an argument. Three
 * signals drive the template: cards come first, and an empty list shows either the failure with
 * its retry or, once loading is over, the empty notice. The spinner can stand below cards as well.
 * Two more subscriptions close the sidebar after a navigation and keep the focus inside the panel;
 * they end with the component.
 */
import { ChangeDetectionStrategy, Component, ElementRef, inject, output } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, NavigationSkipped, Router } from '@angular/router';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { AsideTitleComponent } from '@kit/panels/aside-title.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { NotificationCenterService } from '@messaging/notifications/notification-center.service';
import { TranslatePipe } from '@ngx-translate/core';
import { filter } from 'rxjs';
import { NotificationBubbleComponent } from './notification-bubble.component';

/** The right sidebar's list of notifications. */
@Component({
  selector: 'app-notification-center',
  imports: [
    AsideTitleComponent,
    IconComponent,
    InfiniteScrollDirective,
    LoadFailedComponent,
    NotificationBubbleComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  template: `
    <app-aside-title (onClose)="onClose.emit()">
      {{ 'dashboard.chats.sidebar.chatNotifications.head' | translate }}
    </app-aside-title>
    <div class="list" aria-live="polite" (appInfiniteScroll)="center.loadNext()">
      @for (notification of notifications(); track notification.id) {
        <app-notification-bubble [attr.data-id]="notification.id" [notification]="notification" />
      } @empty {
        @if (hasFailed()) {
          <app-icon icon="wifiError" />
          <app-load-failed text="errorMsgs.timeoutError" (retry)="center.loadNext(0)" />
        } @else if (!isLoading()) {
          <app-icon icon="notificationBell" />
          <p>{{ 'dashboard.chats.sidebar.chatNotifications.noNewNotifications' | translate }}</p>
        }
      }
      @if (isLoading()) {
        <app-spinner />
      }
    </div>
  `,
  styles: `
    :host {
      display: grid;
      grid-template: auto minmax(0, 1fr) / minmax(0, 1fr);
      outline: none;
    }

    .list {
      position: relative;
      display: grid;
      grid-template-columns: minmax(0, 1fr);
      grid-auto-rows: max-content;
      gap: var(--space-2);
      padding: var(--space-3);
      overflow: hidden auto;
      scrollbar-width: thin;
    }

    app-icon {
      width: 40px;
      height: 40px;
      margin-block-start: var(--space-12);
      --icon-ink: var(--icon-faint);
    }

    app-icon,
    app-spinner,
    p {
      justify-self: center;
      color: var(--text-faint);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { tabindex: '-1' },
})
export class NotificationCenterComponent {
  readonly onClose = output<void>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly center = inject(NotificationCenterService);

  /**
   * With requireSync, notifications$ must emit as soon as it is subscribed to, or toSignal throws.
   * In return the signal is never undefined, so the template can loop over it without a check.
   */
  protected readonly notifications = toSignal(this.center.notifications$, { requireSync: true });
  /**
   * This one and hasFailed are undefined until their streams emit, which the template takes as
   * false.
   */
  protected readonly isLoading = toSignal(this.center.isLoading$);
  protected readonly hasFailed = toSignal(this.center.displayError$);

  constructor() {
    // The signals above have subscribed by now, since field initialisers run before the
    // constructor body.
    void this.center.loadNext(0);
    this.center.newNotification$.pipe(takeUntilDestroyed()).subscribe(() => void this.center.loadNext(0));
    // On a phone the panel would cover the screen that a card has led to.
    const panes = inject(ResponsiveWebAppService);
    // NavigationSkipped counts too: the router emits it instead of NavigationEnd when it ignores a
    // navigation, for example to the URL that is already open.
    inject(Router)
      .events.pipe(
        filter((event) => event instanceof NavigationEnd || event instanceof NavigationSkipped),
        takeUntilDestroyed(),
      )
      .subscribe(() => panes.setShowRightSidebar(false));
    // The focus stays in the panel when the card that has it goes.
    this.center.notifications$.pipe(takeUntilDestroyed()).subscribe((notifications) => {
      // The list emits before the view is rendered again, so a card that is about to go is still
      // in the DOM and can be found by its focus. On the first emission there are no cards yet,
      // and the query gives null.
      const focused = this.element.querySelector<HTMLElement>('[data-id]:focus-within');
      // Data attributes are strings, so an id such as 7 is compared as "7". The host can take the
      // focus because of its tabindex of -1, which keeps it out of the Tab order.
      if (focused && !notifications.some(({ id }) => `${id}` === focused.dataset['id'])) this.element.focus();
    });
  }
}
