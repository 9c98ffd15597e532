/*
 * Checks the search of the audit log against a list in memory: how many entries it finds, which
 * offsets it asks for, and that a failed batch costs no entries.
 */
import { AuditLogCategory, type AuditLogEntry } from '@api/manage/manage-records';
import { ApiError } from '@core/request/api-error';
import { of } from 'rxjs';
import { AuditLogTableDataManager } from './audit-log-table-data-manager';

/** 1,200 entries; every hundredth is Ada's. */
const entries = Array.from({ length: 1200 }, (_, id): AuditLogEntry => {
  // Ids 0, 100 and so on up to 1100 give twelve hits. The other users cannot be parsed, which must
  // not break the search.
  const user = id % 100 ? 'no JSON' : '{"first_name":"Ada","last_name":"Berg"}';
  return {
    id,
    user,
    time: 1,
    action: 'edit',
    action_params: '',
    category: AuditLogCategory.Auth,
    company_id: 1,
  };
});

function search(searchTerm: string, failingRequest = 0) {
  const offsets: number[] = [];
  const manager = new AuditLogTableDataManager(
    {
      // `push` returns the new length, which is the number of the request; the default 0 therefore
      // never fails.
      fetch: ({ offset, limit }) =>
        of(offsets.push(offset) === failingRequest ? new ApiError() : entries.slice(offset, offset + limit)),
      translate: (key) => key,
      showDetails: () => undefined,
    },
    'en',
  );
  manager.setFilters({ startDate: new Date(0), endDate: new Date(), categories: [], searchTerm });
  return { manager, offsets };
}

// The third batch has only 200 entries but is still followed by a request at 1200, whose empty
// answer ends the search. `time` and `first_name` are names of fields and must find nothing.
it.each([
  ['ada BERG', 12, [0, 500, 1000, 1200]],
  ['edit', 500, [0]],
  ['time', 0, [0, 500, 1000, 1200]],
  ['first_name', 0, [0, 500, 1000, 1200]],
])('searches the values for "%s", batch after batch', (term, found, asked) => {
  const { manager, offsets } = search(term);
  expect([manager.items.length, offsets]).toEqual([found, asked]);
});

it('loses nothing when a batch fails and is asked for again', () => {
  const { manager } = search('ada', 2);
  expect(manager.hasFailed()).toBe(true);
  manager.loadNextBatch();
  expect(manager.items).toHaveLength(12);
});
