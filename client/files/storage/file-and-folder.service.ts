import { inject, Injectable } from '@angular/core';
import { CloudFileService } from '@api/files/cloud-file.service';
import { CloudFolderService, type StorageSpace } from '@api/files/cloud-folder.service';
import {
  DialogMessageKind,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import { type ComponentLog, LOG } from '@core/logging/log';
import type { Breadcrumb, CloudFolder } from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { ActiveSidebarTypeEnum } from '@core/store/active-sidebar';
import { RightSidebarService } from '@kit/layout/right-sidebar.service';
import { GONE, orGone } from '@kit/modal/shared-edits';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { ReducerManager, Store } from '@ngrx/store';
import {
  BehaviorSubject,
  firstValueFrom,
  forkJoin,
  map,
  merge,
  type Observable,
  of,
  Subject,
  type Subscription,
} from 'rxjs';
import {
  fileReducers,
  selectActiveFile,
  selectCurrentFolder,
  selectCurrentFolderId,
  selectSelectedFiles,
  setCurrentFolder,
  setCurrentFolderId,
  setFile,
  setSelectedFiles,
} from './file-slices';
import { changedItem, isFile, isFolder, isSameItem, parentIdOf, type StorageItem } from './storage-items';

export enum CloudTabsEnum {
  Personal = 'personal_files',
  Chat = 'chat_files',
}

export interface ItemChange {
  /** The item as it is after the change. A new name counts as a move. */
  item: StorageItem;
  action: FileChangeAction;
}

type TrailEntry = Pick<Breadcrumb, 'id' | 'name'>;

const FILES_PER_DELETION = 100;

/** The slices join the store with this service, since the storage also opens in panels that have no route. */
function injectStoreWithFileSlices(): Store {
  inject(ReducerManager).addReducers(fileReducers);
  return inject(Store);
}

/** What the screens of the file storage share: the open storage and folder, the selection, and changes to items. */
@Injectable({ providedIn: 'root' })
export class FileAndFolderService {
  private readonly store = injectStoreWithFileSlices();
  private readonly files = inject(CloudFileService);
  private readonly folders = inject(CloudFolderService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly sidebar = inject(RightSidebarService);
  private readonly pushed = inject(ObjectChangeSocketService);

  folderType = FolderType.Personal;
  /** The id of the user, channel or conversation whose storage is open. */
  folderTypeId = 0;
  readonly folderId$ = this.store.select(selectCurrentFolderId);
  readonly currentFolder$ = this.store.select(selectCurrentFolder);
  /** The item that the details panel shows. */
  readonly activeFile$ = this.store.select(selectActiveFile);
  readonly selectedItems$ = this.store.select(selectSelectedFiles);
  /** The folders below the root, down to the open one. */
  readonly parentFolders$ = new BehaviorSubject<readonly TrailEntry[]>([]);
  readonly activeTab$ = new BehaviorSubject(CloudTabsEnum.Personal);
  readonly searchTermChanged = new BehaviorSubject('');
  /** Whether the latest listing allows writing. */
  readonly writeInFolderPermission$ = new BehaviorSubject(false);
  readonly isLoading$ = new BehaviorSubject(false);
  /** The items whose deletion the server has just confirmed. */
  readonly $deleted = new Subject<StorageItem[]>();
  private readonly ownChanges$ = new Subject<ItemChange>();
  /** Changes made here and elsewhere. One made here may come twice: with its answer and with its push event. */
  readonly itemChanged$: Observable<ItemChange> = merge(
    this.ownChanges$,
    this.pushed.fileChanged$.pipe(map(({ file, action }) => ({ item: file, action }))),
    this.pushed.folderChanged$.pipe(map(({ folder, action }) => ({ item: folder, action }))),
  );

  readonly getFolderId = this.store.selectSignal(selectCurrentFolderId);
  private readonly activeFile = this.store.selectSignal(selectActiveFile);
  private readonly selectedItems = this.store.selectSignal(selectSelectedFiles);
  private folderRequest?: Subscription;
  /** One for all folders that were deleted together: the way out may lead through several. */
  private deletionNotice?: Promise<void>;

  constructor() {
    this.itemChanged$.subscribe((change) => {
      this.updateActiveFile(change);
      this.updateTrail(change);
    });
  }

  get space(): StorageSpace {
    return { type: this.folderType, typeId: this.folderTypeId };
  }

  /** Every storage opens at its root. */
  openStorage(type: FolderType, typeId: number): void {
    this.folderType = type;
    this.folderTypeId = typeId;
    this.writeInFolderPermission$.next(type === FolderType.Personal);
    this.activeTab$.next(CloudTabsEnum.Personal);
    this.changeFolder(0);
  }

  setActiveTab(tab: CloudTabsEnum): void {
    if (tab === this.activeTab$.value) return;
    this.setActiveFile(null);
    this.activeTab$.next(tab);
    // At the root a search goes on in the other tab.
    if (this.getFolderId()) this.changeFolder(0);
  }

  /** What is added while the list of chat files is open goes to the user's own files, and should be seen there. */
  showOwnFiles(): void {
    this.setActiveTab(CloudTabsEnum.Personal);
  }

  /** With the folder at hand, the trail shows it at once. */
  changeFolder(folderId: number, folder?: CloudFolder): void {
    this.cancelSearch();
    this.store.dispatch(setCurrentFolderId(folderId));
    this.loadFolder(folderId, folder);
  }

  openParentFolder(): void {
    this.changeFolder(this.parentFolders$.value.at(-2)?.id ?? 0);
  }

  /** After a lost line: no event tells what others did to the open folder meanwhile. */
  reloadFolder(): void {
    this.loadFolder(this.getFolderId());
  }

  cancelSearch(): void {
    if (this.searchTermChanged.value) this.searchTermChanged.next('');
  }

  setActiveFile(item: StorageItem | null): void {
    this.store.dispatch(setFile(item));
    if (!item && this.sidebar.activeSidebarType() === ActiveSidebarTypeEnum.CloudInfo)
      this.sidebar.setActiveSidebarType(null);
  }

  setSelectedItems(items: readonly StorageItem[]): void {
    if (items.length > 1 && items.length > this.selectedItems().length) this.setActiveFile(null);
    this.store.dispatch(setSelectedFiles(items));
  }

  /** For a change that the server has confirmed, so that the screens need not wait for its push event. */
  reportChange(item: StorageItem, action: FileChangeAction): void {
    this.ownChanges$.next({ item, action });
  }

  /** Deletes exactly these items. Whatever the server refuses stays in the list, and the user is told. */
  async deleteItems(items: readonly StorageItem[]): Promise<void> {
    this.isLoading$.next(true);
    const failures: ApiError[] = [];
    const results = await Promise.all([
      this.deleteFiles(items.filter(isFile), failures),
      ...items
        .filter(isFolder)
        .map((folder) => this.confirmedOf([folder], this.folders.delete(folder.id), failures)),
    ]);
    const deleted = results.flat();
    for (const item of deleted) this.reportChange(item, FileChangeAction.Deleted);
    if (deleted.length) this.$deleted.next(deleted);
    this.isLoading$.next(false);
    if (!failures.length) return;
    const isUnknown = failures.some(({ isUnanswered }) => isUnanswered);
    const isRefused = failures.every(({ shortMessage }) => shortMessage === ServerErrorCode.NoPermission);
    const { NoAnswer, DeleteFilesRefused, DeleteFilesFailed } = GlobalErrorKey;
    this.messages.showError(isUnknown ? NoAnswer : isRefused ? DeleteFilesRefused : DeleteFilesFailed);
  }

  @LOG('FileAndFolderService')
  async getLog(): Promise<ComponentLog> {
    return {
      isLoading$: this.isLoading$.value,
      selectedItems$: this.selectedItems().length,
      folderType: this.folderType,
      folderTypeId: this.folderTypeId,
      selectedObj: !!this.activeFile(),
    };
  }

  private async deleteFiles(files: StorageItem[], failures: ApiError[]): Promise<StorageItem[]> {
    const deleted: StorageItem[] = [];
    for (let start = 0; start < files.length; start += FILES_PER_DELETION) {
      const batch = files.slice(start, start + FILES_PER_DELETION);
      deleted.push(
        ...(await this.confirmedOf(batch, this.files.delete(batch.map(({ id }) => id)), failures)),
      );
    }
    return deleted;
  }

  private async confirmedOf(
    items: StorageItem[],
    deletion$: Observable<true | ApiError>,
    failures: ApiError[],
  ): Promise<StorageItem[]> {
    const answer = await firstValueFrom(deletion$);
    if (answer === true) return items;
    console.error('[ERROR] FileAndFolderService.deleteItems failed to delete files', answer);
    failures.push(answer);
    return [];
  }

  private loadFolder(id: number, known?: CloudFolder): void {
    this.folderRequest?.unsubscribe();
    const trail = this.parentFolders$.value;
    const upTo = trail.findIndex((entry) => entry.id === id) + 1;
    this.parentFolders$.next(known && !upTo ? [...trail, known] : trail.slice(0, upTo));
    this.store.dispatch(setCurrentFolder(known ?? null));
    if (!id) return;
    this.folderRequest = forkJoin([
      known ? of(known) : this.folders.info(id),
      this.folders.breadcrumbs(id, this.space),
    ]).subscribe(([answer, breadcrumbs]) => {
      const folder = orGone(answer);
      if (folder instanceof ApiError && folder.shortMessage === GONE) return this.leaveDeleted(id);
      if (!(folder instanceof ApiError)) this.store.dispatch(setCurrentFolder(folder));
      if (breadcrumbs instanceof ApiError)
        console.error('[ERROR] FileAndFolderService.loadFolder failed to load breadcrumb', breadcrumbs);
      else this.parentFolders$.next(breadcrumbs);
    });
  }

  private updateActiveFile({ item, action }: ItemChange): void {
    const active = this.activeFile();
    if (!active || !isSameItem(active, item)) return;
    const isDeleted = action === FileChangeAction.Deleted;
    this.setActiveFile(isDeleted ? null : changedItem(active, item.name, parentIdOf(item)));
  }

  private updateTrail({ item, action }: ItemChange): void {
    if (!isFolder(item) || !this.parentFolders$.value.some(({ id }) => id === item.id)) return;
    if (action === FileChangeAction.Deleted) this.leaveDeleted(item.id);
    else this.reloadFolder();
  }

  private leaveDeleted(folderId: number): void {
    const trail = this.parentFolders$.value;
    this.changeFolder(trail[trail.findIndex(({ id }) => id === folderId) - 1]?.id ?? 0);
    this.deletionNotice ??= this.messages
      .showNotice(
        DialogMessageKind.warning,
        'dashboard.cloud.selectedDirectoryDeleted.title',
        'dashboard.cloud.selectedDirectoryDeleted.description',
      )
      .finally(() => (this.deletionNotice = undefined));
  }
}
