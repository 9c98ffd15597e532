/*
 * Lets the user enter a registration key, and looks it up and activates it on the server. The
 * purpose chooses the texts and has no part in the requests. All the work runs through activate(),
 * which checks the input, sends the key and then either shows an error in the open dialog or
 * reloads the companies, reports success and closes. To tell whether an activation took effect, it
 * compares the memberships from before with those fetched later.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { FormsModule } from '@angular/forms';
import { KEY_LENGTH, RegisterService, TOKEN_LENGTH } from '@api/auth/register.service';
import { CompanyService } from '@api/company/company.service';
import { orDone, whenOk } from '@api/steps';
import type { Company } from '@core/models/company/company';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { FeedbackService } from '@core/services/feedback.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectCompanies } from '@core/store/companies';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { injectDialogError } from '@kit/modal/dialog-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { AlertComponent } from '@kit/panels/alert.component';
import { DataManagerService } from '@messaging/data-load/data-manager.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { NO_CONNECTION } from '../own-account.service';

/**
 * Looked up by the error's shortMessage. The undefined in the value type makes the compiler ask
 * for a fallback where a code is not listed.
 */
const REFUSALS: Readonly<Record<string, string | undefined>> = {
  [ServerErrorCode.DomainNotAllowed]: 'dashboard.settings.company.error.emailDomain.notAllowed',
  already_member_of_company: 'dashboard.settings.company.error.member',
  expired_token: 'dashboard.settings.company.error.expired',
};

/**
 * These values become part of translation keys, so a new purpose needs its own set of texts.
 */
export type KeyPurpose = 'join' | 'extend';

/** Takes a registration key. Which membership it begins or extends follows from the key alone. */
@Component({
  selector: 'app-membership-key-modal',
  imports: [AlertComponent, DIALOG_PARTS, FocusOnInitDirective, FormsModule, LabelInputComponent],
  template: `
    <app-modal [width]="500" (close)="closed.emit()">
      <app-modal-head>{{ texts().title | translate }}</app-modal-head>
      <app-modal-content>
        <div class="stack">
          <p>{{ texts().description | translate }}</p>
          <app-label-input
            appFocusOnInit
            autocomplete="off"
            [label]="texts().label | translate"
            [valid]="!error()"
            [(ngModel)]="token"
            (enter)="activate()"
          />
          @if (error()) {
            <app-alert type="danger">{{ error() | translate }}</app-alert>
          }
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button [text]="texts().cancel" buttonType="textButton" (clicked)="closed.emit()" />
        <app-button
          [text]="texts().check"
          buttonType="containedButton"
          [disabled]="!isComplete()"
          [loading]="isSending()"
          (clicked)="activate()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class MembershipKeyModalComponent {
  readonly purpose = input.required<KeyPurpose>();
  readonly closed = output<void>();
  private readonly register = inject(RegisterService);
  private readonly companyApi = inject(CompanyService);
  private readonly session = inject(TolvarinService);
  private readonly data = inject(DataManagerService);
  private readonly feedback = inject(FeedbackService);
  private readonly translations = inject(TranslateService);
  private readonly lifetime = inject(DestroyRef);
  private readonly memberships = inject(Store).selectSignal(selectCompanies);

  protected readonly token = signal('');
  protected readonly error = injectDialogError();
  protected readonly isSending = signal(false);
  /**
   * The key must have exactly one of the two lengths once blanks at its ends are removed.
   * activate() trims in the same way, so what is measured is what is sent.
   */
  protected readonly isComplete = computed(() =>
    [TOKEN_LENGTH, KEY_LENGTH].includes(this.token().trim().length),
  );
  /**
   * With the purpose 'extend', the title becomes
   * 'dashboard.settings.navigation.account.company.extendModal.title' and the success text
   * 'dashboard.settings.company.success.extend'.
   */
  protected readonly texts = computed(() => {
    const prefix = `dashboard.settings.navigation.account.company.${this.purpose()}Modal` as const;
    return {
      title: `${prefix}.title`,
      description: `${prefix}.description`,
      label: `${prefix}.placeholder`,
      cancel: `${prefix}.cancelButton`,
      check: `${prefix}.checkButton`,
      success: `dashboard.settings.company.success.${this.purpose()}`,
    };
  });

  /** Runs on when the dialog is closed meanwhile: the membership has changed all the same. */
  protected async activate(): Promise<void> {
    // The enter key in the input also leads here, past the disabled state of the button, so both
    // conditions are checked again. The second one keeps a key from being sent twice at once.
    if (!this.isComplete() || this.isSending()) return;
    const key = this.token().trim();
    this.isSending.set(true);
    this.error.set('');
    // Taken before the first request, because the comparison below needs the state from before the
    // activation.
    const before = stateOf(this.memberships());
    // orDone receives a way to fetch the memberships and a test that they differ from the earlier
    // state. A difference shows that the activation took effect.
    const activate = () =>
      this.register.activateMembership(key, this.session.userInfo!.id).pipe(
        orDone(
          () => this.companyApi.companyMember(true),
          (latest) => stateOf(latest) !== before,
        ),
      );
    // The key is looked up first. The activation is handed over as a function, so its request is
    // not built until whenOk calls it.
    const answer = await firstValueFrom(this.register.getTokenInfo(key).pipe(whenOk(activate)));
    this.isSending.set(false);
    // On an error the dialog stays open with the key still in the input, and isSending is already
    // false, so the user can correct it and try again.
    if (answer instanceof ApiError) return this.error.set(errorText(answer));
    void this.data.loadCompanies(true);
    const text = this.translations.instant(this.texts().success) as string;
    this.feedback.setFeedback({ type: 'success', text, milliseconds: 3000 });
    // Angular throws when an output emits after its component was destroyed, which happens if the
    // user closes the dialog during the request.
    if (!this.lifetime.destroyed) this.closed.emit();
  }
}

/**
 * Writes the memberships as one string for comparison. Ids 'a' with an expiry at 1000 and 'b'
 * without one give 'a 1000,b undefined'. A new membership and a later expiry both change the
 * string, and so does another order.
 */
const stateOf = (memberships: readonly Company[]): string =>
  memberships.map(({ id, membership_expiry }) => `${id} ${membership_expiry?.getTime()}`).join();

/**
 * A request without an answer comes first, as it says nothing about the key. A code that is absent
 * or not listed ends at the general text.
 */
function errorText(error: ApiError): string {
  if (error.isUnanswered) return NO_CONNECTION;
  return REFUSALS[error.shortMessage ?? ''] ?? 'dashboard.settings.company.error';
}
