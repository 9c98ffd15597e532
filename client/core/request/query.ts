import { DestroyRef, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { type Observable, takeUntil } from 'rxjs';

/**
 * Asks for what only one screen wants to know. The request ends with the screen: a browser has six connections to a
 * server, and those that wait for nobody would keep the next page from loading. Whoever awaits the answer then waits for
 * ever, so that nothing of the old screen runs on. Not for changes, which must reach the server, nor for what follows them.
 */
export type Query = <T>(answer$: Observable<T>) => Promise<T>;

const answerOf = <T>(answer$: Observable<T>): Promise<T> =>
  new Promise((resolve, reject) => answer$.subscribe({ next: resolve, error: reject }));

/** Queries that end with the component. */
export function injectQuery(): Query {
  const lifetime = inject(DestroyRef);
  return (answer$) => answerOf(answer$.pipe(takeUntilDestroyed(lifetime)));
}

/** For services that outlive the screens: queries that end when `end$` emits. */
export const queryUntil =
  (end$: Observable<unknown>): Query =>
  (answer$) =>
    answerOf(answer$.pipe(takeUntil(end$)));
