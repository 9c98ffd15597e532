/*
 * Lets somebody choose whether the given users' membership ends, and on which day. The toggle and
 * the calendar both write to the `expiry` model, and the calendar is present only while that holds
 * a date. Both are locked if the field is disabled or the signed-in user is among the users.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, model } from '@angular/core';
import type { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';

/** Whether accounts end, and with which day. Nobody decides that for their own. */
@Component({
  selector: 'app-validity-field',
  imports: [AlertComponent, DateTimePickerComponent, ToggleComponent, TranslatePipe],
  template: `
    <p>{{ 'dashboard.companySettings.user.newUserModal.validity.description' | translate }}</p>
    @if (isOwn()) {
      <app-alert>{{ 'dashboard.companySettings.user.newUserModal.validity.own' | translate }}</app-alert>
    }
    <app-toggle
      [labelOn]="'dashboard.companySettings.user.newUserModal.validity.limited' | translate"
      [labelOff]="'dashboard.companySettings.user.newUserModal.validity.unlimited' | translate"
      [value]="!!expiry()"
      [disabled]="disabled() || isOwn()"
      (valueChange)="onExpiryOnChanged($event)"
    />
    @if (expiry()) {
      <app-date-time-picker
        pickerType="calendar"
        label="dashboard.companySettings.user.newUserModal.validity.endDate"
        [startDate]="startDate"
        [disabled]="disabled() || isOwn()"
        [defaultValue]="expiry()"
        (dateTimeChange)="pick($event)"
      />
    }
  `,
  styles: `
    :host {
      display: grid;
      gap: var(--space-2);
    }

    p {
      color: var(--text-soft);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ValidityFieldComponent {
  /** Null is unlimited. A chosen day lasts until its end. */
  readonly expiry = model.required<Date | null>();
  readonly disabled = input(false);
  readonly users = input.required<readonly User[]>();
  private readonly ownId = inject(TolvarinService).userInfo?.id;

  /**
   * One match locks the field for the whole selection. The check for a set `id` matters for users
   * without one: if `ownId` were undefined as well, the two would count as equal.
   */
  protected readonly isOwn = computed(() => this.users().some(({ id }) => id && id === this.ownId));
  protected readonly startDate = new Date();

  protected onExpiryOnChanged(isOn: boolean): void {
    // Switched on at noon on 20 May, this gives 21 May at 23:59:59.999 local time.
    this.expiry.set(isOn ? dayjs().add(1, 'day').endOf('day').toDate() : null);
  }

  protected pick(day: Date | null): void {
    // An emptied picker leaves the previous day in place; only the toggle makes the membership
    // unlimited. Without `endOf`, a day picked as midnight would end the membership as that day
    // begins.
    if (day) this.expiry.set(dayjs(day).endOf('day').toDate());
  }
}
