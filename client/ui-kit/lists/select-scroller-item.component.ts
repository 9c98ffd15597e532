/*
 * Draws one entry of a keyboard list and reports when it is chosen or pointed at. It holds no
 * highlight of its own: clicks and the pointer write to the shared SelectScrollerService, and the
 * host bindings read back whether the service's selected item is this one.
 */
import { ChangeDetectionStrategy, Component, ElementRef, inject, output } from '@angular/core';

import { SelectScrollerService } from './select-scroller.service';

let lastId = 0;

/** An entry of a keyboard list. */
@Component({
  selector: 'app-select-scroller-item',
  template: '<ng-content />',
  styles: `
    :host {
      display: block;
      border-radius: var(--radius-m);
      cursor: pointer;
    }

    :host(.highlighted) {
      background: var(--hover);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    role: 'option',
    '[class.highlighted]': 'isHighlighted',
    '[attr.aria-selected]': 'isHighlighted',
    '(mouseenter)': 'onEnter()',
    '(click)': 'onClick()',
  },
})
export class SelectScrollerItemComponent {
  readonly select = output<void>();
  readonly highlighted = output<void>();
  readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly list = inject(SelectScrollerService);

  get isHighlighted(): boolean {
    return this.list.selectedItem() === this;
  }

  constructor() {
    // The list names its first entry before that entry is initialised.
    this.element.id ||= `list-entry-${++lastId}`;
  }

  /** The list calls this on Enter, too. */
  onClick(): void {
    // The shared state is set before the event goes out, so a handler of select already finds the
    // list at rest.
    this.list.chosen.set(this);
    this.list.isAtRest.set(true);
    this.select.emit();
  }

  protected onEnter(): void {
    // Entries that scroll past a still pointer raise mouseenter too, which must not move the
    // highlight.
    if (this.list.isScrolling) return;
    this.list.chosen.set(this);
    this.list.isAtRest.set(false);
    this.highlighted.emit();
  }
}
