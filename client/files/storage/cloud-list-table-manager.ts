/*
 * Feeds the storage table with pages of the open folder or, on the chat tab, of the files the user
 * has uploaded to chats. The base class holds the items and asks for pages, and this class fetches
 * them, turns them into rows and decides which buttons a row offers. A reported change first
 * alters the rows through applyChange, and refresh then replaces the listing in place. Both cancel
 * a refresh under way, so an older answer cannot undo newer rows. Tab, folder, space and write
 * permission are shared through the storage service.
 */
import { inject } from '@angular/core';
import { contains } from '@base/text/searching';
import { CloudFolderService, type FolderContent } from '@api/files/cloud-folder.service';
import { type Page, SMALLEST_PAGE } from '@api/page';
import { whenOk } from '@api/steps';
import { type CloudFolder, type FolderSorting, UploadedFilesScope } from '@core/models/files/cloud-folder';
import { FolderType } from '@core/models/files/cloud-item';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { selectPermissions } from '@core/store/permissions';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { LazyTableLoader } from '@kit/table/lazy-table-loader';
import {
  ColumnTypes,
  type SortingConfig,
  SortingOrder,
  type TableColumn,
  TableModel,
  TableNameColumnImageTypes,
  TableRow,
  TableSorting,
} from '@kit/table/table-model';
import { ConvertSizePipe } from '@kit/text/convert-size.pipe';
import { Store } from '@ngrx/store';
import dayjs from 'dayjs';
import { type Observable, of, type Subscription } from 'rxjs';
import { CloudTabsEnum, FileAndFolderService, type ItemChange } from './file-and-folder.service';
import {
  changedItem,
  formatTime,
  generateLinkPermission,
  isFile,
  isSameItem,
  itemKey,
  liesIn,
  maySend,
  orderBy,
  parentIdOf,
  type StorageItem,
} from './storage-items';

/**
 * The info and rename buttons exist once for files and once for folders only to carry different
 * labels; both of a pair lead to the same action.
 */
export enum CloudListButton {
  FileInfo = 'fileInfo',
  FolderInfo = 'folderInfo',
  DownloadFile = 'downloadFile',
  Rename = 'rename',
  RenameFolder = 'renamefolder',
  ShareFile = 'shareFile',
  MoveFile = 'moveFile',
  GenerateLink = 'generateLink',
  Delete = 'delete',
  ActivateSync = 'activateSync',
  RemoveSync = 'removeSync',
}

/**
 * What the manager leaves to its owner. The two sync questions are asked whenever the buttons of
 * an unsynced top folder or a synced folder are worked out, and the row keeps the answer until it
 * is built again.
 */
export interface CloudListHandlers {
  open(item: StorageItem): void;
  act(button: CloudListButton, item: StorageItem): void;
  mayActivateSync(): boolean;
  mayRemoveSync(): boolean;
}

/**
 * Size and created are finished texts, found by the column keys of the same names. The item itself
 * is kept for the callbacks.
 */
interface RowData {
  item: StorageItem;
  size: string;
  created: string;
}

/** In the order of the row's menu. */
const BUTTON_LABELS: [CloudListButton, string][] = [
  [CloudListButton.FileInfo, 'dashboard.cloud.cloudList.context.details.description'],
  [CloudListButton.FolderInfo, 'dashboard.cloud.cloudList.context.details.description.folder'],
  [CloudListButton.DownloadFile, 'dashboard.cloud.cloudList.context.save.description'],
  [CloudListButton.Rename, 'dashboard.cloud.cloudList.context.rename.description'],
  [CloudListButton.RenameFolder, 'dashboard.cloud.cloudList.context.rename.description.folder'],
  [CloudListButton.ShareFile, 'dashboard.cloud.cloudList.context.share.description'],
  [CloudListButton.MoveFile, 'dashboard.cloud.cloudList.context.move.title'],
  [CloudListButton.GenerateLink, 'dashboard.cloud.cloudList.context.generatelink.title'],
  [CloudListButton.Delete, 'dashboard.cloud.cloudList.context.delete.title'],
  [CloudListButton.ActivateSync, 'dashboard.cloud.cloudList.context.syncFolder.title'],
  [CloudListButton.RemoveSync, 'dashboard.cloud.cloudList.context.syncFolder.title.deactivate'],
];

