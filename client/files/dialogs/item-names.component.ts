/*
 * Shows the names as bullets and makes the list focusable from the sixth item on, so that the
 * keyboard can scroll it.
 */
import { ChangeDetectionStrategy, Component, input } from '@angular/core';

/** The names of the items that a dialog is about. A long list scrolls. */
@Component({
  selector: 'app-item-names',
  template: `
    <ul [attr.tabindex]="items().length > 5 ? 0 : null">
      @for (item of items(); track $index) {
        <li>
          <bdi>{{ item.name }}</bdi>
        </li>
      }
    </ul>
  `,
  styles: `
    ul {
      max-height: 100px;
      margin-block: var(--space-3);
      padding-inline-start: var(--space-5);
      overflow: auto;
      list-style: disc;
      color: var(--text);
      overflow-wrap: anywhere;
      scrollbar-width: thin;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ItemNamesComponent {
  /**
   * Names may repeat, as the rows are tracked by position.
   */
  readonly items = input.required<readonly { name: string }[]>();
}
