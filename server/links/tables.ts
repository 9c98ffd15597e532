import type { LinkPreviewJson } from '../../client/base/protocol/messages';
import type { Store } from '../kernel/store';

/** What the server found behind a link; it goes into each message that carries the link. */
export interface LinkRecord extends LinkPreviewJson {
  time: number;
}

export function linkTables(store: Store) {
  const links = store.table<LinkRecord>('links');
  return { links, linksByUrl: links.index((link) => link.requested_url) };
}
