import type { ShareLinkJson } from '@base/protocol/files';
import type { ShareLinkStatus } from '@base/protocol/states';
import type { CloudFile } from './cloud-file';
import { asSent, flag, integer, integerOrZero, modelOf, text } from '../reading';
import { User } from '../people/user';
export { ShareLinkStatus } from '@base/protocol/states';

/** A public link to a file or folder. */
export class ShareLink extends modelOf<ShareLinkJson>()({
  id: integerOrZero,
  fileId: integer,
  folderId: integer,
  status: (sent): ShareLinkStatus => sent,
  /** by which the server knows the link */
  key: text,
  url: text,
  /** unix seconds */
  created: integerOrZero,
  createdBy: (sent) => (sent === null ? null : new User().deserialize(sent)),
  /** by a password */
  isProtected: ['protected', flag],
  views: asSent<number>,
  downloads: asSent<number>,
}) {}

export interface ShareLinkDetails {
  share: ShareLink;
  sharedFiles: CloudFile[];
}

export interface ShareLinkInfo {
  share: ShareLink;
}
