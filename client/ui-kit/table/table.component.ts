import { NgTemplateOutlet } from '@angular/common';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  ChangeDetectorRef,
  Component,
  computed,
  contentChildren,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { isNarrow } from '@core/services/current-window-width';
import { TranslatePipe } from '@ngx-translate/core';
import type { Observable } from 'rxjs';

import { CheckboxComponent } from '../controls/checkbox.component';
import { IconComponent } from '../icon/icon.component';
import { ButtonListComponent } from '../lists/button-list.component';
import { reveal } from '../lists/reveal';
import { RowWindowDirective } from '../lists/row-window.directive';
import { MenuItemComponent } from '../menu/menu-item.component';
import { MenuComponent } from '../menu/menu.component';
import { MenuToOpenEnum } from '../menu/menu.service';
import { catchLostFocus } from '../overlay/catch-lost-focus';
import { LoadFailedComponent } from '../panels/load-failed.component';
import { PopoverDirective } from '../popover/popover.directive';
import { SpinnerComponent } from '../spinner/spinner.component';
import { TableCellDirective } from './table-cell.directive';
import { type RowId, type SortingConfig, SortingOrder, type TableModel, type TableRow } from './table-model';
import { TableNameCellComponent } from './table-name-cell.component';
import { selectionOf, selectRange, toggleAll, toggleRow } from './table-selection';
import { TableSortMenuComponent } from './table-sort-menu.component';

/**
 * The data table. It fills the height that it is given and draws only the rows near the visible ones. The rows are one
 * tab stop: arrow keys move, Enter opens, Space ticks, Shift extends the selection, Tab reaches the row's buttons.
 * Content marked `empty` is shown while there are no rows.
 */
@Component({
  selector: 'app-table',
  imports: [
    ButtonListComponent,
    CheckboxComponent,
    IconComponent,
    LoadFailedComponent,
    MenuComponent,
    MenuItemComponent,
    NgTemplateOutlet,
    PopoverDirective,
    RowWindowDirective,
    SpinnerComponent,
    TableNameCellComponent,
    TableSortMenuComponent,
    TranslatePipe,
  ],
  templateUrl: './table.component.html',
  styleUrl: './table.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[style.--row-height.px]': 'model().rowHeight' },
})
export class TableComponent {
  readonly model = input.required<TableModel>();
  /** Announces fresh (true) and changed (false) rows. By default the `updateNotifier` of the model's loader. */
  readonly update = input<Observable<boolean>>();
  /** Names the table for screen readers. Already translated. */
  readonly label = input<string>();
  readonly modelChange = output<TableModel>();
  /** The selected rows, whenever they may have changed. */
  readonly onSelect = output<TableRow[]>();
  /** The model's loader has been told. */
  readonly onSortingChanged = output<SortingConfig>();
  readonly onBackClicked = output<void>();
  private readonly changes = inject(ChangeDetectorRef);

  protected readonly isNarrow = isNarrow;
  protected readonly canHover = matchMedia('(hover: hover)').matches;
  protected readonly hoveredId = signal<RowId | undefined>(undefined);
  /** The row whose context menu is open. */
  protected readonly menuRow = signal<TableRow | undefined>(undefined);
  private readonly body = viewChild.required<ElementRef<HTMLElement>>('body');
  private readonly window = viewChild.required(RowWindowDirective);
  private readonly contextMenu = viewChild.required<MenuComponent>('contextMenu');
  private readonly cells = contentChildren(TableCellDirective);
  private lastScrollTop = 0;

  protected readonly rows = computed(() => this.model().data());
  /** The row that was last focused or clicked, or its neighbour once it is gone. */
  protected readonly activeId = linkedSignal<TableRow[], RowId | undefined>({
    source: this.rows,
    computation: (rows, previous) => {
      const { source = [], value } = previous ?? {};
      const isActive = ({ id }: TableRow) => id === value;
      const at = source.findIndex(isActive);
      if (at < 0 || rows.some(isActive)) return value;
      // None of them is left when the list has started over.
      const left = new Set(rows.map(({ id }) => id));
      const neighbours = [...source.slice(at), ...source.slice(0, at).reverse()];
      return neighbours.find(({ id }) => left.has(id))?.id ?? value;
    },
  });
  protected readonly columns = computed(() => {
    const { columns, narrowColumns } = this.model();
    return isNarrow() ? (narrowColumns ?? columns) : columns;
  });
  protected readonly buttons = computed(() =>
    this.model().buttons?.filter(({ isForNarrow }) => isNarrow() || !isForNarrow),
  );
  protected readonly hasBackRow = computed(() => !!this.model().currentFolder()?.id);
  protected readonly templates = computed(
    () => new Map(this.cells().map((cell) => [cell.appTableCell(), cell.template])),
  );

  constructor() {
    // A focused row can be removed or scrolled away, and "Retry" goes when it is pressed.
    catchLostFocus(
      inject<ElementRef<HTMLElement>>(ElementRef).nativeElement,
      () => this.body().nativeElement,
    );
    effect((onCleanup) => {
      const updates$ = this.update() ?? this.model().lazyLoader?.updateNotifier;
      const subscription = updates$?.subscribe((isFresh) => untracked(() => this.onUpdate(isFresh)));
      onCleanup(() => subscription?.unsubscribe());
    });
    afterRenderEffect(() => {
      const isAtEnd = this.window().end() >= this.rows().length;
      untracked(() => {
        // No scrolling follows when the user already waits at the end, or has deleted most of the rows.
        const loader = this.model().lazyLoader;
        if (isAtEnd && loader?.expectsMore) loader.loadNextBatch();
      });
    });
  }

