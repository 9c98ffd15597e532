import type { Store } from '../kernel/store';

/** A channel's link to a board of the whiteboard service. */
export interface BoardLinkRecord {
  id: number;
  channel_id: number;
  /** An absolute address, or in the demo a path of the stand-in, whose port changes. */
  link: string;
  name: string;
  created_by: number;
}

export function whiteboardTables(store: Store) {
  const boardLinks = store.table<BoardLinkRecord>('boardLinks');
  return { boardLinks, boardLinksByChannel: boardLinks.index((link) => link.channel_id) };
}
