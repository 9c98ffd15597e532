/*
 * Draws a button with the role of a checkbox and flips `isSelected` on a click. The tick, the
 * frame and the state for screen readers all follow from that one model, so they change together
 * whether the user or the host sets it. The card knows nothing of its neighbours: a host that
 * wants just one ticked has to untick the others.
 */
import { ChangeDetectionStrategy, Component, input, model } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';

/** An option as a card that can be ticked. */
@Component({
  selector: 'app-selection-item',
  imports: [IconComponent, TranslatePipe],
  template: `
    <button
      type="button"
      role="checkbox"
      [attr.aria-checked]="isSelected()"
      [disabled]="disabled()"
      (click)="isSelected.set(!isSelected())"
    >
      <app-icon class="check" icon="check" />
      @if (icon()) {
        <app-icon class="symbol" [icon]="icon()" [style.background]="iconBackground()" />
      }
      @if (title(); as title) {
        <b>{{ title | translate }}</b>
      }
      @if (description(); as description) {
        <span>{{ description | translate }}</span>
      }
    </button>
  `,
  styles: `
    :host {
      display: flex;
      flex: 1 1 160px;
      max-width: 440px;
    }

    button {
      position: relative;
      display: flex;
      flex: 1;
      flex-direction: column;
      align-items: center;
      gap: var(--space-1);
      padding: var(--space-6) var(--space-4);
      border-radius: var(--radius-l);
      box-shadow: inset 0 0 0 1px var(--line-control);
      color: var(--text-soft);
      font: var(--type-note);
    }

    button:disabled {
      opacity: 0.5;
      cursor: default;
    }

    button:enabled:hover,
    :host(.selected) button {
      background: var(--hover);
    }

    :host(.selected) button {
      box-shadow: inset 0 0 0 2px var(--action);
    }

    b {
      color: var(--text);
      font: var(--type-heading);
    }

    .symbol {
      width: 56px;
      height: 56px;
      margin-block-end: var(--space-2);
      padding: 14px;
      border-radius: var(--radius-full);
      background: var(--chosen);
    }

    .check {
      position: absolute;
      inset-block-start: var(--space-3);
      inset-inline-end: var(--space-3);
      padding: 4px;
      border-radius: var(--radius-full);
      background: var(--action);
      color: var(--on-action);
      scale: 0;
      transition: scale var(--motion-fast);
    }

    :host(.selected) .check {
      scale: 1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.selected]': 'isSelected()', '[class.disabled-item]': 'disabled()', '[attr.title]': 'null' },
})
export class SelectionItemComponent {
  /**
   * Without an icon the coloured circle is left out too.
   */
  readonly icon = input<`${IconBaseEnum}` | null>();
  /**
   * A translation key, as is `description`; an empty one leaves out its element. The host element
   * drops its `title` attribute, which the browser would otherwise show as a tooltip.
   */
  readonly title = input<string | null>();
  readonly description = input<string | null>();
  /** Colour of the icon's circle. */
  readonly iconBackground = input<string | null>();
  /**
   * Disables the native button, which then takes neither focus nor clicks. The host can still set
   * `isSelected`.
   */
  readonly disabled = input(false);
  /**
   * Two-way: a click updates the card at once and emits the new value to a host that binds it.
   */
  readonly isSelected = model(false);
}
