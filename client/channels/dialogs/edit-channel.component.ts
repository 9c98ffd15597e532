/*
 * Edits the settings of a channel that others may be changing at the same time. Saving fetches the
 * latest state, lays the user's edits over it and sends what differs, first the settings and then
 * the picture, which has a request of its own. Answers are written to the stored chat, and a
 * refusal either marks a field or appears as an alert. The dialog closes only after all steps
 * succeed, so a failed save can be tried again from the same form.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { ChannelsService } from '@api/channels/channels.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ButtonComponent } from '@kit/button/button.component';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { AlertComponent } from '@kit/panels/alert.component';
import { ChatService } from '@messaging/chats/chat.service';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { channelChanges, injectChannelEdits } from '../form/channel-edits';
import { editedChannelData } from '../form/channel-form-data';
import { ChannelFormComponent } from '../form/channel-form.component';
import { injectChannelOptions } from './channel-options';
import { ChannelCreationErrors } from './channel-requests';

/**
 * Unpacked so that `showRefusal` can compare against the short names.
 */
const { channelExists, invalidParameters, invalidValue, noPermission } = ChannelCreationErrors;
/** Refusals that concern no field of the form. */
const REFUSALS = {
  gone: 'sharedEdits.gone',
  permission: 'globalError.NoPermission.message',
  other: 'dashboard.companySettings.channels.editChannelModal.errors.undefined',
};

