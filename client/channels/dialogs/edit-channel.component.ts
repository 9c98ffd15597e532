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
import { editedChannelData } from '../form/channel-form-data';
import { ChannelFormComponent } from '../form/channel-form.component';
import { injectChannelOptions } from './channel-options';
import { ChannelCreationErrors, channelChanges } from './channel-requests';

const { channelExists, invalidParameters, invalidValue } = ChannelCreationErrors;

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
      <app-fullscreen-modal (visibleChange)="closed.emit()">
        <div class="dialog full-window">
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
          @if (error() === 'other') {
            <app-alert type="danger">{{
              'dashboard.companySettings.channels.editChannelModal.errors.undefined' | translate
            }}</app-alert>
          }
          <footer>
            <app-button
              text="dashboard.chats.editChannelModal.cancelButton"
              buttonType="textButton"
              (clicked)="closed.emit()"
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

  protected readonly channelFormData = linkedSignal(() => editedChannelData(this.chat()));
  protected readonly isBoundToGroup = computed(() => !!(this.chat().groupId || this.chat().ldapName));
  protected readonly isSaving = signal(false);
  protected readonly error = signal<'name' | 'period' | 'other' | null>(null);

  protected async editChannel(): Promise<void> {
    const chat = this.chat();
    const form = this.channelFormData();
    this.error.set(null);
    this.isSaving.set(true);
    const companyId = chat.companyId ?? this.session.company!.id;
    const edited = await firstValueFrom(this.channels.edit(chat.id, companyId, channelChanges(chat, form)));
    if (edited instanceof ApiError) return this.showRefusal(edited);
    this.store(edited);
    if (form.imgBase64 !== null) {
      const withImage = await firstValueFrom(this.channels.setImage(chat.id, form.imgBase64));
      if (withImage instanceof ApiError) {
        // The dialog stays, and the cropped picture with it.
        this.isSaving.set(false);
        return this.channels.showSetImgErrorModal(withImage);
      }
      this.store(withImage);
    }
    if (!this.destroyRef.destroyed) this.closed.emit();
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

  private showRefusal({ shortMessage }: ApiError): void {
    this.isSaving.set(false);
    if (shortMessage === channelExists || shortMessage === invalidParameters) this.error.set('name');
    else
      this.error.set(shortMessage === invalidValue && this.channelFormData().messageTtl ? 'period' : 'other');
  }
}
