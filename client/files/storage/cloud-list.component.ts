/*
 * Connects the storage service with the table. Once the inputs are set, it creates the table
 * manager and steers it by three subscriptions: term, folder and tab load a new listing, changes
 * to items, reconnects and synced uploads lead to a delayed refresh, and company or permissions
 * merely rebuild the rows. Clicks in the table come back through the handlers to open and act,
 * which pass them to the item or sync actions. Dropped files go to the upload service if the open
 * folder may be written to.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  inject,
  Injector,
  input,
  type OnInit,
  runInInjectionContext,
  signal,
} from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import { GlobalDialogMessageService, GlobalErrorKey } from '@core/dialogs/global-dialog-message.service';
import type { Chat } from '@core/models/chats/chat';
import type { CloudFile } from '@core/models/files/cloud-file';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { DropHintComponent } from '@kit/file-input/drop-hint.component';
import { FileDropDirective } from '@kit/file-input/file-drop.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { LoaderComponent } from '@kit/spinner/loader.component';
import { FilePreviews } from '@kit/table/file-previews';
import { TableCellDirective } from '@kit/table/table-cell.directive';
import type { SortingConfig, TableRow } from '@kit/table/table-model';
import { TableComponent } from '@kit/table/table.component';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { asapScheduler, auditTime, combineLatest, distinctUntilChanged, filter, merge, tap } from 'rxjs';
import { FilePreviewsService } from '../previews/file-previews.service';
import { FolderSyncActions } from '../sync/folder-sync-actions';
import { CloudItemActions } from './cloud-item-actions';
import { CloudListButton, CloudListTableManager } from './cloud-list-table-manager';
import { CloudTabsEnum, FileAndFolderService } from './file-and-folder.service';
import { isFile, isSameItem, type StorageItem } from './storage-items';
import { StorageUploads } from './storage-uploads';

/** A hundred uploads that end one after the other must not cause a hundred listings. */
const REFRESH_DELAY_MS = 150;

/**
 * Adapts the preview service to what the table asks for. It has to run as a provider factory,
 * because inject needs an injection context.
 */
function tablePreviews(): FilePreviews {
  const previews = inject(FilePreviewsService);
  return { decryptPreview: (file) => previews.preview(file) };
}

/** The folders and files of the open folder. Files dropped onto it are uploaded there. */
@Component({
  selector: 'app-cloud-list',
  imports: [
    DropHintComponent,
    FileDropDirective,
    IconComponent,
    LoaderComponent,
    TableCellDirective,
    TableComponent,
    TooltipDirective,
    TranslatePipe,
  ],
  templateUrl: './cloud-list.component.html',
  styleUrl: './cloud-list.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [{ provide: FilePreviews, useFactory: tablePreviews }],
})
export class CloudListComponent implements OnInit {
  readonly chat = input<Chat | null>(null);
  /** Shows size and time below each name, in place of columns. Read once. */
  readonly isSimplified = input(false);
  protected readonly storage = inject(FileAndFolderService);
  private readonly actions = inject(CloudItemActions);
  private readonly sync = inject(FolderSyncActions);
  private readonly uploads = inject(StorageUploads);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly session = inject(TolvarinService);
  private readonly store = inject(Store);
  private readonly socket = inject(SocketConnectionService);
  private readonly injector = inject(Injector);
  private readonly lifetime = inject(DestroyRef);

  /**
   * Assigned in ngOnInit and not in the constructor, where the isSimplified input would still have
   * its default value.
   */
  protected tableManager!: CloudListTableManager;
  protected readonly dropzoneOver = signal(false);
  protected readonly loading = toSignal(this.storage.isLoading$, { requireSync: true });
  private readonly activeTab = toSignal(this.storage.activeTab$, { requireSync: true });
  protected readonly searchTerm = toSignal(this.storage.searchTermChanged, { requireSync: true });
  protected readonly uploadAllowed = toSignal(this.storage.writeInFolderPermission$, { requireSync: true });
  private readonly selectedItems = toSignal(this.storage.selectedItems$, { requireSync: true });
  /**
   * The first case that fits wins: a search, then a chat or an opened folder, then the tab. A
   * search on the chat tab gives 'dashboard.cloud.cloudList.search.noChatFiles', for example.
   */
  protected readonly emptyText = computed(() => {
    const showsChatFiles = this.activeTab() === CloudTabsEnum.Chat;
    if (this.searchTerm())
      return `dashboard.cloud.cloudList.search.${showsChatFiles ? 'noChatFiles' : 'noFiles'}`;
    if (this.chat() || this.storage.getFolderId()) return 'dashboard.cloud.cloudList.channel.noFiles';
    return `dashboard.cloud.cloudList.${showsChatFiles ? 'chats' : 'personal'}.noFiles`;
  });

