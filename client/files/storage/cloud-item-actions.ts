/*
 * Carries out what the user asks of storage items, mostly through dialogs whose components are
 * imported when they are first needed. Opening or saving a single file goes through withKey, which
 * looks for a chat that holds the key of an encrypted file, and otherwise ends in a message or an
 * offer to delete the file. Creating and renaming report their result to the storage service, and
 * deleting hands it the confirmed items. Moving and sharing leave the rest to their dialogs.
 */
import { inject, Injectable } from '@angular/core';
import {
  DialogMessageKind,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import { FolderType } from '@core/models/files/cloud-item';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { selectActiveCompany } from '@core/store/companies';
import { EncryptionService } from '@crypto/encryption.service';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { injectDialogs } from '@kit/modal/dialogs';
import { withAccessKey } from '@messaging/chats/chat-changes';
import { ChatService } from '@messaging/chats/chat.service';
import { SentFilesService } from '@messaging/chats/sent-files.service';
import { Store } from '@ngrx/store';
import { DownloadService } from '../download/download.service';
import { FileViewService } from '../viewer/file-view.service';
import { FileAndFolderService } from './file-and-folder.service';
import { changedItem, generateLinkPermission, isFile, type StorageItem } from './storage-items';

/**
 * What the list, the head and the details panel do with items. Each action is given its items, so a dialog acts on
 * exactly those that it shows. Provided by the screen, with which its dialogs close.
 */
@Injectable()
export class CloudItemActions {
  private readonly storage = inject(FileAndFolderService);
  private readonly downloads = inject(DownloadService);
  private readonly viewer = inject(FileViewService);
  private readonly chats = inject(ChatService);
  private readonly sentFiles = inject(SentFilesService);
  private readonly encryption = inject(EncryptionService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly sidebar = inject(RightSidebarService);
  /**
   * A signal, so generateLink judges by the company that is active at the time of the call.
   */
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly dialogs = injectDialogs();

  /**
   * The item is made active before the sidebar opens, so that the panel can start with it and not
   * with the one shown before.
   */
  showInfo(item: StorageItem): void {
    this.storage.setActiveFile(item);
    this.sidebar.open(ActiveSidebarTypeEnum.CloudInfo, true);
  }

  openFilePreview(file: CloudFile, chat?: Chat | null): Promise<void> {
    return this.withKey(file, chat, (found) => this.viewer.openViewerForFileStorage(file, found));
  }

  /**
   * Resolves once the download has been handed over, not when it is finished, because the callback
   * discards what saveFile returns.
   */
  downloadFile(file: CloudFile, chat?: Chat | null): Promise<void> {
    return this.withKey(file, chat, (found) => void this.downloads.saveFile(file, found));
  }

  /**
   * Does not go through withKey: the files are passed on with the chat as given, and no key is
   * looked up for each of them. The caller gets no promise, so a failure is caught and logged
   * here.
   */
  downloadFiles(files: CloudFile[], chat?: Chat | null): void {
    this.downloads
      .saveMultipleFiles(files, chat)
      .catch((error: unknown) =>
        console.error('[ERROR] Error occured while downloading zipped files.', error),
      );
  }

  async createFolder(): Promise<void> {
    // Space and parent are read when the dialog opens, so the folder belongs where the user was at
    // that moment.
    const folder = await this.dialogs.open(
      () => import('../dialogs/create-folder-modal.component').then((m) => m.CreateFolderModalComponent),
      { space: this.storage.space, parentId: this.storage.getFolderId() },
    );
    // Closing the dialog without creating a folder gives no result, and then the view stays as it
    // is.
    if (!folder) return;
    // Has to come before the report, because the list judges a change by the tab that is open at
    // that moment, and on the chat tab it passes over folders.
    this.storage.showOwnFiles();
    this.storage.reportChange(folder, FileChangeAction.Created);
  }

  async rename(selectedItem: StorageItem): Promise<void> {
    const name = await this.dialogs.open(
      () =>
        import('../dialogs/cloud-item-rename-modal.component').then((m) => m.CloudItemRenameModalComponent),
      { selectedItem },
    );
    // A rename is reported as Moved. The list finds the row of the same item, compares the two
    // names and changes the row if they differ.
    if (name) this.storage.reportChange(changedItem(selectedItem, name), FileChangeAction.Moved);
  }

  move(selectedItems: readonly StorageItem[]): void {
    void this.dialogs.open(
      () => import('../dialogs/cloud-item-move-modal.component').then((m) => m.CloudItemMoveModalComponent),
      { selectedItems },
    );
  }

  /**
   * Folders in the selection are dropped, so a mixed selection shares its files alone.
   */
  share(items: readonly StorageItem[]): void {
    void this.dialogs.open(
      () => import('../dialogs/file-share.component').then((m) => m.FileShareComponent),
      {
        filesToShare: items.filter(isFile),
      },
    );
  }

  /**
   * Serves files and folders alike. Without permission the notice names the right kind through its
   * key, which ends in 'file.message' or 'folder.message', and the dialog stays closed.
   */
  generateLink(file: StorageItem): void {
    if (!generateLinkPermission(file, this.company()))
      return void this.messages.showNotice(
        DialogMessageKind.warning,
        'dashboard.cloud.shareLink.title',
        `dashboard.cloud.shareLink.modal.noPermission.${isFile(file) ? 'file' : 'folder'}.message`,
      );
    void this.dialogs.open(
      () =>
        import('../dialogs/manage-share-link-modal.component').then((m) => m.ManageShareLinkModalComponent),
      { file },
    );
  }

  async delete(selectedItems: readonly StorageItem[]): Promise<void> {
    // The second element is taken only to learn whether there is more than one item.
    const [item, another] = selectedItems;
    // Fetched before the dialog opens, so the question can show it from the start. For several
    // items or for a folder the note stays empty.
    const note = !another && isFile(item) ? await this.sentFiles.noteOn(item) : '';
    const isConfirmed = await this.dialogs.open(
      () =>
        import('../dialogs/cloud-item-delete-modal.component').then((m) => m.CloudItemDeleteModalComponent),
      { selectedItems, note },
    );
    // The same array that the dialog showed is deleted, even if the selection has changed in the
    // meantime.
    if (isConfirmed) await this.storage.deleteItems(selectedItems);
  }

  /** Goes on with the chat whose key opens the file, or tells the user why it cannot be opened. */
  private async withKey(file: CloudFile, chat: Chat | null | undefined, use: (chat?: Chat | null) => void) {
    const title = 'dashboard.cloud.unencryptedFile.downloadModal.title';
    // Checked before everything else, so that neither a given chat nor the lookup below is tried
    // for such a file.
    if (file.mxcUri && !file.decryptedKey)
      return void this.messages.showNotice(
        DialogMessageKind.warning,
        title,
        'dashboard.cloud.unencryptedFile.opensFromMessage',
      );
    // No lookup is needed if the file is not encrypted, if the caller already knows the chat, or
    // if the file brings keys of its own. The chat may then be null. An encrypted file without
    // keys, opened without a chat, goes on below.
    if (!file.encrypted || chat || file.keys.length) return use(chat);

    // Gives an error, null, or a chat with or without an access key. Only a chat with an access
    // key leads to the file; null and a chat without one share the message below.
    const found = await this.getChatAndKey(file);
    // A file must not be offered for deletion only because the server could not be asked.
    if (found instanceof ApiError) return this.messages.showToastError(GlobalErrorKey.GeneralRequestError);
    if (found?.accessKey) return use(found);
    const message = 'dashboard.cloud.unencryptedFile.downloadModal.description';
    // Managers may delete it as well, but may only lack its key.
    if (!file.permission.write)
      return void this.messages.showNotice(DialogMessageKind.warning, title, message);
    const isUnwanted = await this.dialogs.confirm({
      title,
      message,
      confirm: 'dashboard.cloud.unencryptedFile.downloadModal.delete',
      cancel: 'dashboard.cloud.unencryptedFile.downloadModal.cancel',
      danger: true,
    });
    // Others may still have the key, and the usual question says who has the file.
    if (isUnwanted) await this.delete([file]);
  }

  /**
   * Personal files and files without a typeId belong to no chat that could be asked, so they give
   * null without a request.
   */
  private async getChatAndKey({ folderType, typeId }: CloudFile): Promise<Chat | null | ApiError> {
    if (folderType === FolderType.Personal || !typeId) return null;
    // Whatever is neither personal nor a channel is looked up as a conversation.
    const type = folderType === FolderType.Channel ? ChatTypeEnum.Channel : ChatTypeEnum.Conversation;
    const chat = await this.chats.forceFindChat(typeId, type);
    // An error, a missing chat and a chat without a key are returned as they are, since there is
    // nothing to derive an access key from. The caller tells them apart.
    return chat instanceof ApiError || !chat?.key ? chat : withAccessKey(chat, this.encryption);
  }
}
