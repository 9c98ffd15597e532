import { NgComponentOutlet } from '@angular/common';
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  type ElementRef,
  inject,
  signal,
  type Type,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { RouterOutlet } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { loadKeyMigration } from '@login/index';
import { MembershipRequestNoticeService } from '@messaging/notifications/membership-request-notice.service';
import { NotificationCounterService } from '@messaging/notifications/notification-counter.service';
import { PushService } from '@messaging/notifications/push.service';
import { leaveClosedContacts } from '../area.guard';
import { FloatingWindowsComponent } from '../hosts/floating-windows.component';
import { NavigationComponent } from '../navigation/navigation.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { SidebarComponent } from '../sidebar/sidebar.component';
import { rememberLeftData } from '../start/window-session';
import { ChangelogComponent } from './changelog.component';
import { LeaveFormQuestionComponent } from './leave-form-question.component';

/** The frame of every signed-in screen. */
@Component({
  selector: 'app-dashboard',
  imports: [
    ChangelogComponent,
    FloatingWindowsComponent,
    LeaveFormQuestionComponent,
    NavigationComponent,
    NgComponentOutlet,
    RouterOutlet,
    SidebarComponent,
  ],
  template: `
    <app-floating-windows />
    @if (showNavigationbar()) {
      <app-navigation />
    }
    <main #main>
      <router-outlet />
    </main>
    <app-sidebar />
    @if (showChangelog()) {
      <app-changelog (close)="session.didShowChangelog()" />
    }
    @if (navigationCallback(); as leave) {
      <app-leave-form-question (stay)="navigationCallback.set(undefined)" (leave)="leaveForm(leave)" />
    }
    <ng-container [ngComponentOutlet]="keyMigration()" />
  `,
  styleUrl: './dashboard.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DashboardComponent {
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  protected readonly session = inject(TolvarinService);
  private readonly main = viewChild.required<ElementRef<HTMLElement>>('main');

  protected readonly showChangelog = toSignal(this.session.showChangelog$, { requireSync: true });
  private readonly isNavigationWanted = toSignal(this.panes.showNavigationbar$, { requireSync: true });
  protected readonly showNavigationbar = computed(() => !this.isMobile || this.isNavigationWanted());

  /** Where a clicked desktop notice leads once the user has agreed to lose what he typed. */
  protected readonly navigationCallback = signal<(() => void) | undefined>(undefined);
  protected readonly keyMigration = signal<Type<unknown> | null>(null);

  constructor() {
    // Counts what is unread and keeps the badge, from its creation on.
    inject(NotificationCounterService);
    inject(MembershipRequestNoticeService);
    inject(PushService)
      .navigationRequest$.pipe(takeUntilDestroyed())
      .subscribe((leave) => this.navigationCallback.set(leave));
    void loadKeyMigration().then((component) => this.keyMigration.set(component));
    rememberLeftData(this.session.stayLoggedIn);
    leaveClosedContacts();
    // A tap beside the bars puts them away before the screen handles it, as the screen may open a panel.
    afterNextRender(() =>
      this.main().nativeElement.addEventListener('click', () => this.handleClickOnMain(), { capture: true }),
    );
  }

  protected leaveForm(leave: () => void): void {
    this.navigationCallback.set(undefined);
    leave();
  }

  private handleClickOnMain(): void {
    if (!this.isMobile) return;
    this.panes.setShowNavigationbar(false);
    this.panes.setShowRightSidebar(false);
  }
}
