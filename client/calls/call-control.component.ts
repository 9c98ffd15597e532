/*
 * Draws one round icon button and reports presses through `clicked`, leaving the action to the
 * parent. The label key is translated for both the tooltip and the accessible name, because the
 * button itself holds nothing but an icon. `look` becomes the button's class: "plain" keeps the
 * base colours, and the other looks replace them through the rule of the same name. A parent sizes
 * a group of buttons by setting the custom properties, which fall back to 44px and 24px.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import type { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { TranslatePipe } from '@ngx-translate/core';

/** A round button of a call or conference. `--control-size` and `--control-icon` size it. */
@Component({
  selector: 'app-call-control',
  imports: [IconComponent, TooltipDirective, TranslatePipe],
  template: `
    <button
      type="button"
      tooltipSide="up"
      [class]="look()"
      [appTooltip]="label() | translate"
      [attr.aria-label]="label() | translate"
      [disabled]="disabled()"
      (click)="clicked.emit()"
    >
      <app-icon [icon]="icon()" />
    </button>
  `,
  styles: `
    :host {
      flex: none;
      display: block;
    }

    button {
      display: grid;
      place-items: center;
      width: var(--control-size, 44px);
      height: var(--control-size, 44px);
      border-radius: var(--radius-full);
      background: var(--chosen);
      color: var(--text);
      --icon-ink: currentColor;
    }

    button:enabled:hover {
      box-shadow: inset 0 0 0 32px var(--hover);
    }

    button:disabled {
      opacity: 0.5;
      cursor: default;
    }

    app-icon {
      width: var(--control-icon, 24px);
      height: var(--control-icon, 24px);
    }

    .filled {
      background: var(--action);
      color: var(--on-action);
    }

    .answer {
      background: var(--success-fill);
      color: var(--on-fill);
    }

    .hang-up {
      background: var(--danger-fill);
      color: var(--on-fill);
    }

    .on-picture {
      background: var(--veil);
      color: var(--on-fill);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CallControlComponent {
  /**
   * The template literal type accepts the plain string values of the enum, so a template can write
   * icon="settings" without importing it.
   */
  readonly icon = input.required<`${IconBaseEnum}`>();
  /** Translation key of what a press does. */
  readonly label = input.required<string>();
  /** "filled" marks a device that is switched off, or a choice that is on. */
  readonly look = input<'plain' | 'filled' | 'answer' | 'hang-up' | 'on-picture'>('plain');
  /**
   * A disabled button fires no click, so `clicked` stays silent, and the hover shade is left out
   * too.
   */
  readonly disabled = input(false);
  readonly clicked = output<void>();
}
