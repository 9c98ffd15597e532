import { computed, Injectable, signal } from '@angular/core';
import { ApiError } from '@core/request/api-error';
import {
  defer,
  finalize,
  fromEvent,
  merge,
  NEVER,
  type Observable,
  of,
  retry,
  switchMap,
  take,
  throwError,
  timer,
} from 'rxjs';

const RETRY_MS = 5000;

/** Knows whether the start waits for a server that does not answer. */
@Injectable({ providedIn: 'root' })
export class ServerTroubleService {
  private readonly waiting = signal(0);
  /** It opens only after the server has answered. */
  readonly isDashboardOpen = signal(false);
  readonly showNoConnectionModal = computed(() => this.waiting() > 0 && !this.isDashboardOpen());

  /**
   * Asks until an answer comes. After the first failure the user is told and can choose another server; when the
   * network is back, the client goes on by itself.
   */
  untilAnswered<T>(request: Observable<T | ApiError>): Observable<T> {
    return defer(() => {
      let isTold = false;
      const tell = (isNeeded: boolean) => {
        if (isNeeded !== isTold) this.waiting.update((count) => count + (isNeeded ? 1 : -1));
        isTold = isNeeded;
      };
      return request.pipe(
        switchMap((answer) => {
          if (!(answer instanceof ApiError)) return of(answer);
          // The client is already on its way to the log-out page.
          return answer.sessionEnded ? NEVER : throwError(() => answer);
        }),
        retry({
          delay: () => {
            tell(true);
            return merge(timer(RETRY_MS), fromEvent(window, 'online')).pipe(take(1));
          },
        }),
        finalize(() => tell(false)),
      );
    });
  }
}