/**
 * Also supplies the texts of the sorting menu, so its keys must match those of SORT_KEYS.
 */
const HEADERS = {
  name: 'dashboard.cloud.cloudList.listHeader.name',
  size: 'dashboard.cloud.cloudList.listHeader.size',
  type: 'dashboard.cloud.cloudList.listHeader.type',
  created: 'dashboard.cloud.cloudList.listHeader.uploaded',
};
/**
 * Maps each criterion of the table to its criteriaKey, which differs for two of them: type goes by
 * 'ext' and created by 'uploaded'.
 */
const SORT_KEYS = { name: 'name', size: 'size', type: 'ext', created: 'uploaded' };

/**
 * These widths add up to 50, and the name column takes the other 50. A change to one has to be
 * balanced by another.
 */
const COLUMNS: TableColumn[] = [
  {
    headerName: HEADERS.size,
    key: 'size',
    type: ColumnTypes.NormalString,
    width: 18,
    classes: ['align-end', 'sm-display-none'],
  },
  {
    headerName: HEADERS.type,
    key: 'file_type',
    type: ColumnTypes.Template,
    width: 12,
    classes: 'md-display-none',
  },
  { headerName: HEADERS.created, key: 'created', type: ColumnTypes.NormalString, width: 20 },
];

/** A longer list starts over when it changes, rather than being fetched again as a whole. */
const MAX_REFRESHED_FILES = 500;

/**
 * The pipe is used as a plain object outside templates, so one instance serves all rows.
 */
const sizes = new ConvertSizePipe();

/** Loads the open folder, or the user's files in chats, into the table. Created in an injection context. */
export class CloudListTableManager extends LazyTableLoader<StorageItem> {
  private readonly storage = inject(FileAndFolderService);
  private readonly folders = inject(CloudFolderService);
  private readonly session = inject(TolvarinService);
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly permissions = inject(Store).selectSignal(selectPermissions);

  override readonly model: TableModel<RowData>;
  /**
   * The refresh under way, if there is one. Whatever makes its answer outdated has to unsubscribe
   * it.
   */
  private refreshing?: Subscription;

  constructor(
    private readonly isCompact: boolean,
    private readonly handlers: CloudListHandlers,
  ) {
    super();
    // The kept sorting must be set before the model is built, because the sorting menu selects its
    // entry from sortingConfig.
    this.setSortingConfig(this.session.clientUISettings.customSortingConfig as SortingConfig);
    this.model = new TableModel<RowData>({
      lazyLoader: this,
      showTitel: true,
      columns: isCompact ? [] : COLUMNS,
      narrowColumns: [],
      predefinedColumns: {
        nameColumn: { header: HEADERS.name, width: 50, defaultImg: IconBaseEnum.Hash },
      },
      buttons: BUTTON_LABELS.map(([id, displayString]) => ({
        id,
        displayString,
        danger: id === CloudListButton.Delete,
        // Takes the item from the row at the time of the click, so after a rename the rebuilt row
        // passes on the new name.
        callbackFn: (row) => handlers.act(id, row.data.item),
      })),
      sorting: new TableSorting({
        header: 'dashboard.companySettings.channels.table.sorting.header',
        list: Object.entries(SORT_KEYS).map(([criteria, criteriaKey]) => ({
          criteria,
          criteriaKey,
          text: HEADERS[criteria as keyof typeof HEADERS],
        })),
      }).select(this.sortingConfig),
      onRowClick: (row) => handlers.open(row.data.item),
    });
  }

  private get showsChatFiles(): boolean {
    return this.storage.activeTab$.value === CloudTabsEnum.Chat;
  }

  /** Every page repeats the folders, so offsets count files only. */
  private get fileCount(): number {
    return this.items.filter(isFile).length;
  }

  /**
   * Must be the same key that the rows get as their id below, or items and rows could not be
   * matched.
   */
  override rowIdOf(item: StorageItem): string {
    return itemKey(item);
  }

  override initialize(): void {
    // A late answer would otherwise put the items of the former folder into the new listing.
    this.refreshing?.unsubscribe();
    this.model.currentFolder.set({ id: this.storage.getFolderId() });
    super.initialize();
  }

  override destroy(): void {
    this.refreshing?.unsubscribe();
    super.destroy();
  }

