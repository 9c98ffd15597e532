/*
 * Arranges the list of settings pages and the routed page, side by side or, in a narrow window,
 * one at a time. Which one shows is kept in the pane service, and clicks, swipes, finished
 * navigations and the back layer all change it there. The constructor refreshes the account, opens
 * the list, then lets the current address decide whether it stays open. Choosing an entry records
 * its path, which later tells a chosen entrance page from a return to it.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router, RouterOutlet } from '@angular/router';
import { AccountService } from '@api/account/account.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { settings } from '@core/environment/settings';
import { User } from '@core/models/people/user';
import { UserSettings } from '@core/models/people/user-settings';
import { isNarrow } from '@core/services/current-window-width';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { selectUserInfo, UserInfoAction, UserInfoActionType } from '@core/store/user-info';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { UnsavedWork } from '@kit/modal/unsaved-work';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { SettingsNavComponent, type SettingsNavEntry } from '@kit/settings/settings-nav.component';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { filter, skip, startWith, takeUntil } from 'rxjs';
import { ClientSettingsSidebarType, offeredSections } from './sections';

/** Where the navigation bar leads. */
const ENTRANCE = ClientSettingsSidebarType.Email;
/**
 * Five clicks on the about entry, each less than 200 ms after the one before, toggle the developer
 * tools.
 */
const GESTURE_CLICKS = 5;
const GESTURE_PAUSE_MS = 200;
const GESTURE_TEXT = 'Developer tools enabled !! Please reload to see them.';

