/*
 * Draws the frame around the signed-in screens and runs what must live exactly as long as that
 * frame. The constructor creates the notification services, marks the dashboard as open and
 * installs the helpers, all while injection is still possible. What needs the rendered page, or
 * may come later, waits for the first render: the extra hosts, the click listener and the focus.
 * The navigation bar depends on the window width and on the state of the panes, which a click on
 * the main part can reset.
 */
import { NgComponentOutlet } from '@angular/common';
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  signal,
  type Type,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { RouteConfigLoadStart, Router, RouterEvent, RouterOutlet } from '@angular/router';
import { fetchPatiently } from '@core/dialogs/missing-code';
import { isNarrow } from '@core/services/current-window-width';
import { TolvarinService } from '@core/session/tolvarin.service';
import { GlobalDownloadProgressComponent } from '@files/entries/download-progress';
import { loadKeyMigration } from '@login/index';
import { MembershipRequestNoticeService } from '@messaging/notifications/membership-request-notice.service';
import { NotificationCounterService } from '@messaging/notifications/notification-counter.service';
import { PushService } from '@messaging/notifications/push.service';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, map } from 'rxjs';
import { leaveClosedContacts } from '../area.guard';
import { FloatingWindowsComponent } from '../hosts/floating-windows.component';
import { NavigationComponent } from '../navigation/navigation.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { injectDialogs } from '@kit/modal/dialogs';
import { catchLostFocus } from '@kit/overlay/catch-lost-focus';
import { ServerTroubleService } from '../no-connection/server-trouble.service';
import { QuickAccessComponent } from '../quick-access/quick-access.component';
import { SidebarComponent } from '../sidebar/sidebar.component';
import { rememberLeftData } from '../start/window-session';
import { ChangelogComponent } from './changelog.component';
import { openOwnLinksHere } from './own-links';
import { movePanesByKey } from './pane-keys';
import { keepMarksOutOfNotices } from './plain-notices';

/** They work by themselves, and show something when there is a reason. */
const loadHosts: readonly (() => Promise<Type<unknown>>)[] = [
  () => import('@calls/entries/call-host').then((m) => m.CallHostComponent),
  () => import('@login/entries/device-requests').then((m) => m.DeviceRequestsComponent),
  loadKeyMigration,
];

