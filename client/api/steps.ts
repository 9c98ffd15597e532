import { ApiError } from '@core/request/api-error';
import { Observable, ObservableInput, OperatorFunction, catchError, concatMap, defer, map, of } from 'rxjs';

const failed = (error: unknown): Observable<ApiError> => {
  console.error('[API] a step between two requests failed', error);
  return of(new ApiError());
};

/** Several steps as one call: begun when subscribed, it yields one value and never fails. */
export const inSteps = <T>(steps: () => Promise<T | ApiError>): Observable<T | ApiError> =>
  defer(steps).pipe(catchError(failed));

/** Goes on with what a call yields, or passes its error by. */
export const whenOk = <T, R>(
  next: (value: T) => ObservableInput<R>,
): OperatorFunction<T | ApiError, R | ApiError> =>
  concatMap((value) =>
    value instanceof ApiError ? of(value) : defer(() => next(value)).pipe(catchError(failed)),
  );

/**
 * For a call that stores a picture. Each has an address of its own, so the latest record tells whether it was stored although
 * the answer was lost.
 */
export const orStored = <T, L>(
  latest: () => ObservableInput<L | null | ApiError>,
  isNew: (latest: L) => boolean,
): OperatorFunction<T | ApiError, T | L | ApiError> =>
  concatMap((answer) => {
    if (!(answer instanceof ApiError && answer.isUnanswered)) return of(answer);
    return defer(latest).pipe(
      map((found) => (found === null || found instanceof ApiError || !isNew(found) ? answer : found)),
    );
  });
