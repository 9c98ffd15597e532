import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { Router } from '@angular/router';
import { ButtonComponent } from '@kit/button/button.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { CardComponent } from '@kit/panels/card.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { SessionLossesService } from './session-losses.service';

/** Ends the session on this device, after asking. */
@Component({
  selector: 'app-sign-out-settings',
  imports: [ButtonComponent, CardComponent, SettingsPageComponent],
  template: `
    <app-settings-page title="dashboard.settings.signOut.title" icon="signOut">
      <app-card description="dashboard.settings.signOut.description">
        <app-button
          text="dashboard.settings.signOut.button"
          buttonType="containedButton"
          (clicked)="logout()"
        />
      </app-card>
    </app-settings-page>
  `,
  providers: [SessionLossesService],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SignOutSettingsComponent {
  private readonly router = inject(Router);
  private readonly dialogs = injectDialogs();
  private readonly losses = inject(SessionLossesService);

  protected async logout(): Promise<void> {
    const isConfirmed = await this.dialogs.confirm({
      title: 'dashboard.settings.signOut.modal.title',
      message: (await this.losses.describe()) || 'dashboard.settings.signOut.modal.desc',
      confirm: 'dashboard.settings.signOut.modal.confirm',
      cancel: 'dashboard.settings.signOut.modal.cancel',
    });
    if (isConfirmed) await this.router.navigateByUrl('/logout');
  }
}
