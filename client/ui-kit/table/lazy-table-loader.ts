import { untracked } from '@angular/core';
import { ApiError } from '@core/request/api-error';
import { type Observable, Subject } from 'rxjs';

import { PagedList } from '../lists/paged-list';
import type { PopoverComponent } from '../popover/popover.component';
import { type RowId, type SortingConfig, SortingOrder, type TableModel, TableRow } from './table-model';
import { selectedRows } from './table-selection';

/** Feeds a table page by page. A subclass defines the model, fetches one page and turns items into rows. */
export abstract class LazyTableLoader<Item extends { id: RowId }, Filters = any> {
  /** Its `lazyLoader` is this object. */
  abstract readonly model: TableModel;

  readonly LISTING_LIMIT: number = 75;
  /** True once a first page of another list has replaced the rows, false when they have changed in place. */
  readonly updateNotifier = new Subject<boolean>();
  /** Whether select-all stays on when the list starts over. */
  protected readonly keepsSelectAll: boolean = false;
  searchTerm = '';
  /** The server's form of `sortingConfig`. */
  sorting = ['id_asc'];
  sortingConfig: SortingConfig = { order: SortingOrder.Asc, criteria: 'id', criteriaKey: 'id' };
  filters: Filters | null = null;

  private readonly pages = new PagedList<Item>({
    fetch: (offset) => {
      const page$ = this.fetchPage(offset);
      if (!page$) this.wasLastPageFull = false;
      return page$;
    },
    keyOf: (item) => this.rowIdOf(item),
    onAnswer: (page, added) => this.onAnswer(page, added),
  });
  readonly hasFailed = this.pages.hasFailed.asReadonly();
  private awaitsFirstPage = true;
  private keepsPlace = false;
  private wasLastPageFull = false;
  private isDestroyed = false;

  /** The loaded items. After setting them, `refreshRows` or `_applyFilterAndSorting` shows the change. */
  get items(): Item[] {
    return untracked(this.pages.items);
  }

  set items(items: Item[]) {
    this.pages.items.set(items);
  }

  /** Whether the next page is worth asking for although nobody has scrolled. */
  get expectsMore(): boolean {
    return this.wasLastPageFull && !this.hasFailed();
  }

  /** Select-all is on, and rows are still to come: nothing may act on only a part of all. */
  get lacksSelected(): boolean {
    return this.model.allItemsSelected && this.wasLastPageFull;
  }

  /** One row for each item, in the same order, with `rowIdOf(item)` as its id. The base sets `isSelected`. */
  abstract generateTableItemsViewModel(items: Item[]): TableRow[];

  /**
   * Asks for `LISTING_LIMIT` items with `searchTerm`, `sorting` and `filters`; `offset` is the number of items loaded.
   * Null: there is nothing to ask for, as after the first page of a list that comes whole.
   */
  protected abstract fetchPage(offset: number): Observable<Item[] | ApiError> | null;

  /** To be overridden where items of several kinds can have the same id. */
  rowIdOf(item: Item): RowId {
    return item.id;
  }

  /**
   * Starts the list over, as a rule with nothing selected. Any page on its way is abandoned. With `keepsPlace` the former
   * rows stay until as many are there, so that whoever works through the list goes on where they are.
   */
  initialize(keepsPlace = false): void {
    // A dialog closes with its page, too.
    if (this.isDestroyed) return;
    untracked(() => {
      this.keepsPlace = keepsPlace;
      if (keepsPlace) for (const row of this.model.data()) row.isSelected = false;
      else this.model.data.set([]);
      this.model.lastSelectedItem = undefined;
      this.model.allItemsSelected &&= this.keepsSelectAll;
      this.awaitsFirstPage = true;
      this.wasLastPageFull = false;
      // The screen must not offer actions on the old selection while the new list loads.
      this.updateNotifier.next(false);
      this.pages.restart();
      this.setIsLoading(this.pages.isLoading());
    });
  }

  /** Does nothing while a page is on its way or after the last one. A page that failed is asked for again. */
  loadNextBatch(): void {
    this.pages.loadNext();
    if (this.awaitsFirstPage || this.lacksSelected) this.setIsLoading(this.pages.isLoading());
  }

  destroy(): void {
    this.isDestroyed = true;
    this.pages.stop();
  }

