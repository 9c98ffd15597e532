import type { ImportStatus } from '@api/manage/manage-records';
import type { ManageService } from '@api/manage/manage.service';
import { ApiError } from '@core/request/api-error';
import { concatMap, filter, type Observable, repeat, takeWhile, timer } from 'rxjs';

const UPDATE_INTERVAL = 1000;

/**
 * Follows an import on the server, one question at a time. A lost answer is asked for again; the last value is
 * the finished status, or the server's refusal to say more.
 */
export const watchImport = (manage: ManageService, token: string): Observable<ImportStatus | ApiError> =>
  timer(UPDATE_INTERVAL).pipe(
    concatMap(() => manage.importStatus(token)),
    repeat(),
    filter((status) => !(status instanceof ApiError && status.isUnanswered)),
    takeWhile((status) => !(status instanceof ApiError) && status.created < status.queued, true),
  );
