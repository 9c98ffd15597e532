/*
 * Answers a request for the preview of a link from the stored record while that is under a day
 * old, and otherwise by reading the page.
 */
import { text } from '../kernel/fields';
import { path } from '../kernel/path';
import { refuse } from '../kernel/refusal';
import { readPage } from './page-details';
import { isAllowedBySome } from '../company/tables';
import { unixNow } from '../kernel/clock';

const DAY = 24 * 3600;

path('/link/details', { link: text }, async ({ state, user }, { link }) => {
  if (!isAllowedBySome(state, user.id, 'link_preview'))
    refuse('no_permission', 'Your organisation shows no previews of links');
  const known = state.linksByUrl.first(link);
  if (known && known.time > unixNow() - DAY) return { details: known };
  const details = await readPage(link);
  if (!details) return refuse('operation_failed', 'There is nothing to show of this link');
  const record = { ...details, requested_url: link, time: unixNow() };
  // Looked up again, as another call may have stored the link while the page was read; going by
  // the earlier lookup could then add a second record.
  const stored = state.linksByUrl.first(link);
  return { details: stored ? state.links.update(stored, record) : state.links.add(record) };
});
