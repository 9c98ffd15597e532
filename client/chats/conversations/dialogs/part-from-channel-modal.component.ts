/*
 * Asks for confirmation, then leaves or deletes a channel. The way input selects the texts and
 * also the request that part sends. If the answer is not a plain success, isOut checks on the
 * server whether the user is out of the channel regardless. Only then is the chat removed locally,
 * its page left if it was open, and closed emitted; otherwise the dialog stays with an error text
 * and can be tried again.
 */
import { ChangeDetectionStrategy, Component, inject, input, output, signal } from '@angular/core';
import { Router } from '@angular/router';
import { ChannelsService } from '@api/channels/channels.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { IconComponent } from '@kit/icon/icon.component';
import { injectDialogError } from '@kit/modal/dialog-error';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { ChatService } from '@messaging/chats/chat.service';
import { firstValueFrom } from 'rxjs';

/** Asks before a channel is left, or deleted for everybody. */
@Component({
  selector: 'app-part-from-channel-modal',
  imports: [DIALOG_PARTS, IconComponent],
  template: `
    <app-modal [width]="500" (close)="closed.emit()">
      <app-modal-head>{{
        (way() === 'delete'
          ? 'dashboard.chats.sidebar.chatInfo.deleteModal.title'
          : 'dashboard.chats.chatHead.leaveChannelModal.title'
        ) | translate
      }}</app-modal-head>
      <app-modal-content>
        @if (way() === 'leave') {
          <p>
            {{ 'dashboard.chats.chatHead.leaveChannelModal.description.1' | translate
            }}<bdi
              ><b>#{{ chat().name }}</b></bdi
            >{{ 'dashboard.chats.chatHead.leaveChannelModal.description.2' | translate }}
          </p>
        } @else {
          <p>
            {{
              'dashboard.chats.sidebar.chatInfo.deleteModal.description'
                | translate: { channelName: chat().name }
            }}
          </p>
          <p>
            <b>{{ 'dashboard.chats.sidebar.chatInfo.deleteModal.description2' | translate }}</b>
          </p>
        }
        @if (error()) {
          <p class="error" role="alert">{{ error() | translate }}</p>
        }
      </app-modal-content>
      <app-modal-footer>
        @if (way() === 'delete') {
          <app-button
            text="dashboard.chats.sidebar.chatInfo.deleteModal.cancelButton"
            buttonType="textButton"
            (clicked)="closed.emit()"
          />
        }
        <app-button
          class="danger"
          [text]="
            way() === 'delete'
              ? 'dashboard.chats.sidebar.chatInfo.deleteModal.okButton'
              : 'dashboard.chats.chatHead.leaveChannelModal.button'
          "
          buttonType="containedButton"
          [loading]="isRunning()"
          (clicked)="part()"
          ><app-icon [icon]="way() === 'delete' ? 'trash' : 'signOut'"
        /></app-button>
      </app-modal-footer>
    </app-modal>
  `,
  styles: `
    app-modal-content {
      white-space: normal;
    }

    .error {
      color: var(--danger);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class PartFromChannelModalComponent {
  /**
   * Both values are also names of methods on ChannelsService, which part looks up by them. A
   * further value needs a method of that name there, taking the chat's id.
   */
  readonly way = input.required<'leave' | 'delete'>();
  readonly chat = input.required<Chat>();
  readonly closed = output<void>();
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly router = inject(Router);

  /**
   * Goes back to false after a failure only. After a success it stays true, so a late click cannot
   * send the request again while the dialog is closing.
   */
  protected readonly isRunning = signal(false);
  protected readonly error = injectDialogError();

  protected async part(): Promise<void> {
    if (this.isRunning()) return;
    // Held for the whole run, as the input could change during the awaits below.
    const chat = this.chat();
    this.isRunning.set(true);
    // Takes away the message of a former attempt while the new one runs.
    this.error.set('');
    const result = await firstValueFrom(this.channels[this.way()](chat.id));
    // Without an answer it may be done all the same; a second request would be refused.
    if (result !== true && !(await this.isOut(chat))) {
      this.isRunning.set(false);
      // The result is an error at this point; its own text is preferred, with the general one as
      // fallback.
      return this.error.set(result.textOr('globalError.RequestFailed.title'));
    }
    // Asked before the removal, which might change the answer.
    const isOpen = this.chats.isActiveChat(chat);
    this.chats.removeChat(chat);
    // If another chat is open, the user stays where they are.
    if (isOpen) void this.router.navigateByUrl('/chats');
    this.closed.emit();
  }

  /**
   * Asks for the channel anew. An answer without a channel counts as out, as does one where the
   * user is no member. If this request fails too, nothing is proven, and part reports its first
   * error.
   */
  private async isOut({ id }: Chat): Promise<boolean> {
    const channel = await firstValueFrom(this.channels.infos(id));
    return !(channel instanceof ApiError) && !channel?.membership.isMember;
  }
}
