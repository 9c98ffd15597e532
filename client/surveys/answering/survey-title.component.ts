/*
 * Shows a survey's name with a close button, and a dot before the name while the status is active.
 */
import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import type { SurveyDetails } from '@core/models/surveys/survey';
import { IconButtonComponent } from '@kit/button/icon-button.component';

/** The head of a dialog about one survey. */
@Component({
  selector: 'app-survey-title',
  imports: [IconButtonComponent],
  template: `
    @if (details()?.status === 'active') {
      <i></i>
    }
    <bdi>{{ details()?.name }}</bdi>
    <app-icon-button hoverText="label.close" icon="close" (clicked)="closed.emit()" />
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
      gap: 10px;
    }
    i {
      flex: none;
      width: 10px;
      height: 10px;
      border-radius: var(--radius-full);
      background: var(--success);
    }
    app-icon-button {
      margin: -8px;
      margin-inline-start: auto;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SurveyTitleComponent {
  /**
   * Undefined while the survey is still loading: the name is then empty and the dot missing, but
   * the close button already works.
   */
  readonly details = input<SurveyDetails>();
  /**
   * Only reports the click. The dialog around it does the closing.
   */
  readonly closed = output<void>();
}
