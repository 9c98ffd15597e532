/*
 * Hosts the chat page's dialogs without loading their code up front. Those asked for through the
 * service are registered in the constructor, each as a request stream with a loader. `create` and
 * `browse` go through `open` instead, which loads the finder component, creates it once in the
 * container and calls the wanted method on the kept instance. Permission signals decide what
 * `mayCreate` answers and are also bound to the finder.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  ViewContainerRef,
  computed,
  inject,
  inputBinding,
  viewChild,
} from '@angular/core';
import { tellMissingCode } from '@core/dialogs/missing-code';
import { ChatTypeEnum } from '@core/models/chats/chat';
import { selectPermissions } from '@core/store/permissions';
import { awaitCode } from '@kit/overlay/await-code';
import { ChatDialogsService } from '@messaging/chats/chat-dialogs.service';
import { Store } from '@ngrx/store';
import { loadFindDialogs } from '../../chat-screen';
import type { FindChatDialogsComponent } from './find-chat-dialogs.component';
import { hostRequestedDialog } from './requested-dialog';

/**
 * Serves both leaving and deleting; the `way` value passed along tells the two apart.
 */
const loadPartDialog = () =>
  import('./part-from-channel-modal.component').then((m) => m.PartFromChannelModalComponent);

/**
 * The dialogs of the chats page. The chat list opens those that lead to a chat; the others are asked for through
 * `ChatDialogsService`, each with a chat of its own.
 */
@Component({
  selector: 'app-chat-dialogs',
  template: '<ng-container #finders />',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ChatDialogsComponent {
  private readonly chatDialogs = inject(ChatDialogsService);
  private readonly lifetime = inject(DestroyRef);

  private readonly permissions = inject(Store).selectSignal(selectPermissions);
  /**
   * Both permissions are needed, because starting a conversation means picking people from the
   * user list.
   */
  private readonly mayCreateConversation = computed(() => {
    const permissions = this.permissions();
    return !!permissions?.createConversations && permissions.listUsers;
  });
  /**
   * Either kind of channel is enough.
   */
  private readonly mayCreateChannel = computed(
    () => !!(this.permissions()?.createChannels || this.permissions()?.createPublicChannels),
  );
  private readonly container = viewChild.required('finders', { read: ViewContainerRef });
  private finders?: FindChatDialogsComponent;

  constructor() {
    hostRequestedDialog(this.chatDialogs.showExportMessages$, () =>
      import('../../export/export-chat-form.component').then((m) => m.ExportChatFormComponent),
    );
    hostRequestedDialog(this.chatDialogs.showNotificationSettings$, () =>
      import('./chat-info-notifications.component').then((m) => m.ChatInfoNotificationsComponent),
    );
    hostRequestedDialog(this.chatDialogs.showLeaveChannel$, loadPartDialog, { way: 'leave' });
    hostRequestedDialog(this.chatDialogs.showDeleteChannel$, loadPartDialog, { way: 'delete' });
    hostRequestedDialog(this.chatDialogs.showEditChannel$, () =>
      import('@channels/entries/edit-channel').then((m) => m.EditChannelComponent),
    );
    hostRequestedDialog(this.chatDialogs.showMemberInvite$, () =>
      import('@channels/entries/invitation').then((m) => m.ChatInvitationComponent),
    );
  }

  mayCreate(type: ChatTypeEnum): boolean {
    // Types other than `Channel` fall under the conversation permission.
    return type === ChatTypeEnum.Channel ? this.mayCreateChannel() : this.mayCreateConversation();
  }

  create(type: ChatTypeEnum): void {
    void this.open((finders) => finders.create(type));
  }

  browse(type: ChatTypeEnum): void {
    void this.open((finders) => finders.browse(type));
  }

  private async open(show: (finders: FindChatDialogsComponent) => void): Promise<void> {
    // If loading fails, `tellMissingCode` takes the error; without a component nothing is opened.
    const component = await awaitCode(loadFindDialogs()).catch(tellMissingCode);
    // The page may be gone after the wait, and its container must not be given a new component
    // then.
    if (!component || this.lifetime.destroyed) return;
    // Binding the signals themselves, not their values, lets the finder follow later permission
    // changes.
    const bindings = [
      inputBinding('mayCreateConversation', this.mayCreateConversation),
      inputBinding('mayCreateChannel', this.mayCreateChannel),
    ];
    // There is no wait between the test and the assignment, so two openings that overlapped while
    // loading still share one instance.
    this.finders ??= this.container().createComponent(component, { bindings }).instance;
    show(this.finders);
  }
}
