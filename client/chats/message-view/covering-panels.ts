import { inject } from '@angular/core';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { selectActiveSidebarType } from '@core/store/active-sidebar';
import { ResponsiveWebAppService } from '@kit/layout/responsive-web-app.service';
import { ChatMessagesSidebarService } from '@messaging/chats/chat-messages-sidebar.service';
import { Store } from '@ngrx/store';
import { type Observable, combineLatest, distinctUntilChanged, map, of } from 'rxjs';

/** Whether a panel covers the open chat: only a phone has no room beside it. */
export function injectCovered$(): Observable<boolean> {
  if (!inject(BrowserSupportService).isMobileBrowser) return of(false);
  return combineLatest([
    inject(ChatMessagesSidebarService).activeSidebar$,
    inject(ResponsiveWebAppService).showRightSidebar$,
    inject(Store).select(selectActiveSidebarType),
  ]).pipe(
    map(([chatPanel, showsSidebar, sidebarPanel]) => !!chatPanel || (showsSidebar && !!sidebarPanel)),
    distinctUntilChanged(),
  );
}
