import { ChangeDetectionStrategy, Component, computed, inject, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { ChatTypeEnum } from '@core/models/chat';
import { selectPermissions } from '@core/store/permissions';
import { FormRedirectionGuardComponent } from '@kit/modal/form-redirection-guard.component';
import { FullscreenModalComponent } from '@kit/modal/fullscreen-modal.component';
import { ChatService } from '@messaging/chat.service';
import { Store } from '@ngrx/store';
import { BrowseConversationsModalComponent } from './browse-conversations-modal.component';
import { CreateConversationModalComponent } from './create-conversation-modal.component';
import { JoinChannelModalComponent } from './join-channel-modal.component';
import { PartFromChannelModalComponent } from './part-from-channel-modal.component';

const closed = { visible: false, chat: null };

/**
 * The dialogs of the chats page. The chat list opens the first three; the others are asked for through `ChatService`,
 * each with a chat of its own.
 */
@Component({
  selector: 'app-chat-dialogs',
  imports: [
    BrowseConversationsModalComponent,
    CreateConversationModalComponent,
    FormRedirectionGuardComponent,
    FullscreenModalComponent,
    JoinChannelModalComponent,
    PartFromChannelModalComponent,
  ],
  template: `
    @defer (when isAnyOpen(); prefetch on idle) {
      <app-form-redirection-guard [(visible)]="createConversationModalVisible">
        @if (createConversationModalVisible()) {
          <app-fullscreen-modal (visibleChange)="createConversationModalVisible.set(false)">
            <app-create-conversation-modal (onClose)="createConversationModalVisible.set(false)" />
          </app-fullscreen-modal>
        }
      </app-form-redirection-guard>
      <app-form-redirection-guard [(visible)]="browseConversationModalVisible">
        @if (browseConversationModalVisible()) {
          <app-fullscreen-modal (visibleChange)="browseConversationModalVisible.set(false)">
            <app-browse-conversations-modal
              [permissionToCreateConversation]="mayCreate(types.Conversation)"
              (createConversationConversation)="createInstead()"
            />
          </app-fullscreen-modal>
        }
      </app-form-redirection-guard>
      @if (createJoinChannelModalVisible()) {
        <app-fullscreen-modal (visibleChange)="createJoinChannelModalVisible.set(false)">
          <app-join-channel-modal (onClose)="createJoinChannelModalVisible.set(false)" />
        </app-fullscreen-modal>
      }
    }
    @if (leaveRequest(); as request) {
      @if (request.visible && request.chat) {
        <app-part-from-channel-modal way="leave" [chat]="request.chat" (closed)="closeLeaveChannelModal()" />
      }
    }
    @if (deleteRequest(); as request) {
      @if (request.visible && request.chat) {
        <app-part-from-channel-modal
          way="delete"
          [chat]="request.chat"
          (closed)="closeDeleteChannelModal()"
        />
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatDialogsComponent {
  private readonly chats = inject(ChatService);

  protected readonly types = ChatTypeEnum;
  protected readonly createConversationModalVisible = signal<boolean | null | undefined>(false);
  protected readonly browseConversationModalVisible = signal<boolean | null | undefined>(false);
  protected readonly createJoinChannelModalVisible = signal(false);
  protected readonly isAnyOpen = computed(
    () =>
      !!this.createConversationModalVisible() ||
      !!this.browseConversationModalVisible() ||
      this.createJoinChannelModalVisible(),
  );
  protected readonly leaveRequest = toSignal(this.chats.showLeaveChannel$, { requireSync: true });
  protected readonly deleteRequest = toSignal(this.chats.showDeleteChannel$, { requireSync: true });
  private readonly permissions = inject(Store).selectSignal(selectPermissions);

  /** Everybody may look for a channel to join. */
  mayCreate(type: ChatTypeEnum): boolean {
    const permissions = this.permissions();
    return type === ChatTypeEnum.Channel || (!!permissions?.createConversations && permissions.listUsers);
  }

  create(type: ChatTypeEnum): void {
    if (type === ChatTypeEnum.Channel) this.createJoinChannelModalVisible.set(true);
    else this.createConversationModalVisible.set(true);
  }

  browse(type: ChatTypeEnum): void {
    if (type === ChatTypeEnum.Channel) this.createJoinChannelModalVisible.set(true);
    else this.browseConversationModalVisible.set(true);
  }

  protected createInstead(): void {
    this.browseConversationModalVisible.set(false);
    this.createConversationModalVisible.set(true);
  }

  protected closeLeaveChannelModal(): void {
    this.chats.showLeaveChannel$.next(closed);
  }

  protected closeDeleteChannelModal(): void {
    this.chats.showDeleteChannel$.next(closed);
  }
}
