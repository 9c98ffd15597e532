/*
 * Draws a select box for each filter and keeps their values in one record, under the keys of the
 * menus. Each change replaces the record and hands it over whole with the number of filters in
 * use, so the owner need not merge anything.
 */
import { ChangeDetectionStrategy, Component, input, type OnInit, output, signal } from '@angular/core';

import { isNarrow } from '@core/services/current-window-width';
import { TranslatePipe } from '@ngx-translate/core';

import { type Option, SelectBoxComponent } from '../selection/select-box.component';

/** One filter above a list. */
export interface FilterMenu {
  /**
   * Names the entry in the record and tracks the box, so two menus must not share one.
   */
  key: string;
  /** Translation key of its label. */
  header: string;
  /**
   * Handed to the select box as it is, while the header is translated here.
   */
  placeholder: string;
  options: readonly Option[];
  multiple?: boolean;
  default?: any;
}

export interface FilterResult {
  /**
   * Also holds the filters without a value, by default as null.
   */
  values: Record<string, any>;
  /** How many filters have a value. */
  count: number;
}

/** False and 0 are values; an empty list is none. */
const hasValue = (value: unknown) =>
  Array.isArray(value) ? value.length > 0 : value !== null && value !== undefined;

/** The row of filters that lists of the administration put above their tables. */
@Component({
  selector: 'app-options-list',
  imports: [SelectBoxComponent, TranslatePipe],
  template: `
    @for (menu of menus(); track menu.key) {
      <div class="menu" [class.half]="isNarrow()">
        <span>{{ menu.header | translate }}</span>
        <app-select-box
          [clearable]="true"
          [label]="menu.header | translate"
          [placeholder]="menu.placeholder"
          [options]="menu.options"
          [multiple]="!!menu.multiple"
          [value]="values()[menu.key]"
          (valueChange)="change(menu.key, $event)"
        />
      </div>
    }
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      gap: var(--space-3) 2%;
    }

    .menu {
      width: 23%;
      min-width: 150px;
    }

    .half {
      width: 48%;
    }

    span {
      display: block;
      margin-block-end: var(--space-1);
      color: var(--text-faint);
      font: var(--type-meta);
    }

    @media (max-width: 414px) and (max-height: 915px) {
      .menu {
        width: 100%;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class OptionsListComponent implements OnInit {
  readonly menus = input<readonly FilterMenu[]>([]);
  /**
   * Emits when the user changes a filter, not for the defaults at the start.
   */
  readonly onValuesChanged = output<FilterResult>();

  /**
   * Narrow windows get two boxes a line (2 × 48% + 2% gap = 98%), others up to four (4 × 23% + 3 ×
   * 2% = 98%).
   */
  protected readonly isNarrow = isNarrow;
  protected readonly values = signal<Record<string, any>>({});

  /**
   * Inputs are not set yet in the constructor. This runs once, so menus that arrive later bring no
   * defaults.
   */
  ngOnInit(): void {
    this.values.set(Object.fromEntries(this.menus().map((menu) => [menu.key, menu.default || null])));
  }

  protected change(key: string, value: unknown): void {
    // The copy gives the signal a new reference to notice, and leaves records emitted earlier
    // unchanged. For the values [], 0 and null, the count below is 1.
    const values = { ...this.values(), [key]: value };
    this.values.set(values);
    this.onValuesChanged.emit({
      values,
      count: this.menus().filter((menu) => hasValue(values[menu.key])).length,
    });
  }
}
