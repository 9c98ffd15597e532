/*
 * Keeps a working choice among items told apart by `id`, filters the items by a search text and
 * reports each toggle. `ngOnInit` copies the preselection; from then on `toggle` replaces the
 * array with a new one, and the set of ids is derived from it. The filtered list is derived from
 * the inputs and the search text, so items that arrive later pass through the same filter.
 */
import { NgTemplateOutlet } from '@angular/common';
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  input,
  type OnInit,
  output,
  signal,
} from '@angular/core';
import { contains } from '@base/text/searching';
import { TranslatePipe } from '@ngx-translate/core';

import { ButtonComponent } from '../button/button.component';
import { SearchInputComponent } from '../controls/search-input.component';
import { FocusOnInitDirective } from '../directives/focus-on-init.directive';
import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { RowWindowDirective } from '../lists/row-window.directive';
import { SelectScrollerItemComponent } from '../lists/select-scroller-item.component';
import { SelectScrollerComponent } from '../lists/select-scroller.component';
import { TooltipDirective } from '../tooltip/tooltip.directive';

export interface SelectableItem {
  id: number | string;
  image?: string | null;
  online?: boolean;
}

/** The body of a picking dialog. The choice is its own until the button hands it over. */
@Component({
  selector: 'app-item-selector',
  imports: [
    ButtonComponent,
    FocusOnInitDirective,
    IconComponent,
    NgTemplateOutlet,
    RowWindowDirective,
    SearchInputComponent,
    SelectScrollerComponent,
    SelectScrollerItemComponent,
    TooltipDirective,
    TranslatePipe,
  ],
  templateUrl: './item-selector.component.html',
  styleUrl: './item-selector.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ItemSelectorComponent<T extends SelectableItem> implements OnInit {
  readonly availableItems = input<readonly T[]>([]);
  /** The field of an item that is shown. */
  readonly nameProperty = input('name');
  /** The field of an item that is searched. */
  readonly searchProperty = input('name');
  /** Translation key. */
  readonly selectButtonText = input('');
  /** Already translated. */
  readonly noResultsText = input('');
  /** Already translated. */
  readonly searchPlaceholder = input('');
  readonly defaultIcon = input<`${IconBaseEnum}` | null>();
  /** Read once. */
  readonly preselectedItems = input<readonly T[]>([]);
  readonly allowMultiSelect = input(false);
  /** The button was pressed. */
  readonly onClose = output<T[]>();
  readonly onSelectionChanged = output<T[]>();
  readonly onSearching = output<string>();
  /** The list was scrolled to its end; carries the search text. */
  readonly onLoadMoreItems = output<string>();

  protected readonly searchTerm = signal('');
  protected readonly selectedItems = signal<T[]>([]);
  protected readonly selectedIds = computed(() => new Set(this.selectedItems().map(({ id }) => id)));
  protected readonly filteredItems = computed(() => {
    const term = this.searchTerm();
    return this.availableItems().filter((item) => contains(textOf(item, this.searchProperty()), term));
  });

  /**
   * Bound inputs cannot be read in the constructor yet, so the copy is made here. Without
   * emitting: the host knows its own preselection.
   */
  ngOnInit(): void {
    this.selectedItems.set([...this.preselectedItems()]);
  }

  protected nameOf(item: T): string {
    return textOf(item, this.nameProperty());
  }

  protected search(term: string): void {
    // A repeated text is no new search and emits nothing.
    if (term === this.searchTerm()) return;
    this.searchTerm.set(term);
    this.onSearching.emit(term);
  }

  /**
   * Compares by `id`, so a reloaded object with the same id counts as the same item. With several
   * allowed, [0] and a click on 1 give [0, 1], and another click on 1 gives [0]. With one allowed,
   * a click on 1 replaces 0, and a click on the chosen item leaves the choice empty.
   */
  protected toggle(item: T): void {
    const others = this.selectedItems().filter(({ id }) => id !== item.id);
    if (this.selectedIds().has(item.id)) this.selectedItems.set(others);
    else this.selectedItems.set(this.allowMultiSelect() ? [...others, item] : [item]);
    // This is the same array that the signal holds, so a listener must copy it before changing it.
    this.onSelectionChanged.emit(this.selectedItems());
  }
}

/**
 * A missing or null field gives an empty text, while 0 gives "0".
 */
const textOf = (item: object, property: string) => String((item as Record<string, unknown>)[property] ?? '');
