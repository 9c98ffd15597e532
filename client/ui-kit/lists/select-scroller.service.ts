import { computed, Injectable, signal, type Signal } from '@angular/core';

import type { SelectScrollerItemComponent } from './select-scroller-item.component';

/** The state of one keyboard list; each list provides its own to itself and its entries. */
@Injectable()
export class SelectScrollerService {
  /** The drawn entries, set by the list. */
  items: Signal<readonly SelectScrollerItemComponent[]> = signal([]);
  /** Where the highlight is to stay. */
  readonly chosen = signal<SelectScrollerItemComponent | undefined>(undefined);
  /** True from a choice until the next typing or arrow key, so that a second Enter does not choose another entry. */
  readonly isAtRest = signal(false);
  /** The highlighted entry: the first one if that has gone. */
  readonly selectedItem = computed(() => {
    const [items, chosen] = [this.items(), this.chosen()];
    if (this.isAtRest()) return undefined;
    return chosen && items.includes(chosen) ? chosen : items.at(0);
  });
  /** True while the list moves by itself, so that an entry sliding under a resting pointer takes no highlight. */
  isScrolling = false;
}
