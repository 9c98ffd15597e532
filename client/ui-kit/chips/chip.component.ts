import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';
import { neighbourOf } from '../overlay/keyboard-control';
import { ContactGroupNamePipe } from '../text/contact-group-name.pipe';
import { TooltipDirective } from '../tooltip/tooltip.directive';
import type { ChipItem, ChipType } from './chip-name';

/** A small pill for one chosen item, for a state, or for the items that are not shown. */
@Component({
  selector: 'app-chip',
  imports: [ContactGroupNamePipe, IconComponent, TranslatePipe, TooltipDirective],
  template: `
    @if (chipType() === 'showMore') {
      <button
        type="button"
        class="chip showMore"
        [attr.aria-label]="'shared.components.chips.showMore.show' | translate"
        (click)="showMoreClicked.emit()"
      >
        <app-icon icon="add" />
        {{
          'shared.components.chips.showMore' | translate: { number: (chipsLength() ?? 0) - (maxChips() ?? 0) }
        }}
        <app-icon icon="thinArrowRight" />
      </button>
    } @else {
      <span
        [class]="'chip ' + (chipType() ?? '') + ' ' + (chipType() === 'status' ? (status() ?? '') : '')"
        [class.disabled]="disabled()"
        [attr.aria-label]="tooltip()"
        [attr.role]="tooltip() ? 'group' : null"
        [appTooltip]="tooltip()"
        tooltipSide="up"
      >
        @if (chipType() === 'user') {
          @if (chip()?.image; as image) {
            <img alt="" [src]="image" />
          } @else {
            <span class="placeholder">
              @if (chip()?.groupId) {
                <b>{{ chip()?.name | contactGroupName }}</b>
              } @else {
                <app-icon icon="hash" />
              }
            </span>
          }
        } @else if (chipType() === 'userRole') {
          <span class="placeholder"><app-icon icon="label" /></span>
        }
        <span class="text cut" dir="auto"><ng-content /></span>
        @if (chipType() === 'user' || chipType() === 'clear' || chipType() === 'userRole') {
          <button
            type="button"
            class="remove"
            [attr.aria-label]="('label.remove' | translate) + ' ' + (tooltip() ?? chip()?.name ?? '')"
            (mousedown)="$event.preventDefault()"
            (click)="remove($event)"
          >
            <app-icon icon="close" />
          </button>
        }
      </span>
    }
  `,
  styleUrl: './chip.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChipComponent<T extends Partial<ChipItem> = ChipItem> {
  readonly chipType = input<ChipType | null>();
  readonly chip = input<T>();
  readonly tooltip = input<string | null>();
  readonly disabled = input(false);
  /** The colour of a chip of the type "status". */
  readonly status = input<'error' | 'warning' | 'success' | null>();
  /** With `maxChips`, the number that a chip of the type "showMore" gives. */
  readonly chipsLength = input<number | null>();
  readonly maxChips = input<number | null>();
  readonly removeClicked = output<T | undefined>();
  readonly showMoreClicked = output<void>();

  /**
   * Lists track chips by position, so the next chip gets this one's button and focus, and several can be removed in a
   * row. After the last one the focus moves to the next control. A mouse click leaves it in the search field, where
   * typing goes on.
   */
  protected remove({ currentTarget }: Event): void {
    const button = currentTarget as HTMLElement;
    const isLast = !button.closest('app-chip:has(+ app-chip)');
    if (isLast && button === document.activeElement) neighbourOf(button)?.focus();
    this.removeClicked.emit(this.chip());
  }
}
