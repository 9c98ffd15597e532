/*
 * Decides where folder sync is offered, and starts or ends it for the screen that provides it.
 * Starting is left to a lazily loaded dialog, after which the storage view moves to where a new
 * folder appears. Ending goes to the server first and then to the shell. Without a desktop shell,
 * activation is not offered and the stream of synced uploads is empty.
 */
import { computed, inject, Injectable } from '@angular/core';
import { CloudFolderService } from '@api/files/cloud-folder.service';
import { Brands } from '@base/brands';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { Chat } from '@core/models/chats/chat';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { injectDialogs } from '@kit/modal/dialogs';
import { Store } from '@ngrx/store';
import { EMPTY, firstValueFrom, Observable } from 'rxjs';
import { FileAndFolderService } from '../storage/file-and-folder.service';
import { encryptsFiles } from '../storage/storage-items';

/** Starts and ends the sync of a folder. Provided by the screen, with which its dialog closes. */
@Injectable()
export class FolderSyncActions {
  private readonly storage = inject(FileAndFolderService);
  private readonly folders = inject(CloudFolderService);
  private readonly session = inject(TolvarinService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly bridge = inject(ShellBridgeService).shellBridge;
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly dialogs = injectDialogs();

  private readonly fileSyncFeatureActive = computed(
    () => !!this.company()?.hasMarketplaceTool(MarketplaceToolsEnum.FileSync),
  );
  /** The sync has uploaded a file into the open folder. */
  readonly uploadedHere$: Observable<void> = this.bridge
    ? new Observable((observer) =>
        this.bridge!.onUpdateSyncProgress((_path, upload) => {
          // The open folder is read at each event, so the stream follows navigation without a new
          // subscription. Progress of unfinished uploads is ignored.
          if (upload?.done && upload.folderId === this.storage.getFolderId()) observer.next();
        }),
      )
    : EMPTY;

  /** `chat` is the one whose storage is open. The sync sends files as they are, so not where they must be encrypted. */
  mayActivate(chat: Chat | null): boolean {
    // Stricter than mayRemove, so a sync can still be ended in a storage whose files must now be
    // encrypted.
    return !!this.bridge && this.mayRemove(chat) && !encryptsFiles(chat, this.company());
  }

  mayRemove(chat: Chat | null): boolean {
    // One's own storage qualifies under any brand, a chat's storage under one brand only.
    return this.fileSyncFeatureActive() && (!chat || this.session.appType === Brands.Lumbrae);
  }

  /** Without a folder, one is made at the top level. */
  async activateSync(referenceItem?: CloudFolder): Promise<void> {
    const isBound = await this.dialogs.open(
      () => import('./cloud-folder-sync.component').then((m) => m.CloudFolderSyncComponent),
      { referenceItem, type: this.storage.folderType, typeId: this.storage.folderTypeId },
    );
    // A dismissed dialog changes nothing, and with a given folder the user stays where they are.
    // Only a newly made folder calls for going to the top level.
    if (!isBound || referenceItem) return;
    this.storage.showOwnFiles();
    this.storage.changeFolder(0);
  }

  async removeSync(folder: CloudFolder): Promise<void> {
    // A folder may be synced on several devices. Only the entry of this one is removed, and
    // without one there is nothing to do.
    const sync = folder.syncPaths.find(({ deviceId }) => deviceId === this.session.deviceId);
    if (!sync) return;
    const answer = await firstValueFrom(this.folders.deleteSync(sync.folderId, sync.id));
    // Returning here leaves the shell's binding in place, so it keeps matching what the server
    // still has.
    if (answer instanceof ApiError) return this.messages.showToastFailure(answer);
    this.bridge?.removeSyncFolder({ id: folder.id });
    this.storage.reportChange(folder, FileChangeAction.Moved);
  }
}
