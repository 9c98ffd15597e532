/*
 * Offers a table's sort order and sort field as two groups in one menu. Each entry's tick is bound
 * two ways to `selected` in the `TableSorting` that was passed in, so a choice changes that shared
 * object in place. When a group reports a change, `config` is read from the ticks of both groups
 * and emitted, which requires the new tick to be written by then.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconButtonComponent } from '../button/icon-button.component';
import { MenuHeaderComponent } from '../menu/menu-item.component';
import {
  MenuSelectableItemComponent,
  MenuSelectionListComponent,
} from '../menu/menu-selection-list.component';
import { MenuComponent } from '../menu/menu.component';
import { MenuDirective } from '../menu/menu.directive';
import type { SortingConfig, TableSorting } from './table-model';

@Component({
  selector: 'app-table-sort-menu',
  imports: [
    IconButtonComponent,
    MenuComponent,
    MenuDirective,
    MenuHeaderComponent,
    MenuSelectableItemComponent,
    MenuSelectionListComponent,
    TranslatePipe,
  ],
  template: `
    <app-icon-button hoverText="shared.components.table.sort" icon="expandMore" [appMenu]="menu" />
    <app-menu #menu>
      @for (group of [sorting().order, sorting().criteria]; track $index) {
        @if (!$first) {
          <hr />
        }
        <app-menu-header aria-hidden="true">{{ group.header | translate }}</app-menu-header>
        <app-menu-selection-list
          [attr.aria-label]="group.header | translate"
          (valueChanged)="changed.emit(sorting().config)"
        >
          @for (entry of group.list; track entry) {
            <app-menu-selectable-item [(selected)]="entry.selected">{{
              entry.text | translate
            }}</app-menu-selectable-item>
          }
        </app-menu-selection-list>
      }
    </app-menu>
  `,
  styles: `
    :host {
      display: flex;
      --target: var(--target-min);
      --icon-button-size: 16px;
    }

    hr {
      margin: var(--space-1) 0;
      border: 0;
      border-block-start: 1px solid var(--line);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TableSortMenuComponent {
  /**
   * Owned by the caller and modified here; its ticks therefore outlast this component.
   */
  readonly sorting = input.required<TableSorting>();
  /**
   * Carries the full choice, whichever group changed: with "desc" and a field "name" ticked, it
   * has both, and `LazyTableLoader.setSortingConfig` makes "name_desc" of them.
   */
  readonly changed = output<SortingConfig>();
}
