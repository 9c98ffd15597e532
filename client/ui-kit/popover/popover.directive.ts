import { type AfterViewInit, Directive, ElementRef, inject, input, type OnInit } from '@angular/core';
import { takeUntil } from 'rxjs';

import { BaseComponent } from '../base.component';
import { MenuService } from '../menu/menu.service';
import { keyboardControlOf } from '../overlay/keyboard-control';
import type { PopoverComponent } from './popover.component';

/** Holds the popover of an element and marks the element while it is open. */
@Directive()
export class PopoverDirectiveBase extends BaseComponent implements OnInit {
  readonly appPopover = input<PopoverComponent | null | ''>();
  protected readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  ngOnInit(): void {
    const popover = this.appPopover() || undefined;
    // Several elements may share one.
    popover?.open$
      .pipe(takeUntil(this.ngUnsubscribe))
      .subscribe((isOpen) =>
        this.element.classList.toggle('active', isOpen && popover.anchor === this.element),
      );
  }
}

@Directive({ selector: '[appPopover]', host: { '(click)': 'onClick()' } })
export class PopoverDirective extends PopoverDirectiveBase implements AfterViewInit {
  /** An entry of a menu goes away with the menu, so its popover opens where the menu was opened. */
  private readonly menu = inject(MenuService, { optional: true });
  private menuAnchor?: HTMLElement;

  override ngOnInit(): void {
    super.ngOnInit();
    this.menu?.open$.pipe(takeUntil(this.ngUnsubscribe)).subscribe((isOpen) => {
      if (isOpen) this.menuAnchor = this.menu?.anchor;
    });
  }

  ngAfterViewInit(): void {
    if (this.appPopover() && !this.menu)
      keyboardControlOf(this.element).setAttribute('aria-haspopup', 'dialog');
  }

  protected onClick(): void {
    (this.appPopover() || undefined)?.open(this.menuAnchor ?? this.element);
  }
}
