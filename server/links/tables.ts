import type { Store } from '../kernel/store';

/** What the server found behind a link; it goes into each message that carries the link. */
export interface LinkRecord {
  id: number;
  /** Where the link led in the end. */
  url: string;
  /** The address as it was written. */
  requested_url: string;
  title: string;
  description: string;
  image: string;
  time: number;
}

export function linkTables(store: Store) {
  const links = store.table<LinkRecord>('links');
  return { links, linksByUrl: links.index((link) => link.requested_url) };
}
