import type { CollaboardLinkJson } from '../../client/base/protocol/chats';
import type { Store } from '../kernel/store';

/** A channel's link to a board of the whiteboard service. */
export interface BoardLinkRecord extends Omit<CollaboardLinkJson, 'short_link'> {
  /** An absolute address, or in the demo a path of the stand-in, whose port changes. */
  link: string;
}

export function whiteboardTables(store: Store) {
  const boardLinks = store.table<BoardLinkRecord>('boardLinks');
  return { boardLinks, boardLinksByChannel: boardLinks.index((link) => link.channel_id) };
}