  /** Fetches the list again while its rows, the selection and the scroll position stay. */
  refresh(): void {
    // Starts over while a page is still loading, after a failure, or with more than 500 files: 500
    // are still refreshed in place, 501 are not.
    if (this.model.isLoadingData() || this.hasFailed() || this.fileCount > MAX_REFRESHED_FILES)
      return this.initialize();
    // One page more than is listed, so that added files have room. With 120 files listed and a
    // LISTING_LIMIT of 50, say, 170 are requested.
    const limit = this.fileCount + this.LISTING_LIMIT;
    this.refreshing?.unsubscribe();
    // Starts at offset 0, which also brings the folders along.
    this.refreshing = this.fetchAll(0, limit).subscribe((items) => {
      if (items instanceof ApiError)
        return console.error('[ERROR] CloudListTableManager.refresh failed', items);
      // The list may have counted as complete, and would not ask for the rest.
      if (!this.expectsMore && items.filter(isFile).length === limit) return this.initialize();
      // A file that moved between two partial requests may arrive twice; the map keeps it once, in
      // its first place and with its latest data.
      const latest = new Map(items.map((item) => [itemKey(item), item]));
      // Vanished items go first. What is left is then contained in the new listing, so a larger
      // map can only mean that something was added.
      this.removeItems(this.items.filter((item) => !latest.has(itemKey(item))));
      // What somebody has just added was not chosen by the user.
      if (latest.size > this.items.length) this.model.allItemsSelected = false;
      // Takes the order of the answer, which also puts renamed items in their sorted place.
      this.items = [...latest.values()];
      this.refreshRows();
    });
  }

  /** Shows what can be shown of a change at once. True if the list should be refreshed for the rest. */
  applyChange({ item, action }: ItemChange): boolean {
    // On the chat tab only the user's own files outside the personal storage count. Otherwise the
    // item has to lie in the space that is shown.
    const isInView = this.showsChatFiles
      ? isFile(item) && item.folderType !== FolderType.Personal && item.ownerId === this.session.userInfo?.id
      : liesIn(item, this.storage.space);
    // Compared by identity and not by object, since a reported item is usually a different object
    // from the listed one.
    const listed = this.items.find((one) => isSameItem(one, item));
    // The item may be new, or lie beyond the pages loaded so far. Only the server can tell, so
    // anything that belongs to this view asks for a refresh.
    if (!listed) return isInView;
    // A search also lists what lies in folders below.
    const hasLeft =
      !this.showsChatFiles && !this.searchTerm && parentIdOf(item) !== this.storage.getFolderId();
    // An answer that is on its way may still list the item as it was.
    this.refreshing?.unsubscribe();
    // On the chat tab and during a search a moved item keeps its row, because the open folder does
    // not decide there what is listed.
    if (action === FileChangeAction.Deleted || hasLeft) this.removeItems([listed]);
    else if (listed.name !== item.name) {
      // The row keeps its position for now, even if the new name sorts elsewhere. The refresh that
      // follows settles the order.
      this.items = this.items.map((one) => (one === listed ? changedItem(one, item.name) : one));
      this.refreshRows();
    }
    // Also after the row has been adjusted, because a removal moves the limits between pages and a
    // rename can change the order.
    return true;
  }

  /**
   * Works out the buttons of one row. A file with neither write nor delete permission keeps
   * FileInfo and DownloadFile, plus ShareFile and GenerateLink where their own checks allow them.
   */
  getDisplayedButtons(item: StorageItem): CloudListButton[] {
    // Needs the right to the item and to the open folder. Deleting goes by the item's own
    // permission alone.
    const mayChange = item.permission.write && this.storage.writeInFolderPermission$.value;
    const isSynced = !isFile(item) && item.isSyncFolder;
    const isTopFolder = !isFile(item) && !item.parentId;
    const offered: [CloudListButton, boolean][] = [
      [isFile(item) ? CloudListButton.FileInfo : CloudListButton.FolderInfo, true],
      [CloudListButton.DownloadFile, isFile(item)],
      [isFile(item) ? CloudListButton.Rename : CloudListButton.RenameFolder, mayChange],
      [CloudListButton.ShareFile, maySend(item, this.permissions())],
      [CloudListButton.MoveFile, mayChange && !this.showsChatFiles],
      [CloudListButton.GenerateLink, generateLinkPermission(item, this.company())],
      [CloudListButton.Delete, item.permission.delete],
      [CloudListButton.ActivateSync, isTopFolder && !isSynced && this.handlers.mayActivateSync()],
      // Also below the top level, where it may have been moved: it cannot be deleted while it is synced.
      [CloudListButton.RemoveSync, isSynced && this.handlers.mayRemoveSync()],
    ];
    return offered.filter(([, isOffered]) => isOffered).map(([button]) => button);
  }

