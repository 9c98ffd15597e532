/*
 * Controls the second factor by one-time codes and the hiding of chats. The toggle for the codes
 * does not switch anything itself: it opens a wizard at a step chosen from the present state, and
 * its position is afterwards set from the account again. Resetting the codes uses the same wizard
 * with another first step. Before the wizard opens, the user has to accept the possible losses of
 * the session. The toggle for hiding chats needs none of this and writes directly to the session.
 */
import { ChangeDetectionStrategy, Component, computed, inject, linkedSignal } from '@angular/core';
import { TotpSetupStep } from '@api/account/mfa.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectCompanies } from '@core/store/companies';
import { ButtonComponent } from '@kit/button/button.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { SessionLossesService } from '../local/session-losses.service';
import { OwnAccountService } from '../own-account.service';
import type { WizardStep } from './totp-wizard.component';

/** One-time codes as a second factor, and hiding chats from onlookers. */
@Component({
  selector: 'app-security-settings',
  imports: [
    ButtonComponent,
    CardComponent,
    InfoBannerComponent,
    SettingsPageComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  template: `
    <app-settings-page title="dashboard.settings.security.title" icon="shield">
      <app-card
        title="dashboard.settings.security.multiFactorAuthentication.title"
        description="dashboard.settings.security.multiFactorAuthentication.description"
      >
        <div class="stack">
          <app-toggle
            [labelOn]="'dashboard.settings.security.multiFactorAuthentication.enabled' | translate"
            [labelOff]="'dashboard.settings.security.multiFactorAuthentication.disabled' | translate"
            [disabled]="isTotpEnforced() && totpActive()"
            [(value)]="totpToggleValue"
            (valueChange)="
              openWizard(totpActive() ? steps.DeactivationVerifyPassword : steps.VerifyEmailPassword)
            "
          />
          @if (isTotpEnforced()) {
            <app-info-banner
              [text]="
                (totpActive()
                  ? 'dashboard.settings.security.multiFactorAuthentication.hint'
                  : 'dashboard.settings.security.multiFactorAuthentication.hint.2'
                ) | translate
              "
            />
          }
          @if (totpActive()) {
            <app-button
              text="dashboard.settings.security.multiFactorAuthentication.reset"
              buttonType="textButton"
              (clicked)="openWizard(steps.ResetVerifyPassword)"
            />
          } @else {
            <app-info-banner
              [text]="'dashboard.settings.security.multiFactorAuthentication.hint.3' | translate"
            />
          }
        </div>
      </app-card>
      <app-card
        title="dashboard.settings.security.hideChat.title"
        description="dashboard.settings.security.hideChat.description"
      >
        <app-toggle
          [labelOn]="'dashboard.settings.security.hideChat.stateActive' | translate"
          [labelOff]="'dashboard.settings.security.hideChat.stateDeactive' | translate"
          [value]="session.hideChatOnBlur"
          (valueChange)="session.hideChatOnBlur = $event"
        />
      </app-card>
    </app-settings-page>
  `,
  styleUrl: '../controls.css',
  providers: [SessionLossesService],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SecuritySettingsComponent {
  protected readonly session = inject(TolvarinService);
  private readonly own = inject(OwnAccountService);
  private readonly losses = inject(SessionLossesService);
  private readonly dialogs = injectDialogs();

  /**
   * A template reaches just the members of its class, so the enum is made one for choosing the
   * first step.
   */
  protected readonly steps = TotpSetupStep;
  private readonly companies = inject(Store).selectSignal(selectCompanies);
  /**
   * One company that enforces the codes is enough, and one without settings counts as not
   * enforcing. The toggle is locked when the codes are active as well, so a user who still lacks
   * them can switch them on.
   */
  protected readonly isTotpEnforced = computed(() =>
    this.companies().some(({ settings }) => settings?.auth_enforce_totp),
  );
  /**
   * The real state, as held in the user's own account. The template picks the wizard's first step
   * by this and not by the toggle, which has already moved when the click is handled.
   */
  protected readonly totpActive = computed(() => this.own.user().totpActive);
  /**
   * Follows the real state whenever that changes, yet can be written by the two-way binding in
   * between, so for a while it may show a position that is not in force.
   */
  protected readonly totpToggleValue = linkedSignal(this.totpActive);

  protected async openWizard(firstStep: WizardStep): Promise<void> {
    // The wizard's code is loaded when it is first needed. The import at the top brings in a type
    // alone and does not load it.
    if (await this.losses.accept())
      await this.dialogs.open(() => import('./totp-wizard.component').then((m) => m.TotpWizardComponent), {
        firstStep,
      });
    // Reached whether the losses were declined or the wizard was closed. If the codes were off and
    // the user gave up, the toggle stands at true while totpActive is still false; as that source
    // has not changed, the linked signal would not return by itself.
    this.totpToggleValue.set(this.totpActive());
  }
}
