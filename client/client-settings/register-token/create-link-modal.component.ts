/*
 * Collects the conditions for a registration code, requests it and keeps the result for display.
 * The role, the hours of use, an optional last day of membership and an optional limit feed
 * isValid(), which createLink() checks once more before sending. Switching a toggle refills or
 * empties the field that belongs to it. After an answer the parent is told through onCreateLink,
 * in success and failure alike, and then either the error or the new key is set.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { UsersService } from '@api/users/users.service';
import { injectCopy } from '@core/dialogs/inject-copy';
import { Role } from '@core/models/company/role';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { ButtonComponent } from '@kit/button/button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { ElementInitDirective } from '@kit/directives/element-init.directive';
import { AlertComponent } from '@kit/panels/alert.component';
import { type Option, SelectBoxComponent } from '@kit/selection/select-box.component';
import { Store } from '@ngrx/store';
import { TranslatePipe, TranslateService } from '@ngx-translate/core';
import { UserRolePickerComponent } from '@widgets/role-picker/user-role-picker.component';
import { firstValueFrom } from 'rxjs';
import dayjs from 'dayjs';

const prefix = 'dashboard.chats.chatList.createLinkModal.permissions';
const suggestedLimit = 25;
/**
 * Counts from 1 up to and including the last number: upTo(3) gives 1, 2, 3.
 */
const upTo = (last: number) => Array.from({ length: last }, (_, index) => index + 1);

const COPIED = 'dashboard.settings.navigation.account.registerToken.actionMenu.copieKey';

/** Creates a code with which people register into the active organisation, and then shows it. */
@Component({
  selector: 'app-create-link-modal',
  imports: [
    AlertComponent,
    ButtonComponent,
    DateTimePickerComponent,
    ElementInitDirective,
    FormsModule,
    LabelInputComponent,
    SelectBoxComponent,
    ToggleComponent,
    TranslatePipe,
    UserRolePickerComponent,
  ],
  templateUrl: './create-link-modal.component.html',
  styleUrl: './create-link-modal.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CreateLinkModalComponent {
  readonly onCreateLink = output<void>();
  private readonly session = inject(TolvarinService);
  private readonly users = inject(UsersService);
  protected readonly copyLink = injectCopy(`${COPIED}.success`, `${COPIED}.error`);
  private readonly translations = inject(TranslateService);
  private readonly lifetime = inject(DestroyRef);
  protected readonly activeCompany = inject(Store).selectSignal(selectActiveCompany);

  protected readonly webAppUrl = this.session.webAppUrl;
  protected readonly registrationLink = `${this.session.appBaseUrl}#/start/register`;
  /**
   * Midnight at the start of the next day in local time, fixed when the component is created:
   * opened on a Monday at 16:00, it is Tuesday 00:00.
   */
  protected readonly startDate = dayjs().add(1, 'day').startOf('day').toDate();
  /**
   * Every value is in hours, whatever unit the text names: 1 to 12 first, then 24, 48 and so on up
   * to 14 * 24 = 336.
   */
  protected readonly periods = [
    ...upTo(12).map((hours) => this.period(hours, hours, hours > 1 ? `${prefix}.hours` : `${prefix}.hour`)),
    ...upTo(14).map((days) => this.period(days * 24, days, days > 1 ? `${prefix}.days` : `${prefix}.day`)),
  ];

  /** Hours for which the code can be used. */
  protected readonly expiry = signal(24);
  protected readonly validityToggled = signal(false);
  /**
   * Writable, so the user can pick another day, but switching the toggle discards that choice: on
   * gives the start date again, off gives null.
   */
  protected readonly accountValidity = linkedSignal(() => (this.validityToggled() ? this.startDate : null));
  protected readonly limitToggled = signal(false);
  /**
   * Kept as text for the input field: "25" when the toggle is switched on, empty when it is off.
   */
  protected readonly limit = linkedSignal(() => (this.limitToggled() ? String(suggestedLimit) : ''));
  protected readonly selectedRoles = signal<Role[]>([]);
  /**
   * Accepts whole numbers from 1 upwards. "10" passes; "0", "2.5" and "abc" do not, nor does an
   * emptied field, because Number('') is 0. Without a limit the text is not looked at.
   */
  protected readonly isLimitValid = computed(
    () => !this.limitToggled() || (Number.isSafeInteger(Number(this.limit())) && Number(this.limit()) >= 1),
  );
  protected readonly isValid = computed(
    () =>
      this.selectedRoles().length > 0 &&
      this.isLimitValid() &&
      (!this.validityToggled() || !!this.accountValidity()),
  );
  protected readonly isSending = signal(false);
  /** Translation key. */
  protected readonly error = signal('');
  protected readonly generatedToken = signal('');

  protected async createLink(): Promise<void> {
    const company = this.activeCompany();
    // Tested here as well as in isValid(), so that a second call during a running request does not
    // create a second code.
    if (!company || !this.isValid() || this.isSending()) return;
    const lastDay = this.accountValidity();
    this.isSending.set(true);
    this.error.set('');
    // The first selected role is the one that is sent; isValid() has made sure that it exists. The
    // expiry counts from this moment, not from the opening of the form, and the last day of
    // membership is included up to its end.
    const link = await firstValueFrom(
      this.users.createRegisterLink({
        companyId: company.id,
        roleId: this.selectedRoles()[0].id,
        expiry: dayjs().add(this.expiry(), 'hour').toDate(),
        count: this.limitToggled() ? Number(this.limit()) : null,
        membershipExpiry: lastDay && dayjs(lastDay).endOf('day').toDate(),
      }),
    );
    // The modal may have been closed during the wait. Angular throws when an output emits after
    // its component is destroyed, so this check must stay ahead of the emit.
    if (this.lifetime.destroyed) return;
    this.isSending.set(false);
    // Without an answer the list tells whether there is a new key.
    this.onCreateLink.emit();
    if (link instanceof ApiError)
      return this.error.set(link.textOr('dashboard.chats.chatList.createLinkModal.failed'));
    this.generatedToken.set(link.key);
  }

  /**
   * Keeps the value apart from the number shown: period(48, 2, unit) gives the value 48 with a
   * text that begins with "2". The text is translated once, when the options are built.
   */
  private period(hours: number, count: number, unit: string): Option<number> {
    return { value: hours, text: `${count} ${this.translations.instant(unit, { count })}` };
  }
}
