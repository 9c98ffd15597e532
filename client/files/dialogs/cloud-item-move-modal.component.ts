/*
 * Lets the user walk through the folders of a storage and moves the selected items into the one on
 * show. The first selected item supplies the storage and the starting folder. A FolderBrowser
 * loads and caches the folders, and the target is derived from what it shows. Moving sends one
 * request for each item, reports each success to FileAndFolderService and closes the dialog before
 * the refusals are shown. Changes reported by that service while the dialog is open can drop
 * cached folders or close the dialog.
 */
import { AsyncPipe } from '@angular/common';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  type ElementRef,
  inject,
  input,
  type OnInit,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { FormsModule } from '@angular/forms';
import { CloudFileService } from '@api/files/cloud-file.service';
import { CloudFolderService } from '@api/files/cloud-folder.service';
import {
  DialogMessageKind,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '@core/dialogs/global-dialog-message.service';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { typeRefs } from '@core/models/files/file-types';
import { FileChangeAction } from '@core/models/files/storage-quota';
import { ApiError } from '@core/request/api-error';
import { ServerErrorCode } from '@core/request/server-error-code';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { LabelInputComponent } from '@kit/controls/label-input.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { TypeRefIconComponent } from '@kit/media/type-ref-icon.component';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { LoaderComponent } from '@kit/spinner/loader.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { firstValueFrom } from 'rxjs';
import { DecryptPreviewPipe } from '../previews/decrypt-preview.pipe';
import { FileAndFolderService, type ItemChange } from '../storage/file-and-folder.service';
import {
  changedItem,
  hasReadablePreview,
  isFile,
  isFolder,
  isSameItem,
  itemKey,
  parentIdOf,
  spaceOf,
  type StorageItem,
} from '../storage/storage-items';
import { FolderBrowser } from './folder-browser';
import { folderNameProblem } from './folder-names';
import { ItemNamesComponent } from './item-names.component';

/**
 * Looked up by the short message of a refusal. A code without an entry falls back to
 * CloudUnknownErrorWithName in reportRefusals.
 */
const FOLDER_REFUSALS: Record<string, GlobalErrorKey | undefined> = {
  [ServerErrorCode.NoPermission]: GlobalErrorKey.CloudNoPermissionMoveFolder,
  [ServerErrorCode.OperationFailed]: GlobalErrorKey.CloudOperationFailed,
  [ServerErrorCode.MissingOrInvalidValues]: GlobalErrorKey.CloudMissingOrInvalidValues,
};
const FILE_REFUSALS: typeof FOLDER_REFUSALS = {
  [ServerErrorCode.NoPermission]: GlobalErrorKey.CloudNoPermissionMoveFile,
};

/** Moves items of one folder into the folder that it shows. */
@Component({
  selector: 'app-cloud-item-move-modal',
  imports: [
    AsyncPipe,
    DecryptPreviewPipe,
    DIALOG_PARTS,
    FocusOnInitDirective,
    FormsModule,
    IconButtonComponent,
    IconComponent,
    InfiniteScrollDirective,
    ItemNamesComponent,
    LabelInputComponent,
    LoaderComponent,
    LoadFailedComponent,
    RovingListDirective,
    RowWindowDirective,
    TypeRefIconComponent,
  ],
  templateUrl: './cloud-item-move-modal.component.html',
  styleUrl: './cloud-item-move-modal.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CloudItemMoveModalComponent implements OnInit {
  readonly selectedItems = input.required<readonly StorageItem[]>();
  readonly closed = output<void>();
  private readonly storage = inject(FileAndFolderService);
  private readonly files = inject(CloudFileService);
  private readonly folders = inject(CloudFolderService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly typeRefs = typeRefs;
  protected readonly isFile = isFile;
  protected readonly itemKey = itemKey;
  protected readonly hasReadablePreview = hasReadablePreview;
  /**
   * Only the first item is asked, here and for the parent folder, so all selected items must share
   * one storage and one folder.
   */
  private readonly space = computed(() => spaceOf(this.selectedItems()[0]));
  private readonly parentFolderId = computed(() => parentIdOf(this.selectedItems()[0]));
  /**
   * The signal itself is handed over, because a required input cannot be read yet while fields are
   * initialised.
   */
  protected readonly browser = new FolderBrowser(this.space);
  protected readonly count = computed(() => (this.selectedItems().length > 1 ? 'plural' : 'singular'));
  /** Null while the row for a new folder is closed. */
  protected readonly newFolderName = signal<string | null>(null);
  protected readonly isCreating = signal(false);
  protected readonly isMoving = signal(false);
  /**
   * Null unless the shown folder is writable, fully opened and not the one the items already lie
   * in.
   */
  protected readonly targetFolderId = computed(() => {
    const folder = this.browser.shown();
    const isTarget = folder?.canWrite && !this.browser.isOpening() && folder.id !== this.parentFolderId();
    return isTarget ? folder.id : null;
  });
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  /**
   * A computed id stays equal when a page or a new folder is added to the shown list, so that the
   * scroll effect does not jump to the top then.
   */
  private readonly shownId = computed(() => this.browser.shown()?.id);

  constructor() {
    this.storage.itemChanged$.pipe(takeUntilDestroyed()).subscribe((change) => this.onChange(change));
    this.lifetime.onDestroy(() => this.browser.stop());
    afterRenderEffect(() => {
      // Read only so that the effect runs again when another folder is shown.
      this.shownId();
      this.scroller()?.nativeElement.scrollTo(0, 0);
    });
  }

  ngOnInit(): void {
    this.browser.openFolder(this.parentFolderId());
  }

  /**
   * A selected folder cannot be entered, which also keeps it from being moved into itself or into
   * a folder below it.
   */
  protected isFolderSelectable(folder: CloudFolder): boolean {
    return folder.permission.write && !this.selectedItems().some((item) => isSameItem(item, folder));
  }

  protected openFolder(id: number): void {
    if (this.isMoving()) return;
    // An open name row would otherwise create its folder inside the next one, since
    // createNewFolder reads the parent from what is shown.
    this.cancelCreateFolder();
    this.browser.openFolder(id);
  }

  /** The control that was used is about to disappear, so the list takes the focus. */
  protected cancelCreateFolder(): void {
    this.newFolderName.set(null);
    this.scroller()?.nativeElement.querySelector('ul')?.focus({ preventScroll: true });
  }

  protected async createNewFolder(): Promise<void> {
    const name = this.newFolderName();
    if (!name?.trim() || this.isCreating()) return;
    this.isCreating.set(true);
    // Fixed before the first await, because the user can open another folder meanwhile and the
    // name check must look at the folder that was asked for.
    const wanted = { name, space: this.space(), parentId: this.browser.shown()!.id };
    const folder = await firstValueFrom(this.folders.create(name, wanted.parentId, wanted.space));
    const problem = folder instanceof ApiError ? await folderNameProblem(this.folders, folder, wanted) : null;
    this.isCreating.set(false);
    if (folder instanceof ApiError) {
      console.error(
        '[ERROR] CloudItemMoveModalComponent.createFolder() failed to create a new folder: ',
        folder,
      );
      if (!problem) return this.messages.showFailure(folder, GlobalErrorKey.CloudCreateFolderFailed);
      return this.messages.showNotice(
        DialogMessageKind.error,
        'globalError.CloudCreateFolderFailed.title',
        problem,
      );
    }
    this.cancelCreateFolder();
    // Added before the change is reported: takeChange calls the view outdated when a created
    // folder is missing from the shown list, and onChange would then close the dialog.
    this.browser.addFolder(folder);
    this.storage.reportChange(folder, FileChangeAction.Created);
  }

  protected async moveFiles(): Promise<void> {
    const target = this.targetFolderId();
    // Compared with null because 0 is a folder id too, the one FolderBrowser opens without asking
    // for breadcrumbs.
    if (target === null || this.isMoving()) return;
    this.isMoving.set(true);
    // Held on to, so that the answers still match their items by position if the input changes
    // during the requests.
    const items = this.selectedItems();
    const answers = await Promise.all(
      items.map(async (item) => {
        const answer = await firstValueFrom((isFile(item) ? this.files : this.folders).move(item.id, target));
        // Each success is reported at once and does not depend on how the other moves end.
        if (answer === true)
          this.storage.reportChange(changedItem(item, item.name, target), FileChangeAction.Moved);
        return answer;
      }),
    );
    // An output must not emit after its component is destroyed. isMoving stays true because the
    // dialog ends here, and refusals are reported even if it is already gone.
    if (!this.lifetime.destroyed) this.closed.emit();
    this.reportRefusals(items, answers);
  }

  /** One message for each reason, so that a lost connection does not queue a hundred dialogs. */
  private reportRefusals(items: readonly StorageItem[], answers: (true | ApiError)[]): void {
    const namesByKey = new Map<GlobalErrorKey, string[]>();
    answers.forEach((answer, at) => {
      if (answer === true) return;
      const keys = isFile(items[at]) ? FILE_REFUSALS : FOLDER_REFUSALS;
      const refusal = keys[answer.shortMessage ?? ''] ?? GlobalErrorKey.CloudUnknownErrorWithName;
      // A missing answer outranks any code. If files a and b lack permission and c gets no answer,
      // a and b share one message and c gets another.
      const key = answer.isUnanswered ? GlobalErrorKey.NoAnswer : refusal;
      namesByKey.set(key, [...(namesByKey.get(key) ?? []), items[at].name]);
    });
    for (const [key, names] of namesByKey) {
      const name = names.join(', ');
      this.messages.showError(key, { name, fileName: name, folderName: name });
    }
  }

  private onChange(change: ItemChange): void {
    const { item, action } = change;
    // The push event of the dialog's own change can arrive before its answer.
    if (this.isMoving() || (this.isCreating() && isFolder(item) && action === FileChangeAction.Created))
      return;
    // Asked first for every change that gets here, since it also removes outdated folders from the
    // cache.
    const isOutdated = this.browser.takeChange(change);
    if (isOutdated || this.selectedItems().some((one) => isSameItem(one, item))) this.closed.emit();
  }
}
