/*
 * Draws an icon by pointing a use element at a symbol that loadIconSprite puts into the page. The
 * icon's name is looked up in the table and becomes a fragment address, which follows the inputs
 * through a computed value. On request a real button is added, which brings keyboard and screen
 * reader support.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';

import { symbolId } from './icon-sprite';
import { directionalIcons, type IconBaseEnum, IconTable } from './icon-table';

/** Address of an icon's symbol, or nothing for a text that is no icon. */
export function iconAddress(icon: string | null | undefined, filled: boolean): string | undefined {
  // A missing name and a name that the table lacks both end as undefined, and the href attribute
  // is then left out.
  const record = icon ? IconTable[icon] : undefined;
  // Goes through symbolId, as the sprite's ids do, so both sides agree: "upload" unfilled gives
  // "#icon-upload". A filled icon without a filledName falls back to its plain drawing.
  return record && `#${symbolId(filled && record.filledName ? record.filledName : icon!)}`;
}

@Component({
  selector: 'app-icon',
  template: `
    <svg role="img" aria-hidden="true" [attr.data-icon]="icon()">
      <use [attr.href]="address()" [attr.xlink:href]="address()" />
    </svg>
    @if (hasButtonBehaviour()) {
      <button
        type="button"
        class="cursor-pointer"
        [attr.aria-label]="ariaLable() || null"
        [attr.tabindex]="isTabStop() ? null : -1"
      ></button>
    }
  `,
  styleUrl: './icon.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    class: 'icon',
    '[class.circled]': 'circled()',
    '[class.directional]': 'directional()',
    '[class.pressable]': 'hasButtonBehaviour()',
  },
})
export class IconComponent {
  readonly icon = input<`${IconBaseEnum}` | null>();
  readonly filled = input(false);
  readonly circled = input(false);
  readonly hasButtonBehaviour = input(false);
  readonly ariaLable = input('');
  /**
   * When false, the button gets tabindex -1: the Tab key skips it, but it can still be clicked.
   */
  readonly isTabStop = input(true);

  protected readonly address = computed(() => iconAddress(this.icon(), this.filled()));
  protected readonly directional = computed(() => directionalIcons.has(this.icon() ?? ''));
}
