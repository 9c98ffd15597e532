/*
 * Shows a company's number of users with a translated word after it, singular for exactly 1 and
 * plural otherwise, so 0 reads as plural. A created count that is 0 or absent gives way to the
 * active count.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import type { Company } from '@core/models/company/company';
import { TranslatePipe } from '@ngx-translate/core';

@Component({
  selector: 'app-member-count',
  imports: [TranslatePipe],
  template: `
    {{ count() }}
    {{
      (count() === 1
        ? 'dashboard.companySettings.navigation.companySelect.member'
        : 'dashboard.companySettings.navigation.companySelect.members'
      ) | translate
    }}
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MemberCountComponent {
  readonly company = input.required<Company>();

  /** Some servers send only the number of active users. */
  protected readonly count = computed(() => this.company().users.created || this.company().users.active);
}
