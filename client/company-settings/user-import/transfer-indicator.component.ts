/*
 * Draws an icon with a small popup that holds a label, a percentage and a bar, and exposes the
 * same values to assistive technology as a progressbar. The parent supplies both values; the
 * component only decides whether the popup is open. Pointer, focus and Escape write to one shared
 * signal, so the latest event decides.
 */
import { ChangeDetectionStrategy, Component, input, signal } from '@angular/core';
import { IconComponent } from '@kit/icon/icon.component';

/** Shows that an import or export runs. Its details are open at first, later only under the pointer or the focus. */
@Component({
  selector: 'app-transfer-indicator',
  imports: [IconComponent],
  template: `
    <app-icon icon="update" />
    @if (isOpen()) {
      <div class="popup">
        <span>{{ label() }}</span>
        <span>{{ percentage() }} %</span>
        <div class="bar"><div [style.width.%]="percentage()"></div></div>
      </div>
    }
  `,
  styles: `
    :host {
      position: relative;
      display: grid;
      flex: none;
      place-items: center;
      width: var(--target);
      height: var(--target);
      border-radius: var(--radius-m);
    }

    .popup {
      position: absolute;
      inset-block-start: 100%;
      inset-inline-start: 0;
      z-index: var(--layer-panel);
      display: grid;
      grid-template-columns: 1fr auto;
      gap: var(--space-2);
      width: 240px;
      padding: var(--space-3);
      border-radius: var(--radius-m);
      background: var(--raised);
      box-shadow: var(--shadow-2);
      font: var(--type-note);
    }

    .bar {
      grid-column: span 2;
      overflow: hidden;
      border-radius: 2px;
      background: var(--line);
    }

    .bar div {
      height: 4px;
      background: var(--action);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    role: 'progressbar',
    tabindex: '0',
    '[attr.aria-label]': 'label()',
    '[attr.aria-valuenow]': 'percentage()',
    '(mouseenter)': 'isOpen.set(true)',
    '(focus)': 'isOpen.set(true)',
    '(mouseleave)': 'isOpen.set(false)',
    '(blur)': 'isOpen.set(false)',
    '(keydown.escape)': 'isOpen.set(false)',
  },
})
export class TransferIndicatorComponent {
  /** Already translated. */
  readonly label = input.required<string>();
  /**
   * Expected from 0 to 100: the number is used unchanged as the text, the bar's width and
   * aria-valuenow, with no clamping or rounding here.
   */
  readonly percentage = input.required<number>();

  /**
   * Starts open, so a new transfer is noticed without hovering; the first mouseleave, blur or
   * Escape closes it. A new instance starts open again.
   */
  protected readonly isOpen = signal(true);
}
