/*
 * Shows the bookmarks held by the injected ChatInfoService and takes one off after a confirmation.
 * The component keeps no list of its own: it reads the service's two subjects as signals and
 * publishes a successful unflag as a message change. The service follows such changes for the
 * loaded chat and filters its list again, which is how the message leaves the panel without a
 * reload. A host above has to provide the service, since this component does not.
 */
import { ChangeDetectionStrategy, Component, inject, input } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { FileViewService } from '@files/entries/file-view';
import { IconComponent } from '@kit/icon/icon.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { injectDialogs } from '@kit/modal/dialogs';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { TranslatePipe } from '@ngx-translate/core';
import { ChatPanelComponent } from '@widgets/chat-panel/chat-panel.component';
import { firstValueFrom } from 'rxjs';
import { MessageBubbleComponent } from '../../message-view/bubble/message-bubble.component';
import { setting } from '../../message-view/history/message-changes';
import { MessageChangesService } from '../../message-view/history/message-changes.service';
import { ChatInfoService } from './chat-info.service';

/** The messages that the user has bookmarked in this chat. */
@Component({
  selector: 'app-chat-flagged-messages',
  imports: [
    ChatPanelComponent,
    FormatDatePipe,
    IconButtonComponent,
    IconComponent,
    LoadFailedComponent,
    MessageBubbleComponent,
    ProfileImageComponent,
    RovingListDirective,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './chat-flagged-messages.component.html',
  styleUrl: './chat-flagged-messages.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatFlaggedMessagesComponent {
  readonly chat = input.required<Chat>();
  protected readonly bookmarks = inject(ChatInfoService);
  protected readonly api = inject(MessageService);
  protected readonly viewer = inject(FileViewService);
  private readonly changes = inject(MessageChangesService);
  private readonly dialogs = injectDialogs();

  /**
   * Both sources are BehaviorSubjects and emit on subscription; with requireSync, a source without
   * a first value would throw here. Null stands for a list not loaded yet, an empty array for no
   * bookmarks.
   */
  protected readonly messages = toSignal(this.bookmarks.flaggedMessages$, { requireSync: true });
  protected readonly isLoading = toSignal(this.bookmarks.isLoading$, { requireSync: true });

  protected unflag({ id }: Message): void {
    void this.dialogs.confirm({
      title: 'dashboard.chats.chat.unflagDialog.title',
      message: 'dashboard.chats.chat.unflagDialog.description',
      confirm: 'globalError.action.Confirm',
      action: async () => {
        const result = await firstValueFrom(this.api.unflag(id));
        // Only a plain true counts as success. Any other result publishes nothing, so the message
        // stays in the list, and the result goes back to the dialog either way.
        if (result === true) this.changes.publish(setting(id, { flagged: false }));
        return result;
      },
    });
  }
}