/** The frame of every signed-in screen. */
@Component({
  selector: 'app-dashboard',
  imports: [
    ChangelogComponent,
    FloatingWindowsComponent,
    GlobalDownloadProgressComponent,
    NavigationComponent,
    NgComponentOutlet,
    QuickAccessComponent,
    RouterOutlet,
    SidebarComponent,
    TranslatePipe,
  ],
  template: `
    <app-global-download-progress />
    <app-floating-windows data-above-dialogs />
    @if (showNavigationbar()) {
      <app-navigation />
    }
    <main #main tabindex="-1">
      <router-outlet />
    </main>
    @if (isFetching()) {
      <div class="fetching" role="progressbar" [attr.aria-label]="'label.loading' | translate"></div>
    }
    <app-sidebar />
    <app-quick-access />
    @for (host of hosts(); track host) {
      <ng-container [ngComponentOutlet]="host" />
    }
    @if (showChangelog()) {
      <app-changelog (close)="session.didShowChangelog()" />
    }
  `,
  styleUrl: './dashboard.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DashboardComponent {
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly dialogs = injectDialogs();
  protected readonly session = inject(TolvarinService);
  /**
   * Reading it before the view exists throws, so it is first read after the first render.
   */
  private readonly main = viewChild.required<ElementRef<HTMLElement>>('main');

  /**
   * Closing the changelog only informs the session; the dialog goes when this stream says so.
   */
  protected readonly showChangelog = toSignal(this.session.showChangelog$, { requireSync: true });
  private readonly isNavigationWanted = toSignal(this.panes.showNavigationbar$, { requireSync: true });
  /**
   * A wide window shows the bar whatever the panes say. A narrow one shows it only while it is
   * wanted, so a tap on the main part can hide it there.
   */
  protected readonly showNavigationbar = computed(() => !isNarrow() || this.isNavigationWanted());

  /** True while an area's code is fetched, until the next step of the navigation: several parts may load at once. */
  protected readonly isFetching = toSignal(
    inject(Router).events.pipe(
      filter((event) => event instanceof RouteConfigLoadStart || event instanceof RouterEvent),
      map((event) => event instanceof RouteConfigLoadStart),
    ),
  );
  /**
   * Grows as the hosts arrive, in the order of their arrival and not of the list they are loaded
   * from.
   */
  protected readonly hosts = signal<readonly Type<unknown>[]>([]);

  constructor() {
    // Counts what is unread and keeps the badge, from its creation on.
    inject(NotificationCounterService);
    // Needed only for its creation, like the counter above; nothing here calls it.
    inject(MembershipRequestNoticeService);
    // Each request brings the function that carries out the navigation, so nothing happens until
    // the user has agreed. The subscription ends with the frame.
    inject(PushService)
      .navigationRequest$.pipe(takeUntilDestroyed())
      .subscribe((leave) => void this.askToLeaveForm(leave));
    const { isDashboardOpen } = inject(ServerTroubleService);
    isDashboardOpen.set(true);
    // The service outlives this component, so without the reset it would still take the dashboard
    // for open after the user has left it.
    inject(DestroyRef).onDestroy(() => isDashboardOpen.set(false));
    rememberLeftData(this.session.stayLoggedIn);
    // Its effect belongs to this component because it is created during construction, and so stops
    // watching when the frame goes.
    leaveClosedContacts();
    keepMarksOutOfNotices();
    movePanesByKey();
    openOwnLinksHere();
    // Must be read here and not in the callback below. During the page's first navigation it is
    // still false, but that navigation may have ended by the time of the first render, and a
    // freshly opened page would then look like one that follows the login.
    const followsLogin = inject(Router).navigated;
    // A tap beside the bars puts them away before the screen handles it, as the screen may open a panel.
    afterNextRender(() => {
      // The hosts load side by side and each is added when it is ready, so a slow one does not
      // hold up the others. A new array is needed each time, as the signal would not notice a
      // change inside the old one.
      for (const load of loadHosts)
        void fetchPatiently(load).then((host) => this.hosts.update((hosts) => [...hosts, host]));
      const main = this.main().nativeElement;
      // The capture phase reaches this element before anything inside it, so a screen that stops
      // the event cannot keep the bars open.
      main.addEventListener('click', (event) => this.handleClickOnMain(event), { capture: true });
      catchLostFocus(main);
      // The field of the login that had the focus is gone.
      if (followsLogin && document.activeElement === document.body) main.focus({ preventScroll: true });
    });
  }

  /** A click on a desktop notice would throw away what is typed into a form. */
  private async askToLeaveForm(leave: () => void): Promise<void> {
    // Has to come before the question, which would otherwise be closed along with the other
    // dialogs.
    this.dialogs.closeAll();
    const isAgreed = await this.dialogs.confirm({
      title: 'dashboard.navigateAwayFromForm.title',
      message: 'dashboard.navigateAwayFromForm',
      confirm: 'dashboard.navigateAwayFromForm.confirm',
      cancel: 'dashboard.navigateAwayFromForm.deny',
    });
    // After a refusal the request is simply dropped, and the form stays as it is.
    if (isAgreed) leave();
  }

  /**
   * Does nothing in a wide window, where the bar stays anyway. In a narrow one a tap on a text
   * puts both bars away, while a tap anywhere within a checkbox leaves them.
   */
  private handleClickOnMain({ target }: MouseEvent): void {
    // Whoever ticks one entry goes on to the next, which must not move away under the finger.
    if (!isNarrow() || (target as Element).closest('app-checkbox')) return;
    // Reaches the template through the panes: their stream feeds isNavigationWanted, which makes
    // showNavigationbar false in a narrow window.
    this.panes.setShowNavigationbar(false);
    this.panes.setShowRightSidebar(false);
  }
}
