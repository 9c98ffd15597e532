import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  contentChildren,
  DOCUMENT,
  effect,
  ElementRef,
  inject,
  input,
  type OnDestroy,
  signal,
  untracked,
} from '@angular/core';
import { TranslateService } from '@ngx-translate/core';

import { isSameRow, RowWindowDirective } from './row-window.directive';
import { ScrolledDirective } from './scrolled.directive';
import { SelectScrollerItemComponent } from './select-scroller-item.component';
import { SelectScrollerService } from './select-scroller.service';

const scrollingLasts = 100;
const overlays = '.cdk-overlay-container';

/**
 * A scrolling list of entries of which one is highlighted. The arrow keys and Enter work wherever the focus is, as it
 * usually stays in a search field.
 */
@Component({
  selector: 'app-select-scroller',
  template: '<ng-content />',
  styleUrl: './select-scroller.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [SelectScrollerService],
  hostDirectives: [{ directive: ScrolledDirective, outputs: ['appInfiniteScroll: scrolled'] }],
  host: {
    tabindex: '0',
    // Without entries it only holds a spinner or a notice.
    '[attr.role]': "items().length ? 'listbox' : 'group'",
    '[attr.aria-label]': 'label() || defaultLabel',
    '(document:focusin)': 'focused.set($event.target)',
    '(document:input)': 'highlightFor($event)',
    '(document:keydown.arrowDown)': 'move($event, 1)',
    '(document:keydown.arrowUp)': 'move($event, -1)',
    '(document:keydown.enter)': 'choose($event)',
    // From a search field, for an Enter that came before the list.
    '(document:choosefirst)': 'choose($event)',
  },
})
export class SelectScrollerComponent implements OnDestroy {
  /** Leaves Enter to the host. */
  readonly disableEnterEvent = input(false);
  /** Its name for screen readers, already translated. */
  readonly label = input('');
  /**
   * What the entries were searched by. While it stays the same, the highlight stays on its entry, whichever come or go.
   * Other results begin at the top.
   */
  readonly searchedBy = input<string>();
  private readonly state = inject(SelectScrollerService);
  private readonly document = inject(DOCUMENT);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly defaultLabel = inject(TranslateService).instant(
    'shared.components.selectionList',
  ) as string;
  protected readonly focused = signal<EventTarget | null>(null);
  readonly items = contentChildren(SelectScrollerItemComponent, { descendants: true });
  /** Long lists draw only some of their entries. */
  private readonly windows = contentChildren(RowWindowDirective, { descendants: true });
  private readonly all = computed((): readonly unknown[] =>
    this.windows().length ? this.windows().flatMap((window) => window.appRowWindow()) : this.items(),
  );
  private former: readonly unknown[] = [];
  private formerSearch?: string;
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    this.state.items = this.items;
    effect(() => {
      const all = this.all();
      untracked(() => this.onEntries(all));
    });
    afterRenderEffect(() => {
      const highlighted = this.state.selectedItem();
      if (this.state.isAtRest()) return;
      this.state.chosen.set(highlighted);
      for (const window of this.windows()) window.keep(highlighted?.element);
    });
    // Screen readers follow the focus. It stays in the search field, which therefore names the highlighted entry.
    effect((onCleanup) => {
      const highlighted = this.state.selectedItem();
      this.focused();
      const field = this.document.activeElement;
      const isSteering =
        (field instanceof HTMLInputElement && field.type !== 'checkbox') || field === this.element;
      if (!highlighted || !isSteering || this.isOutOfReach(field)) return;
      field.setAttribute('aria-activedescendant', highlighted.element.id);
      onCleanup(() => field.removeAttribute('aria-activedescendant'));
    });
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
  }

  /** Pickers report their choices as input, too. */
  protected highlightFor({ target }: Event): void {
    if (target instanceof HTMLInputElement) this.state.isAtRest.set(false);
  }

  protected move(event: Event, by: 1 | -1): void {
    if (event.defaultPrevented || this.isOutOfReach(event.target)) return;
    if (event.target === this.element) event.preventDefault();
    for (const window of this.windows()) window.returnToKept();
    const from = this.state.isAtRest() ? this.state.chosen() : this.state.selectedItem();
    this.state.isAtRest.set(false);
    // What was chosen may have gone: then the highlight begins anew.
    const at = from ? this.items().indexOf(from) : -1;
    const target = this.items()[at < 0 ? 0 : at + by];
    if (!target) return;
    this.state.chosen.set(target);
    this.scrollTo(target.element);
    target.highlighted.emit();
  }

  /** Enter on a button or link outside the list presses that one. */
  protected choose(event: Event): void {
    if (event.defaultPrevented || this.isOutOfReach(event.target)) return;
    const control = (event.target as Element | null)?.closest?.('button, a[href]');
    if (control && !this.element.contains(control)) return;
    event.preventDefault();
    if (this.disableEnterEvent()) return;
    event.stopPropagation();
    this.state.selectedItem()?.onClick();
  }

  /** The keys come from the whole page: also from a dialog above the list, or while the list's form is being sent. */
  private isOutOfReach(target: EventTarget | null): boolean {
    // A list in a wizard step or tab that is not shown exists, but is not in the page.
    if (!this.element.isConnected || this.element.closest('[inert]')) return true;
    const dialog = target instanceof Element && target.closest('[role="dialog"]');
    if (!dialog) return false;
    // Overlays are drawn above the dialogs that are in the page itself, whichever of them came first.
    const floats = !!dialog.closest(overlays);
    if (floats !== !!this.element.closest(overlays)) return floats;
    return !!(dialog.compareDocumentPosition(this.element) & Node.DOCUMENT_POSITION_PRECEDING);
  }

  /** A new list begins with its first entry; one that has only grown, or is still the same search, keeps its highlight. */
  private onEntries(all: readonly unknown[]): void {
    const hasGrown =
      this.former.length > 0 && this.former.every((entry, place) => isSameRow(entry, all[place]));
    const search = this.searchedBy();
    const isOther = search === undefined || search !== this.formerSearch;
    this.former = all;
    this.formerSearch = search;
    if (hasGrown) return;
    if (isOther) this.state.chosen.set(undefined);
    if (isOther && search !== undefined) {
      this.element.scrollTop = 0;
      for (const window of this.windows()) window.measure();
    }
    this.markScrolling();
  }

  private scrollTo(entry: HTMLElement): void {
    const list = this.element;
    const top = entry.getBoundingClientRect().top - list.getBoundingClientRect().top + list.scrollTop;
    const height = entry.offsetHeight;
    if (top + height + 50 > list.scrollTop + list.clientHeight) list.scrollTop += height + 2;
    else if (top < list.scrollTop) list.scrollTop = top - 2;
    else return;
    this.markScrolling();
  }

  private markScrolling(): void {
    this.state.isScrolling = true;
    clearTimeout(this.timer);
    this.timer = setTimeout(() => (this.state.isScrolling = false), scrollingLasts);
  }
}
