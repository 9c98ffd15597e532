/*
 * Shows a notice with a support link and a single button; it sends no request and changes nothing.
 */
import { ChangeDetectionStrategy, Component, output } from '@angular/core';
import { settings } from '@core/environment/settings';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/** Says that the organisation is full, and who can change that. */
@Component({
  selector: 'app-user-limit',
  imports: [DIALOG_PARTS],
  template: `
    <app-modal [width]="400" (close)="closed.emit()">
      <app-modal-head>{{ 'dashboard.companySettings.user.maxUsers.title' | translate }}</app-modal-head>
      <app-modal-content>
        {{ 'dashboard.companySettings.user.maxUsers.description.1' | translate
        }}<a class="link" dir="ltr" target="_blank" rel="noopener noreferrer" [href]="contact">{{
          contact
        }}</a
        >{{ 'dashboard.companySettings.user.maxUsers.description.2' | translate }}
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.companySettings.user.maxUsers.ok"
          buttonType="containedButton"
          (clicked)="closed.emit()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserLimitComponent {
  /**
   * Emitted by the button and by the modal's own close event alike, without a value, since there
   * is no decision to report.
   */
  readonly closed = output<void>();

  /**
   * Serves as both the link target and the visible link text, so the setting has to be a complete
   * address that people can read.
   */
  protected readonly contact = settings().supportLink;
}
