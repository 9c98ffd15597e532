/*
 * Joins the window width and the states of two side panels into one stream that emits when their
 * combined answer changes. Everything is injected while the function runs, so it must be called in
 * an injection context.
 */
import { inject } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { isNarrow } from '@core/services/current-window-width';
import { selectActiveSidebarType } from '@core/store/active-sidebar';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { ChatMessagesSidebarService } from '@messaging/chats/chat-messages-sidebar.service';
import { Store } from '@ngrx/store';
import { type Observable, combineLatest, distinctUntilChanged, map, startWith } from 'rxjs';

/** Whether a panel covers the open chat: only a narrow window has no room beside it. */
export function injectCovered$(): Observable<boolean> {
  // combineLatest stays silent until each source has emitted. toObservable emits from an effect,
  // thus later, so startWith supplies the width that holds right now.
  return combineLatest([
    toObservable(isNarrow).pipe(startWith(isNarrow())),
    inject(ChatMessagesSidebarService).activeSidebar$,
    inject(ResponsiveWebAppService).showRightSidebar$,
    inject(Store).select(selectActiveSidebarType),
  ]).pipe(
    map(
      ([narrow, chatPanel, showsSidebar, sidebarPanel]) =>
        narrow && (!!chatPanel || (showsSidebar && !!sidebarPanel)),
    ),
    distinctUntilChanged(),
  );
}
