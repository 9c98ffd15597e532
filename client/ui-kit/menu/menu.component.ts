/*
 * Holds a menu's entries in a template until openMenu has the service draw it in an overlay beside
 * an anchor. The focus then moves into the panel, whose key handler steps through the entries,
 * presses one or closes the menu. The service is provided per menu and shared with the entries
 * inside, so an entry can close the menu it is in; its open state comes back here and is passed on
 * as the open and close events.
 */
import {
  type AfterContentInit,
  ChangeDetectionStrategy,
  Component,
  contentChildren,
  Directive,
  inject,
  type OnDestroy,
  output,
  type TemplateRef,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { skip, Subject } from 'rxjs';

import { ActiveThemeService } from '../theme/active-theme.service';
import { MenuService, type MenuToOpenEnum } from './menu.service';

/** What a menu counts as an entry: its entry components provide themselves under this type. */
@Directive({ selector: '[appMenuItemAbstractComponent]' })
export class MenuItemAbstractComponent {}

/**
 * The prefix match takes in "menuitemradio" too. Disabled entries are left out, so the keys skip
 * them, as they do captions, which have no such role.
 */
const entries = '[role^="menuitem"]:not([aria-disabled="true"])';

@Component({
  selector: 'app-menu',
  template: `
    <ng-template #panel>
      <div
        class="menu panel"
        role="menu"
        tabindex="-1"
        [class.theme--dark]="themes.isDark"
        (keydown)="onKey($event)"
      >
        <ng-content />
      </div>
    </ng-template>
  `,
  styleUrls: ['../overlay/connected-panel.css', './menu.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [MenuService],
})
export class MenuComponent implements AfterContentInit, OnDestroy {
  readonly open = output<void>();
  readonly close = output<void>();
  private readonly service = inject(MenuService);
  private readonly viewContainer = inject(ViewContainerRef);
  protected readonly themes = inject(ActiveThemeService);

  readonly open$ = this.service.open$;
  /** The number of entries, once, when the menu's content stands for the first time. */
  readonly itemsChanged = new Subject<number>();
  /**
   * Direct children alone: a selection list counts as one entry, however many it holds.
   */
  readonly menuItems = contentChildren(MenuItemAbstractComponent);
  readonly menuTemplate = viewChild.required<TemplateRef<void>>('panel');

  constructor() {
    // The replayed "closed" at the start is no news.
    this.open$.pipe(skip(1)).subscribe((isOpen) => (isOpen ? this.open : this.close).emit());
  }

  ngAfterContentInit(): void {
    // A Subject replays nothing, so whoever subscribes after this moment misses the number.
    this.itemsChanged.next(this.menuItems().length);
  }

  /**
   * The panel is drawn in an overlay, outside this element, so it is closed explicitly.
   */
  ngOnDestroy(): void {
    this.service.close();
  }

  openMenu(anchor: HTMLElement, kind: MenuToOpenEnum, event?: MouseEvent): void {
    const overlay = this.service.open(this.menuTemplate(), this.viewContainer, anchor, kind, event);
    const pane = overlay.overlayElement;
    // Keys are heard on the panel, so the focus has to be inside it. Without a usable entry the
    // panel itself takes it.
    (pane.querySelector<HTMLElement>(entries) ?? pane.querySelector<HTMLElement>('.menu'))?.focus();
  }

  protected onKey(event: KeyboardEvent): void {
    const items = [...(event.currentTarget as HTMLElement).querySelectorAll<HTMLElement>(entries)];
    const at = items.indexOf(event.target as HTMLElement);
    // The ends join up: with three entries, down from 2 gives 3 % 3 = 0 and up from 0 gives 2.
    // With the focus on the panel, at is -1: down starts at 0, up at 2. Without entries no target
    // is found, and the focus stays.
    const targets: Record<string, number> = {
      ArrowDown: (at + 1) % items.length,
      ArrowUp: (Math.max(at, 0) - 1 + items.length) % items.length,
      Home: 0,
      End: items.length - 1,
    };
    if (event.key in targets) {
      event.preventDefault();
      items[targets[event.key]]?.focus();
    } else if (event.key === 'Tab') {
      event.preventDefault();
      this.service.close();
    } else if (at >= 0 && (event.key === 'Enter' || event.key === ' ')) {
      event.preventDefault();
      items[at].click();
    }
  }
}
