import type { ShareLinkJson } from '@base/protocol/files';
import { ShareLinkStatus } from '@base/protocol/states';
import type { CloudFile } from './cloud-file';
import { flag, integer, integerOr, text, type Loose } from '../reading';
import { User } from '../people/user';
export { ShareLinkStatus } from '@base/protocol/states';

/** A public link to a file or folder. */
export class ShareLink {
  id = 0;
  fileId: number | null = null;
  folderId: number | null = null;
  status!: ShareLinkStatus;
  /** by which the server knows the link */
  key = '';
  url = '';
  /** unix seconds */
  created = 0;
  createdBy: User | null = null;
  /** by a password */
  isProtected = false;
  views: number | null = null;
  downloads: number | null = null;

  deserialize(json: Loose<ShareLinkJson>): this {
    if (!json) return this;
    this.id = integerOr(json.id, 0);
    this.fileId = integer(json.file_id);
    this.folderId = integer(json.folder_id);
    this.status = json.status;
    this.key = text(json.key);
    this.url = text(json.url);
    this.created = integerOr(json.created, 0);
    this.createdBy = json.created_by === null ? null : new User().deserialize(json.created_by);
    this.isProtected = flag(json.protected);
    this.views = json.views ?? null;
    this.downloads = json.downloads ?? null;
    return this;
  }
}

export interface ShareLinkDetails {
  share: ShareLink;
  sharedFiles: CloudFile[];
}

export interface ShareLinkInfo {
  share: ShareLink;
}
