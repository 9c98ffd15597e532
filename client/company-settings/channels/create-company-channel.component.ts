/*
 * Sends a new organisation-wide channel to the server from a form in a dialog. `create` works in
 * two steps, the channel first and its picture second, since the picture is stored under the id
 * that the first answer brings. A refused channel goes through `showRefusal`, which leaves the
 * dialog open with the entries intact; a failed picture is only reported, because the channel
 * exists by then. `isSaving` spans the whole run and blocks both a second start and the closing of
 * the dialog.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import { ManageService } from '@api/manage/manage.service';
import { ChannelFormComponent, newChannelData } from '@channels/entries/channel-form';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { ChannelTypeEnum } from '@core/models/chats/chat';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { ApiError } from '@core/request/api-error';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { reasonOf } from '../refusal.component';

const TEXTS = 'dashboard.chats.chatList.createChannelModal.createChannel';

/**
 * Keyed by the `shortMessage` of an ApiError. The `undefined` in the type makes the compiler ask
 * for a fallback where a code has no entry; `showRefusal` takes `reasonOf` for that.
 */
const REFUSALS: Record<string, string | undefined> = {
  too_many_users: `${TEXTS}.errors.too_many_users`,
  no_permission: `${TEXTS}.errors.noPermission`,
  channel_exists: `${TEXTS}.errors.channelExists`,
};

/** Creates a channel for everybody in the organisation. */
@Component({
  selector: 'app-create-company-channel',
  imports: [ChannelFormComponent, DIALOG_PARTS, FormRedirectionGuardComponent],
  template: `
    <app-form-redirection-guard [visible]="true" [disableAutomaticClosing]="true">
      <app-modal [width]="560" [allowClose]="!isSaving()" (close)="closed.emit()">
        <app-modal-head>{{ 'dashboard.companySettings.channels.new.title' | translate }}</app-modal-head>
        <app-modal-content>
          <div class="stack">
            <p>{{ 'dashboard.companySettings.channels.new.description' | translate }}</p>
            <app-channel-form
              #form
              [hideSelectPublicChannels]="true"
              [hideSelectPasswordProtectedChannels]="true"
              [hideSelectEncryptedChannels]="true"
              [hideWritePermissions]="!hasReadOnlyChannels"
              [hideDisclaimer]="true"
              [(formData)]="formData"
            />
          </div>
        </app-modal-content>
        <app-modal-footer>
          <app-button
            text="dashboard.chats.chatList.createChannelModal.createChannel.createButton"
            buttonType="containedButton"
            [disabled]="!form.isValid()"
            [loading]="isSaving()"
            (clicked)="create()"
          />
        </app-modal-footer>
      </app-modal>
    </app-form-redirection-guard>
  `,
  styleUrl: '../cards.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CreateCompanyChannelComponent {
  /** Called after each try to save, as even a failed one may have changed something. */
  readonly onChange = input.required<() => void>();
  readonly closed = output<void>();
  private readonly manage = inject(ManageService);
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);
  /**
   * Read once, so that both requests of a run go to the same organisation, whatever happens
   * between the awaits.
   */
  private readonly company = inject(CompanySettingsService).selectedCompany();

  protected readonly hasReadOnlyChannels = this.company.hasMarketplaceTool(
    MarketplaceToolsEnum.ReadOnlyChannels,
  );
  /**
   * The type is preset for the form's sake; `create` sends the constant and does not read this one
   * back.
   */
  protected readonly formData = signal({ ...newChannelData(), type: ChannelTypeEnum.Company });
  protected readonly isSaving = signal(false);

  protected async create(): Promise<void> {
    if (this.isSaving()) return;
    this.isSaving.set(true);
    const { name, description, visible, writePermission, inviteable, password, passwordRepeat, imgBase64 } =
      this.formData();
    // Taken before the request leaves, so the record handed to `takeRecords` is not dated later
    // than the server's answer.
    const askedAt = performance.now();
    const channel = await firstValueFrom(
      this.manage.createChannel(this.company.id, {
        ...{ name: name.trim(), description, type: ChannelTypeEnum.Company, visible, inviteable },
        ...{
          writable: writePermission,
          password,
          passwordRepeat,
          showMembershipActivities: true,
          canLeave: true,
        },
      }),
    );
    if (channel instanceof ApiError) return this.showRefusal(channel);
    // An administrator of the server need not belong to the organisation.
    if (channel.membership.isMember) this.chats.takeRecords([channel], askedAt);
    // `true` is also what a successful upload answers, so "no picture" and "picture stored" take
    // the same path below.
    const image = imgBase64
      ? await firstValueFrom(this.manage.setChannelImage(this.company.id, channel.id, imgBase64))
      : true;
    // Without an answer the picture may or may not have been stored, hence a dialog of its own; a
    // definite refusal gets the plain notice. Both cases run on to `onChange` and the closing.
    if (image !== true && image.isUnanswered) this.channels.showSetImgErrorModal(image);
    else if (image !== true)
      void this.messages.showNotice(
        DialogMessageKind.error,
        `${TEXTS}.errorsImg.title`,
        `${TEXTS}.errorsImg.message`,
      );
    this.onChange()();
    // An Angular output throws when it emits after its component is destroyed, which can happen
    // during the awaits. `onChange` is a plain function and can be called even then.
    if (!this.lifetime.destroyed) this.closed.emit();
  }

  private showRefusal(error: ApiError): void {
    this.isSaving.set(false);
    this.onChange()();
    // With `too_many_users` and a `max_users_for_companychannel` of 500, the text gets `maxLimit:
    // 500`. An error without a `shortMessage` looks up the empty key, finds nothing and is
    // explained by `reasonOf`.
    const known = REFUSALS[error.shortMessage ?? ''];
    const [text, parameters] = known
      ? [known, { maxLimit: error.data?.max_users_for_companychannel }]
      : reasonOf(error);
    // A missing answer does not prove that nothing was created, so the title then is the neutral
    // one of the dialog.
    const title = error.isUnanswered
      ? 'dashboard.companySettings.channels.new.title'
      : `${TEXTS}.errors.title`;
    void this.messages.showNotice(DialogMessageKind.error, title, text, parameters);
  }
}
