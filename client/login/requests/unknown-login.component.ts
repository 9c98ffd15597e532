import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

/** What to do about a login that somebody else asked for. */
@Component({
  selector: 'app-unknown-login',
  imports: [TranslatePipe],
  template: `
    <p>{{ 'dashboard.authRequestModal.notUserRequest.description' | translate }}</p>
    <ol>
      <li>{{ 'dashboard.authRequestModal.notUserRequest.step1' | translate }}</li>
      <li>{{ 'dashboard.authRequestModal.notUserRequest.step2' | translate }}</li>
    </ol>
  `,
  styleUrl: './steps.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UnknownLoginComponent {}
