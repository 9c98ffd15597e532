import { sleep } from '@base/sleep';
import { IndexedDBDatabase } from '@core/databases/indexed-db-schema';
import { removePlainLog } from '@core/logging/local-storage-logger';
import { hasStayingSession } from '@core/storage/encrypted-local-storage';
import { keepIn } from '@core/storage/keep-in';

/** Marks that a user who does not stay signed in left their data in the databases of this browser. */
const LEAVES_DATA = 'leavesData';
/** Written by the session into the session storage, so it is gone with the window. */
const STAYS_SIGNED_IN = 'stayLoggedIn';
const OPEN_WINDOWS = 'tolvarin-windows';
const PATIENCE_MS = 2000;

export function rememberLeftData(staysSignedIn: boolean): void {
  if (staysSignedIn) localStorage.removeItem(LEAVES_DATA);
  else keepIn(localStorage, LEAVES_DATA, 'true');
}

/**
 * Removes what a former user left who did not want to stay signed in. It happens at the next start, since a page that
 * is about to go cannot know whether it is closed or reloaded; and only without other windows, which still need it.
 */
export async function cleanUpFormerSession(): Promise<void> {
  if (!navigator.locks) return;
  await navigator.locks.request(OPEN_WINDOWS, { ifAvailable: true }, async (isAlone) => {
    const isOver = localStorage.getItem(LEAVES_DATA) && !sessionStorage.getItem(STAYS_SIGNED_IN);
    // The databases also hold what belongs to a user who stays signed in.
    if (isAlone && isOver && !hasStayingSession()) await deleteLeftData();
  });
  await new Promise<void>((resolve) => {
    void navigator.locks.request(OPEN_WINDOWS, { mode: 'shared' }, () => {
      resolve();
      return new Promise(() => undefined); // held as long as this window lives
    });
  });
}

async function deleteLeftData(): Promise<void> {
  // Those of the device encryption have a name for each session.
  const names = (await indexedDB.databases().catch(() => [])).map(({ name }) => name ?? '');
  const cryptoDatabases = names.filter((name) => name.startsWith(IndexedDBDatabase.CryptoDB));
  const databases = [...Object.values(IndexedDBDatabase), ...cryptoDatabases].map(
    (name) =>
      new Promise<void>((resolve) => {
        const request = indexedDB.deleteDatabase(name);
        request.onsuccess = request.onerror = () => resolve();
      }),
  );
  const caches = window.caches
    .keys()
    .then((names) => Promise.all(names.map((name) => window.caches.delete(name))));
  const patience = sleep(PATIENCE_MS);
  await Promise.race([Promise.allSettled([...databases, caches]), patience]);
  removePlainLog();
  localStorage.removeItem(LEAVES_DATA);
}
