/*
 * Runs the dialog that ties a storage folder to a local one through the desktop shell. The user
 * picks a path, then checkAndBind has the shell examine it, compares its size with the free quota,
 * and either moves an existing binding or binds the given or a newly made folder. Failures travel
 * as SyncError values, which keep the dialog open with a message, while success emits true. The
 * dialog may be closed during any of the waits, so its lifetime is checked before steps that have
 * lasting effects.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  inject,
  input,
  output,
  signal,
} from '@angular/core';
import { CloudFolderService } from '@api/files/cloud-folder.service';
import type { SyncFolderCheck } from '@base/folder-sync';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { selectActiveCompany } from '@core/store/companies';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { Store } from '@ngrx/store';
import { firstValueFrom } from 'rxjs';
import { FileAndFolderService } from '../storage/file-and-folder.service';

/**
 * Relations reported by the shell are shown under their own names, so a new one there also needs a
 * message in the template.
 */
type SyncError =
  NonNullable<SyncFolderCheck['relation']> | 'notWritable' | 'folderTooLarge' | 'unexpectedError';

/** Binds a folder of the storage to a folder on this computer. It works in the desktop shell only. */
@Component({
  selector: 'app-cloud-folder-sync',
  imports: [DIALOG_PARTS],
  templateUrl: './cloud-folder-sync.component.html',
  styleUrls: ['./cloud-folder-sync.component.css', '../dialogs/shown-address.css'],
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CloudFolderSyncComponent {
  /** Without it, a folder named after the local one is made at the top level. */
  readonly referenceItem = input<CloudFolder>();
  /** With `cloudId`: the binding that is to be moved to another local folder. */
  readonly oldPath = input<string>();
  readonly cloudId = input<number | null>(null);
  readonly type = input(FolderType.Personal);
  readonly typeId = input<number | null>(null);
  /** True once the shell has confirmed the binding. */
  readonly closed = output<boolean>();
  /**
   * Asserted to exist, so this component may only be opened where there is a shell.
   * FolderSyncActions.mayActivate is false without one.
   */
  private readonly bridge = inject(ShellBridgeService).shellBridge!;
  private readonly folders = inject(CloudFolderService);
  private readonly storage = inject(FileAndFolderService);
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly lifetime = inject(DestroyRef);

  protected readonly types = FolderType;
  protected readonly selectedSyncFolder = signal('');
  protected readonly errorMsg = signal<SyncError | null>(null);
  protected readonly isLoading = signal(false);
  private readonly space = computed(() => ({ type: this.type(), typeId: this.typeId() }));
  private isChoosing = false;
  /** Made for a binding that then failed: the next attempt must not make a second one. */
  private created?: { dirName: string; folder: CloudFolder };

  constructor() {
    // Runs again whenever the company changes, so the dialog also closes if the tool is lost while
    // it is open. No company counts as not having it.
    effect(() => {
      if (!this.company()?.hasMarketplaceTool(MarketplaceToolsEnum.FileSync)) this.closed.emit(false);
    });
  }

  protected async selectSyncFolder(): Promise<void> {
    // Ignores further clicks while the system's folder dialog is open.
    if (this.isChoosing) return;
    this.isChoosing = true;
    try {
      this.selectedSyncFolder.set(await this.bridge.openSysDialog(this.selectedSyncFolder()));
    } catch (error) {
      this.errorMsg.set(unexpected(error));
    }
    this.isChoosing = false;
  }

  protected async createSyncFolder(): Promise<void> {
    this.isLoading.set(true);
    // A rejected shell or server call becomes an error value here, so the loading state is reset
    // on that path too.
    const error = await this.checkAndBind(this.selectedSyncFolder()).catch(unexpected);
    // Must come before the emit: checkAndBind returns null for an abandoned attempt as well as for
    // success, and emitting from a destroyed component throws.
    if (this.lifetime.destroyed) return;
    this.isLoading.set(false);
    if (error) this.errorMsg.set(error);
    else this.closed.emit(true);
  }

  private async checkAndBind(path: string): Promise<SyncError | null> {
    const check = await this.bridge.checkSyncFolderRelationAndSize(path, this.cloudId());
    // The order decides which message wins: a relation to another synced folder comes before a
    // missing write permission, and anything else is reported as unexpected.
    if (check.relation) return check.relation;
    if (check.errorMsg === 'notWritable') return check.errorMsg;
    if (check.errorMsg || check.error) return unexpected(check.error);
    const quota = await firstValueFrom(this.folders.quota(this.space()));
    if (quota instanceof ApiError) return unexpected(quota);
    // A folder that was synced before is there already.
    const stored = ((this.referenceItem()?.kilobytes ?? -1) + 1) * (1024 / 1000);
    // Without a reference folder the stored part is (-1 + 1) * 1.024 = 0, so the whole local size
    // counts. For a folder of 999 kilobytes it is 1000 * 1.024 = 1024, so a local size of 3024
    // leaves 2000 missing.
    const missing = (check.size ?? 0) - stored;
    // The free space must exceed what is missing: 2000 free for 2000 missing is refused. If the
    // storage already holds more than the local folder, the quota does not matter.
    if (missing >= 0 && quota.freeSize <= missing) return 'folderTooLarge';
    // Measuring a large folder takes a while, and whoever closed the dialog meanwhile wants nothing uploaded.
    if (this.lifetime.destroyed) return null;

    const oldPath = this.oldPath();
    if (oldPath) {
      // Moving keeps the storage folder as it is, so it ends here without creating or reporting
      // one. The id is asserted, so oldPath must come with cloudId.
      await this.bridge.moveLocalSyncPath(oldPath, path, this.cloudId()!, this.type(), this.typeId());
      return null;
    }
    const folder = this.referenceItem() ?? (await this.createFolder(check.dirName));
    if (folder instanceof ApiError) return unexpected(folder);
    return this.lifetime.destroyed ? null : this.setSyncFolder(folder, path);
  }

  private async createFolder(dirName: string): Promise<CloudFolder | ApiError> {
    // Reused only for the same local name. Choosing a differently named folder after a failure
    // makes a new one.
    if (this.created?.dirName === dirName) return this.created.folder;
    const top = await firstValueFrom(this.folders.get(0, { ...this.space(), foldersOnly: true }));
    if (top instanceof ApiError) return top;
    const taken = new Set(top.folder.map(({ name }) => name));
    let name = dirName;
    // With "plans" and "plans 2" taken, the counter stops at 3 and the folder is called "plans 3".
    for (let counter = 2; taken.has(name); counter++) name = `${dirName} ${counter}`;
    const folder = await firstValueFrom(this.folders.create(name, 0, this.space()));
    if (folder instanceof ApiError) return folder;
    this.created = { dirName, folder };
    this.storage.reportChange(folder, FileChangeAction.Created);
    return folder;
  }

  private async setSyncFolder(folder: CloudFolder, path: string): Promise<SyncError | null> {
    const syncPaths = await this.bridge.setSyncFolder({ folderId: folder.id, path, ...this.space() });
    // The shell answers with the registered paths, so an empty or absent list means that nothing
    // was bound, even though the call did not fail.
    if (!syncPaths?.length) return unexpected('no registration');
    this.storage.reportChange(folder, FileChangeAction.Moved);
    return null;
  }
}

/**
 * Logs the cause and returns the code to show, which lets it serve both as a return value and as a
 * catch handler.
 */
function unexpected(cause: unknown): SyncError {
  console.error('[ERROR] CloudFolderSyncComponent the folder could not be bound', cause);
  return 'unexpectedError';
}
