import { ChangeDetectionStrategy, Component, input } from '@angular/core';

import { IconComponent } from '../icon/icon.component';
import { directionOf } from '../overlay/connected-overlay';

/** A row of tab heads, one tab stop; its host decides which is active. */
@Component({
  selector: 'app-tabs-head',
  template: '<ng-content />',
  styles: `
    :host {
      display: flex;
      min-height: 36px;
      border-radius: 18px;
      background: var(--sunken);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    role: 'tablist',
    '(keydown.arrowLeft)': 'moveFocus($event, -1)',
    '(keydown.arrowRight)': 'moveFocus($event, 1)',
  },
})
export class TabsHeadComponent {
  protected moveFocus(event: Event, toTheRight: 1 | -1): void {
    const head = event.currentTarget as HTMLElement;
    const tabs = [...head.querySelectorAll<HTMLElement>('[role="tab"]')];
    const step = directionOf(head) === 'rtl' ? -toTheRight : toTheRight;
    event.preventDefault();
    tabs.at((tabs.indexOf(event.target as HTMLElement) + step) % tabs.length)?.focus();
  }
}

@Component({
  selector: 'app-tabs-head-item',
  imports: [IconComponent],
  template: `
    @if (active()) {
      <app-icon icon="check" />
    }
    <span class="cut"><ng-content /></span>
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      justify-content: center;
      flex: 1 1 0;
      gap: 6px;
      min-width: 0;
      min-height: 36px;
      padding-inline: var(--space-3);
      border-radius: 18px;
      color: var(--text-soft);
      text-align: center;
      cursor: pointer;
      --icon-ink: currentColor;
    }

    :host(:hover) {
      color: var(--text);
    }

    :host(.active) {
      background: var(--action);
      color: var(--on-action);
      font: var(--type-label);
    }

    app-icon {
      flex: none;
      width: 16px;
      height: 16px;
    }

    /* Long names take two lines there. */
    :host-context(.narrow) {
      padding-inline: var(--space-2);
      line-height: 1rem;
    }

    :host-context(.narrow) .cut {
      white-space: normal;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    role: 'tab',
    '[tabindex]': 'active() ? 0 : -1',
    '[class.active]': 'active()',
    '[attr.aria-selected]': '!!active()',
    '(keydown.enter)': 'press($event)',
    '(keydown.space)': 'press($event)',
  },
})
export class TabsHeadItemComponent {
  readonly active = input<boolean | null>(false);

  /** Hosts listen for clicks only. */
  protected press(event: Event): void {
    event.preventDefault();
    (event.currentTarget as HTMLElement).click();
  }
}