/** Changes the settings of a channel. */
@Component({
  selector: 'app-edit-channel',
  imports: [
    AlertComponent,
    ButtonComponent,
    ChannelFormComponent,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    TranslatePipe,
  ],
  template: `
    <app-form-redirection-guard [visible]="true" (visibleChange)="closed.emit()">
      <app-fullscreen-modal #dialog (visibleChange)="closed.emit()">
        <div class="dialog full-window long">
          <h1>{{ 'dashboard.chats.editChannelModal.head' | translate }}</h1>
          <div class="body">
            <app-channel-form
              #form
              [editMode]="true"
              [hideType]="true"
              [hideInviteable]="!options().managedChannels"
              [hideWritePermissions]="!options().readOnlyChannels"
              [LDAPorContactGroupChannel]="isBoundToGroup()"
              [channelNameError]="error() === 'name'"
              [channelAutoDeletionError]="error() === 'period'"
              [(formData)]="channelFormData"
            />
          </div>
          <footer>
            @if (refusal(); as text) {
              <app-alert type="danger">{{ text | translate }}</app-alert>
            }
            <app-button
              text="dashboard.chats.editChannelModal.cancelButton"
              buttonType="textButton"
              (clicked)="dialog.leave()"
            />
            <app-button
              text="dashboard.chats.editChannelModal.editButton"
              buttonType="containedButton"
              [disabled]="!form.isValid()"
              [loading]="isSaving()"
              (clicked)="editChannel()"
            />
          </footer>
        </div>
      </app-fullscreen-modal>
    </app-form-redirection-guard>
  `,
  styleUrl: './channel-dialog.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EditChannelComponent {
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly session = inject(TolvarinService);
  private readonly destroyRef = inject(DestroyRef);
  protected readonly options = injectChannelOptions();

  /**
   * The state from which the user's edits are measured. It can be written, so a save moves it
   * forward, and it starts over together with the form data when `chat` changes.
   */
  private readonly opened = linkedSignal(() => editedChannelData(this.chat()));
  private readonly edits = injectChannelEdits();
  protected readonly channelFormData = linkedSignal(() => editedChannelData(this.chat()));
  /**
   * Either kind of binding, to a contact group or to a directory, makes the form treat the channel
   * as bound.
   */
  protected readonly isBoundToGroup = computed(() => !!(this.chat().groupId || this.chat().ldapName));
  protected readonly isSaving = signal(false);
  /**
   * Names the field at fault, while `refusal` holds the text of an alert. `showRefusal` sets one
   * of the two.
   */
  protected readonly error = signal<'name' | 'period' | null>(null);
  protected readonly refusal = signal<string | null>(null);

  protected async editChannel(): Promise<void> {
    this.error.set(null);
    this.refusal.set(null);
    this.isSaving.set(true);
    const isSaved = await this.saveEdits(this.chat());
    this.isSaving.set(false);
    // After a failure the dialog stays open with the input. If it was destroyed during the save,
    // emitting would throw.
    if (isSaved && !this.destroyRef.destroyed) this.closed.emit();
  }

  /**
   * Tells whether everything was saved. The steps build on each other, and the first one that
   * fails ends the method with false.
   */
  private async saveEdits({ id, companyId }: Chat): Promise<boolean> {
    const latest = await firstValueFrom(this.channels.infos(id));
    // Null means that the channel no longer exists, which `showRefusal` tells apart from an error.
    if (latest === null || latest instanceof ApiError) return this.showRefusal(latest);
    const wanted = this.channelFormData();
    const opened = this.opened();
    // Compares three states: what the user started from, what the server has now and what the form
    // holds. That way a field changed by someone else can be told from one changed here.
    const edits = await this.edits.layOver({ opened, latest: editedChannelData(latest), wanted });
    // Without a result nothing is sent, and the dialog stays open.
    if (!edits) return false;
    // Takes both picture fields out of the settings. The old picture is not needed, and the new
    // one becomes null if there is none, which is checked further down.
    const { image: _former, imgBase64 = null, ...changes } = edits.changes;
    // If only the picture changed, no settings remain and this request is skipped. The latest
    // state is stored all the same, so changes made by others show up here too.
    if (Object.keys(changes).length) {
      // A channel without an organisation of its own falls back to the one of the session, which
      // has to exist then.
      const edited = await firstValueFrom(
        this.channels.edit(id, companyId ?? this.session.company!.id, channelChanges(changes)),
      );
      if (edited instanceof ApiError) return this.showRefusal(edited);
      this.store(edited);
    } else this.store(latest);
    // The settings are saved by now, so they become the new starting point. The picture is set to
    // null because it is still to be sent: if that fails, it keeps differing from the form and the
    // next attempt can include it.
    this.opened.set({ ...wanted, imgBase64: null });
    if (imgBase64 === null) return true;
    // A failure here does not undo the settings that were saved above.
    const withImage = await firstValueFrom(this.channels.setImage(latest, imgBase64));
    // The dialog stays, and the cropped picture with it.
    if (withImage instanceof ApiError) this.channels.showSetImgErrorModal(withImage);
    else this.store(withImage);
    // False keeps the dialog open although the settings went through.
    return !(withImage instanceof ApiError);
  }

  /** Takes the settings alone: the stored record also holds the opened key and newer counters. */
  private store(channel: Chat): void {
    const { name, description, disclaimer, image, visible, writable, inviteable } = channel;
    const { showEvents, showMembershipActivities, messageTtl } = channel;
    this.chats.changeChat(channel, () => ({
      ...{ name, description, disclaimer, image, visible, writable, inviteable },
      ...{ showEvents, showMembershipActivities, messageTtl },
    }));
  }

  /**
   * Returns false in every case, so that `saveEdits` can show the refusal and end in one
   * statement. A taken name and invalid parameters both mark the name. An invalid value marks the
   * period only if one is set, and otherwise becomes an alert.
   */
  private showRefusal(refusal: ApiError | null): false {
    const code = refusal?.shortMessage;
    if (refusal === null) this.refusal.set(REFUSALS.gone);
    else if (code === channelExists || code === invalidParameters) this.error.set('name');
    else if (code === invalidValue && this.channelFormData().messageTtl) this.error.set('period');
    else this.refusal.set(refusal.textOr(code === noPermission ? REFUSALS.permission : REFUSALS.other));
    return false;
  }
}
