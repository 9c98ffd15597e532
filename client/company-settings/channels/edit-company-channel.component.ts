import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import type { ManagedChannelChanges } from '@api/manage/manage-records';
import { ManageService } from '@api/manage/manage.service';
import {
  ChannelFormComponent,
  type ChannelFormData,
  editedChannelData,
  ttlInSeconds,
} from '@channels/entries/channel-form';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import { MarketplaceToolsEnum } from '@core/models/company/company-features';
import { ApiError } from '@core/request/api-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { RefusalComponent } from '../refusal.component';

const ERRORS = 'dashboard.companySettings.channels.editChannelModal.errors';
const { Password, Encrypted } = ChannelTypeEnum;

const REFUSALS: Record<string, string | undefined> = {
  channel_does_not_exist: `${ERRORS}.channel_does_not_exist`,
  channel_is_group_based: `${ERRORS}.channel_is_group_based`,
  invalid_parameters: `${ERRORS}.invalid_parameters`,
  channel_exists: 'dashboard.chats.chatList.createChannelModal.createChannel.errors.channelExists',
};

const changesOf = (form: ChannelFormData): ManagedChannelChanges => ({
  name: form.name.trim(),
  description: form.description,
  type: form.type,
  writable: form.writePermission,
  visible: form.visible,
  inviteable: form.inviteable,
  showActivities: form.showEvents,
  showMembershipActivities: form.showActivities,
  messageTtl: form.messageTtl === null ? null : ttlInSeconds(form),
  ...(form.type === Password &&
    !!form.password && { password: form.password, passwordRepeat: form.passwordRepeat }),
});

/** Changes a channel in the organisation's name. It closes with true if anything was stored. */
@Component({
  selector: 'app-edit-company-channel',
  imports: [ChannelFormComponent, DIALOG_PARTS, RefusalComponent],
  template: `
    <app-modal [width]="560" [allowClose]="!isSaving()" (close)="closed.emit(hasStored)">
      <app-modal-head>{{
        'dashboard.companySettings.channels.editChannelModal.title' | translate
      }}</app-modal-head>
      <app-modal-content>
        <div class="stack">
          <app-channel-form
            #form
            [editMode]="true"
            [hideType]="channel().channelType === encrypted"
            [hideWritePermissions]="!hasReadOnlyChannels"
            [hideMessageTtl]="true"
            [hideDisclaimer]="true"
            [(formData)]="formData"
          />
          @if (failure(); as failure) {
            <app-refusal [error]="failure.error" [text]="failure.text" />
          }
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.companySettings.channels.editChannelModal.button.submit"
          buttonType="containedButton"
          [disabled]="!form.isValid()"
          [loading]="isSaving()"
          (clicked)="saveChannel()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styleUrl: '../cards.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EditCompanyChannelComponent {
  readonly channel = input.required<Chat>();
  readonly closed = output<boolean>();
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);
  private readonly company = inject(CompanySettingsService).selectedCompany();

  protected readonly encrypted = Encrypted;
  protected readonly hasReadOnlyChannels = this.company.hasMarketplaceTool(
    MarketplaceToolsEnum.ReadOnlyChannels,
  );
  protected readonly formData = linkedSignal(() => editedChannelData(this.channel()));
  protected readonly isSaving = signal(false);
  protected readonly failure = signal<{ error: ApiError; text?: string } | null>(null);
  /** Settings and picture are two calls, of which one may pass alone. */
  protected hasStored = false;

  protected async saveChannel(): Promise<void> {
    if (this.isSaving()) return;
    const { id, channelType } = this.channel();
    const form = this.formData();
    if (form.type === Password && channelType !== Password && !form.password)
      return this.failure.set({
        error: new ApiError(),
        text: 'dashboard.chats.chatList.createChannelModal.createChannel.errors.invalidParameters',
      });
    this.failure.set(null);
    this.isSaving.set(true);
    const [edited, image] = await Promise.all([
      firstValueFrom(this.manage.editChannel(this.company.id, id, changesOf(form))),
      form.imgBase64 === null
        ? null
        : firstValueFrom(this.manage.setChannelImage(this.company.id, id, form.imgBase64)),
    ]);
    this.isSaving.set(false);
    this.hasStored ||= image === true || !(edited instanceof ApiError);
    if (edited instanceof ApiError)
      this.failure.set({ error: edited, text: REFUSALS[edited.shortMessage ?? ''] });
    else if (image instanceof ApiError)
      this.failure.set({ error: image, text: `${ERRORS}.img_not_uploaded` });
    else if (!this.lifetime.destroyed) this.closed.emit(true);
  }
}
