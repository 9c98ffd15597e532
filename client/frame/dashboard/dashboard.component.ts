import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { RouterOutlet } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { leaveClosedContacts } from '../area.guard';
import { NavigationComponent } from '../navigation/navigation.component';
import { ResponsiveWebAppService } from '../responsive-web-app.service';
import { rememberLeftData } from '../start/window-session';
import { ChangelogComponent } from './changelog.component';

/** The frame of every signed-in screen. */
@Component({
  selector: 'app-dashboard',
  imports: [ChangelogComponent, NavigationComponent, RouterOutlet],
  template: `
    @if (showNavigationbar()) {
      <app-navigation />
    }
    <!-- A tap beside the bars puts them away; with a keyboard there is nothing to do here. -->
    <!-- eslint-disable-next-line @angular-eslint/template/click-events-have-key-events, @angular-eslint/template/interactive-supports-focus -->
    <main (click)="handleClickOnMain()">
      <router-outlet />
    </main>
    @if (showChangelog()) {
      <app-changelog (close)="session.didShowChangelog()" />
    }
  `,
  styleUrl: './dashboard.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DashboardComponent {
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  protected readonly session = inject(TolvarinService);

  protected readonly showChangelog = toSignal(this.session.showChangelog$, { requireSync: true });
  private readonly isNavigationWanted = toSignal(this.panes.showNavigationbar$, { requireSync: true });
  protected readonly showNavigationbar = computed(() => !this.isMobile || this.isNavigationWanted());

  constructor() {
    rememberLeftData(this.session.stayLoggedIn);
    leaveClosedContacts();
  }

  protected handleClickOnMain(): void {
    if (!this.isMobile) return;
    this.panes.setShowNavigationbar(false);
    this.panes.setShowRightSidebar(false);
  }
}
