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

/** For a change whose answer may get lost: without one, the latest record tells once whether it is done. */
export const orDone = <T, L>(
  latest: () => ObservableInput<L | null | ApiError>,
  isDone: (latest: L) => boolean,
): OperatorFunction<T | ApiError, T | L | ApiError> =>
  concatMap((answer) => {
    if (!(answer instanceof ApiError && answer.isUnanswered)) return of(answer);
    return defer(latest).pipe(
      map((found) => (found === null || found instanceof ApiError || !isDone(found) ? answer : found)),
    );
  });
