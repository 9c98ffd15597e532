import { HttpErrorResponse } from '@angular/common/http';
import { isDevMode } from '@angular/core';
import {
  MonoTypeOperatorFunction,
  Observable,
  defaultIfEmpty,
  retry,
  switchMap,
  take,
  throwError,
  timer,
} from 'rxjs';

/** What a call does when no answer arrives. */
export enum RetryStrategy {
  None = 'None',
  RetryOnly = 'RetryOnly',
  RetryAndErrorMessage = 'RetryAndErrorMessage',
  ErrorMessageWithManualRetry = 'ErrorMessageWithManualRetry',
  ErrorMessageWithoutManualRetry = 'ErrorMessageWithoutManualRetry',
}

export interface RetryPolicy {
  maxRetryAttempts: number;
  /** Asked when automatic retrying is over: whether to try once more. */
  afterFailureCallback: (error: unknown, attempt: number) => Observable<boolean>;
}

/** Waits 2, 4, 8, 16 s … between attempts. A server that answers 5xx is struggling: only the user may press it again. */
export function retryWith<T>(policy: RetryPolicy): MonoTypeOperatorFunction<T> {
  return retry({
    delay: (error: unknown, attempt: number) => {
      const wait = 1000 * 2 ** attempt;
      if (attempt <= policy.maxRetryAttempts && !isServerFailure(error)) {
        if (isDevMode())
          console.info(`Attempt ${attempt} of ${policy.maxRetryAttempts + 1} failed. retrying in ${wait}ms`);
        return timer(wait);
      }
      return policy.afterFailureCallback(error, attempt).pipe(
        take(1),
        defaultIfEmpty(false),
        switchMap((again) => (again ? timer(wait) : throwError(() => error))),
      );
    },
  });
}

function isServerFailure(error: unknown): boolean {
  return error instanceof HttpErrorResponse && String(error.status).startsWith('5');
}