  protected orderOf(key: string, sortedBy: SortingConfig | undefined): 'ascending' | 'descending' | null {
    if (!sortedBy || ![sortedBy.criteria, sortedBy.criteriaKey].includes(key)) return null;
    return sortedBy.order === SortingOrder.Desc ? 'descending' : 'ascending';
  }

  protected sort(config: SortingConfig): void {
    this.model().lazyLoader?.onSortingChanged(config);
    this.onSortingChanged.emit(config);
  }

  protected tabStopAmong(drawn: readonly TableRow[]): RowId | undefined {
    const active = drawn.find(({ id }) => id === this.activeId());
    return (active ?? drawn[this.window().start() ? drawn.length >> 1 : 0])?.id;
  }

  protected buttonsOf(row: TableRow | undefined) {
    return this.buttons()?.filter(({ id }) => row?.displayedButtons.includes(id)) ?? [];
  }

  protected tooltipSideAt(index: number) {
    if (index < this.rows().length - 1) return 'down-right';
    return index ? 'up-right' : 'left';
  }

  protected toggle(row: TableRow): void {
    toggleRow(this.model(), row);
    this.reportSelection();
  }

  protected toggleAll(): void {
    toggleAll(this.model());
    this.reportSelection();
  }

  protected onRowClick(row: TableRow, event: MouseEvent): void {
    if (!event.shiftKey) return this.model().onRowClick?.(row);
    event.stopPropagation();
    this.extendSelection(row);
    getSelection()?.removeAllRanges();
  }

  protected onRowKey(row: TableRow, event: KeyboardEvent): void {
    if (event.target !== event.currentTarget) return;
    if (event.key === 'Enter') this.model().onRowClick?.(row);
    else if (event.key !== ' ' || !this.model().showCheckboxes) return;
    else if (event.shiftKey) this.extendSelection(row);
    else this.toggle(row);
    event.preventDefault();
  }

  /** The body gets the focus when a row with it goes, and hands it to the row nearby, if one is drawn. */
  protected onBodyFocus(): void {
    const body = this.body().nativeElement;
    const at = this.rows().findIndex(({ id }) => id === this.activeId());
    if (at >= 0 && !body.matches(':active')) this.drawnRow(at)?.focus({ preventScroll: true });
  }

  protected onBodyKey(event: KeyboardEvent): void {
    if (event.target instanceof Element && event.target.matches('input:not([type=checkbox]), textarea'))
      return;
    const rows = this.rows();
    const isOnBackRow = event.target instanceof Element && event.target.matches('.back');
    const at = isOnBackRow ? -1 : rows.findIndex(({ id }) => id === this.activeId());
    const page = Math.floor(this.body().nativeElement.clientHeight / this.model().rowHeight);
    const targets: Record<string, number | undefined> = {
      ArrowDown: at + 1,
      ArrowUp: at - 1,
      PageDown: at + page,
      PageUp: Math.max(0, at - page),
      Home: 0,
      End: rows.length - 1,
    };
    const target = targets[event.key];
    if (target === undefined) return;
    event.preventDefault();
    const index = Math.max(this.hasBackRow() ? -1 : 0, Math.min(target, rows.length - 1));
    if (event.shiftKey && index !== at && rows[at] && rows[index]) {
      if (!rows[at].isSelected) this.extendSelection(rows[at]);
      if (!rows[index].isSelected) this.extendSelection(rows[index]);
    }
    this.focusRow(index);
  }

  /** Ctrl with a right click leaves the browser's own menu to the user. */
  protected openContextMenu(row: TableRow, element: HTMLElement, event: MouseEvent): void {
    if (event.ctrlKey || !this.buttonsOf(row).length) return;
    event.preventDefault();
    event.stopPropagation();
    this.menuRow.set(row);
    // The menu focuses its first entry as it opens.
    this.changes.detectChanges();
    this.contextMenu().openMenu(element, MenuToOpenEnum.ContextMenu, event);
  }

  protected onScroll(): void {
    const { scrollTop } = this.body().nativeElement;
    const isDownwards = scrollTop > this.lastScrollTop;
    this.lastScrollTop = scrollTop;
    if (!isDownwards) return;
    const { lazyLoader, offsetToLoadNextBatch } = this.model();
    this.window().measure();
    if (this.window().end() >= offsetToLoadNextBatch * this.rows().length) lazyLoader?.loadNextBatch();
  }

  private onUpdate(isFresh: boolean): void {
    const model = this.model();
    if (isFresh) this.body().nativeElement.scrollTop = this.lastScrollTop = 0;
    if (model.data()[0]?.isSelected === false) model.allItemsSelected = false;
    this.onSelect.emit(selectionOf(model));
    this.changes.markForCheck();
  }

  private extendSelection(row: TableRow): void {
    if (!this.model().showCheckboxes) return;
    selectRange(this.model(), row);
    this.reportSelection();
  }

  private reportSelection(): void {
    this.modelChange.emit(this.model());
    this.onSelect.emit(selectionOf(this.model()));
  }

  /** The back row has the index -1. */
  private focusRow(index: number): void {
    const body = this.body().nativeElement;
    const { rowHeight } = this.model();
    reveal(body, (index + (this.hasBackRow() ? 1 : 0)) * rowHeight, rowHeight);
    this.window().measure();
    this.changes.detectChanges();
    this.drawnRow(index)?.focus({ preventScroll: true });
  }

  private drawnRow(index: number): HTMLElement | null {
    const position = index + (this.hasBackRow() ? 3 : 2);
    return this.body().nativeElement.querySelector(`[aria-rowindex="${position}"]`);
  }
}
