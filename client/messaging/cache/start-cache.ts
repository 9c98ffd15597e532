import type { Injector } from '@angular/core';
import { Brands } from '@base/brands';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectCompanies } from '@core/store/companies';
import { EncryptionService } from '@crypto/encryption.service';
import { Store } from '@ngrx/store';
import { firstValueFrom, filter } from 'rxjs';
import { CacheService } from './cache.service';

/**
 * The first pass lists every chat, which costs as much as half of the start. Nobody waits for it: until it is done, the
 * server is asked.
 */
const SYNC_DELAY_MS = 10_000;
const editionsWithoutCache: readonly string[] = [Brands.Ostrel, Brands.Ulfen];

/** Starts the object cache for a session that stays signed in, once its messages can be decrypted. */
export async function startCache(injector: Injector): Promise<void> {
  const session = injector.get(TolvarinService);
  const isDisabled = injector.get(DeveloperToolsService).isFlagEnabled(DeveloperFlags.DisableObjectCache);
  if (isDisabled || !session.stayLoggedIn || editionsWithoutCache.includes(session.appType)) return;
  if (session.encryptionSupport && session.encryptionEnabled)
    await firstValueFrom(injector.get(EncryptionService).initialized$.pipe(filter(Boolean)));
  const companies = injector.get(Store).selectSignal(selectCompanies)();
  await injector.get(CacheService).start(companies, session.serverConfig.serverRateLimits, SYNC_DELAY_MS);
}
