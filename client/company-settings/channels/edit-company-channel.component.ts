/*
 * Saves changes to an existing channel without sending back values that the administrator did not
 * touch. `saveChannel` checks the form and frames the try; `saveEdits` reads the channel afresh,
 * has the edits laid over that record, and then sends the fields and the picture as two separate
 * requests. Each refusal passes through `refuse`, which fills `failure` and keeps the dialog open.
 * `opened` holds the baseline that edits are measured from and moves forward once the fields are
 * saved.
 */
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
import { ManageService } from '@api/manage/manage.service';
import { orDone } from '@api/steps';
import { allPages, LARGEST_PAGE } from '@api/page';
import {
  channelChanges,
  ChannelFormComponent,
  type ChannelFormData,
  editedChannelData,
  injectChannelEdits,
} from '@channels/entries/channel-form';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import { ApiError } from '@core/request/api-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { findLatest, GONE } from '@kit/modal/shared-edits';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { RefusalComponent } from '../refusal.component';

const ERRORS = 'dashboard.companySettings.channels.editChannelModal.errors';
const { Password, Encrypted } = ChannelTypeEnum;

/**
 * A code that is not listed gives no text, and the refusal component then has only the error
 * itself to go by.
 */
const REFUSALS: Record<string, string | undefined> = {
  channel_does_not_exist: `${ERRORS}.channel_does_not_exist`,
  channel_is_group_based: `${ERRORS}.channel_is_group_based`,
  invalid_parameters: `${ERRORS}.invalid_parameters`,
  channel_exists: 'dashboard.chats.chatList.createChannelModal.createChannel.errors.channelExists',
};

