import { ChangeDetectionStrategy, Component, input, model } from '@angular/core';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';

/** Whether an account ends, and with which day. */
@Component({
  selector: 'app-validity-field',
  imports: [DateTimePickerComponent, ToggleComponent, TranslatePipe],
  template: `
    <p>{{ 'dashboard.companySettings.user.newUserModal.validity.description' | translate }}</p>
    <app-toggle
      [labelOn]="'dashboard.companySettings.user.newUserModal.validity.limited' | translate"
      [labelOff]="'dashboard.companySettings.user.newUserModal.validity.unlimited' | translate"
      [value]="!!expiry()"
      [disabled]="disabled()"
      (valueChange)="onExpiryOnChanged(!!$event)"
    />
    @if (expiry()) {
      <app-date-time-picker
        pickerType="calendar"
        label="dashboard.companySettings.user.newUserModal.validity.endDate"
        [startDate]="startDate"
        [disabled]="disabled()"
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

  protected readonly startDate = new Date();

  protected onExpiryOnChanged(isOn: boolean): void {
    this.expiry.set(isOn ? dayjs().add(1, 'day').endOf('day').toDate() : null);
  }

  protected pick(day: Date | null): void {
    if (day) this.expiry.set(dayjs(day).endOf('day').toDate());
  }
}
