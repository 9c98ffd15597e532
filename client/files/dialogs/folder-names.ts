import type { CloudFolderService, StorageSpace } from '@api/files/cloud-folder.service';
import { ApiError } from '@core/request/api-error';
import { firstValueFrom } from 'rxjs';

/** Why a folder with this name cannot be created, as a translation key, or null if only the server knows. */
export async function folderNameProblem(
  folders: CloudFolderService,
  refusal: ApiError,
  wanted: { name: string; space: StorageSpace; parentId: number },
): Promise<string | null> {
  if (isRefusedForSlash(refusal, wanted.name)) return 'dashboard.cloud.nameWithSlash';
  const isTaken = await isFolderNameTaken(folders, refusal, wanted);
  return isTaken ? 'dashboard.cloud.cloudHead.createFolder.folderAlreadyExists' : null;
}

/** The server has no error code for a name that is taken, so after a refusal the folder's listing decides. */
export async function isFolderNameTaken(
  folders: CloudFolderService,
  refusal: ApiError,
  { name, space, parentId }: { name: string; space: StorageSpace; parentId: number },
): Promise<boolean> {
  if (!refusal.shortMessage) return false;
  const content = await firstValueFrom(folders.get(parentId, { ...space, foldersOnly: true }));
  return !(content instanceof ApiError) && content.folder.some((folder) => folder.name === name.trim());
}

/** Whether the server refused the name for a character that separates folders in a path. */
export const isRefusedForSlash = ({ shortMessage }: ApiError, name: string): boolean =>
  shortMessage === 'invalid_value' && /[/\\]/.test(name);