/** Lets an administrator change a channel of the organisation. */
@Component({
  selector: 'app-edit-company-channel',
  imports: [ChannelFormComponent, DIALOG_PARTS, FormRedirectionGuardComponent, RefusalComponent],
  template: `
    <app-form-redirection-guard [visible]="true" [disableAutomaticClosing]="true">
      <app-modal [width]="560" [allowClose]="!isSaving()" (close)="closed.emit()">
        <app-modal-head>{{
          'dashboard.companySettings.channels.editChannelModal.title' | translate
        }}</app-modal-head>
        <app-modal-content>
          <app-channel-form
            #form
            [editMode]="true"
            [hideType]="channel().channelType === encrypted"
            [hideWritePermissions]="!hasReadOnlyChannels"
            [hideMessageTtl]="true"
            [hideDisclaimer]="true"
            [(formData)]="formData"
          />
        </app-modal-content>
        <app-modal-footer>
          <div class="foot">
            @if (failure(); as failure) {
              <app-refusal [error]="failure.error" [text]="failure.text" />
            }
            <app-button
              text="dashboard.companySettings.channels.editChannelModal.button.submit"
              buttonType="containedButton"
              [disabled]="!form.isValid()"
              [loading]="isSaving()"
              (clicked)="saveChannel()"
            />
          </div>
        </app-modal-footer>
      </app-modal>
    </app-form-redirection-guard>
  `,
  styleUrl: '../record-form/form-foot.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EditCompanyChannelComponent {
  readonly channel = input.required<Chat>();
  /** Called after each try to save, as even a failed one may have changed something. */
  readonly onChange = input.required<() => void>();
  readonly closed = output<void>();
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);
  private readonly company = inject(CompanySettingsService).selectedCompany();

  /**
   * Templates reach only members of the class, not constants of the module.
   */
  protected readonly encrypted = Encrypted;
  protected readonly hasReadOnlyChannels = this.company.hasMarketplaceTool(
    MarketplaceToolsEnum.ReadOnlyChannels,
  );
  /**
   * What the form started from. It and `formData` derive from the same input, so a new record in
   * `channel` resets both together.
   */
  private readonly opened = linkedSignal(() => editedChannelData(this.channel()));
  private readonly edits = injectChannelEdits();
  protected readonly formData = linkedSignal(() => editedChannelData(this.channel()));
  protected readonly isSaving = signal(false);
  protected readonly failure = signal<{ error: ApiError; text?: string } | null>(null);

  protected async saveChannel(): Promise<void> {
    if (this.isSaving()) return;
    const { channelType } = this.channel();
    // Taken once: the whole try works with this state of the form, even if `formData` changes
    // during the awaits.
    const form = this.formData();
    // A channel that becomes password-protected needs a password. One that is protected already
    // may leave the field empty. The bare ApiError only carries the text, as no request has been
    // made.
    if (form.type === Password && channelType !== Password && !form.password)
      return this.failure.set({
        error: new ApiError(),
        text: 'dashboard.chats.chatList.createChannelModal.createChannel.errors.invalidParameters',
      });
    this.failure.set(null);
    this.isSaving.set(true);
    const isSaved = await this.saveEdits(form);
    this.isSaving.set(false);
    // Runs after failures too, since the fields may have been saved before the picture was
    // refused.
    this.onChange()();
    if (isSaved && !this.lifetime.destroyed) this.closed.emit();
  }

  private async saveEdits(wanted: ChannelFormData): Promise<boolean> {
    const { id } = this.channel();
    // Has to come before any saving: it is both the base for the edits and, further down, the
    // state that the new picture is compared with.
    const latest = await this.readLatest();
    if (latest instanceof ApiError) return this.refuse(latest);
    const opened = this.opened();
    const edits = await this.edits.layOver({ opened, latest: editedChannelData(latest), wanted });
    // Ends the try without a request and without a refusal; the dialog stays open.
    if (!edits) return false;
    // `image` is taken out because the picture travels as `imgBase64` in a request of its own. The
    // default turns a missing `imgBase64` into null, meaning that no picture is to be sent.
    const { image: _former, imgBase64 = null, ...changes } = edits.changes;
    // If only the picture was changed, nothing is left in `changes` and the first request is
    // skipped.
    if (Object.keys(changes).length) {
      const { type } = changes;
      const edited = await firstValueFrom(
        this.manage.editChannel(this.company.id, id, { ...channelChanges(changes), type }),
      );
      if (edited instanceof ApiError) return this.refuse(edited);
    }
    // The fields are stored now, the picture is not. If the name was changed and the upload then
    // fails, the next try starts from a baseline that has the new name already and differs from
    // the form only in `imgBase64`.
    this.opened.set({ ...wanted, imgBase64: null });
    if (imgBase64 === null) return true;
    // The upload counts as having got through if the channel shows another picture than before it.
    const isNew = ({ image }: Chat) => image !== latest.image;
    const image = await firstValueFrom(
      this.manage
        .setChannelImage(this.company.id, id, imgBase64)
        .pipe(orDone(() => this.readLatest(), isNew)),
    );
    if (image instanceof ApiError) return this.refuse(image, image.textOr(`${ERRORS}.img_not_uploaded`));
    return true;
  }

  /** The server sends channels only in lists. This one searches for the name, and lists all if that has changed. */
  private async readLatest(): Promise<Chat | ApiError> {
    const { id, name } = this.channel();
    const list = (search: string) =>
      allPages((offset) => this.manage.getChannels(this.company.id, { search, offset, limit: LARGEST_PAGE }));
    const found = findLatest(await list(name), id);
    // If somebody has renamed the channel from "News" to "Updates", the search for "News" misses
    // it and the full list finds it by id. Other errors are returned at once, without a second
    // listing.
    return found instanceof ApiError && found.shortMessage === GONE ? findLatest(await list(''), id) : found;
  }

  /**
   * The return type is the literal `false`, so that `saveEdits` can report and give up in one
   * statement. The default text applies only where the caller passes none.
   */
  private refuse(error: ApiError, text = REFUSALS[error.shortMessage ?? '']): false {
    this.failure.set({ error, text });
    return false;
  }
}
