import type { StorageSpace } from '@api/files/cloud-folder.service';
import type { Chat } from '@core/models/chats/chat';
import type { Company } from '@core/models/company/company';
import type { Permissions } from '@core/models/company/permissions';
import type { CloudFile } from '@core/models/files/cloud-file';
import type { CloudFolder } from '@core/models/files/cloud-folder';
import { FolderType, FosTypeName } from '@core/models/files/cloud-item';
import dayjs from 'dayjs';

export type StorageItem = CloudFile | CloudFolder;

export const isFile = (item: StorageItem): item is CloudFile => item.typeName === FosTypeName.File;
export const isFolder = (item: StorageItem): item is CloudFolder => item.typeName === FosTypeName.Folder;

/** A file and a folder can have the same id. */
export const itemKey = ({ typeName, id }: StorageItem): string => typeName + id;

export const isSameItem = (a: StorageItem, b: StorageItem | null | undefined): boolean =>
  a.typeName === b?.typeName && a.id === b.id;

export const parentIdOf = (item: StorageItem): number => (isFile(item) ? item.virtualFolder : item.parentId);

export const spaceOf = ({ folderType, typeId }: StorageItem): StorageSpace => ({ type: folderType, typeId });

export const liesIn = (item: StorageItem, { type, typeId }: StorageSpace): boolean =>
  item.folderType === type && item.typeId === typeId;

/** A copy under another name or in another folder. */
export function changedItem<T extends StorageItem>(item: T, name: string, parentId = parentIdOf(item)): T {
  const place = isFile(item) ? { virtualFolder: parentId, folderId: parentId } : { parentId };
  return Object.assign(new (item.constructor as new () => T)(), item, place, { name });
}

export const hasReadablePreview = (file: CloudFile): boolean =>
  !!file.base64preview && (!file.encrypted || file.keys.length > 0);

export const maySend = (item: StorageItem, permissions: Permissions | null): boolean =>
  isFile(item) && !!permissions?.createConversations && permissions.listUsers;

/** Whether files that go into a chat's storage must be encrypted. Without a chat it is the user's own. */
export const encryptsFiles = (chat: Chat | null, company: Company | null): boolean =>
  !!chat?.isDeviceEncrypted || (!!chat?.encrypted && (company?.encryptsFiles ?? true));

/**
 * A link must not lead to encrypted content, which the folders of a chat hold where the organisation encrypts files.
 * The user's own are not encrypted.
 */
export function generateLinkPermission(item: StorageItem, company: Company | null): boolean {
  const { read, write, delete: mayDelete } = item.permission;
  if (!company?.settings?.share_links || !read || !write || !mayDelete) return false;
  if (isFile(item)) return !item.encrypted;
  return item.folderType === FolderType.Personal || !company.encryptsFiles;
}

const collator = new Intl.Collator(undefined, { numeric: true });

/** Compares the values as texts, with digits as numbers. */
export function orderBy<T>(list: readonly T[], key: keyof T, descending: boolean): T[] {
  const sorted = list.toSorted((a, b) => collator.compare(String(a[key]), String(b[key])));
  return descending ? sorted.reverse() : sorted;
}

export const formatTime = (seconds: number | null | undefined): string =>
  dayjs.unix(seconds ?? 0).format('DD.MM.YYYY HH:mm');
