import { type HttpInterceptorFn, HttpResponse } from '@angular/common/http';
import { Injector, inject } from '@angular/core';
import { tap } from 'rxjs';

export const onlineStatusSources: readonly string[] = [
  '/users/listing',
  '/message/conversations',
  '/message/conversation',
  '/users/info',
  '/channels/members',
];

/**
 * Shows the answers that carry users to `OnlineStatusService`; changes nothing on their way. The service stands on the
 * push connection, which the first screen does without, so it is fetched with the first such answer.
 */
export const onlineStatusInterceptor: HttpInterceptorFn = (request, next) => {
  const injector = inject(Injector);
  const askedAt = performance.now();
  return next(request).pipe(
    tap((event) => {
      if (!(event instanceof HttpResponse)) return;
      if (!onlineStatusSources.includes(new URL(event.url ?? request.url, location.href).pathname)) return;
      void import('./online-status.service').then(({ OnlineStatusService }) =>
        injector.get(OnlineStatusService).interceptUserRequests(event.body as string, askedAt),
      );
    }),
  );
};
