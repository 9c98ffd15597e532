/*
 * Deletes one or more channels after a confirmation, with one request per channel, all at the same
 * time. `delete` sorts the answers into channels that are gone and channels that are left; the
 * gone ones go to `onDeleted`, the others stay in `left` and are what the next confirmation works
 * on. The dialog closes itself once `left` is empty.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import { ManageService } from '@api/manage/manage.service';
import type { Chat } from '@core/models/chats/chat';
import type { ApiError } from '@core/request/api-error';
import { ModalConfirmationComponent } from '@kit/modal/modal-confirmation.component';
import { TranslatePipe } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { CompanySettingsService } from '../company-settings.service';

/** Asks before channels are deleted. It stays open with the names of those that are left, for another try. */
@Component({
  selector: 'app-delete-channels',
  imports: [ModalConfirmationComponent, TranslatePipe],
  template: `
    <app-modal-confirmation
      rejectButtonText="globalError.action.Cancel"
      [title]="texts().title | translate"
      [messageTemplate]="message"
      [confirmButtonText]="texts().confirm"
      [danger]="true"
      [allowClose]="true"
      [busy]="isRunning()"
      [error]="
        leftNames() && ('dashboard.companySettings.channels.notDeleted' | translate: { names: leftNames() })
      "
      (confirmed)="delete()"
      (rejected)="closed.emit()"
    />
    <ng-template #message>
      <p>{{ texts().description | translate: { name: channels()[0].name, count: channels().length } }}</p>
      <b>{{ texts().warning | translate }}</b>
    </ng-template>
  `,
  styles: 'p { margin-block-end: var(--space-2); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class DeleteChannelsComponent {
  /**
   * Must hold at least one channel, as the message reads the name of the first.
   */
  readonly channels = input.required<Chat[]>();
  /** Called after each try, with the channels that are gone. */
  readonly onDeleted = input.required<(channels: Chat[]) => void>();
  readonly closed = output<void>();
  private readonly manage = inject(ManageService);
  private readonly lifetime = inject(DestroyRef);
  private readonly companyId = inject(CompanySettingsService).companyId();

  protected readonly isRunning = signal(false);
  protected readonly leftNames = signal('');
  /**
   * Starts as the full list and shrinks with each try. A new list from the parent resets it.
   */
  private readonly left = linkedSignal(() => this.channels());
  /**
   * Depends on `channels`, not on `left`: if two of three are deleted, the dialog keeps its plural
   * wording for the last one.
   */
  protected readonly texts = computed(() => {
    const dialog = this.channels().length > 1 ? 'deleteChannelsModal' : 'deleteChannelModal';
    return {
      title: `dashboard.companySettings.channels.${dialog}.title`,
      description: `dashboard.companySettings.channels.${dialog}.description`,
      warning: `dashboard.companySettings.channels.${dialog}.description2`,
      confirm: `dashboard.companySettings.channels.${dialog}.button.confirm`,
    };
  });

  protected async delete(): Promise<void> {
    const channels = this.left();
    this.isRunning.set(true);
    // An empty string hides the error of the former try while the new one runs.
    this.leftNames.set('');
    // Answers come in the order of `channels`, whichever arrives first; the filters by index below
    // rely on that.
    const answers = await Promise.all(channels.map(({ id }) => this.remove(id)));
    if (this.lifetime.destroyed) return;
    // For the answers `true`, `channel_does_not_exist` and another error this gives true, true,
    // false: the first two channels are reported as deleted, the third stays in `left` and is
    // named in the dialog.
    const isGone = answers.map(
      (answer) => answer === true || answer.shortMessage === 'channel_does_not_exist',
    );
    this.onDeleted()(channels.filter((_, index) => isGone[index]));
    this.left.set(channels.filter((_, index) => !isGone[index]));
    this.leftNames.set(
      this.left()
        .map(({ name }) => name)
        .join(', '),
    );
    this.isRunning.set(false);
    if (!this.left().length) this.closed.emit();
  }

  /** Asks again where no answer came: the server tells when a channel is gone already. */
  private async remove(id: number): Promise<true | ApiError> {
    const ask = () => firstValueFrom(this.manage.deleteChannel(this.companyId, id));
    // Asks twice at most. If the first request did delete the channel and only its answer was
    // lost, the second brings `channel_does_not_exist`, which `delete` counts as success.
    const answer = await ask();
    return answer !== true && answer.isUnanswered ? ask() : answer;
  }
}
