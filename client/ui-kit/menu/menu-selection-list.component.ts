/*
 * Lets a menu hold a group of entries of which one can be chosen. An entry does not mark itself
 * when clicked: it reports the click, and the list around it clears the others, marks the chosen
 * one and passes its value on. Without that list a click changes no mark.
 */
import {
  ChangeDetectionStrategy,
  Component,
  contentChildren,
  effect,
  forwardRef,
  input,
  model,
  output,
} from '@angular/core';

import { IconComponent } from '../icon/icon.component';
import { MenuItemAbstractComponent } from './menu.component';

/** An entry of a single choice; choosing it leaves the menu open. */
@Component({
  selector: 'app-menu-selectable-item',
  imports: [IconComponent],
  template: `
    <span><ng-content /></span>
    @if (selected()) {
      <app-icon icon="check" />
    }
  `,
  styleUrl: './menu-item.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [
    { provide: MenuItemAbstractComponent, useExisting: forwardRef(() => MenuSelectableItemComponent) },
  ],
  host: {
    role: 'menuitemradio',
    tabindex: '-1',
    '[attr.aria-checked]': '!!selected()',
    '(click)': 'clicked.emit({ id, value: value() })',
  },
})
export class MenuSelectableItemComponent extends MenuItemAbstractComponent {
  readonly value = input<any>();
  /**
   * Written by the list as well as by the owner, hence a model: a two-way binding follows the
   * choice.
   */
  readonly selected = model<boolean | undefined>(false);
  readonly clicked = output<{ id: number | undefined; value: any }>();
  /** Position in the selection list, which sets it. */
  id?: number;
}

/** A group of entries of which at most one is chosen. */
@Component({
  selector: 'app-menu-selection-list',
  template: '<ng-content />',
  styles: ':host { display: block; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [
    { provide: MenuItemAbstractComponent, useExisting: forwardRef(() => MenuSelectionListComponent) },
  ],
  host: { role: 'group' },
})
export class MenuSelectionListComponent extends MenuItemAbstractComponent {
  readonly valueChanged = output<any>();
  private readonly items = contentChildren(MenuSelectableItemComponent, { descendants: true });

  constructor() {
    super();
    // Runs anew when entries come or go, so positions stay without gaps: if the first of three
    // goes, 1 and 2 become 0 and 1.
    effect((onCleanup) => {
      const subscriptions = this.items().map((item, position) => {
        item.id = position;
        return item.clicked.subscribe(() => this.choose(item));
      });
      // Without this, entries that stay would be subscribed twice after a change, and one click
      // would report its value twice.
      onCleanup(() => subscriptions.forEach((subscription) => subscription.unsubscribe()));
    });
  }

  /**
   * The others are cleared first, so two entries are at no moment marked by this method. Choosing
   * the marked entry again leaves the marks alone but still reports its value.
   */
  private choose(chosen: MenuSelectableItemComponent): void {
    for (const item of this.items()) if (item !== chosen && item.selected()) item.selected.set(false);
    chosen.selected.set(true);
    this.valueChanged.emit(chosen.value());
  }
}
