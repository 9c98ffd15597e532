/*
 * Shows a searchable picker for one user and keeps its selection in step with the address. Data
 * runs in a circle: a pick navigates to the profile route, the finished navigation updates
 * `shownId`, and `chosen` hands that id back to the picker as its selection. The address is thus
 * the one source of the highlight, and nothing here stores the picked user.
 */
import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ActivatedRoute, NavigationEnd, Router } from '@angular/router';
import { User } from '@core/models/people/user';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { TouchHandlerDirective } from '@kit/directives/touch-handler.directive';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { TranslatePipe } from '@ngx-translate/core';
import { UserPickerComponent } from '@widgets/user-picker/user-picker.component';
import { filter, map, startWith } from 'rxjs';

/** The people of the active organisation. */
@Component({
  selector: 'app-contact-list',
  hostDirectives: [TouchHandlerDirective],
  imports: [HeadMarkComponent, TranslatePipe, UserPickerComponent],
  template: `
    <header>
      <app-head-mark />
      <h1>{{ 'dashboard.navigation.titles.contacts' | translate }}</h1>
    </header>
    <app-user-picker
      userPickerEndpoints="create-conversation"
      [singleUserPicker]="true"
      [includeOwnUser]="true"
      [highlightSelection]="true"
      [autoFocusSearchField]="!isMobile"
      [singleSelectedUser]="chosen()"
      (singleSelectedUserChange)="navigate($event)"
    />
  `,
  styles: `
    :host {
      flex: none;
      display: flex;
      flex-direction: column;
      width: 240px;
      min-width: 0;
      padding-inline: var(--space-2);
      --under: var(--desk);
      --open-row: var(--selected);
      --open-row-shadow: var(--shadow-1);
    }

    header {
      flex: none;
      display: flex;
      align-items: center;
      height: 68px;
      padding-block-start: var(--space-2);
    }

    h1 {
      padding-inline: var(--space-2);
      font: var(--type-heading);
    }

    app-user-picker {
      flex: 1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ContactListComponent {
  private readonly router = inject(Router);
  private readonly route = inject(ActivatedRoute);
  /**
   * Read once on construction; on a mobile browser it keeps the search field from taking the focus
   * by itself.
   */
  protected readonly isMobile = inject(BrowserSupportService).isMobileBrowser;

  /**
   * The id comes from the child route, since this component's own route carries the list.
   * `startWith` gives a value at once, which `requireSync` demands and which covers a navigation
   * that ended earlier. '42' becomes 42; without a child route or a numeric id, NaN or 0 falls
   * back to 0.
   */
  private readonly shownId = toSignal(
    this.router.events.pipe(
      filter((event) => event instanceof NavigationEnd),
      startWith(null),
      map(() => Number(this.route.snapshot.firstChild?.paramMap.get('id')) || 0),
    ),
    { requireSync: true },
  );
  /** The list highlights whoever the address names, also when an avatar led here. */
  protected readonly chosen = computed(() => Object.assign(new User(), { id: this.shownId() }));

  /**
   * A swipe to the right brings back the navigation bar.
   */
  constructor() {
    const panes = inject(ResponsiveWebAppService);
    inject(TouchHandlerDirective).onRightSwipe.subscribe(() => panes.setShowNavigationbar(true));
  }

  /**
   * An emptied selection arrives as undefined and leaves the address, and so the open profile, as
   * it is.
   */
  protected navigate(user: User | undefined): void {
    if (user) void this.router.navigate(['/contacts/profile', user.id]);
  }
}