  /**
   * The buttons are worked out here and stored in the row, so a change of company, permissions or
   * sync has no effect on the menus until the rows are built again.
   */
  override generateTableItemsViewModel(items: StorageItem[]): TableRow<RowData>[] {
    return items.map((item) => {
      const time = dayjs.unix(item.uploaded ?? 0);
      const data = { item, size: sizes.transform(item.kilobytes, 2), created: formatTime(item.uploaded) };
      // Stands below the name in compact mode, where size and date have no columns, and serves as
      // the narrow description in both modes.
      const details = `${sizes.transform(item.kilobytes)} • ${time.format('DD.MM.YYYY | HH:mm')}`;
      const image = { type: TableNameColumnImageTypes.FileStorageImg };
      return new TableRow(
        itemKey(item),
        data,
        {
          name: item.name,
          description: this.isCompact ? details : undefined,
          narrowDescription: details,
          image,
        },
        this.getDisplayedButtons(item),
      );
    });
  }

  /**
   * With 3 folders and 50 files listed, the next page starts at offset 50, not 53.
   */
  protected override fetchPage(): Observable<StorageItem[] | ApiError> {
    return this.fetch(this.fileCount, this.LISTING_LIMIT).pipe(whenOk(({ items }) => of(items)));
  }

  /** A server may send fewer files at once than asked for. */
  private fetchAll(offset: number, limit: number): Observable<StorageItem[] | ApiError> {
    // Asks again for what is missing. If 170 files are wanted and 100 arrive, the next request has
    // offset 100 and limit 70, and the parts are joined in order.
    return this.fetch(offset, limit).pipe(
      whenOk(({ items, received }) => {
        // An answer shorter than SMALLEST_PAGE is taken for the end of the list, which keeps the
        // recursion from asking on when there are fewer files than wanted.
        if (received < SMALLEST_PAGE || received >= limit) return of(items);
        const rest$ = this.fetchAll(offset + received, limit - received);
        // An error in a later part becomes the result of the whole, so refresh never takes half a
        // list for a complete one.
        return rest$.pipe(whenOk((rest) => of([...items, ...rest])));
      }),
    );
  }

  /**
   * The count received travels beside the items, because these may include folders, which must not
   * move the offset.
   */
  private fetch(offset: number, limit: number): Observable<Page<StorageItem> | ApiError> {
    const listing = { offset, limit, search: this.searchTerm, sorting: this.sorting as FolderSorting[] };
    // This listing spans chats, so neither the open folder nor the space is part of the request.
    if (this.showsChatFiles)
      return this.folders
        .listUploadedFiles(UploadedFilesScope.Chats, listing)
        .pipe(whenOk(({ files, received }) => of({ items: files, received })));
    return this.folders
      .get(this.storage.getFolderId(), { ...this.storage.space, ...listing })
      .pipe(whenOk((content) => of({ items: this.itemsOf(content, offset), received: content.received })));
  }

  private itemsOf({ files, folder, permission }: FolderContent, offset: number): StorageItem[] {
    // Done before the items are passed on, because the buttons of their rows depend on this
    // permission.
    this.storage.writeInFolderPermission$.next(permission.includes('w'));
    // Folders go with the first page alone; adding them to later pages would list them twice.
    if (offset) return files;
    const { criteria, order } = this.sortingConfig;
    // Folders are matched against the search term here, while for files the term goes with the
    // request.
    const matches = folder.filter(({ name }) => contains(name, this.searchTerm));
    // The criterion 'created' has no property of that name on a folder; the time is in 'uploaded'.
    const key = (criteria === 'created' ? 'uploaded' : criteria) as keyof CloudFolder;
    // Folders stay in front of the files under any sorting. Sorted by created in descending order,
    // the newest folder comes first, followed by the files as the server ordered them.
    return [...orderBy(matches, key, order === SortingOrder.Desc), ...files];
  }
}
