import {
  type AfterContentInit,
  ChangeDetectionStrategy,
  Component,
  contentChildren,
  inject,
  input,
  model,
} from '@angular/core';

import { FormCare } from '../modal/form-care';
import { TabsHeadComponent, TabsHeadItemComponent } from './tabs-head.component';

/** One page of `app-tabs`. */
@Component({
  selector: 'app-tab-item',
  template: '@if (active()) { <ng-content /> }',
  styles: `
    :host(:not([hidden])) {
      display: block;
      flex: 1;
      min-height: 0;
      overflow: auto;
      scrollbar-width: thin;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'tabpanel', '[hidden]': '!active()', '[attr.aria-label]': 'label()' },
})
export class TabItemComponent {
  /** Already translated. */
  readonly label = input('');
  readonly active = model(false);
}

/** Shows one of its `app-tab-item` children at a time, below their heads. */
@Component({
  selector: 'app-tabs',
  imports: [TabsHeadComponent, TabsHeadItemComponent],
  template: `
    <app-tabs-head>
      @for (tab of tabs(); track tab) {
        <app-tabs-head-item [active]="tab.active()" (click)="selectTab(tab)">{{
          tab.label()
        }}</app-tabs-head-item>
      }
    </app-tabs-head>
    <ng-content />
  `,
  styles: `
    :host {
      display: flex;
      flex-direction: column;
      gap: var(--space-3);
      min-height: 0;
    }

    app-tabs-head {
      flex: none;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class TabsComponent implements AfterContentInit {
  private readonly form = inject(FormCare);
  protected readonly tabs = contentChildren(TabItemComponent);

  ngAfterContentInit(): void {
    if (!this.tabs().some((tab) => tab.active())) this.tabs()[0]?.active.set(true);
  }

  selectTab(chosen: TabItemComponent): void {
    // Out of sight, what is unfinished would be forgotten.
    if (!this.form.checkFinished()) return;
    for (const tab of this.tabs()) if (tab !== chosen) tab.active.set(false);
    chosen.active.set(true);
  }
}
