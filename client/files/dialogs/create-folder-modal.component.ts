/*
 * Creates a folder in the given storage and parent folder. The trimmed name goes to the server,
 * and the folder it returns leaves through closed. After a refusal the dialog stays open with the
 * reason that folderNameProblem finds, or else with the text of the answer.
 */
import { ChangeDetectionStrategy, Component, DestroyRef, inject, input, output, signal } from '@angular/core';
import { CloudFolderService, type StorageSpace } from '@api/files/cloud-folder.service';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';
import { folderNameProblem } from './folder-names';
import { injectDialogError } from '@kit/modal/dialog-error';
import { NameModalComponent } from '@kit/modal/name-modal.component';

@Component({
  selector: 'app-create-folder-modal',
  imports: [NameModalComponent],
  template: `
    <app-name-modal
      heading="dashboard.cloud.cloudHead.createFolder.title"
      description="dashboard.cloud.cloudHead.createFolder.description"
      label="dashboard.cloud.cloudHead.createFolder.placeholder"
      confirm="dashboard.cloud.cloudHead.createFolder.button.create"
      [error]="error()"
      [isSaving]="isSaving()"
      (submitted)="createFolder($event.trim())"
      (dismissed)="closed.emit(null)"
    />
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class CreateFolderModalComponent {
  readonly space = input.required<StorageSpace>();
  readonly parentId = input.required<number>();
  /**
   * Null when the user dismisses the dialog.
   */
  readonly closed = output<CloudFolder | null>();
  private readonly folders = inject(CloudFolderService);
  private readonly lifetime = inject(DestroyRef);

  protected readonly error = injectDialogError();
  protected readonly isSaving = signal(false);

  protected async createFolder(name: string): Promise<void> {
    // Also clears the error of the previous attempt.
    this.error.set(name ? '' : 'dashboard.cloud.cloudHead.createFolder.noFolderName');
    if (!name) return;
    // Read once, so that the name check after a refusal concerns the same storage and folder as
    // the request.
    const wanted = { name, space: this.space(), parentId: this.parentId() };
    this.isSaving.set(true);
    const answer = await firstValueFrom(this.folders.create(name, wanted.parentId, wanted.space));
    // Nothing is emitted once the dialog is destroyed, and isSaving is left on since success ends
    // the dialog.
    if (!(answer instanceof ApiError)) return this.lifetime.destroyed ? undefined : this.closed.emit(answer);
    const problem = await folderNameProblem(this.folders, answer, wanted);
    const failure = answer.textOr('dashboard.cloud.cloudHead.createFolder.failed');
    // The more specific reason wins, and the general text serves when the name does not explain
    // the refusal.
    this.error.set(problem ?? failure);
    this.isSaving.set(false);
  }
}
