/*
 * Lays out the administration: the sidebar with the organisation selector and the permitted pages
 * beside the outlet for the chosen page. The sidebar's entries follow from the selected
 * organisation, its permissions and the edition. In a narrow window the sidebar covers the page,
 * and navigation and swipes decide which of the two shows. Watchers set up in the constructor
 * leave the administration when the user loses the right to it, and refresh the permissions when
 * the user's roles change.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  untracked,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { NavigationEnd, Router, RouterOutlet } from '@angular/router';
import { isNarrow } from '@core/services/current-window-width';
import { injectQuery } from '@core/request/query';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany, selectCompanies } from '@core/store/companies';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { SettingsNavComponent } from '@kit/settings/settings-nav.component';
import { DataManagerService } from '@messaging/data-load/data-manager.service';
import { Store } from '@ngrx/store';
import { CompanySettingsService } from '../company-settings.service';
import { isOffered, sections } from '../pages';
import { CompanySelectorComponent } from './company-selector.component';

/** The frame of the administration: the organisation selector, the list of pages, and the chosen one. */
@Component({
  selector: 'app-company-settings',
  imports: [CompanySelectorComponent, RouterOutlet, SettingsNavComponent, TouchHandlerDirective],
  template: `
    @if (!isNarrow() || showSidebar()) {
      <app-settings-nav
        appTouchHandler
        label="dashboard.navigation.companySettings"
        [groups]="groups()"
        (chosen)="panes.setShowOrgaSidebar(false)"
        (onLeftSwipe)="swipe(true)"
        (onRightSwipe)="swipe(false)"
      >
        <app-company-selector />
      </app-settings-nav>
    }
    <div
      appTouchHandler
      class="sheet"
      [class.covered]="isNarrow() && showSidebar()"
      [inert]="admin.isSwitching()"
      [disableDefaultCtxMenu]="false"
      (onLeftSwipe)="swipe(true)"
      (onRightSwipe)="swipe(false)"
    >
      <!-- A new outlet for each organisation: no filter, selection or dialog of a page reaches the next one. -->
      @for (id of [admin.companyId()]; track id) {
        <router-outlet />
      }
    </div>
  `,
  styles: `
    :host {
      display: flex;
      min-width: 0;
      min-height: 0;
      --nav-entry-height: var(--target-min);
      --nav-title-padding: var(--space-3) var(--space-2) 6px;
    }

    :host-context(.narrow) app-settings-nav {
      flex: 1;
    }

    .sheet {
      flex: 1;
      display: grid;
      grid-template: minmax(0, 1fr) / minmax(0, 1fr);
    }

    .sheet[inert] {
      opacity: 0.5;
    }

    .covered,
    router-outlet {
      display: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CompanySettingsComponent {
  protected readonly admin = inject(CompanySettingsService);
  protected readonly panes = inject(ResponsiveWebAppService);
  protected readonly isNarrow = isNarrow;
  private readonly edition = inject(TolvarinService).appType;
  private readonly router = inject(Router);
  private readonly store = inject(Store);

  /**
   * Undefined until the stream has emitted, which counts as closed.
   */
  protected readonly showSidebar = toSignal(this.panes.showOrgaSettingsSidebar$);
  /**
   * A page that is not offered to this organisation or edition is left out, while one for which
   * only the right is missing stays visible but disabled. A group left without entries disappears
   * with its title.
   */
  protected readonly groups = computed(() => {
    const company = this.admin.selectedCompany();
    return sections
      .map(({ title, pages }) => ({
        title,
        entries: pages
          .filter((page) => isOffered(page, company, this.edition))
          .map(({ path, icon, label, right }) => ({
            path,
            icon,
            label,
            isDisabled: !company.permissions[right],
          })),
      }))
      .filter(({ entries }) => entries.length);
  });

  /**
   * The watchers must be set up from here: effect, inject and takeUntilDestroyed without an
   * argument need the injection context of the constructor.
   */
  constructor() {
    // Not awaited: the frame appears at once, and the selector names the selected organisation
    // until the list arrives.
    void inject(DataManagerService).loadCompanies(true, injectQuery());
    // Happens when the whole frame goes away. A switch of organisation only renews the outlet
    // inside it.
    inject(DestroyRef).onDestroy(() => this.admin.endVisit());
    this.showPageAskedFor();
    this.leaveWithoutRights();
    this.followOwnRights();
  }

  /** Steps from the list of pages to the right sidebar (leftwards) and back. */
  protected swipe(isLeftwards: boolean): void {
    // Each swipe takes one step. Leftwards the list closes first, then the navigation bar; only
    // with both gone does the right sidebar open. Rightwards an open right sidebar closes first;
    // after that the list opens if the navigation bar is there, or else the bar returns.
    const { panes } = this;
    const hasNavigation = panes.showNavigationbar$.value;
    if (isLeftwards) {
      if (this.showSidebar()) panes.setShowOrgaSidebar(false);
      else if (hasNavigation) panes.setShowNavigationbar(false);
      else panes.setShowRightSidebar(true);
    } else if (panes.showRightSidebar$.value) panes.setShowRightSidebar(false);
    else if (hasNavigation) panes.setShowOrgaSidebar(true);
    else panes.setShowNavigationbar(true);
  }

  /**
   * In a narrow window the list covers the page. It shows with the info page, where the administration begins, and closes
   * for every other.
   */
  private showPageAskedFor(): void {
    // The frame is created before the navigation that leads to it ends, so this also sees the
    // first page. The address after redirects counts, and the word boundary lets /info?x=1 match
    // but not /information.
    this.router.events.pipe(takeUntilDestroyed()).subscribe((event) => {
      if (event instanceof NavigationEnd)
        this.panes.setShowOrgaSidebar(/\/info\b/.test(event.urlAfterRedirects));
    });
  }

  /**
   * Looks at the active organisation of the store, which need not be the one selected here for
   * administration.
   */
  private leaveWithoutRights(): void {
    const active = this.store.selectSignal(selectActiveCompany);
    effect(() => {
      // No active organisation at all counts as no right. Navigation runs untracked, so that
      // signals read on the way do not set off this effect again.
      if (!active()?.hasAdminPermission) untracked(() => void this.router.navigateByUrl('/chats'));
    });
  }

  /** Another administrator may change the user's roles while they are here. */
  private followOwnRights(): void {
    const memberships = this.store.selectSignal(selectCompanies);
    // As text, the rights are compared by content: a store update that brings new objects with the
    // same permissions leaves the string equal, and the effect does not run.
    const rights = computed(() =>
      JSON.stringify(memberships().map(({ id, permissions }) => [id, permissions])),
    );
    // The starting point, so that the first run of the effect, which comes without a change,
    // refreshes nothing.
    let known = rights();
    effect(() => {
      if (rights() !== known) untracked(() => this.admin.refreshPermissions());
      // Kept for the next comparison, so each change asks for the permissions once.
      known = rights();
    });
  }
}
