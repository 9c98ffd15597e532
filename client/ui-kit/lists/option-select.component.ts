/*
 * Shows the chosen options in a button, which opens a menu with all of them. The component keeps
 * no choice of its own: it compares `value` with the options, emits what the user wants, and looks
 * different only once the owner passes the new value back in.
 */
import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { MenuItemComponent } from '../menu/menu-item.component';
import { MenuSelectableItemComponent } from '../menu/menu-selection-list.component';
import { MenuComponent } from '../menu/menu.component';
import { MenuDirective } from '../menu/menu.directive';

/**
 * One entry of the menu; the field shows its text too while it is chosen.
 */
export interface Option {
  /**
   * Compared by identity, so an object must be the very instance that `value` holds. It also
   * tracks the entries in the template and should be unique among them.
   */
  value: any;
  /** Translation key. */
  text: string;
}

/** A select box without search: one option, or several, or none. */
@Component({
  selector: 'app-option-select',
  imports: [
    IconComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    MenuSelectableItemComponent,
    TranslatePipe,
  ],
  template: `
    <button type="button" class="field" [appMenu]="menu">
      <span class="visually-hidden">{{ label() }}</span>
      <span class="cut" [class.placeholder]="!chosen().length">
        @for (option of chosen(); track option.value) {
          {{ option.text | translate }}{{ $last ? '' : ', ' }}
        } @empty {
          {{ placeholder() | translate }}
        }
      </span>
      <app-icon [icon]="icons.ArrowDown" />
    </button>
    @if (chosen().length) {
      <app-icon
        class="clear"
        [icon]="icons.Close"
        [hasButtonBehaviour]="true"
        [ariaLable]="'label.clear' | translate"
        (click)="valueChange.emit(multiple() ? [] : null)"
      />
    }
    <app-menu #menu>
      @for (option of options(); track option.value) {
        @if (multiple()) {
          <app-menu-selectable-item [selected]="isChosen(option)" (clicked)="toggle(option)">{{
            option.text | translate
          }}</app-menu-selectable-item>
        } @else {
          <app-menu-item (action)="valueChange.emit(option.value)">
            {{ option.text | translate }}
            @if (isChosen(option)) {
              <app-icon class="check" [icon]="icons.Check" />
            }
          </app-menu-item>
        }
      }
    </app-menu>
  `,
  styles: `
    :host {
      position: relative;
      display: block;
    }

    .field {
      display: flex;
      align-items: center;
      gap: var(--space-2);
      width: 100%;
      height: var(--target);
      padding-inline: var(--space-3);
      border-radius: var(--radius-m);
      box-shadow: inset 0 0 0 1px var(--line-control);
      text-align: start;
    }

    .field:hover {
      box-shadow: inset 0 0 0 1px var(--text-soft);
    }

    .field > span {
      flex: 1;
    }

    .placeholder {
      color: var(--text-faint);
    }

    app-icon {
      width: 16px;
      height: 16px;
    }

    .clear {
      position: absolute;
      inset-block-start: 4px;
      inset-inline-end: 30px;
      width: 32px;
      height: 32px;
      padding: 8px;
      background: var(--sheet);
    }

    .check {
      margin-inline-start: auto;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class OptionSelectComponent {
  /** Already translated; for screen readers only. */
  readonly label = input('');
  /**
   * Translation key, unlike `label`. Shown while no option matches the value.
   */
  readonly placeholder = input('');
  readonly options = input<readonly Option[]>([]);
  /**
   * Decides the shape of `value` and of what is emitted: a list, or a single value.
   */
  readonly multiple = input(false);
  /** The value of the chosen option, or a list of values. */
  readonly value = input<any>();
  /**
   * Carries the whole new value, not the difference. Clearing emits an empty list with `multiple`,
   * else null.
   */
  readonly valueChange = output<any>();

  /**
   * Templates reach only members of the class, so the enum needs one.
   */
  protected readonly icons = IconBaseEnum;
  /**
   * Follows the order of the options, not of the value: with options 1, 2, 3 and the value [3, 1],
   * the field shows 1, then 3. A value without an option is left out.
   */
  protected readonly chosen = computed(() => this.options().filter((option) => this.isChosen(option)));

  /**
   * With `multiple`, anything but an array, such as null before the first choice, means that
   * nothing is chosen.
   */
  protected isChosen(option: Option): boolean {
    const value = this.value();
    return this.multiple() ? Array.isArray(value) && value.includes(option.value) : value === option.value;
  }

  protected toggle(option: Option): void {
    // Comparing the objects works because `chosen` holds the same instances as `options`.
    const others = this.chosen().filter((other) => other !== option);
    // Builds a new array and leaves the owner's untouched. With options 1, 2, 3 and the value [1,
    // 3], toggling 2 emits [1, 3, 2], and toggling 1 emits [3].
    this.valueChange.emit((this.isChosen(option) ? others : [...others, option]).map((entry) => entry.value));
  }
}
