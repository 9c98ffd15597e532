/*
 * Backs the bar above the listing. It reads tab, selection and write permission from the shared
 * storage service as signals and derives from them which actions are allowed for the selection.
 * The text of the search field is kept here and emptied when the search ends or the folder
 * changes. Chosen files are passed to the upload service together with the chat.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, signal } from '@angular/core';
import { takeUntilDestroyed, toSignal } from '@angular/core/rxjs-interop';
import type { Chat } from '@core/models/chats/chat';
import { selectPermissions } from '@core/store/permissions';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { HeadMarkComponent } from '@kit/layout/head-mark.component';
import { MenuItemComponent } from '@kit/menu/menu-item.component';
import { MenuComponent } from '@kit/menu/menu.component';
import { MenuDirective } from '@kit/menu/menu.directive';
import { TabsHeadComponent, TabsHeadItemComponent } from '@kit/tabs/tabs-head.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { filter, merge } from 'rxjs';
import { FolderSyncActions } from '../sync/folder-sync-actions';
import { CloudItemActions } from './cloud-item-actions';
import { CloudTrailComponent } from './cloud-trail.component';
import { CloudTabsEnum, FileAndFolderService } from './file-and-folder.service';
import { isFile, maySend } from './storage-items';
import { StorageUploads } from './storage-uploads';

/** Tabs, search, the add menu, the path and the actions on a selection. */
@Component({
  selector: 'app-cloud-head',
  imports: [
    CloudTrailComponent,
    HeadMarkComponent,
    IconButtonComponent,
    MenuComponent,
    MenuDirective,
    MenuItemComponent,
    SearchInputComponent,
    TabsHeadComponent,
    TabsHeadItemComponent,
    TranslatePipe,
  ],
  templateUrl: './cloud-head.component.html',
  styleUrl: './cloud-head.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.is-simplified]': 'sidebarMode()' },
})
export class CloudHeadComponent {
  readonly chat = input<Chat | null>(null);
  /** Leaves out the title and the tabs. */
  readonly sidebarMode = input(true);
  protected readonly storage = inject(FileAndFolderService);
  protected readonly actions = inject(CloudItemActions);
  protected readonly sync = inject(FolderSyncActions);
  private readonly uploads = inject(StorageUploads);
  private readonly permissions = inject(Store).selectSignal(selectPermissions);

  protected readonly tabMenuItems = Object.values(CloudTabsEnum);
  /**
   * The text of the field, held apart from the term in the storage service, which is why the
   * constructor has to reset it.
   */
  protected readonly searchTerm = signal<string | null | undefined>('');
  /**
   * With requireSync Angular throws if a stream has no value on subscription, so these signals are
   * never undefined. The streams must therefore replay their current value.
   */
  protected readonly activeTab = toSignal(this.storage.activeTab$, { requireSync: true });
  protected readonly displayPlusButton = toSignal(this.storage.writeInFolderPermission$, {
    requireSync: true,
  });
  protected readonly selectedItems = toSignal(this.storage.selectedItems$, { requireSync: true });
  protected readonly selectedFiles = computed(() => this.selectedItems().filter(isFile));
  /**
   * True for an empty selection as well, since every() finds no counterexample. A single folder
   * makes it false.
   */
  protected readonly shareableSelection = computed(() => this.selectedItems().every(isFile));
  /**
   * One item that may not be sent blocks the whole selection. An empty selection passes here too.
   */
  protected readonly maySendSelection = computed(() =>
    this.selectedItems().every((item) => maySend(item, this.permissions())),
  );
  /**
   * The chat tab gathers files from several chats rather than from one folder, so nothing can be
   * moved there even with write permission.
   */
  protected readonly mayMoveSelection = computed(
    () => this.displayPlusButton() && this.activeTab() !== CloudTabsEnum.Chat,
  );
  /**
   * Limited to the top level, like the activate button that the list offers on its rows.
   */
  protected readonly showSyncFolderOption = computed(
    () => !this.storage.getFolderId() && this.sync.mayActivate(this.chat()),
  );

  constructor() {
    // An empty term means that the search is over.
    const searchEnded$ = this.storage.searchTermChanged.pipe(filter((term) => !term));
    merge(searchEnded$, this.storage.folderId$)
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.searchTerm.set(''));
  }

  /**
   * The files are copied into an array first, because emptying the field also clears its file
   * list.
   */
  protected uploadFileChanged(field: HTMLInputElement): void {
    const files = [...(field.files ?? [])];
    // Otherwise choosing the same files again would not count as a change.
    field.value = '';
    // The field can report a change with nothing chosen, which must neither switch the view nor
    // start an upload.
    if (!files.length) return;
    this.storage.showOwnFiles();
    void this.uploads.uploadFiles(files, this.chat());
  }
}
