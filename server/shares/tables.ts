/*
 * Keeps public links in one table with two indexes, by key and by shared item, and the wrong
 * password guesses against them in a second table.
 */
import type { ShareLinkJson } from '../../client/base/protocol/files';
import type { WrongGuesses } from '../kernel/guesses';
import type { Store } from '../kernel/store';

/** A public link to either a file or a folder. */
export interface ShareLinkRecord extends Omit<ShareLinkJson, 'url' | 'created_by' | 'protected'> {
  password_hash: string | null;
  created_by: number;
}

export type SharedItem = Pick<ShareLinkRecord, 'file_id' | 'folder_id'>;

/**
 * The prefix keeps equal numbers apart: file 7 gives `file/7`, folder 7 gives `folder/7`. A null
 * or zero `file_id` counts as a folder.
 */
export const itemKey = ({ file_id, folder_id }: SharedItem): string =>
  file_id ? `file/${file_id}` : `folder/${folder_id}`;

export function shareTables(store: Store) {
  const shareLinks = store.table<ShareLinkRecord>('share_links');
  return {
    shareLinks,
    shareLinksByKey: shareLinks.index((link) => link.key),
    shareLinksByItem: shareLinks.index(itemKey),
    /** By link and visitor. */
    shareLinkGuesses: store.table<WrongGuesses<string>>('share_link_guesses'),
  };
}
