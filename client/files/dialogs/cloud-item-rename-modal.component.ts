/*
 * Asks for a new name and sends it to the file or folder service, depending on the item. The field
 * holds the name without its extension, and saveEdit puts the extension back before the request.
 * An accepted name leaves through closed, while a refusal keeps the dialog open and is turned into
 * an error message.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { CloudFileService } from '@api/files/cloud-file.service';
import { CloudFolderService } from '@api/files/cloud-folder.service';
import { firstValueFrom } from 'rxjs';
import { isFile, isFolder, parentIdOf, spaceOf, type StorageItem } from '../storage/storage-items';
import { isFolderNameTaken, isRefusedForSlash } from './folder-names';
import { NO_ANSWER } from '@core/request/api-error';
import { injectDialogError } from '@kit/modal/dialog-error';
import { NameModalComponent } from '@kit/modal/name-modal.component';
import { extensionOf, RemoveExtensionPipe } from './remove-extension.pipe';

/** Renames a folder, or a file while keeping its extension. */
@Component({
  selector: 'app-cloud-item-rename-modal',
  imports: [NameModalComponent, RemoveExtensionPipe],
  template: `
    @let item = selectedItem();
    <app-name-modal
      label="dashboard.cloud.cloudList.listHeader.name"
      confirm="dashboard.cloud.cloudList.context.rename.title"
      [heading]="
        isFile(item)
          ? 'dashboard.cloud.cloudHead.rename.title'
          : 'dashboard.cloud.cloudList.context.rename.description.folder'
      "
      [name]="item.name | removeExtension: item.typeName"
      [error]="errorMessage()"
      [isSaving]="isLoading()"
      (submitted)="saveEdit($event)"
      (dismissed)="closed.emit(null)"
    />
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CloudItemRenameModalComponent {
  readonly selectedItem = input.required<StorageItem>();
  /** The new name, once the server has accepted it. */
  readonly closed = output<string | null>();
  private readonly files = inject(CloudFileService);
  private readonly folders = inject(CloudFolderService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly isFile = isFile;
  protected readonly errorMessage = injectDialogError();
  protected readonly isLoading = signal(false);

  protected async saveEdit(text: string): Promise<void> {
    if (!text) return;
    const item = this.selectedItem();
    const extension = extensionOf(item.name, item.typeName);
    // The field does not show the extension, so that many type it again.
    const isComplete =
      text + extension !== item.name &&
      text.length > extension.length &&
      text.toLowerCase().endsWith(extension.toLowerCase());
    // With the extension .pdf, both plan and plan.PDF become plan.pdf. For a file named a.pdf.pdf,
    // the untouched text a.pdf is kept whole by the first condition above, so that saving it is
    // not taken for a rename.
    const name = (isComplete ? text.slice(0, text.length - extension.length) : text) + extension;
    // Nothing to ask the server, so this closes like a dismissal.
    if (name === item.name) return this.closed.emit(null);
    this.errorMessage.set('');
    this.isLoading.set(true);
    const answer = await firstValueFrom((isFile(item) ? this.files : this.folders).rename(item.id, name));
    // The dialog may be gone by now, and a destroyed output throws on emit. isLoading is reset
    // only after a refusal, as success ends the dialog.
    if (answer === true) return this.lifetime.destroyed ? undefined : this.closed.emit(name);

    console.error('[ERROR] CloudItemRenameModalComponent.saveEdit failed to rename', answer);
    const wanted = { name, space: spaceOf(item), parentId: parentIdOf(item) };
    // The cheap checks come first: only a refused folder name that is not explained by a slash can
    // lead to a listing of the parent folder.
    if (answer.isUnanswered) this.errorMessage.set(NO_ANSWER);
    else if (isRefusedForSlash(answer, name)) this.errorMessage.set('dashboard.cloud.nameWithSlash');
    else if (isFolder(item) && (await isFolderNameTaken(this.folders, answer, wanted)))
      this.errorMessage.set('dashboard.cloud.cloudList.errorModal.content.NameAlreadyExists');
    else this.errorMessage.set('dashboard.cloud.cloudList.errorModal.content.RenameFailed');
    // Waits for the name check above, which may need a request.
    this.isLoading.set(false);
  }
}
