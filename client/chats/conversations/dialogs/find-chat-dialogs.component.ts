/*
 * Keeps four dialogs for finding or creating a chat, with one visibility signal for each. A host
 * calls create or browse with a chat type, which decides the signal to set; the template builds a
 * dialog's content while its signal is truthy and drops it afterwards. Events from inside the
 * dialogs come back here, either to close one or to swap it for another. EarlyKeys is provided as
 * an alias of EarlyTypingService, so whatever injects it below this component shares that
 * service's instance.
 */
import { ChangeDetectionStrategy, Component, input, signal } from '@angular/core';
import { CreateChannelModalComponent, EarlyKeys } from '@channels/entries/create-channel';
import { ChatTypeEnum } from '@core/models/chats/chat';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { EarlyTypingService } from '../../composer/early-typing.service';
import { BrowseConversationsModalComponent } from './browse-conversations-modal.component';
import { CreateConversationModalComponent } from './create-conversation-modal.component';
import { JoinChannelModalComponent } from './join-channel-modal.component';

/** The dialogs that lead to a chat: to an own conversation, to a new one, or to a channel. */
@Component({
  selector: 'app-find-chat-dialogs',
  imports: [
    BrowseConversationsModalComponent,
    CreateChannelModalComponent,
    CreateConversationModalComponent,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    JoinChannelModalComponent,
  ],
  template: `
    <app-form-redirection-guard [(visible)]="createConversationModalVisible">
      @if (createConversationModalVisible()) {
        <app-fullscreen-modal (visibleChange)="createConversationModalVisible.set(false)">
          <app-create-conversation-modal
            (openCreateChannelModal)="createChannelInstead()"
            (onClose)="createConversationModalVisible.set(false)"
          />
        </app-fullscreen-modal>
      }
    </app-form-redirection-guard>
    <app-form-redirection-guard [(visible)]="browseConversationModalVisible">
      @if (browseConversationModalVisible()) {
        <app-fullscreen-modal (visibleChange)="browseConversationModalVisible.set(false)">
          <app-browse-conversations-modal
            [permissionToCreateConversation]="mayCreateConversation()"
            (createConversationConversation)="createInstead()"
            (onClose)="browseConversationModalVisible.set(false)"
          />
        </app-fullscreen-modal>
      }
    </app-form-redirection-guard>
    @if (createChannelModalVisible()) {
      <app-create-channel-modal (closed)="createChannelModalVisible.set(false)" />
    }
    <app-form-redirection-guard [(visible)]="createJoinChannelModalVisible">
      @if (createJoinChannelModalVisible()) {
        <app-fullscreen-modal (visibleChange)="createJoinChannelModalVisible.set(false)">
          <app-join-channel-modal
            [mayCreate]="mayCreateChannel()"
            (onClose)="createJoinChannelModalVisible.set(false)"
          />
        </app-fullscreen-modal>
      }
    </app-form-redirection-guard>
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [{ provide: EarlyKeys, useExisting: EarlyTypingService }],
})
export class FindChatDialogsComponent {
  /**
   * Handed on to the browsing dialog; create opens its dialog without consulting it.
   */
  readonly mayCreateConversation = input(false);
  readonly mayCreateChannel = input(false);

  protected readonly createConversationModalVisible = signal<boolean | null | undefined>(false);
  protected readonly browseConversationModalVisible = signal<boolean | null | undefined>(false);
  /**
   * No guard is bound to this one, so a plain boolean will do.
   */
  protected readonly createChannelModalVisible = signal(false);
  protected readonly createJoinChannelModalVisible = signal<boolean | null | undefined>(false);

  /**
   * Any type other than Channel ends in the conversation dialog, so a new chat type would land
   * there too.
   */
  create(type: ChatTypeEnum): void {
    if (type === ChatTypeEnum.Channel) this.createChannelModalVisible.set(true);
    else this.createConversationModalVisible.set(true);
  }

  /**
   * The same split as in create, but towards the dialogs that list what exists already.
   */
  browse(type: ChatTypeEnum): void {
    if (type === ChatTypeEnum.Channel) this.createJoinChannelModalVisible.set(true);
    else this.browseConversationModalVisible.set(true);
  }

  /**
   * Both signals change within one event, so the next rendering removes the one dialog and shows
   * the other.
   */
  protected createChannelInstead(): void {
    this.createConversationModalVisible.set(false);
    this.createChannelModalVisible.set(true);
  }

  /**
   * Leads from browsing to creating; from there createChannelInstead can lead on to the channel
   * dialog.
   */
  protected createInstead(): void {
    this.browseConversationModalVisible.set(false);
    this.createConversationModalVisible.set(true);
  }
}
