/*
 * Renders the controls above a lazily loaded table and passes what the user types or chooses on to
 * the table's loader. Search terms go straight from the template to the loader, while filter
 * choices pass through a method that also records their count for the badge on the filter button.
 * The parent supplies the loader, the number of ticked rows, the texts and the actions. The state
 * kept here is that count and whether the filters are shown, and the parent can bind the latter
 * both ways.
 */
import { ChangeDetectionStrategy, Component, input, model, signal } from '@angular/core';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import type { TableButton } from '@kit/lists/button-list.component';
import { type FilterMenu, type FilterResult, OptionsListComponent } from '@kit/lists/options-list.component';
import type { LazyTableLoader } from '@kit/table/lazy-table-loader';
import { TranslatePipe } from '@ngx-translate/core';

/** The row above a long table: actions for the ticked rows, a search field and the filters. All texts are translation keys. */
@Component({
  selector: 'app-table-tools',
  imports: [IconButtonComponent, OptionsListComponent, SearchInputComponent, TranslatePipe],
  template: `
    @if (selectedCount() > 1) {
      <div class="selection" role="group" aria-labelledby="selected-rows">
        <span id="selected-rows">{{ selectedCount() }} {{ selectedText() | translate }}</span>
        @for (button of buttons(); track button.id) {
          <app-icon-button
            [icon]="button.icon"
            [hoverText]="button.displayString"
            (clicked)="button.callbackFn()"
          />
        }
      </div>
    }
    <div class="find">
      <app-search-input
        [placeholder]="searchText() | translate"
        [delay]="600"
        (searchTermChange)="table().search($event)"
      />
      <app-icon-button
        icon="filter"
        [hoverText]="filterText()"
        [badge]="filterCount()"
        [disabled]="!mayFilter()"
        [iconBtnIsSelected]="showFilter()"
        (clicked)="showFilter.set(!showFilter())"
      />
    </div>
    <!-- Hidden, not removed: it holds the choices. -->
    <app-options-list [hidden]="!showFilter()" [menus]="filters()" (onValuesChanged)="filter($event)" />
  `,
  styles: `
    :host {
      display: contents;
    }

    .selection,
    .find {
      display: flex;
      align-items: center;
    }

    .selection {
      height: 40px;
      padding-inline: var(--space-4) 6px;
      border-radius: var(--radius-full);
      background: var(--chosen);
      font: var(--type-label);
      white-space: nowrap;
      --target: 34px;
    }

    .selection > span {
      margin-inline-end: var(--space-2);
    }

    /* Seven actions fit a small screen; a long count takes two lines. */
    :host-context(.narrow) .selection {
      padding-inline: var(--space-3) var(--space-1);
      font: var(--type-note);
      white-space: normal;
      --target: 32px;
    }

    :host-context(.narrow) .selection > span {
      margin-inline-end: var(--space-1);
    }

    .find {
      flex: 1 1 160px;
      justify-content: flex-end;
      gap: var(--space-1);
      min-width: 0;
    }

    app-search-input {
      flex: 0 1 310px;
      min-width: 0;
    }

    app-options-list {
      width: 100%;
    }

    app-options-list[hidden] {
      display: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TableToolsComponent {
  /**
   * Gets the search terms and filter values; nothing is read back from it here, which is why the
   * row type does not matter.
   */
  readonly table = input.required<LazyTableLoader<any>>();
  /**
   * The actions are rendered from two ticked rows on. With 0 or 1 the whole group is absent.
   */
  readonly selectedCount = input.required<number>();
  /**
   * Stands right after the number, so its translation has to read on from a count.
   */
  readonly selectedText = input.required<string>();
  /** For the ticked rows. */
  readonly buttons = input.required<readonly TableButton<void>[]>();
  readonly searchText = input.required<string>();
  readonly filterText = input.required<string>();
  readonly filters = input.required<readonly FilterMenu[]>();
  /**
   * Disables only the button. A list that is already open stays open, and filters already set are
   * not withdrawn here.
   */
  readonly mayFilter = input(true);
  /**
   * A model, so that the parent can open or close the list as well as follow the button.
   */
  readonly showFilter = model(false);

  protected readonly filterCount = signal(0);

  /**
   * The count is taken as the list reports it, not derived from `values`: a result with a count of
   * 2 shows 2 on the badge, whatever the values look like.
   */
  protected filter({ values, count }: FilterResult): void {
    this.filterCount.set(count);
    this.table().setFilters(values);
  }
}
