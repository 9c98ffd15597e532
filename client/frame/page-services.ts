import type { Injector } from '@angular/core';
import { OfflineService } from '@core/services/offline.service';
import { PerformanceMonitorService } from '@core/services/performance-monitor.service';

export function startPageServices(injector: Injector): void {
  injector.get(OfflineService);
  const monitor = injector.get(PerformanceMonitorService);
  monitor.start();
  window.addEventListener('pagehide', () => void monitor.flushCollectedMetrics());
}
