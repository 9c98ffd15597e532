import { type AfterViewInit, Directive, ElementRef, inject, input, type OnInit } from '@angular/core';
import { takeUntil } from 'rxjs';

import { BaseComponent } from '../base.component';
import { keyboardControlOf } from '../overlay/keyboard-control';
import type { MenuComponent } from './menu.component';
import { MenuToOpenEnum } from './menu.service';

const highlight = 'highlightOnRightClick';

/** Opens a menu: "appMenu" on a click, "contextMenu" on a right click. One element may carry both. */
@Directive({
  selector: '[appMenu], [contextMenu]',
  host: { '(click)': 'onClick($event)', '(contextmenu)': 'onContextMenu($event)' },
})
export class MenuDirective extends BaseComponent implements OnInit, AfterViewInit {
  readonly appMenu = input<MenuComponent | null | ''>();
  readonly contextMenu = input<MenuComponent | null | ''>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private isHighlighted = false;

  ngOnInit(): void {
    (this.appMenu() || this.contextMenu() || undefined)?.open$
      .pipe(takeUntil(this.ngUnsubscribe))
      .subscribe((isOpen) => this.element.classList.toggle('active', isOpen));
    (this.contextMenu() || undefined)?.open$.pipe(takeUntil(this.ngUnsubscribe)).subscribe((isOpen) => {
      if (!isOpen) this.setHighlight(false);
    });
    // A button that would open an empty menu is not shown.
    (this.appMenu() || undefined)?.itemsChanged.pipe(takeUntil(this.ngUnsubscribe)).subscribe((count) => {
      if (count === 0) this.element.style.display = 'none';
    });
  }

  ngAfterViewInit(): void {
    const menu = this.appMenu();
    if (!menu) return;
    const control = keyboardControlOf(this.element);
    control.setAttribute('aria-haspopup', 'menu');
    menu.open$
      .pipe(takeUntil(this.ngUnsubscribe))
      .subscribe((isOpen) => control.setAttribute('aria-expanded', String(isOpen)));
  }

  protected onClick(event: MouseEvent): void {
    const menu = this.appMenu();
    if (!menu) return;
    event.stopPropagation();
    menu.openMenu(this.element, MenuToOpenEnum.AppMenu, event);
  }

  /** Ctrl with a right click leaves the browser's own menu to the user. */
  protected onContextMenu(event: MouseEvent): void {
    const menu = this.contextMenu();
    if (!menu || event.ctrlKey) return;
    event.stopPropagation();
    event.preventDefault();
    this.setHighlight(this.element.classList.contains(highlight));
    menu.openMenu(this.element, MenuToOpenEnum.ContextMenu, event);
  }

  private setHighlight(on: boolean): void {
    if (on === this.isHighlighted) return;
    this.isHighlighted = on;
    this.element.style.background = on ? 'var(--main-grey-black-700)' : '';
  }
}
