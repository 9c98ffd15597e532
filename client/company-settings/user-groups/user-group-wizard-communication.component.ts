/*
 * Offers a switch for limiting communication and, while it is on, a list of the company's groups
 * to tick. Groups arrive page by page as the user scrolls, pass through a filter that drops the
 * excluded group, and are drawn through a row window. Both the switch and the selection are
 * two-way models, so the parent owns the values and receives each change. The row window is told a
 * row height of 40, which has to agree with the 40px in the styles.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  model,
} from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import { UserGroup } from '@core/models/people/user-group';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { PagedList } from '@kit/lists/paged-list';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { SelectScrollerItemComponent } from '@kit/lists/select-scroller-item.component';
import { SelectionListComponent } from '@kit/lists/selection-list.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TranslatePipe } from '@ngx-translate/core';
import { CompanySettingsService } from '../company-settings.service';

/**
 * Serves both as the page size of the list and as the limit of each request. The two must stay
 * equal, or the list would misjudge how many rows a full page has.
 */
const PAGE_SIZE = 75;

/** Whether a group's communication is limited, and to which other groups. */
@Component({
  selector: 'app-user-group-wizard-communication',
  imports: [
    IconComponent,
    InfiniteScrollDirective,
    LoadFailedComponent,
    RowWindowDirective,
    SelectScrollerItemComponent,
    SelectionListComponent,
    SpinnerComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  template: `
    <p>{{ 'dashboard.companySettings.userGroups.wizard.communicationChannels.description' | translate }}</p>
    @let label = 'dashboard.companySettings.userGroups.wizard.limitCommunicationChannels.active' | translate;
    <app-toggle [labelOn]="label" [(value)]="limitCommunication" />
    @if (limitCommunication()) {
      @if (otherGroups().length) {
        <app-selection-list
          [label]="'dashboard.companySettings.userGroups.title' | translate"
          (appInfiniteScroll)="groups.loadNext()"
        >
          <div #near="rowWindow" role="presentation" [appRowWindow]="otherGroups()" [rowHeight]="40">
            @for (group of near.drawn(); track group.id) {
              @let isChosen = selectedGroupsIncludesId(group.id);
              <app-select-scroller-item [attr.aria-checked]="isChosen" (select)="toggleGroupSelected(group)">
                <app-icon icon="group" [filled]="isChosen" />
                <span class="cut"
                  ><bdi>{{ group.name }}</bdi></span
                >
                @if (isChosen) {
                  <app-icon icon="check" />
                }
              </app-select-scroller-item>
            }
          </div>
        </app-selection-list>
      }
      @if (groups.hasFailed()) {
        <app-load-failed (retry)="groups.loadNext()" />
      } @else if (groups.isLoading()) {
        <app-spinner />
      } @else if (!otherGroups().length) {
        <p>
          {{ 'dashboard.companySettings.userGroups.wizard.limitCommunicationChannels.noGroups' | translate }}
        </p>
      }
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      gap: var(--space-4);
      min-height: 0;
    }

    p {
      color: var(--text-soft);
    }

    app-toggle {
      align-self: start;
    }

    app-select-scroller-item {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 40px;
      padding-inline: var(--space-2);
    }

    .cut {
      flex: 1;
    }

    app-icon {
      width: 20px;
      height: 20px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserGroupWizardCommunicationComponent {
  readonly limitCommunication = model.required<boolean>();
  /**
   * Treated as immutable: a change replaces the array. Switching the limit off hides the list but
   * leaves this selection as it is.
   */
  readonly selectedUserGroups = model.required<readonly UserGroup[]>();
  /**
   * Left unset when there is no group to leave out; no id equals undefined, so the filter then
   * keeps every loaded group.
   */
  readonly groupIdToExclude = input<number>();
  private readonly manage = inject(ManageService);
  /**
   * Read once at construction, so a later change of company in the service does not reach this
   * instance.
   */
  private readonly companyId = inject(CompanySettingsService).companyId();

  protected readonly groups = new PagedList<UserGroup>({
    pageSize: PAGE_SIZE,
    fetch: (offset) => this.manage.listGroups(this.companyId, { search: '', limit: PAGE_SIZE, offset }),
  });
  /**
   * Filters after loading, so a page can show fewer rows than were fetched: 75 groups that include
   * the excluded one leave 74. Offsets therefore belong to the unfiltered list in groups, not to
   * this one.
   */
  protected readonly otherGroups = computed(() =>
    this.groups.items().filter(({ id }) => id !== this.groupIdToExclude()),
  );

  constructor() {
    // The list is started whatever the switch says, and stopped again when the component goes
    // away.
    this.groups.restart();
    inject(DestroyRef).onDestroy(() => this.groups.stop());
  }

  protected selectedGroupsIncludesId(id: number): boolean {
    // Compares ids and not objects, since a selected group and the same group in a fetched page
    // can be different instances.
    return this.selectedUserGroups().some((group) => group.id === id);
  }

  /**
   * Builds a new array in either case, because a signal that is set to the same, mutated array
   * notifies nobody. With ids 3 and 5 selected, toggling 5 leaves 3, and toggling 8 gives 3, 5, 8,
   * the new one at the end.
   */
  protected toggleGroupSelected(group: UserGroup): void {
    const others = this.selectedUserGroups().filter(({ id }) => id !== group.id);
    this.selectedUserGroups.set(this.selectedGroupsIncludesId(group.id) ? others : [...others, group]);
  }
}
