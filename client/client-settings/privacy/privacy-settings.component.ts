/*
 * Shows the privacy checkboxes and saves a change as soon as a box is ticked or cleared. Online
 * status, read status and calls go through change(), which waits for the setting to finish its
 * request, while location is written straight to the session and the store. Both ways report into
 * the one result signal, from which the notice below the boxes takes success or failure. The boxes
 * for read status and calls show the opposite of the stored value, so the template negates both
 * what it displays and what it passes on.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { AccountService } from '@api/account/account.service';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectCompanies } from '@core/store/companies';
import { SetSendLocationAction } from '@core/store/send-location';
import { CheckboxComponent } from '@kit/controls/checkbox.component';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { OutgoingMessageService } from '@messaging/sending/outgoing-message.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { OwnAccountService } from '../own-account.service';
import { AccountSetting } from '../account-setting';
import { ServerSetting } from '../server-setting';

/** What others learn about the user. */
@Component({
  selector: 'app-privacy-settings',
  imports: [
    CardComponent,
    CheckboxComponent,
    InfoBannerComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    TranslatePipe,
  ],
  template: `
    <app-settings-page title="dashboard.settings.privacy.title" icon="visibilityOn">
      <app-card description="dashboard.settings.privacy.description">
        <div class="stack">
          <p>{{ 'dashboard.settings.privacy.description2' | translate }}</p>
          <app-checkbox
            text="dashboard.settings.privacy.checkStatus"
            [isSelected]="onlineStatus.value()"
            (isSelectedChange)="change(onlineStatus, $event)"
          />
          <app-checkbox
            text="dashboard.settings.privacy.checkRead"
            [isSelected]="!readStatus.value()"
            (isSelectedChange)="change(readStatus, !$event)"
          />
          <app-checkbox
            text="dashboard.settings.privacy.sendLocation"
            [disabled]="!mayLocate()"
            [isSelected]="mayLocate() && session.sendLocation"
            (isSelectedChange)="toggleLocationStatus($event)"
          />
          @if (!mayLocate()) {
            <app-info-banner [text]="'dashboard.settings.managed' | translate" />
          }
          @if (voipEnabled()) {
            <app-checkbox
              text="dashboard.settings.privacy.suppressCalls"
              [isSelected]="!allowsCalls.value()"
              (isSelectedChange)="change(allowsCalls, !$event)"
            />
          }
          <app-setting-notice
            successText="dashboard.settings.privacy.success"
            errorText="dashboard.settings.privacy.failed"
            [success]="result()"
          />
        </div>
      </app-card>
    </app-settings-page>
  `,
  styleUrl: '../controls.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PrivacySettingsComponent {
  protected readonly session = inject(TolvarinService);
  private readonly store = inject(Store);
  private readonly account = inject(AccountService);
  private readonly own = inject(OwnAccountService);

  /**
   * While this is false the location box is disabled and shown unticked, even if the session still
   * holds true, and a banner explains why.
   */
  protected readonly mayLocate = inject(OutgoingMessageService).mayLocate;
  /**
   * Null means that there is nothing to report: before the first change, and again while a new one
   * is on its way.
   */
  protected readonly result = signal<boolean | null>(null);
  private readonly companies = this.store.selectSignal(selectCompanies);
  /**
   * One company with the tool is enough. Without companies some() gives false, and the box for
   * calls is left out.
   */
  protected readonly voipEnabled = computed(() =>
    this.companies().some((company) => company.hasMarketplaceTool(MarketplaceToolsEnum.Voip)),
  );
  protected readonly onlineStatus = new AccountSetting('onlineStatus', (isOn) =>
    this.account.toggleOnlineStatus(isOn),
  );
  protected readonly readStatus = new AccountSetting('readStatus', (isOn) =>
    this.account.toggleReadStatus(isOn),
  );
  /**
   * The value is read from the user's own account, so the box follows whatever own.change() writes
   * there.
   */
  protected readonly allowsCalls = new ServerSetting(
    computed(() => this.own.user().allowsVoipCalls),
    async (allowsVoipCalls) => {
      // Compared with true because a refusal may arrive as an object, which would pass a plain
      // truth test.
      const isAccepted = (await firstValueFrom(this.account.toggleAllowsVoipCalls(allowsVoipCalls))) === true;
      // The local copy changes after the server has agreed; a refused change leaves the former
      // value in place.
      if (isAccepted) this.own.change({ allowsVoipCalls });
      return isAccepted;
    },
  );

  protected async change(setting: ServerSetting<boolean>, value: boolean): Promise<void> {
    // Clears the outcome of earlier changes. Without this an old failure would stay for good,
    // since the check after the wait never replaces false.
    this.result.set(null);
    await setting.change(value);
    // One box's success must not hide the failure of another that was ticked at the same time.
    if (this.result() !== false) this.result.set(setting.result());
  }

  /**
   * Nothing is awaited here, so success is reported at once. The template reads the value from the
   * session, and the action passes the same value to the store; the two have to be set together.
   */
  protected toggleLocationStatus(sendLocation: boolean): void {
    this.session.sendLocation = sendLocation;
    this.store.dispatch(new SetSendLocationAction(sendLocation));
    this.result.set(true);
  }
}
