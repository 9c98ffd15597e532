import {
  type EnvironmentProviders,
  inject,
  Injector,
  makeEnvironmentProviders,
  provideAppInitializer,
} from '@angular/core';
import { sleep } from '@base/sleep';
import {
  provideTranslateLoader,
  provideTranslateParser,
  provideTranslateService,
  TranslateService,
  TranslateStore,
} from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { IndexedDBService } from './databases/indexed-db.service';
import { loadSettings } from './environment/settings';
import { LoggerService } from './logging/logger.service';
import { sharedTranslateService } from './models/shared-translate-service';
import { defaultLanguage, Language, TextLoader, TextParser, TextStore } from './session/language';
import { EncryptedLocalStorage } from './storage/encrypted-local-storage';
import { StorageKey } from './storage/storage-keys';

/** After this time the page starts without its texts, and shows them when they come. */
const TEXTS_PATIENCE_MS = 10_000;

/**
 * Everything that must be ready before the first screen or service with stored values is created. Log and
 * texts need the stored values, so they are fetched late, not injected at the top; the settings are read meanwhile.
 */
export function provideCoreStart(): EnvironmentProviders {
  return makeEnvironmentProviders([
    provideTranslateService({
      loader: provideTranslateLoader(TextLoader),
      parser: provideTranslateParser(TextParser),
    }),
    { provide: TranslateStore, useClass: TextStore },
    provideAppInitializer(async () => {
      const injector = inject(Injector);
      const databases = inject(IndexedDBService);
      const storage = EncryptedLocalStorage.init(databases);
      await Promise.all([
        loadSettings(),
        storage.then(() => injector.get(LoggerService).init(databases)),
        storage.then(() => startLanguage(injector.get(TranslateService))),
      ]);
    }),
  ]);
}

async function startLanguage(translate: TranslateService): Promise<void> {
  sharedTranslateService(translate);
  translate.setFallbackLang(Language.EN);
  const language = EncryptedLocalStorage.CACHE.get(StorageKey.UserLanguage) ?? defaultLanguage();
  try {
    await Promise.race([firstValueFrom(translate.use(language)), sleep(TEXTS_PATIENCE_MS)]);
  } catch (error) {
    console.error(`[ERROR] the texts for "${language}" could not be loaded`, error);
  }
}