/** The frame of the user's settings: the list of pages, and the chosen one. */
@Component({
  selector: 'app-client-settings',
  imports: [HeadMarkComponent, RouterOutlet, SettingsNavComponent, TouchHandlerDirective],
  template: `
    @if (!isNarrow() || showClientSettingsbar()) {
      <app-settings-nav
        appTouchHandler
        label="dashboard.navigation.titles.settings"
        [groups]="sections()"
        (chosen)="choose($event)"
        (onLeftSwipe)="changeSidebarVisibility(true)"
      >
        <app-head-mark />
      </app-settings-nav>
    }
    <div
      appTouchHandler
      class="sheet"
      [disableDefaultCtxMenu]="false"
      (onLeftSwipe)="changeSidebarVisibility(true)"
      (onRightSwipe)="changeSidebarVisibility(false)"
    >
      @for (visit of [entranceVisit()]; track visit) {
        <router-outlet />
      }
    </div>
  `,
  styles: `
    :host {
      display: flex;
      min-width: 0;
      min-height: 0;
    }

    .sheet {
      flex: 1;
      display: grid;
      grid-template: minmax(0, 1fr) / minmax(0, 1fr);
    }

    app-head-mark,
    router-outlet {
      display: none;
    }

    /* The list fills the window. The page is hidden from screen readers, too. */
    @media (width < 700px) {
      app-settings-nav + .sheet {
        display: none;
      }

      /* Where the page stands beside the list, its own head leads back. */
      app-head-mark {
        display: block;
        padding-inline-start: var(--space-2);
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ClientSettingsComponent {
  private readonly store = inject(Store);
  private readonly session = inject(TolvarinService);
  private readonly account = inject(AccountService);
  private readonly router = inject(Router);
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly developerTools = inject(DeveloperToolsService);
  private readonly messages = inject(GlobalDialogMessageService);
  protected readonly isNarrow = isNarrow;

  protected readonly showClientSettingsbar = toSignal(this.panes.showClientSettingsbar$);
  private readonly user = this.store.selectSignal(selectUserInfo);
  private readonly company = this.store.selectSignal(selectActiveCompany);
  private readonly permissions = this.store.selectSignal(selectPermissions);
  private readonly about = toSignal<string>(
    inject(TranslateService).stream('dashboard.settings.navigation.client.about'),
  );
  /**
   * Computed again when the user, the company, the permissions or the translated label change, so
   * entries appear and vanish without a reload.
   */
  protected readonly sections = computed(() =>
    offeredSections({
      user: this.user(),
      company: this.company(),
      permissions: this.permissions(),
      isDC: this.session.isDC,
      appType: this.session.appType,
      helpUrl: settings().helpUrl,
      aboutLabel: `${this.about()} ${this.session.appTitle}`,
    }),
  );
  /**
   * Set after each finished navigation and read by the back layer's condition in the constructor.
   */
  private readonly isAtEntrance = signal(false);
  /** Each step back from the entrance to the list builds that page anew, without what the user has discarded. */
  protected readonly entranceVisit = signal(0);
  /** The last one that was chosen in the list of pages. */
  private chosenPage?: string;
  private aboutBtnClickCount = 0;
  private lastAboutClick = 0;

  constructor() {
    const work = inject(UnsavedWork);
    this.reloadAccount();
    // A narrow window starts at the list of pages, each time.
    this.panes.setShowClientSettingsbar(true);
    // Has to follow the opening of the list, because it handles the current address at once: a
    // link to a page other than the entrance closes the list again.
    this.uncoverLinkedPages();
    // The list and the entrance share an address, so that the browser knows no step between them.
    injectBackLayer(
      () => isNarrow() && !this.showClientSettingsbar() && this.isAtEntrance(),
      async () => {
        // Asked before anything changes, since the rebuild below would drop unsaved input. If the
        // user stays, the page and the panes remain as they are.
        if (!(await work.mayLeave())) return;
        // The template tracks its single outlet by this number, so a new number destroys the
        // outlet with its page and creates both afresh.
        this.entranceVisit.update((visit) => visit + 1);
        this.panes.setShowClientSettingsbar(true);
        // Opening a page hides the navigation bar together with the list, so both have to return.
        this.panes.setShowNavigationbar(true);
      },
    );
  }

  protected choose({ path }: SettingsNavEntry): void {
    // Stored before the navigation ends, because the handler in uncoverLinkedPages compares it
    // with the entrance.
    this.chosenPage = path;
    if (path === ClientSettingsSidebarType.AboutTolvarin) this.aboutBtnClicked();
    else this.changeSidebarVisibility();
  }

  /**
   * A left swipe (true) steps from the list of pages towards the right sidebar, a right swipe (false) back. Without a
   * direction, the page fills the screen.
   */
  protected changeSidebarVisibility(direction?: boolean): void {
    const { panes } = this;
    // From navigation bar and list, left swipes hide first the list, then the bar, and the third
    // opens the right sidebar. Right swipes undo this in reverse: close the sidebar, show the bar,
    // show the list.
    const hasNavigation = panes.showNavigationbar$.value;
    if (direction === undefined) {
      panes.setShowClientSettingsbar(false);
      panes.setShowNavigationbar(false);
    } else if (direction) {
      if (!hasNavigation) panes.setShowRightSidebar(true);
      else if (this.showClientSettingsbar()) panes.setShowClientSettingsbar(false);
      else panes.setShowNavigationbar(false);
    } else if (panes.showRightSidebar$.value) panes.setShowRightSidebar(false);
    else if (hasNavigation) panes.setShowClientSettingsbar(true);
    else panes.setShowNavigationbar(true);
  }

  /**
   * In a narrow window the list covers the page, so it closes when a notification or quick access leads to one. A step
   * back to the entrance opens it again.
   */
  private uncoverLinkedPages(): void {
    this.router.events
      .pipe(
        filter((event) => event instanceof NavigationEnd),
        startWith(null),
        takeUntilDestroyed(),
      )
      .subscribe(() => {
        // Any finished navigation counts, wherever it began. The null from startWith stands for
        // the address that is already open when the component is built.
        const isEntrance = this.router.url.endsWith(ENTRANCE);
        this.isAtEntrance.set(isEntrance);
        // Other pages close an open list. The entrance opens it, unless the entrance itself was
        // the last choice: after choosing another page and going back, the list shows, but after
        // choosing the entrance, the page stays visible.
        if (!isEntrance && this.showClientSettingsbar()) this.changeSidebarVisibility();
        else if (isEntrance && this.chosenPage !== ENTRANCE) this.panes.setShowClientSettingsbar(true);
      });
  }

  private aboutBtnClicked(): void {
    // Only a narrow window has to swap the list for the page; in a wide one both are visible
    // anyway.
    if (isNarrow()) this.panes.setShowClientSettingsbar(!this.showClientSettingsbar());
    const now = performance.now();
    // Clicks at 1000, 1150, 1300, 1450 and 1600 ms reach five. Had the last come at 1650, the gap
    // of 200 would have reset the count, and it would be the first of a new series.
    if (now - this.lastAboutClick >= GESTURE_PAUSE_MS) this.aboutBtnClickCount = 0;
    this.lastAboutClick = now;
    if (++this.aboutBtnClickCount < GESTURE_CLICKS) return;
    // Starting over means that ten quick clicks toggle the flag twice.
    this.aboutBtnClickCount = 0;
    this.developerTools.toggleFlag(DeveloperFlags.DevToolsEnabled);
    console.log(`[DEBUG] Sidebar developer tools enabled !! Please reload to see them.`);
    this.messages.showToastWithHtml(DialogMessageKind.success, GESTURE_TEXT).subscribe();
  }

  /** Ignores failures, and answers that come after the user has changed something. */
  private reloadAccount(): void {
    // The store emits its present user on subscribing, which skip(1) passes over. The next
    // emission means that the user has changed, and ends the wait, so a late answer can't
    // overwrite newer data.
    this.account
      .info()
      .pipe(takeUntil(this.store.select(selectUserInfo).pipe(skip(1))), takeUntilDestroyed())
      .subscribe((user) => {
        // A failure can arrive as a value of another type, which must not reach the store.
        if (user instanceof User)
          this.store.dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
      });
    // The same guard for the settings: a change made during the request, such as one accepted
    // through AccountSetting, wins over the answer.
    this.account
      .status()
      .pipe(takeUntil(this.session.userSettings$.pipe(skip(1))), takeUntilDestroyed())
      .subscribe((answer) => {
        if (answer instanceof UserSettings) this.session.userSettings = answer;
      });
  }
}