  ngOnInit(): void {
    // ngOnInit runs outside an injection context, yet the fields of the manager call inject, so
    // the context is supplied by hand.
    const manager = runInInjectionContext(
      this.injector,
      () =>
        new CloudListTableManager(this.isSimplified(), {
          open: (item) => this.open(item),
          act: (button, item) => this.act(button, item),
          // The chat is read at each call, so the answer follows the input although the manager is
          // created just once.
          mayActivateSync: () => this.sync.mayActivate(this.chat()),
          mayRemoveSync: () => this.sync.mayRemove(this.chat()),
        }),
    );
    this.tableManager = manager;
    // The first search is only scheduled below. Until it starts, the table should show that it is
    // loading and not that it is empty.
    manager.setIsLoading();
    // Ends a refresh that is still under way when the list goes away.
    this.lifetime.onDestroy(() => manager.destroy());

    const { folderId$, activeTab$, searchTermChanged, itemChanged$ } = this.storage;
    // Opening a folder also ends the search; both changes make one request.
    combineLatest([searchTermChanged.pipe(distinctUntilChanged()), folderId$, activeTab$])
      .pipe(auditTime(0, asapScheduler), takeUntilDestroyed(this.lifetime))
      .subscribe(([term]) => manager.search(term));
    // The filter does work of its own: applyChange alters the rows at once for each change, and
    // its result decides whether a refresh follows. A hundred changes within 150 ms are thus
    // applied one by one but lead to one refresh. auditTime does not wait for a pause, so a long
    // series of uploads still refreshes the list in between. After a reconnect the storage service
    // reloads its folder first, without the delay.
    merge(
      itemChanged$.pipe(filter((change) => manager.applyChange(change))),
      this.socket.reconnect$.pipe(tap(() => this.storage.reloadFolder())),
      this.sync.uploadedHere$,
    )
      .pipe(auditTime(REFRESH_DELAY_MS), takeUntilDestroyed(this.lifetime))
      .subscribe(() => manager.refresh());
    // They decide which actions the rows offer.
    merge(this.store.select(selectActiveCompany), this.store.select(selectPermissions))
      .pipe(auditTime(0, asapScheduler), takeUntilDestroyed(this.lifetime))
      .subscribe(() => manager.refreshRows());
  }

  /**
   * The permission is checked here because files can be dropped onto the list even where uploading
   * is not allowed. Such a drop ends in an error message and nothing is uploaded.
   */
  protected onDrop(files: File[]): void {
    if (!this.uploadAllowed())
      return this.messages.showError(GlobalErrorKey.CloudNoPermissionToUploadToFolder);
    this.storage.showOwnFiles();
    void this.uploads.uploadFiles(files, this.chat());
  }

  /**
   * The storage service holds the selection, so the head and the row menu work with the same
   * items.
   */
  protected selectedItemsChanged(rows: TableRow[]): void {
    this.storage.setSelectedItems(this.tableManager.getItems(rows) ?? []);
  }

  /**
   * Builds a new settings object that keeps the other settings. The next manager reads this entry
   * when it is created.
   */
  protected keepSorting(customSortingConfig: SortingConfig): void {
    this.session.clientUISettings = { ...this.session.clientUISettings, customSortingConfig };
  }

  /**
   * A folder is passed along with its id, so the storage service has the item at hand and not just
   * the id.
   */
  private open(item: StorageItem): void {
    if (isFile(item)) void this.actions.openFilePreview(item, this.chat());
    else this.storage.changeFolder(item.id, item);
  }

  /**
   * Decides between the clicked row and the selection. With A and B selected, Delete on A covers
   * both, while Delete on C covers C alone and leaves A and B untouched. Info, download, rename,
   * link and sync concern the clicked item in either case.
   */
  private act(button: CloudListButton, item: StorageItem): unknown {
    const selection = this.selectedItems();
    // Compared by identity, because a refresh replaces the item objects while the selection may
    // still hold the earlier ones.
    const isSelected = selection.some((one) => isSameItem(one, item));
    const items = isSelected ? selection : [item];
    switch (button) {
      case CloudListButton.FileInfo:
      case CloudListButton.FolderInfo:
        return this.actions.showInfo(item);
      case CloudListButton.DownloadFile:
        // The cast holds because the manager offers this button for files only.
        return this.actions.downloadFile(item as CloudFile, this.chat());
      case CloudListButton.Rename:
      case CloudListButton.RenameFolder:
        return this.actions.rename(item);
      case CloudListButton.ShareFile:
        // Unlike moving and deleting, sharing adds an unselected row to the selection: with A and
        // B selected, Share on C offers all three.
        return this.actions.share(isSelected ? selection : [...selection, item]);
      case CloudListButton.MoveFile:
        return this.actions.move(items);
      case CloudListButton.GenerateLink:
        return this.actions.generateLink(item);
      case CloudListButton.Delete:
        return this.actions.delete(items);
      case CloudListButton.ActivateSync:
        // Both sync buttons are offered for folders only, which is what the casts here and below
        // rely on.
        return this.sync.activateSync(item as CloudFolder);
      case CloudListButton.RemoveSync:
        return this.sync.removeSync(item as CloudFolder);
    }
  }
}
