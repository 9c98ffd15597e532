import { ChangeDetectionStrategy, Component, forwardRef, input, model } from '@angular/core';

import { SelectScrollerComponent } from './select-scroller.component';
import { SelectScrollerItemComponent } from './select-scroller-item.component';
import { SelectScrollerService } from './select-scroller.service';

/** The list under a search field: pressing the mouse on it leaves the focus in the field. */
@Component({
  selector: 'app-selection-list',
  template: '<ng-content />',
  styleUrls: ['./select-scroller.component.css', './selection-list.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [SelectScrollerService],
  host: {
    '[style.max-height.px]': 'maxHeight()',
    '[class.overlay]': 'asOverlay()',
    '(mousedown)': '$event.preventDefault()',
  },
})
export class SelectionListComponent extends SelectScrollerComponent {
  /** In pixels; without one the list is as high as its place allows. */
  readonly maxHeight = input<number | null>();
  /** Draws the list as a floating panel. */
  readonly asOverlay = model(false);
}

/** An entry of the list under a search field. */
@Component({
  selector: 'app-selection-list-item',
  template: '<ng-content />',
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 50px;
      padding-inline: var(--space-2);
      border-radius: var(--radius-m);
      cursor: pointer;
    }

    :host(.highlighted) {
      background: var(--hover);
    }

    :host(.disabled-test) {
      opacity: 0.5;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  // The list finds its entries under this type, and only those can be reached by keyboard.
  providers: [
    { provide: SelectScrollerItemComponent, useExisting: forwardRef(() => SelectionListItemComponent) },
  ],
  host: { '[class.disabled-test]': 'disabledTest()' },
})
export class SelectionListItemComponent extends SelectScrollerItemComponent {
  /** Shows the entry dimmed; it can still be chosen. */
  readonly disabledTest = input(false);
}
