/*
 * Collects the settings of a new channel, sends them and opens the channel that comes back. While
 * the request runs, typed keys are gathered by `EarlyKeys`, then either handed to the new channel
 * or dropped. A refusal is kept as a short code in one signal, from which the template marks a
 * field and `errorText` chooses an alert. The answer is handled even after the dialog is gone, so
 * steps that touch the dialog or the route check for that first.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  computed,
  inject,
  output,
  signal,
} from '@angular/core';
import { Router } from '@angular/router';
import { ChannelsService } from '@api/channels/channels.service';
import { Brands } from '@base/brands';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import { ApiError, NO_ANSWER } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectPermissions } from '@core/store/permissions';
import { RefusedSignatureService } from '@crypto/refused-signature.service';
import { ButtonComponent } from '@kit/button/button.component';
import { FormCare } from '@kit/modal/form-care';
import { AlertComponent } from '@kit/panels/alert.component';
import { ChatActionsService } from '@messaging/chats/chat-actions.service';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { type ChannelFormData, newChannelData } from '../form/channel-form-data';
import { ChannelFormComponent } from '../form/channel-form.component';
import { injectChannelOptions } from './channel-options';
import { ChannelCreationErrors, wantedChannel } from './channel-requests';
import { EarlyKeys } from './early-keys';

/** The form for a new channel with its buttons. It creates the channel and opens it. */
@Component({
  selector: 'app-create-channel',
  imports: [AlertComponent, ButtonComponent, ChannelFormComponent, TranslatePipe],
  template: `
    <div class="dialog">
      <div class="body fades-below">
        <app-channel-form
          #form
          [defaultType]="closedType"
          [hideSelectPublicChannels]="!canSelectPublicChannels()"
          [hideSelectPasswordProtectedChannels]="!canSelectPublicChannels()"
          [hideSelectEncryptedChannels]="!canSelectPrivatChannels()"
          [hideSelectCompanyChannels]="true"
          [hideInviteable]="!options().managedChannels"
          [hideWritePermissions]="!options().readOnlyChannels"
          [showMxServerAlias]="options().federation"
          [channelNameError]="createChannelError() === 'channel_exists'"
          [channelAutoDeletionError]="createChannelError() === 'invalid_value'"
          [(formData)]="newChannelFormData"
        />
      </div>
      @if (errorText(); as text) {
        <app-alert type="danger">{{ text | translate }}</app-alert>
      }
      <footer>
        <app-button
          text="dashboard.chats.chatList.createChannelModal.createChannel.cancelButton"
          buttonType="textButton"
          (clicked)="cancel()"
        />
        <app-button
          text="dashboard.chats.chatList.createChannelModal.createChannel.createButton"
          buttonType="containedButton"
          [disabled]="!form.isValid()"
          [loading]="isCreating()"
          (clicked)="createChannel()"
        />
      </footer>
    </div>
  `,
  styleUrl: './channel-dialog.css',
  styles: ':host { display: contents; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CreateChannelComponent {
  readonly onClose = output<void>();
  private readonly chatActions = inject(ChatActionsService);
  private readonly channels = inject(ChannelsService);
  private readonly router = inject(Router);
  private readonly earlyKeys = inject(EarlyKeys);
  private readonly destroyRef = inject(DestroyRef);
  private readonly care = inject(FormCare);
  private readonly refusedSignature = inject(RefusedSignatureService);
  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  protected readonly options = injectChannelOptions();

  /**
   * A field because the template can reach members of the class but not the imported enum.
   */
  protected readonly closedType = ChannelTypeEnum.Closed;
  /**
   * One brand starts with hidden channels. `wantedChannel` passes the value on for closed
   * channels, and for encrypted ones only if it is false: encrypted and visible is sent as null,
   * encrypted and hidden as false.
   */
  protected readonly newChannelFormData = signal<ChannelFormData>({
    ...newChannelData(),
    visible: inject(TolvarinService).appType !== Brands.Ostrel,
  });
  protected readonly isCreating = signal(false);
  /** The short message of the last refusal, empty if it had none; `NO_ANSWER` if the server was not heard. */
  protected readonly createChannelError = signal<string | null>(null);

  /**
   * Both the organisation and the user's own permissions must allow it. Permissions that are not
   * loaded yet count as a no, so the choice stays hidden until then.
   */
  protected readonly canSelectPrivatChannels = computed(
    () => this.options().openChannels && !!this.permissions()?.createChannels,
  );
  /**
   * Governs two choices in the form, the public channels and those with a password.
   */
  protected readonly canSelectPublicChannels = computed(
    () => this.options().openChannels && !!this.permissions()?.createPublicChannels,
  );
  /** For refusals that the form does not show at one of its fields. */
  protected readonly errorText = computed(() => {
    // Null means that no alert is shown, either because nothing went wrong or because the form
    // marks the field itself. An unknown code ends in the general text, so a new refusal from the
    // server is not swallowed.
    switch (this.createChannelError()) {
      case null:
      case ChannelCreationErrors.channelExists:
        return null;
      case NO_ANSWER:
        return NO_ANSWER;
      case ChannelCreationErrors.noPermission:
        return 'dashboard.chats.chatList.createChannelModal.createChannel.errors.noPermission';
      case ChannelCreationErrors.invalidValue:
        // With a period set, the form marks that field. Without one there is nothing to mark, so
        // the alert has to speak. The form data is read here, so the alert follows later changes
        // to the period.
        return this.newChannelFormData().messageTtl
          ? null
          : 'dashboard.chats.chatList.createChannelModal.createChannel.errors.invalidParameters';
      case ChannelCreationErrors.invalidParameters:
        return 'dashboard.chats.chatList.createChannelModal.createChannel.errors.invalidParameters';
      default:
        return 'dashboard.chats.chatList.createChannelModal.createChannel.errors.unknown';
    }
  });

  protected cancel(): void {
    // The closing is handed over as a callback, so `FormCare` decides whether and when it runs.
    this.care.leave(() => this.onClose.emit());
  }

  protected createChannel(): void {
    // Clears the previous refusal, so that its mark or alert does not stand beside the running
    // attempt.
    this.createChannelError.set(null);
    this.isCreating.set(true);
    // Starts before the request, so that keys typed while waiting are caught. The answer below
    // ends it with either `cancel` or `assign`.
    this.earlyKeys.collect();
    // Not cancelled with the dialog: the channel exists either way, and its terms are still to be accepted.
    this.chatActions
      .createChannel(wantedChannel(this.newChannelFormData(), this.options().autoDeletion))
      .subscribe((channel) => {
        this.isCreating.set(false);
        // After a refusal there is no channel to receive the keys, and after the dialog is gone
        // the channel is not opened, so the keys are dropped in both cases.
        if (channel instanceof ApiError || this.destroyRef.destroyed) this.earlyKeys.cancel();
        else this.earlyKeys.assign(channel);
        // A refused signature is explained by its own service. Returning here keeps the form from
        // adding a second message.
        if (channel instanceof ApiError && this.refusedSignature.explain(channel)) return;
        // A missing short message must not be stored as null, because null stands for no error and
        // the user would see nothing.
        if (channel instanceof ApiError)
          return this.createChannelError.set(channel.textOr(channel.shortMessage ?? ''));
        // Comes before the check for a destroyed dialog, because it depends on the new channel and
        // not on the dialog.
        if (channel.disclaimer) this.acceptDisclaimer(channel);
        // Someone who has left the dialog should not be pulled into the channel, and `onClose`
        // would throw once the component is destroyed.
        if (this.destroyRef.destroyed) return;
        void this.router.navigate(['/chats/messages', channel.type, channel.id]);
        this.onClose.emit();
      });
  }

  /**
   * Runs beside the navigation, which does not wait for it. A failure is logged and does not keep
   * the channel from opening.
   */
  private acceptDisclaimer({ id }: Chat): void {
    this.channels.acceptDisclaimer(id).subscribe((result) => {
      if (result !== true)
        console.error(
          `[ERROR]CreateChannelComponent.createChannel failed to accept the disclaimer for channelId: ${id}`,
        );
    });
  }
}
