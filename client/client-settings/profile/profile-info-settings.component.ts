/*
 * Lets users change their picture and status and keeps the local account in step with the server.
 * Each change is sent first and copied into OwnAccountService after it succeeds, and the page
 * reads the user back from there. The status is edited as a draft beside the stored value, and
 * leaving is questioned while the two differ. Storing and resetting a picture share changeImage(),
 * which returns undefined on success and otherwise the text to show.
 */
import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { FormsModule } from '@angular/forms';
import { AccountService } from '@api/account/account.service';
import { orDone } from '@api/steps';
import { injectCopy } from '@core/dialogs/inject-copy';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { ImageChooserComponent } from '@kit/file-input/image-chooser.component';
import { IconComponent } from '@kit/icon/icon.component';
import { injectDialogs } from '@kit/modal/dialogs';
import { FormCare } from '@kit/modal/form-care';
import { CardComponent } from '@kit/panels/card.component';
import { SettingNoticeComponent } from '@kit/settings/setting-notice.component';
import { SettingsPageComponent } from '@kit/settings/settings-page.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { UserAttributesListComponent } from '@widgets/user-attributes/user-attributes-list.component';
import { firstValueFrom, type Observable } from 'rxjs';
import { draftOf } from '../draft-of';
import { OwnAccountService } from '../own-account.service';
import { ServerSetting } from '../server-setting';
import { DeleteAccountComponent } from './delete-account.component';

/**
 * Serves as a key of its own and as the stem of the more specific key for files that are too
 * large.
 */
const PICTURE_ERROR = 'dashboard.settings.profileInfo.profileImage.error';
const LOSES_PICTURE = {
  title: 'dashboard.settings.profileInfo.profileImage.button.reset',
  message: 'dashboard.chats.sidebar.chatInfo.deleteModal.description2',
  confirm: 'sharedEdits.replace',
  danger: true,
};

/** The user's picture, ids, status and attributes. */
@Component({
  selector: 'app-profile-info-settings',
  imports: [
    ButtonComponent,
    CardComponent,
    DeleteAccountComponent,
    FormsModule,
    IconButtonComponent,
    IconComponent,
    ImageChooserComponent,
    LabelInputComponent,
    ProfileImageComponent,
    SettingNoticeComponent,
    SettingsPageComponent,
    TranslatePipe,
    UserAttributesListComponent,
  ],
  templateUrl: './profile-info-settings.component.html',
  styleUrls: ['../controls.css', './profile-info-settings.component.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ProfileInfoSettingsComponent {
  protected readonly session = inject(TolvarinService);
  private readonly account = inject(AccountService);
  private readonly own = inject(OwnAccountService);
  private readonly dialogs = injectDialogs();
  protected readonly copyId = injectCopy();

  protected readonly megolmEnabled = inject(DeveloperToolsService).isFlagEnabled(DeveloperFlags.Megolm);
  protected readonly userInfo = this.own.user;
  protected readonly company = inject(Store).selectSignal(selectActiveCompany);
  protected readonly loading = signal(false);
  protected readonly pictureResult = signal<boolean | null>(null);
  protected readonly pictureError = signal(PICTURE_ERROR);
  /** The picture that the server last chose on this page. It is replaced without a question. */
  private randomImage = '';
  private readonly storedStatus = computed(() => this.userInfo().status);
  /**
   * What the user is typing, apart from the stored status, so that the two can be compared.
   */
  protected readonly status = draftOf(this.storedStatus);
  protected readonly isStatusChanged = computed(() => this.status() !== this.storedStatus());
  protected readonly statusSetting = new ServerSetting(this.storedStatus, async (status) => {
    // Remembered before the wait, so that it can be compared with the draft once the answer is
    // there. It need not equal the status being saved.
    const draft = this.status();
    const userStatus = await firstValueFrom(this.account.changeStatus(status));
    if (userStatus instanceof ApiError) return false;
    // An empty status is stored with null as userStatus, whatever object the server sent back for
    // it.
    this.own.change({ status, userStatus: status ? userStatus : null });
    // Text typed during the request is not overwritten here: if "Away" was the draft at the start
    // and the field now says "Away today", the field is left alone.
    if (this.status() === draft) this.status.set(status);
    return true;
  });

  /**
   * An arrow function, so that it keeps its component when it is handed on as a value. The caller
   * receives the error text; unlike resetImage(), this does not put it into pictureError.
   */
  protected readonly saveImage = (picture: string): Promise<string | undefined> =>
    this.changeImage(this.account.storeProfileImage(picture));

  constructor() {
    // A draft that is being saved does not count as unsaved, so no question is asked while the
    // request runs.
    inject(FormCare).askWhile(() => this.isStatusChanged() && !this.statusSetting.isSaving());
  }

  /** The server chooses a picture, and deletes the one before it, which may be the user's own. */
  protected async resetImage(): Promise<void> {
    // True when the present picture is the one remembered from the last successful reset. Any
    // other picture may be the user's own and needs a confirmation first.
    const isReplaceable = this.userInfo().image === this.randomImage;
    if (!isReplaceable && !(await this.dialogs.confirm(LOSES_PICTURE))) return;
    const failure = await this.changeImage(this.account.resetProfileImage());
    // Has to come after changeImage(), which has by now put the new picture into the user; read
    // earlier, this would remember the one just replaced.
    if (!failure) return void (this.randomImage = this.userInfo().image);
    this.pictureError.set(failure);
    this.pictureResult.set(false);
  }

  private async changeImage(change$: Observable<User | ApiError>): Promise<string | undefined> {
    this.loading.set(true);
    this.pictureResult.set(null);
    // Taken before the request starts. Compared with it, a user whose image differs shows that the
    // change has gone through.
    const former = this.userInfo().image;
    const isNew = ({ image }: User) => image !== former;
    const answer = await firstValueFrom(change$.pipe(orDone(() => this.account.info(), isNew)));
    this.loading.set(false);
    if (answer instanceof ApiError) {
      // A text that comes with the error takes precedence over these keys; the size merely selects
      // the fallback, "error.largeFile" instead of "error".
      const isTooLarge = answer.shortMessage === ServerErrorCode.DataTooLarge;
      return answer.textOr(isTooLarge ? `${PICTURE_ERROR}.largeFile` : PICTURE_ERROR);
    }
    // Takes over the image alone, leaving the other fields of the local user as they are.
    this.own.change({ image: answer.image });
    this.pictureResult.set(true);
    return undefined;
  }
}
