import type { Injector } from '@angular/core';
import { IndexedDBService } from '@core/databases/indexed-db.service';
import { OfflineService } from '@core/services/offline.service';
import { PerformanceMonitorService } from '@core/services/performance-monitor.service';
import { TolvarinService } from '@core/session/tolvarin.service';

export function startPageServices(injector: Injector): void {
  injector.get(OfflineService);
  const monitor = injector.get(PerformanceMonitorService);
  monitor.start();
  window.addEventListener('pagehide', () => void monitor.flushCollectedMetrics());
  leaveWithOtherWindows(injector);
}

/** Windows of a user who stays signed in share one session: after a log-out in one, no other goes on showing his chats. */
function leaveWithOtherWindows(injector: Injector): void {
  const session = injector.get(TolvarinService);
  injector.get(IndexedDBService).deletedElsewhere$.subscribe(() => {
    if (session.stayLoggedIn && session.clientSecret) location.reload();
  });
}
