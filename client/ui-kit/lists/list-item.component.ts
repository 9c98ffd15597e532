/*
 * Draws one row of a details panel: icon, texts, value, then an arrow and a menu button if wanted.
 * For the first three, a filled input is wrapped in the matching slot element, and otherwise the
 * element that the owner projects takes its place. With an action, the host itself becomes a
 * focusable link, and Enter is turned into a click on it, so that owners need a single listener.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import type { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import type { MenuComponent } from '../menu/menu.component';
import { MenuDirective } from '../menu/menu.directive';
import { ListItemTitleComponent } from './list-item-title.component';

/**
 * Keeps a fixed column of 24px that does not shrink, so texts of rows with icons line up. The row
 * matches it by tag name, so the selector and the `select` in its template must change together.
 */
@Component({
  selector: 'app-list-item-icon',
  template: '<ng-content />',
  styles: `
    :host {
      flex: none;
      display: grid;
      place-items: center;
      width: 24px;
      height: 100%;
      margin-inline-end: 10px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ListItemIconComponent {}

/**
 * Stands under the title. The row takes it only as a direct child: inside a plain div it would
 * match no slot and not be drawn.
 */
@Component({
  selector: 'app-list-item-detail',
  template: '<ng-content />',
  styles: `
    :host {
      display: block;
      color: var(--text-faint);
      font-size: 0.875rem;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ListItemDetailComponent {}

/**
 * Comes after the texts and before the arrow, whether the row or its owner creates it.
 */
@Component({
  selector: 'app-list-item-value',
  template: '<ng-content />',
  styles: `
    :host {
      display: block;
      color: var(--text-faint);
      font: var(--type-meta);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ListItemValueComponent {}

/** One row of a panel with details. Each part is a text or the owner's own slot element. */
@Component({
  selector: 'app-list-item',
  imports: [
    IconComponent,
    ListItemDetailComponent,
    ListItemIconComponent,
    ListItemTitleComponent,
    ListItemValueComponent,
    MenuDirective,
    TranslatePipe,
  ],
  template: `
    @if (icon()) {
      <app-list-item-icon><app-icon [icon]="icon()" /></app-list-item-icon>
    } @else {
      <ng-content select="app-list-item-icon" />
    }
    <div class="texts" [class.cut-detail]="detail() && hasAction()">
      @if (title()) {
        <app-list-item-title>{{ title() }}</app-list-item-title>
      } @else {
        <ng-content select="app-list-item-title" />
      }
      @if (detail()) {
        <app-list-item-detail>{{ detail() }}</app-list-item-detail>
      } @else {
        <ng-content select="app-list-item-detail" />
      }
    </div>
    @if (value()) {
      <app-list-item-value>{{ value() }}</app-list-item-value>
    } @else {
      <ng-content select="app-list-item-value" />
    }
    @if (hasAction()) {
      <app-icon class="arrow" icon="thinArrowRight" />
    }
    @if (contextMenu(); as menu) {
      <app-icon
        class="more"
        [attr.inert]="disabled() ? '' : null"
        icon="moreHorizontal"
        [hasButtonBehaviour]="true"
        [ariaLable]="'label.more' | translate"
        [appMenu]="menu"
      />
    }
  `,
  styleUrl: './list-item.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    '[attr.title]': 'null', // the row shows its title; a tooltip would only repeat it
    '[class.has-action]': 'hasAction()',
    '[class.multiline-value]': 'multilineValue()',
    '[class.disabled]': 'disabled()',
    '[class.selected]': 'selected()',
    '[attr.role]': "hasAction() ? 'link' : null",
    '[attr.aria-disabled]': 'disabled() || null',
    '[attr.tabindex]': 'hasAction() && !disabled() ? 0 : null',
    '(keydown.enter)': 'press($event)',
  },
})
export class ListItemComponent {
  /**
   * Drawn as given, without translation, as are `detail` and `value`. Null or an empty text leaves
   * the place to the owner's element.
   */
  readonly title = input<string | null>();
  /**
   * Together with an action it gives the texts the class `cut-detail`; a projected detail does
   * not, as only this input is tested.
   */
  readonly detail = input<string | null>();
  readonly value = input<string | number | null>();
  /**
   * The template literal type also accepts the enum's plain strings, such as 'thinArrowRight', so
   * templates need not import the enum.
   */
  readonly icon = input<`${IconBaseEnum}` | null>();
  /** Makes the row a link with an arrow. The host listens to its click. */
  readonly hasAction = input<boolean | null>();
  readonly multilineValue = input<boolean | null>();
  /**
   * Takes the row out of the tab order and makes its menu button inert. The row keeps its link
   * role and is marked as disabled for screen readers.
   */
  readonly disabled = input<boolean | null>();
  readonly selected = input<boolean | null>();
  /**
   * The owner creates the menu; the row only draws the button that opens it.
   */
  readonly contextMenu = input<MenuComponent | null>();

  /** Owners listen for clicks only. The button inside a row presses itself. */
  protected press(event: Event): void {
    // Enter on the menu button bubbles up to the host too; without the comparison it would also
    // follow the row's link.
    if (!this.hasAction() || event.target !== event.currentTarget) return;
    event.preventDefault();
    // The listener sits on the host, so this is the row itself, and the owner's click handler runs
    // as it does for a mouse.
    (event.currentTarget as HTMLElement).click();
  }
}
