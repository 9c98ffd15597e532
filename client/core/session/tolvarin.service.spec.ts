/*
 * Creates the session service from settings and stored values that each test chooses, and checks
 * what it makes of them: addresses, models, language, log and changelog. The order in openSession
 * matters, because the service reads both while it is being created. The trimming of the cache and
 * the reading of the user agent are tested without a session.
 */
import { TestBed } from '@angular/core/testing';
import { Store } from '@ngrx/store';
import {
  provideTranslateLoader,
  provideTranslateService,
  TranslateLoader,
  type TranslationObject,
} from '@ngx-translate/core';
import { of, Subject, throwError } from 'rxjs';
import { loadSettings } from '../environment/settings';
import { User } from '../models/people/user';
import { EncryptedLocalStorage } from '../storage/encrypted-local-storage';
import { StorageKey } from '../storage/storage-keys';
import { provideAppStore } from '../store/app-state';
import { UserInfoAction, UserInfoActionType } from '../store/user-info';
import { readDeviceInfos } from './device-info';
import { Language } from './language';
import { type CacheTrim, maxCacheStorageSize, trimResponseCache } from './response-cache';
import { TolvarinService } from './tolvarin.service';

const configured = {
  apiBaseUrl: 'http://localhost:4201',
  pushUrl: 'http://localhost:4201',
  serverPublicKey: 'new key',
  turnHost: 'turn.test',
  turnCredential: 'turn secret',
};
/**
 * Lets a test decide when the Arabic texts arrive, so that another choice can overtake them.
 */
const arabic = new Subject<TranslationObject>();

/**
 * Three outcomes: Arabic waits, 'xx' fails, and any other language is there at once.
 */
class Texts extends TranslateLoader {
  override getTranslation = (language: string) =>
    language === Language.AR ? arabic : language === 'xx' ? throwError(() => new Error('offline')) : of({});
}

async function openSession(stored: Record<string, unknown> = {}) {
  // A data: address carries the JSON in itself, so no server is needed.
  const file = `data:application/json,${encodeURIComponent(JSON.stringify(configured))}`;
  await loadSettings(file);
  // Has to happen before the injection below: the constructor already looks at the stored user,
  // company and language.
  for (const [key, value] of Object.entries(stored))
    EncryptedLocalStorage.CACHE.set(key as StorageKey, value);
  TestBed.configureTestingModule({
    providers: [provideAppStore(), provideTranslateService({ loader: provideTranslateLoader(Texts) })],
  });
  return TestBed.inject(TolvarinService);
}

// Vitest would call a function returned from this hook as its cleanup, and a spy is a function;
// `void` returns nothing.
beforeEach(() => void vi.spyOn(console, 'log').mockReturnValue());
// The cache is static and outlives the injector, so values would leak into the next test.
afterEach(() => {
  EncryptedLocalStorage.CACHE.clear();
  localStorage.clear();
  sessionStorage.clear();
});

it('uses a newly configured server key, but the address that the user had chosen', async () => {
  const session = await openSession({
    [StorageKey.ServerPublicKey]: 'old key',
    [StorageKey.BaseUrl]: 'https://api.chosen.example',
  });
  expect(session.serverPublicKey).toBe('new key');
  expect(session.baseUrl).toBe('https://api.chosen.example');
});

it('asks a server that is just starting again for the settings', async () => {
  // The first request fails, the second is answered with 503, and the third reaches the real
  // fetch, which reads the data: address.
  vi.spyOn(window, 'fetch')
    .mockRejectedValueOnce(new Error('refused'))
    .mockResolvedValueOnce(new Response('', { status: 503 }));
  expect((await openSession()).baseUrl).toBe('http://localhost:4201');
});

it('gives the configured push address to the configured server alone', async () => {
  const session = await openSession();
  // The push address is computed from baseUrl, hence the assignment first. Port 42010 below begins
  // like the configured 4201, so comparing only the beginning of addresses would confuse the two.
  const pushOf = (address: string) => {
    session.baseUrl = address;
    return session.generateDefaultPushUrl();
  };
  expect(pushOf('http://localhost:4201/')).toBe('http://localhost:4201');
  expect(pushOf('https://api.other.example:8443/path')).toBe('https://push.other.example');
  expect(pushOf('api.other.example')).toBe('https://push.other.example');
  // Without a domain, there is no other address.
  for (const address of ['http://localhost:42010', 'http://127.0.0.1:5310', 'https://[fe80::1]:8443'])
    expect(pushOf(`${address}/path`)).toBe(address);
});

