/*
 * Lets people search the audit log once they hold the permission for it in at least one
 * organisation. Entries are narrowed by reader, time and category, then sorted, and only then cut
 * to the page that was asked for.
 */
import { currentMemberships, hasPermission } from '../company/tables';
import { integer, jsonTexts, seconds } from '../kernel/fields';
import { page, sortByKeys } from '../kernel/listing';
import { path } from '../kernel/path';
import { refuse } from '../kernel/refusal';

path(
  '/manage/list_auditlog',
  {
    time_from: seconds,
    time_to: seconds,
    category: jsonTexts,
    sorting: jsonTexts,
    offset: integer,
    limit: integer,
  },
  ({ state, user }, { time_from, time_to, category, sorting, offset, limit }) => {
    const readable = currentMemberships(state, user.id)
      .map(({ company_id }) => company_id)
      .filter((companyId) => hasPermission(state, user.id, companyId, 'admin_access_auditlog'));
    if (!readable.length) refuse('no_permission', 'This needs the permission admin_access_auditlog');

    // Both ends of the time span count, and an empty category list admits every category.
    const found = state.auditLog.filter(
      (entry) =>
        (user.server_admin || readable.includes(entry.company_id)) &&
        entry.time >= time_from &&
        entry.time <= time_to &&
        (!category.length || category.includes(entry.category)),
    );
    const sorted = sortByKeys(found, sorting, {
      id: (a, b) => a.id - b.id,
      // Entries of the same second fall back to their ids, which keeps their order stable from
      // page to page.
      time: (a, b) => a.time - b.time || a.id - b.id,
    });
    return { auditlog: page(sorted, offset, limit) };
  },
);
