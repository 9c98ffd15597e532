/*
 * Two small OnPush components turn one user into text: a chip with the translated status keys in
 * the tone from `statusOf`, and the validity line from `validityOf`. Their computed signals run
 * again when an input or the company signal changes, not as time passes, because the current time
 * is read only during a calculation.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input } from '@angular/core';
import type { User } from '@core/models/people/user';
import { ChipComponent } from '@kit/chips/chip.component';
import { TranslatePipe } from '@ngx-translate/core';
import { CompanySettingsService } from '../company-settings.service';
import { statusOf, validityOf } from './user-state';

@Component({
  selector: 'app-user-status',
  imports: [ChipComponent, TranslatePipe],
  template: `
    <app-chip chipType="status" [status]="status().tone">
      @for (key of status().keys; track key) {
        {{ (key | translate) + ($last ? '' : ',') }}
      }
    </app-chip>
  `,
  styles: ':host { --chip-wrap: normal; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserStatusComponent {
  readonly user = input.required<User>();

  protected readonly status = computed(() => statusOf(this.user()));
}

@Component({
  selector: 'app-user-validity',
  imports: [TranslatePipe],
  template: '{{ validity().text }}{{ validity().key | translate: { count: validity().text } }}',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class UserValidityComponent {
  readonly user = input.required<User>();
  private readonly company = inject(CompanySettingsService).selectedCompany;

  /**
   * With a waiting period of 14 days and an end three days ago, `text` is "11", printed and also
   * passed as `count`.
   */
  protected readonly validity = computed(() =>
    validityOf(this.user().membershipExpiry, this.company().settings.waiting_period_days),
  );
}
