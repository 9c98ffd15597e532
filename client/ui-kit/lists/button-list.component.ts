import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconButtonComponent } from '../button/icon-button.component';
import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { MenuItemComponent } from '../menu/menu-item.component';
import { MenuComponent } from '../menu/menu.component';
import { MenuDirective } from '../menu/menu.directive';
import type { PopoverComponent } from '../popover/popover.component';
import { PopoverDirective } from '../popover/popover.directive';
import { type BalloonPosition, TooltipDirective } from '../tooltip/tooltip.directive';

/** An action on a table row. */
export interface TableButton<T = any> {
  id: number | string;
  /** Translation key of its text. */
  displayString: string;
  callbackFn: (object: T) => void;
  icon?: IconBaseEnum;
  /** Colour of the icon. */
  fill?: string;
  popover?: PopoverComponent;
  /** Marks in a row's menu what cannot be undone. */
  danger?: boolean;
  /** Shows what only a narrow window leaves out of the row. */
  isForNarrow?: boolean;
}

/** The actions of a table row: icons first, the rest in a menu. */
@Component({
  selector: 'app-button-list',
  imports: [
    IconButtonComponent,
    IconComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    PopoverDirective,
    TranslatePipe,
    TooltipDirective,
  ],
  template: `
    @for (button of groups().icons; track button.id) {
      <app-icon
        [icon]="button.icon"
        [style.color]="button.fill"
        [hasButtonBehaviour]="true"
        [ariaLable]="button.displayString | translate"
        [appTooltip]="button.displayString | translate"
        [tooltipSide]="dataBalloonPosition() || 'down-right'"
        [appPopover]="button.popover"
        (click)="$event.stopPropagation(); button.callbackFn(object())"
      />
    }
    @if (groups().overflow.length) {
      <app-icon-button hoverText="label.more" icon="moreVertical" [appMenu]="menu" />
      <app-menu #menu>
        @for (button of groups().overflow; track button.id) {
          <app-menu-item
            [class.danger]="button.danger"
            [appPopover]="button.popover"
            (action)="button.callbackFn(object())"
            >{{ button.displayString | translate }}</app-menu-item
          >
        }
      </app-menu>
    }
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      justify-content: flex-end;
    }

    /* Lets the text of the row fade out under the buttons. */
    :host(.gradient-background) {
      padding-inline-start: var(--space-6);
      background: linear-gradient(to right, transparent, var(--row-surface, var(--sheet)) var(--space-6));
    }

    :host(.gradient-background:dir(rtl)) {
      background: linear-gradient(to left, transparent, var(--row-surface, var(--sheet)) var(--space-6));
    }

    app-icon {
      width: 36px;
      height: 36px;
      padding: 8px;
      border-radius: var(--radius-m);
    }

    app-icon:hover {
      background: var(--hover);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.gradient-background]': 'gradientBackground()' },
})
export class ButtonListComponent<T = any> {
  readonly buttons = input<readonly TableButton<T>[] | null>();
  /** Ids of the actions to offer; none offers all. */
  readonly buttonsToDisplay = input<readonly (number | string)[] | null>();
  /** What the actions are called with. */
  readonly object = input<any>();
  /** The actions from this position on go into the menu. */
  readonly maxNumDisplayedButton = input(100);
  /** Lets the text of the row fade out under the buttons. */
  readonly gradientBackground = input(true);
  readonly dataBalloonPosition = input<BalloonPosition | null>();

  protected readonly groups = computed(() => {
    const icons: TableButton<T>[] = [];
    const overflow: TableButton<T>[] = [];
    const offered = this.buttonsToDisplay();
    this.buttons()?.forEach((button, position) => {
      if (offered && !offered.includes(button.id)) return;
      (button.icon && position < this.maxNumDisplayedButton() ? icons : overflow).push(button);
    });
    return { icons, overflow };
  });
}
