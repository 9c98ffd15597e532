/*
 * Puts together head, list and footer for one storage and ties the shared storage service to the
 * lifetime of this component. On creation it opens the storage of the given chat or of the user,
 * and on removal it takes the service back to the root with nothing selected. The item actions,
 * folder sync actions and uploads are provided here, so each instance has its own, while the open
 * folder and selection are shared through the service.
 */
import {
  ChangeDetectionStrategy,
  Component,
  inject,
  input,
  type OnDestroy,
  type OnInit,
} from '@angular/core';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import { FolderType } from '@core/models/files/cloud-item';
import { TolvarinService } from '@core/session/tolvarin.service';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { FolderSyncActions } from '../sync/folder-sync-actions';
import { CloudFooterComponent } from './cloud-footer.component';
import { CloudHeadComponent } from './cloud-head.component';
import { CloudItemActions } from './cloud-item-actions';
import { CloudListComponent } from './cloud-list.component';
import { FileAndFolderService } from './file-and-folder.service';
import { StorageUploads } from './storage-uploads';

/** One storage, opened at its root. Its host creates it anew for another chat. */
@Component({
  selector: 'app-cloud',
  imports: [CloudFooterComponent, CloudHeadComponent, CloudListComponent],
  template: `
    <app-cloud-head [chat]="chat()" [sidebarMode]="isSimplified()" />
    <app-cloud-list [chat]="chat()" [isSimplified]="isSimplified()" />
    <app-cloud-footer />
  `,
  styles: `
    :host {
      flex: 1;
      display: flex;
      flex-direction: column;
      min-width: 0;
      height: 100%;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [CloudItemActions, FolderSyncActions, StorageUploads],
})
export class CloudComponent implements OnInit, OnDestroy {
  /** Whose files are shown; without a chat, the user's own. */
  readonly chat = input<Chat | null>(null);
  /** The compact form for side panels. */
  readonly isSimplified = input(false);
  private readonly storage = inject(FileAndFolderService);
  private readonly session = inject(TolvarinService);

  /**
   * Registration has to happen in the constructor, as it needs an injection context. The root has
   * id 0, so the first callback is false there and true in any folder below.
   */
  constructor() {
    // A step back leads to the folder above, though folders have no addresses.
    injectBackLayer(
      () => !!this.storage.getFolderId(),
      () => this.storage.openParentFolder(),
    );
  }

  ngOnInit(): void {
    // Inputs are not yet set in the constructor. The chat is read just once here, so a later
    // change of the input would not open another storage.
    const chat = this.chat();
    // Requires a loaded session: the user's id is read without a check.
    if (!chat) return this.storage.openStorage(FolderType.Personal, this.session.userInfo!.id);
    // Every chat type other than a channel counts as a conversation.
    const type = chat.type === ChatTypeEnum.Channel ? FolderType.Channel : FolderType.Conversation;
    this.storage.openStorage(type, chat.id);
  }

  ngOnDestroy(): void {
    // Beyond setting the id, this ends a search, drops a folder request still under way and
    // empties the trail.
    this.storage.changeFolder(0);
    this.storage.setSelectedItems([]);
  }
}
