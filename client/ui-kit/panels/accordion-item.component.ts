import { ChangeDetectionStrategy, Component, input, model } from '@angular/core';

import { IconComponent } from '../icon/icon.component';

@Component({
  selector: 'app-accordion-item',
  imports: [IconComponent],
  template: `
    <h3>
      <button type="button" [attr.aria-expanded]="!!showContent()" (click)="showContent.set(!showContent())">
        <span class="cut">{{ title() }}</span>
        <app-icon icon="arrowRight" />
      </button>
    </h3>
    <div class="region" [attr.inert]="showContent() ? null : ''">
      <div class="content"><ng-content /></div>
    </div>
  `,
  styles: `
    :host {
      display: block;
    }

    button {
      display: flex;
      align-items: center;
      justify-content: space-between;
      gap: var(--space-3);
      width: 100%;
      min-height: var(--target);
      padding: var(--space-2);
      border-radius: var(--radius-m);
      font: var(--type-label);
      text-align: start;
    }

    button:hover {
      background: var(--hover);
    }

    app-icon {
      width: 16px;
      height: 16px;
      transition: rotate 200ms ease-in;
    }

    .region {
      display: grid;
      grid-template-rows: 0fr;
      transition: grid-template-rows 200ms cubic-bezier(0.37, 1.04, 0.68, 0.98);
    }

    .content {
      min-height: 0;
      padding-inline: var(--space-2);
      overflow: hidden;
    }

    :host(.expanded) > .region {
      grid-template-rows: 1fr;
    }

    :host(.expanded) app-icon {
      rotate: 90deg;
    }

    :host(.expanded:dir(rtl)) app-icon {
      rotate: -90deg;
    }

    @media (prefers-reduced-motion: reduce) {
      .region,
      app-icon {
        transition: none;
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.expanded]': 'showContent()', '[attr.title]': 'null' },
})
export class AccordionItemComponent {
  readonly title = input('');
  readonly showContent = model<boolean | null>(false);
}
