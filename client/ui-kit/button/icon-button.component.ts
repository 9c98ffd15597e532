import { ChangeDetectionStrategy, Component, input, model, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { LockedDirective } from '../directives/locked.directive';
import type { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { type BalloonPosition, TooltipDirective } from '../tooltip/tooltip.directive';

/** An icon to press, with a tooltip, an optional badge and a selected state. */
@Component({
  selector: 'app-icon-button',
  imports: [IconComponent, LockedDirective, TooltipDirective, TranslatePipe],
  template: `
    <span class="frame" [appTooltip]="hoverText() | translate" [tooltipSide]="balloonPosition()">
      <button
        type="button"
        [class]="primary() ? 'icon-only-primary-button' : 'icon-only-button'"
        [class.icon-active]="iconBtnIsActive()"
        [class.icon-selected]="iconBtnIsSelected()"
        [appLocked]="!!disabled()"
        [attr.aria-label]="(hoverText() | translate) || null"
        [attr.aria-description]="badge() || null"
        [attr.aria-pressed]="iconBtnIsSelected()"
        (pointerenter)="iconBtnIsActive.set(true)"
        (pointerleave)="iconBtnIsActive.set(false)"
        (click)="clicked.emit(true)"
      >
        <app-icon [icon]="icon()" [filled]="!!iconBtnIsActive() || !!iconBtnIsSelected()" />
      </button>
      @if (badge()) {
        <span class="badge" aria-hidden="true">{{ badge() }}</span>
      }
    </span>
  `,
  styleUrl: './icon-button.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class IconButtonComponent {
  /** The tooltip and the name for screen readers: a translation key or a finished text. */
  readonly hoverText = input<string | null>();
  readonly balloonPosition = input<BalloonPosition | null>();
  readonly icon = input<`${IconBaseEnum}` | null>();
  /** A round, filled button. */
  readonly primary = input(false);
  readonly disabled = input<boolean | null>();
  /** The pointer is over it. */
  readonly iconBtnIsActive = model<boolean | null>(false);
  /** What it opens or switches is on. */
  readonly iconBtnIsSelected = model<boolean | null>();
  readonly badge = input<string | number | null>();
  readonly clicked = output<true>();
}
