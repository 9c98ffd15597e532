import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { ButtonComponent } from '../button/button.component';

/** Says that something could not be loaded, and offers to try again. */
@Component({
  selector: 'app-load-failed',
  imports: [ButtonComponent, TranslatePipe],
  host: { role: 'alert' },
  template: `
    <p>{{ text() | translate }}</p>
    <app-button
      type="button"
      text="globalError.action.Retry"
      buttonType="textButton"
      [buttonSmall]="true"
      (mousedown)="$event.preventDefault()"
      (clicked)="retry.emit()"
    />
  `,
  styles: `
    :host {
      display: flex;
      flex-wrap: wrap;
      align-items: center;
      justify-content: center;
      gap: 4px 8px;
      padding: 16px;
      color: var(--text-soft);
      text-align: center;
    }
    p {
      margin: 0;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class LoadFailedComponent {
  /** Translation key. */
  readonly text = input('shared.components.loadFailed');
  readonly retry = output<void>();
}
