/*
 * Changes a single setting of a channel, who may write in it, through one switch. The switch
 * derives from the channel's record, and `save` turns it back into a `WritableEnum` value and
 * sends that alone. Success closes the dialog, while an error stays in `refusal` and keeps it open
 * for another try.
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
import { type Chat, WritableEnum } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { ToggleComponent } from '@kit/controls/toggle.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';
import { RefusalComponent } from '../refusal.component';

/** Who may write is all that can be changed here about the channel of a contact group or a directory server. */
@Component({
  selector: 'app-group-channel',
  imports: [DIALOG_PARTS, RefusalComponent, ToggleComponent],
  template: `
    @let label = 'dashboard.chats.chatList.createChannelModal.createChannel.writePermission' | translate;
    <app-modal [width]="500" [allowClose]="!isSaving()" (close)="closed.emit()">
      <app-modal-head
        ><bdi>{{ channel().name }}</bdi>
        {{ 'dashboard.companySettings.channels.contactGroup.title' | translate }}</app-modal-head
      >
      <app-modal-content>
        <div class="stack">
          <p>{{ 'dashboard.companySettings.channels.contactGroup.content' | translate }}</p>
          <app-toggle
            [labelOn]="label"
            [subtitle]="
              'dashboard.chats.chatList.createChannelModal.createChannel.writePermissionType.selected'
                | translate
            "
            [(value)]="onlyManagersCanWrite"
          />
          @if (refusal(); as error) {
            <app-refusal [error]="error" />
          }
        </div>
      </app-modal-content>
      <app-modal-footer>
        <app-button
          text="dashboard.companySettings.channels.contactGroup.save"
          buttonType="containedButton"
          [loading]="isSaving()"
          (clicked)="save()"
        />
      </app-modal-footer>
    </app-modal>
  `,
  styleUrl: '../cards.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class GroupChannelComponent {
  readonly channel = input.required<Chat>();
  /** Called after each try to save, as even a failed one may have changed something. */
  readonly onChange = input.required<() => void>();
  readonly closed = output<void>();
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);
  private readonly companyId = inject(CompanySettingsService).companyId();

  /**
   * Any value but `All` shows the switch as on. A new record in `channel` sets the switch anew.
   */
  protected readonly onlyManagersCanWrite = linkedSignal(() => this.channel().writable !== WritableEnum.All);
  protected readonly isSaving = signal(false);
  /**
   * Has two uses: the template shows it, and `save` sees from it that the last try failed.
   */
  protected readonly refusal = signal<ApiError | null>(null);

  protected async save(): Promise<void> {
    // On is saved as `Selected`, off as `All`. Suppose the switch goes from on to off, the request
    // fails, and it is put back to on: the value equals the record's again, yet it is sent, as the
    // failed request may have reached the server.
    const writable = this.onlyManagersCanWrite() ? WritableEnum.Selected : WritableEnum.All;
    // An untouched switch is not sent: others may have changed the setting. After a failure it is, to be certain.
    if (writable === this.channel().writable && this.refusal() === null) return this.closed.emit();
    this.isSaving.set(true);
    // Only cleared after the check above, which still needs the outcome of the former try.
    this.refusal.set(null);
    const answer = await firstValueFrom(
      this.manage.editChannel(this.companyId, this.channel().id, { writable }),
    );
    this.isSaving.set(false);
    // Comes before the answer is examined, so the caller hears of failures as well. It is not
    // reached when the dialog closes without a request.
    this.onChange()();
    // The dialog may be destroyed while the request runs, and an output must not emit after that.
    if (answer instanceof ApiError) this.refusal.set(answer);
    else if (!this.lifetime.destroyed) this.closed.emit();
  }
}