  search(term: string): void {
    this.searchTerm = term;
    this.initialize();
  }

  setFilters(filters: Filters | null | undefined): void {
    if (!filters) return;
    this.filters = filters;
    this.initialize();
  }

  setSortingConfig(config: SortingConfig): void {
    this.sortingConfig = config;
    this.sorting = [`${config.criteria}_${config.order}`];
  }

  onSortingChanged(config: SortingConfig): void {
    this.setSortingConfig(config);
    this.initialize();
  }

  setIsLoading(isLoading = true): void {
    this.model.isLoadingData.set(isLoading);
  }

  addPopoverToButton(id: number | string, popover: PopoverComponent): void {
    const button = this.model.buttons?.find((one) => one.id === id);
    if (button) button.popover = popover;
  }

  getItem(row: { id: RowId }): Item | undefined {
    return this.items.find((item) => this.rowIdOf(item) === row.id);
  }

  /** All or nothing: an action must not silently cover only some of the rows. */
  getItems(rows: readonly { id: RowId }[]): Item[] | undefined {
    const ids = new Set(rows.map(({ id }) => id));
    const items = this.items.filter((item) => ids.has(this.rowIdOf(item)));
    return items.length < rows.length ? undefined : items;
  }

  getSelectedRows(): TableRow[] {
    return selectedRows(this.model);
  }

  getSelectedItems(): Item[] | undefined {
    return this.getItems(this.getSelectedRows());
  }

  removeItems(entries: readonly (Item | TableRow)[]): void {
    const ids = new Set(entries.map((entry) => (entry instanceof TableRow ? entry.id : this.rowIdOf(entry))));
    this.items = this.items.filter((item) => !ids.has(this.rowIdOf(item)));
    this.replaceRows(untracked(this.model.data).filter(({ id }) => !ids.has(id)));
    // A changed list that is on its way may still hold them.
    if (this.awaitsFirstPage) this.initialize(true);
  }

  /** Filters and sorts what is loaded, without asking the server. */
  _applyFilterAndSorting(
    keep?: ((item: Item) => boolean) | null,
    compare?: ((a: Item, b: Item) => number) | null,
  ): void {
    if (!keep && !compare) return;
    const kept = keep ? this.items.filter(keep) : this.items;
    this.items = compare ? kept.toSorted(compare) : kept;
    this.refreshRows();
  }

  /** Makes the rows anew from `items`. The selection stays, unless one of its items is gone. */
  refreshRows(): void {
    untracked(() => {
      const selected = new Set(this.getSelectedItems()?.map((item) => this.rowIdOf(item)));
      this.replaceRows(this.rowsOf(this.items, selected));
    });
  }

  private onAnswer(page: Item[] | ApiError, added: Item[]): void {
    this.setIsLoading(false);
    const isFirst = this.awaitsFirstPage;
    if (page instanceof ApiError) {
      if (isFirst) this.model.data.set([]);
      return console.error('[ERROR] LazyTableLoader.loadNextBatch failed: ', page);
    }
    this.wasLastPageFull = added.length > 0 && page.length >= this.LISTING_LIMIT;
    // Loads on until as many rows are there again.
    if (isFirst && this.wasLastPageFull && this.items.length < untracked(this.model.data).length)
      return this.pages.loadNext();
    this.awaitsFirstPage = false;
    const former = untracked(this.model.data);
    // The user may have ticked former rows meanwhile.
    const ticked = new Set(former.filter(({ isSelected }) => isSelected).map(({ id }) => id));
    this.model.data.set(isFirst ? this.rowsOf(this.items, ticked) : [...former, ...this.rowsOf(added)]);
    if (isFirst || this.model.allItemsSelected) this.updateNotifier.next(isFirst && !this.keepsPlace);
    if (this.lacksSelected) this.loadNextBatch();
  }

  private rowsOf(items: Item[], selected?: ReadonlySet<RowId>): TableRow[] {
    const rows = this.generateTableItemsViewModel(items);
    for (const row of rows) row.isSelected = this.model.allItemsSelected || !!selected?.has(row.id);
    return rows;
  }

  private replaceRows(rows: TableRow[]): void {
    this.model.lastSelectedItem = undefined;
    this.model.allItemsSelected &&= rows.length > 0;
    this.model.data.set(rows);
    this.updateNotifier.next(false);
  }
}
