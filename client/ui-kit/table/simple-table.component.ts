import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { NgTemplateOutlet } from '@angular/common';

import { RowWindowDirective } from '../lists/row-window.directive';

export interface SimpleColumn {
  /** The field of a record to show. */
  key: string;
  /** The title, already translated. */
  val: string;
}

/** Plain records as text, without selection or actions. */
@Component({
  selector: 'app-simple-table',
  imports: [NgTemplateOutlet, RowWindowDirective],
  template: `
    @let records = items() ?? [];
    <div class="table" role="table" [attr.aria-rowcount]="records.length + 1">
      <div class="row head" role="row" aria-rowindex="1" [class.sticky]="stickyHeader()">
        @for (column of headerItems(); track $index) {
          <div class="cut" role="columnheader">{{ column.val }}</div>
        }
      </div>
      @if (virtualized()) {
        <div #near="rowWindow" role="rowgroup" [appRowWindow]="records" [rowHeight]="40">
          @for (record of near.drawn(); track $index) {
            <div class="row table-item" role="row" [attr.aria-rowindex]="near.placeOf($index) + 2">
              <ng-container *ngTemplateOutlet="cells; context: { $implicit: record }" />
            </div>
          }
        </div>
      } @else {
        @for (record of records; track $index) {
          <div class="row" role="row" [class]="record.designClass" [attr.aria-rowindex]="$index + 2">
            <ng-container *ngTemplateOutlet="cells; context: { $implicit: record }" />
          </div>
        }
      }
    </div>
    <ng-template #cells let-record>
      @for (column of headerItems(); track $index) {
        <div
          role="cell"
          [class.cut]="virtualized()"
          [title]="virtualized() ? (record[column.key] ?? '') : ''"
        >
          <bdi>{{ record[column.key] }}</bdi>
        </div>
      }
    </ng-template>
  `,
  styleUrl: './simple-table.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    // The keyboard can scroll only what it can focus.
    tabindex: '0',
    '[style.height.px]': 'virtualized() ? height() : null',
    '[style.--columns]': 'headerItems().length',
  },
})
export class SimpleTableComponent {
  /** A record's `designClass` tints its row: "info-message", "warning-message" or "error-message". */
  readonly items = input<readonly any[] | null | undefined>([]);
  readonly headerItems = input<readonly SimpleColumn[]>([]);
  readonly stickyHeader = input(true);
  /** Accepted, not used: the table has no footer. */
  readonly stickyFooter = input(false);
  /** Draws only the rows in view, each on one line and untinted, in an area `height` pixels high. */
  readonly virtualized = input(false);
  readonly height = input(600);
}
