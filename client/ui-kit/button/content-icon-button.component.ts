/*
 * Draws a button with an icon above a translated caption and tells the parent about each click.
 * Hovering is the one state it keeps itself; selection, locking and the width limits come from the
 * parent through inputs.
 */
import { ChangeDetectionStrategy, Component, input, output, signal } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { LockedDirective } from '../directives/locked.directive';
import type { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';

/** A large button with its caption below the icon. */
@Component({
  selector: 'app-content-icon-button',
  imports: [IconComponent, LockedDirective, TranslatePipe],
  template: `
    <button
      type="button"
      [class.icon-active]="isHovered()"
      [appLocked]="disabled()"
      (pointerenter)="isHovered.set(true)"
      (pointerleave)="isHovered.set(false)"
      (click)="clicked.emit(true)"
    >
      <app-icon [icon]="icon()" [filled]="isHovered() || iconBtnIsSelected()" />
      <span class="cut">{{ text() | translate }}</span>
    </button>
  `,
  styles: `
    :host {
      display: inline-block;
    }

    button {
      display: flex;
      flex-direction: column;
      align-items: center;
      justify-content: center;
      gap: 2px;
      width: 100%;
      height: 50px;
      padding-inline: var(--space-2);
      border-radius: var(--radius-m);
      color: var(--text);
      font: var(--type-meta);
      transition: background-color var(--motion-fast);
    }

    .icon-active {
      background: var(--hover);
    }

    button:active {
      background: var(--press);
    }

    button[aria-disabled] {
      opacity: 0.45;
      pointer-events: none;
    }

    span {
      max-width: 100%;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[style.min-width.px]': 'contentIconBtnMinWidth()',
    '[style.max-width.px]': 'contentIconBtnMaxWidth()',
  },
})
export class ContentIconButtonComponent {
  readonly icon = input<`${IconBaseEnum}` | null>();
  readonly text = input<string | null>();
  /**
   * Goes to the lock directive. The faded look hangs on the "aria-disabled" attribute of the
   * button, not on this input directly.
   */
  readonly disabled = input(false);
  /**
   * Fills the icon but leaves the background alone, which changes on hover. A click does not
   * switch it; the parent has to.
   */
  readonly iconBtnIsSelected = input(false);
  /**
   * A bare number, also when given as a string: the host binding adds the unit, so "89" becomes
   * 89px.
   */
  readonly contentIconBtnMinWidth = input<string | number>('89');
  readonly contentIconBtnMaxWidth = input<string | number>('122');
  readonly clicked = output<true>();

  /**
   * Follows the pointer alone, so keyboard focus neither fills the icon nor sets the background.
   */
  protected readonly isHovered = signal(false);
}
