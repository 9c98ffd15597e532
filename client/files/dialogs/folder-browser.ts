/*
 * Loads folders page by page and holds the one on show together with a cache of those visited.
 * Opening takes a folder from the cache or fetches its content and breadcrumbs together. At most
 * one request runs: stop ends it and clears the retry, and opening or paging calls stop first. The
 * owner feeds changes into takeChange, which drops cached folders that a change has made stale,
 * and calls stop when it is done.
 */
import { inject, signal } from '@angular/core';
import { CloudFolderService, type FolderContent, type StorageSpace } from '@api/files/cloud-folder.service';
import type { Breadcrumb, CloudFolder, FolderSorting } from '@core/models/files/cloud-folder';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { forkJoin, type Observable, of, type Subscription } from 'rxjs';
import type { ItemChange } from '../storage/file-and-folder.service';
import { isFile, isFolder, isSameItem, liesIn, parentIdOf, type StorageItem } from '../storage/storage-items';

/**
 * Not changed in place: an update puts a new object into both the signal and the cache.
 */
export interface NavigatedFolder {
  id: number;
  canWrite: boolean;
  /** The subfolders, then the files loaded so far. */
  items: StorageItem[];
  reachedEnd: boolean;
  /** From below the root down to this folder. */
  breadcrumbs: Breadcrumb[];
}

/**
 * A page with fewer files than this is taken as the last. With exactly 30 files, a second request
 * that returns none is needed to see the end.
 */
const PAGE_SIZE = 30;

/** Walks the folders of one storage and keeps those it has loaded. Created in an injection context. */
export class FolderBrowser {
  private readonly folders = inject(CloudFolderService);
  private readonly session = inject(TolvarinService);

  /** Stays while the next folder loads. */
  readonly shown = signal<NavigatedFolder | null>(null);
  readonly isOpening = signal(false);
  /** Repeats the request that failed last. */
  readonly retry = signal<(() => void) | null>(null);
  private readonly cloudMap = new Map<number, NavigatedFolder>();
  private request?: Subscription;

  constructor(private readonly space: () => StorageSpace) {}

  openFolder(id: number): void {
    this.stop();
    const cached = this.cloudMap.get(id);
    // Also set back to false for a cached folder, since stop may just have ended an opening
    // halfway.
    this.isOpening.set(!cached);
    if (cached) return this.shown.set(cached);
    // Id 0 is the root, which has no breadcrumbs to ask for.
    const trail$ = id ? this.folders.breadcrumbs(id, this.space()) : of([]);
    this.request = forkJoin([this.fetch(id, 0), trail$]).subscribe(([content, breadcrumbs]) => {
      this.isOpening.set(false);
      if (content instanceof ApiError || breadcrumbs instanceof ApiError)
        return this.retry.set(() => this.openFolder(id));
      const { folder, files, permission } = content;
      const canWrite = permission.includes('w');
      this.show({
        id,
        canWrite,
        items: [...folder, ...files],
        reachedEnd: files.length < PAGE_SIZE,
        breadcrumbs,
      });
    });
  }

  loadNextPage(): void {
    const folder = this.shown();
    if (!folder || folder.reachedEnd || this.request?.closed === false) return;
    this.stop();
    // The offset counts files only, because later pages add nothing but files: 4 subfolders and 30
    // files on show give an offset of 30.
    this.request = this.fetch(folder.id, folder.items.filter(isFile).length).subscribe((content) => {
      if (content instanceof ApiError) return this.retry.set(() => this.loadNextPage());
      // Read again, because addFolder may have put a folder in while the page was loading.
      const { items } = this.shown()!;
      this.show({
        ...folder,
        items: [...items, ...content.files],
        reachedEnd: content.files.length < PAGE_SIZE,
      });
    });
  }

  addFolder(created: CloudFolder): void {
    const folder = this.shown();
    // If the user has moved on, the parent is only forgotten and loads afresh on its next visit.
    this.cloudMap.delete(created.parentId);
    if (folder?.id === created.parentId) this.show({ ...folder, items: [created, ...folder.items] });
  }

  /** Forgets the folders that a change touches. True if what is shown is no longer right. */
  takeChange({ item, action }: ItemChange): boolean {
    if (!liesIn(item, this.space())) return false;
    const lists = ({ items }: NavigatedFolder) => items.some((one) => isSameItem(one, item));
    const liesBelow = ({ breadcrumbs }: NavigatedFolder) =>
      isFolder(item) && breadcrumbs.some(({ id }) => id === item.id);
    // A Map tolerates deletion while its values are iterated.
    for (const folder of this.cloudMap.values())
      if (folder.id === parentIdOf(item) || lists(folder) || liesBelow(folder))
        this.cloudMap.delete(folder.id);

    const shown = this.shown();
    if (!shown) return false;
    const isInShown = parentIdOf(item) === shown.id;
    // A created item that is already listed, for instance through addFolder, changes nothing.
    // Other actions count wherever the item occurs in the view, even as a folder on the path to
    // it.
    return action === FileChangeAction.Created
      ? isInShown && !lists(shown)
      : isInShown || lists(shown) || liesBelow(shown);
  }

  stop(): void {
    this.request?.unsubscribe();
    this.retry.set(null);
  }

  private show(folder: NavigatedFolder): void {
    this.cloudMap.set(folder.id, folder);
    this.shown.set(folder);
  }

  private fetch(id: number, offset: number): Observable<FolderContent | ApiError> {
    const { criteria, order } = this.session.clientUISettings.customSortingConfig;
    const sorting = [`${criteria}_${order}` as FolderSorting];
    return this.folders.get(id, { ...this.space(), offset, limit: PAGE_SIZE, sorting });
  }
}
