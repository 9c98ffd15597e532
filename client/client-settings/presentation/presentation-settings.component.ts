import { ChangeDetectionStrategy, Component, computed, inject } from '@angular/core';
import { AccountService } from '@api/account/account.service';
import { SortingEnum } from '@core/models/sorting';
import { TolvarinService } from '@core/session/tolvarin.service';
import { OnDoubleClickEnum } from '@core/session/ui-settings';
import { RadioButtonComponent } from '@kit/controls/radio-button.component';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { CardComponent } from '@kit/panels/card.component';
import { InfoBannerComponent } from '@kit/panels/info-banner.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { LoaderComponent } from '@kit/spinner/loader.component';
import { TranslatePipe } from '@ngx-translate/core';
import { AccountSetting } from '../account-setting';
import { OwnAccountService } from '../own-account.service';

/** How names are shown, and how the chats behave. */
@Component({
  selector: 'app-presentation-settings',
  imports: [
    CardComponent,
    InfoBannerComponent,
    LoaderComponent,
    RadioButtonComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    ToggleComponent,
    TranslatePipe,
  ],
  templateUrl: './presentation-settings.component.html',
  styles: `
    [role='radiogroup'] {
      display: grid;
      grid-template-columns: repeat(auto-fit, minmax(155px, 1fr));
      column-gap: var(--space-4);
    }

    :host-context(.narrow) [role='radiogroup'] {
      grid-template-columns: 1fr;
    }

    h3 {
      color: var(--text-faint);
      font: var(--type-note);
      font-weight: 600;
    }

    app-setting-notice + h3 {
      margin-block-start: var(--space-2);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PresentationSettingsComponent {
  protected readonly session = inject(TolvarinService);
  private readonly account = inject(AccountService);
  protected readonly user = inject(OwnAccountService).user;

  protected readonly enterIsNewline = new AccountSetting('enterIsNewline', (isOn) =>
    this.account.toggleEnterIsNewline(isOn),
  );
  protected readonly nameSettings = [
    {
      name: 'userSorting',
      setting: new AccountSetting('userSorting', (order) => this.account.setUserSorting(order)),
      title: 'dashboard.settings.presentation.contacts.sorting',
      success: 'dashboard.settings.presentation.sorting.success',
      error: 'dashboard.settings.presentation.sorting.error',
    },
    {
      name: 'userDisplay',
      setting: new AccountSetting('userDisplay', (order) => this.account.setUserDisplay(order)),
      title: 'dashboard.settings.presentation.contacts.display',
      success: 'dashboard.settings.presentation.display.success',
      error: 'dashboard.settings.presentation.display.error',
    },
  ];
  protected readonly orders = [
    { value: SortingEnum.Firstlast, text: 'dashboard.settings.presentation.contacts.firstlast' },
    { value: SortingEnum.Lastfirst, text: 'dashboard.settings.presentation.contacts.lastfirst' },
  ];
  protected readonly doubleClickActions = [
    { value: OnDoubleClickEnum.Answer, text: 'dashboard.settings.presentation.answerOnDoubleClick.enable' },
    { value: OnDoubleClickEnum.Like, text: 'dashboard.settings.presentation.likeOnDoubleClick.enable' },
    {
      value: OnDoubleClickEnum.Nothing,
      text: 'dashboard.settings.presentation.doNothingOnDoubleClick.enable',
    },
  ];
  protected readonly isSaving = computed(
    () => this.enterIsNewline.isSaving() || this.nameSettings.some(({ setting }) => setting.isSaving()),
  );
}