it('keeps the stored user until the data load has fetched them, with their models in working order', async () => {
  const session = await openSession({
    [StorageKey.UserInfo]: { id: 7, firstName: 'Ada' },
    [StorageKey.Company]: { id: 1, features: ['marketplace'] },
  });
  // Stored values are plain records; the constructor copies them onto new models, without which
  // hasFeature would not exist.
  expect(session.userInfo).toBeInstanceOf(User);
  expect(session.userInfo?.id).toBe(7);
  expect(session.company?.hasFeature('marketplace' as never)).toBe(true);

  const user = new User().deserialize({ id: 7, first_name: 'Grace', settings: { encryption: true } });
  // The session follows the store and takes over a user who has an id, along with the encryption
  // setting.
  TestBed.inject(Store).dispatch(new UserInfoAction(UserInfoActionType.SET_USERINFO, user));
  expect(session.userInfo?.firstName).toBe('Grace');
  expect(session.encryptionEnabled).toBe(true);
});

it('switches to a language once its texts are there, and to the one chosen last', async () => {
  const session = await openSession({ [StorageKey.UserLanguage]: Language.DE });
  session.userLanguage = 'xx' as Language;
  session.userLanguage = Language.AR;
  // 'xx' has failed and Arabic is still waiting, so German stays in both places.
  expect([session.userLanguage, document.documentElement.lang]).toEqual(['de', 'de']);
  session.userLanguage = Language.EN;
  // Arabic arrives after English was chosen. The setter sees that it is no longer the current
  // language and changes nothing, so the direction stays 'ltr'.
  arabic.next({});
  expect([session.userLanguage, document.documentElement.lang, document.documentElement.dir]).toEqual([
    'en',
    'en',
    'ltr',
  ]);
});

it('describes itself without names and secrets', async () => {
  const session = await openSession({
    [StorageKey.UserInfo]: { id: 7, firstName: 'Confidential', email: 'confidential@example.org' },
  });
  session.clientSecret = 'client secret';
  session.proxy = { type: 'http', host: 'proxy', port: '1', user: 'proxy user', pass: 'proxy secret' };
  const log = JSON.stringify(await session.getLog());
  // 'client secret' has 13 characters, and the length is all that is logged.
  expect(log).toContain('"clientSecretLength":13');
  expect(log).not.toMatch(/confidential|client secret|turn secret|proxy user|proxy secret/i);
});

it('shows the changelog once for each version that has news', async () => {
  const session = await openSession({ [StorageKey.UserLanguage]: Language.EN });
  expect(session.showChangelog$.value).toBe(true);
  session.didShowChangelog();
  // shouldShowChangelog reads the local storage again, which shows that the version was remembered
  // and not just the flag cleared.
  expect([session.showChangelog$.value, session.shouldShowChangelog()]).toEqual([false, false]);
});

it('drops the oldest answers only until the storage is small enough', async () => {
  const entries = ['oldest', 'older', 'new'].map((name) => new Request(`https://cache.test/${name}`));
  // Two above the limit, and each deletion frees one: after 'older' the size equals the limit,
  // which is small enough, and 'new' stays.
  let used = maxCacheStorageSize + 2;
  const deleted: string[] = [];
  const cache = {
    keys: async () => entries,
    delete: async (request: Request) => {
      used -= 1;
      // push returns the new length, which is at least 1, so this reports success as a real cache
      // does.
      return !!deleted.push(request.url.split('/').at(-1)!);
    },
  } as CacheTrim;
  await trimResponseCache(cache, async () => used);
  expect(deleted).toEqual(['oldest', 'older']);
});

// The first string also names Chrome and Safari, so it passes only if Edge is tried before them.
it.each([
  [
    'Mozilla/5.0 (Windows NT 10.0; Win64; x64) AppleWebKit/537.36 Chrome/120.0.0.0 Safari/537.36 Edg/120.0.1',
    'Windows 10.0 Edge 120.0.1',
  ],
  [
    'Mozilla/5.0 (Macintosh; Intel Mac OS X 10_15_7) AppleWebKit/605.1 Version/16.4 Safari/605.1',
    'macOS 10.15.7 Safari 16.4',
  ],
  ['Mozilla/5.0 (X11; Linux x86_64; rv:121.0) Gecko/20100101 Firefox/121.0', 'Linux  Firefox 121.0'],
  ['curl', 'unknown  unknown '],
])('reads the machine from %s', (userAgent, expected) => {
  // Joins system, its version, browser and its version in that order; an empty version leaves two
  // spaces in a row, as after Linux.
  expect(Object.values(readDeviceInfos(userAgent)).join(' ')).toBe(expected);
});
