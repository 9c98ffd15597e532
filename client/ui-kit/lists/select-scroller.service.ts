import { Injectable, signal } from '@angular/core';

import type { SelectScrollerItemComponent } from './select-scroller-item.component';

/** The state of one keyboard list; each list provides its own to itself and its entries. */
@Injectable()
export class SelectScrollerService {
  /** The highlighted entry. */
  readonly selectedItem = signal<SelectScrollerItemComponent | undefined>(undefined);
  /** True while the list moves by itself, so that an entry sliding under a resting pointer takes no highlight. */
  isScrolling = false;
}
