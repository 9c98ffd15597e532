import { ChangeDetectionStrategy, Component, forwardRef, inject, input, output } from '@angular/core';

import { MenuItemAbstractComponent } from './menu.component';
import type { IconBaseEnum } from '../icon/icon-table';
import { MenuService } from './menu.service';

/** An ordinary entry: chosen, it acts and closes the menu. The class "danger" marks what cannot be undone. */
@Component({
  selector: 'app-menu-item',
  template: '<ng-content />',
  styleUrl: './menu-item.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [{ provide: MenuItemAbstractComponent, useExisting: forwardRef(() => MenuItemComponent) }],
  host: {
    role: 'menuitem',
    tabindex: '-1',
    '[class.disabled]': 'disabled()',
    '[attr.aria-disabled]': 'disabled() || null',
    '(click)': 'onClick()',
  },
})
export class MenuItemComponent extends MenuItemAbstractComponent {
  /** Accepted, not drawn. */
  readonly icon = input<`${IconBaseEnum}` | null>();
  readonly disabled = input(false);
  readonly action = output<void>();
  private readonly menu = inject(MenuService);

  protected onClick(): void {
    if (this.disabled()) return;
    this.action.emit();
    this.menu.close();
  }
}

/** A caption between entries. */
@Component({
  selector: 'app-menu-header',
  template: '<p><ng-content /></p>',
  styles: `
    :host {
      display: block;
      padding: var(--space-1) 10px;
      color: var(--text-faint);
      font: var(--type-meta);
      font-weight: 600;
      white-space: nowrap;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [{ provide: MenuItemAbstractComponent, useExisting: forwardRef(() => MenuHeaderComponent) }],
})
export class MenuHeaderComponent extends MenuItemAbstractComponent {}

/** A row of icons at the end of the line; no entry of its own. */
@Component({
  selector: 'app-menu-icons',
  template: '<ng-content />',
  styles: `
    :host {
      display: flex;
      justify-content: flex-end;
      gap: var(--space-2);
      padding-inline: 10px;
      cursor: pointer;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MenuIconsComponent {}
