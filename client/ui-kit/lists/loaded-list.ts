import { computed, effect, signal, untracked } from '@angular/core';
import { ApiError } from '@core/request/api-error';
import type { Observable } from 'rxjs';

/**
 * A list that the server hands over whole. It is emptied and fetched anew when a signal that `request` reads changes;
 * null means that there is nothing to ask for yet. Only the newest request counts. Needs an injection context.
 */
export function loadedList<T>(request: () => Observable<T[] | ApiError> | null) {
  const items = signal<readonly T[]>([]);
  const state = signal<'loading' | 'loaded' | 'failed'>('loading');
  let stop: (() => void) | undefined;

  const fetch = (answer$: ReturnType<typeof request>) => {
    stop?.();
    if (!answer$) return state.set('loaded');
    const subscription = answer$.subscribe((answer) => {
      if (answer instanceof ApiError) return state.set('failed');
      items.set(answer);
      state.set('loaded');
    });
    stop = () => subscription.unsubscribe();
  };
  effect((onCleanup) => {
    const answer$ = request();
    items.set([]);
    state.set('loading');
    untracked(() => fetch(answer$));
    onCleanup(() => stop?.());
  });

  return {
    items,
    isLoading: computed(() => state() === 'loading'),
    hasFailed: computed(() => state() === 'failed'),
    /** What is shown stays until the answer comes. */
    reload(): void {
      if (state() === 'failed') state.set('loading');
      fetch(request());
    },
  };
}
