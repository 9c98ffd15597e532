import { ChangeDetectionStrategy, Component } from '@angular/core';

/** The title of a list row. */
@Component({
  selector: 'app-list-item-title',
  template: '<ng-content />',
  styles: `
    :host {
      display: block;
      font-size: 1rem;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ListItemTitleComponent {}
