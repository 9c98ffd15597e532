export const CACHE_NAME = 'Tolvarin';
export const maxCacheStorageSize = 1024 ** 3;

export type CacheTrim = Pick<Cache, 'keys' | 'delete'>;

/** Drops the oldest answers until the page's whole storage is small enough again, or nothing is left to drop. */
export async function trimResponseCache(cache: CacheTrim, usage: () => Promise<number>): Promise<void> {
  for (const request of await cache.keys()) {
    if ((await usage()) <= maxCacheStorageSize) return;
    await cache.delete(request);
  }
}

export async function deleteResponseCaches(caches: CacheStorage): Promise<void> {
  await Promise.allSettled((await caches.keys()).map((name) => caches.delete(name)));
}
