import type { Injector } from '@angular/core';
import { AccountService } from '@api/account/account.service';
import { startAnew } from '@base/leave-page';
import { IndexedDBService } from '@core/databases/indexed-db.service';
import { OfflineService } from '@core/services/offline.service';
import { SavedFilesService } from '@core/services/saved-files.service';
import { PerformanceMonitorService } from '@core/services/performance-monitor.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { EncryptedLocalStorage, entryName } from '@core/storage/encrypted-local-storage';
import { StorageKey } from '@core/storage/storage-keys';
import { loadTooltips } from '@kit/tooltip/tooltip.directive';
import { UpdateService } from './update.service';

export function startPageServices(injector: Injector): void {
  injector.get(OfflineService);
  injector.get(UpdateService);
  injector.get(SavedFilesService);
  const monitor = injector.get(PerformanceMonitorService);
  monitor.start();
  window.addEventListener('pagehide', () => void monitor.flushCollectedMetrics());
  followOtherWindows(injector);
  void loadTooltips();
}

/**
 * Windows of a user who stays signed in share one session. After a log-out in one, no other goes on showing their chats;
 * after a log-in, none goes on asking for it, as a second one would replace the session of the first. Nor does any go on
 * asking for the keys that another has.
 */
function followOtherWindows(injector: Injector): void {
  const session = injector.get(TolvarinService);
  window.addEventListener('storage', ({ key, newValue }) => {
    if (!newValue) return;
    const awaitsLogin = key === entryName(StorageKey.ClientSecret) && !session.clientSecret;
    // The master key is stored after all others.
    const awaitsKeys =
      key === entryName(StorageKey.MasterKey) &&
      session.stayLoggedIn &&
      !EncryptedLocalStorage.CACHE.get(StorageKey.PrivateKey);
    if (awaitsLogin || awaitsKeys) startAnew();
  });
  // A login page starts anew as well: the session that begins in it could not be stored.
  injector.get(IndexedDBService).deletedElsewhere$.subscribe(() => {
    if (session.stayLoggedIn || !session.clientSecret) startAnew();
    // A duplicated tab has the same session. If that is over, the server's answer ends what this one shows.
    else injector.get(AccountService).status().subscribe();
  });
}
