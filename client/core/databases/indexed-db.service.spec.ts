/*
 * Runs the service against the `indexedDB` of the test environment: upgrades, indexes, size
 * estimates, rollback and lost connections. Each test makes its own service, because the
 * constructor opens the databases at once and some tests must prepare an old one first. The shared
 * `service` variable serves `byIndex` and the cleanup after each test.
 */
import { deleteDatabase, IndexedDBService, idbRequestToPromise } from './indexed-db.service';
import { IndexedDBDatabase as Db, IndexedDBStore as Store } from './indexed-db-schema';

let service: IndexedDBService;

beforeEach(async () => {
  for (const method of ['log', 'error'] as const) vi.spyOn(console, method).mockReturnValue();
  // A new service opens the databases of the schema first, since `deleteAll` deletes only those it
  // has open.
  await new IndexedDBService().deleteAll(); // other files of the run leave theirs
});
afterEach(() => service.deleteAll());

const byIndex = (database: Db, store: Store, index: string, key: IDBValidKey) =>
  service.callOnStore(
    database,
    store,
    (handle) => idbRequestToPromise(handle.index(index).getAll(key)),
    'readonly',
  );

it('adds what the schema has gained to an older database and keeps its records', async () => {
  const request = indexedDB.open(Db.CacheDB, 1);
  request.onupgradeneeded = () =>
    request.result
      .createObjectStore(Store.CacheDB_Messages, { keyPath: ['id'] })
      .put({ id: 5, channel_id: 7, time: 9 });
  // This connection has no `onversionchange` handler, so leaving it open would block the service's
  // upgrade from version 1.
  (await idbRequestToPromise(request)).close();

  service = new IndexedDBService();
  expect(await service.get(Db.CacheDB, Store.CacheDB_Messages, [5])).toMatchObject({ id: 5 });
  expect(await service.get(Db.CacheDB, Store.CacheDB_Messages, 5)).toBeUndefined();
  // An index is named by its joined paths, and one added in an upgrade also covers records already
  // stored.
  expect(await byIndex(Db.CacheDB, Store.CacheDB_Messages, 'channel_id,time', [7, 9])).toHaveLength(1);
});

it('finds a record under each element of a list member, and refuses one without its key', async () => {
  service = new IndexedDBService();
  const record = { id: 1, folderId: ['b'] };
  expect(await service.set(Db.CacheDB, Store.CacheDB_Files, record)).toBe(true);
  expect(await byIndex(Db.CacheDB, Store.CacheDB_Files, 'folderId', 'b')).toEqual([record]);
  // `put` throws for a record without `id`, which `set` turns into false. The size below therefore
  // counts the first record alone.
  expect(await service.set(Db.CacheDB, Store.CacheDB_Files, { n: 2 })).toBe(false);
  const sizes = await service.getDBSizes();
  expect(sizes.find(({ dbName }) => dbName === Db.CacheDB)?.sizeBytes).toBe(JSON.stringify(record).length);
});

it('tells the size of a large store from some of its records', async () => {
  service = new IndexedDBService();
  // Starting at 100 keeps each id at three digits, so each record has 19 characters of JSON. The
  // 20 sampled ones then give exactly 450 × 19 = 8550.
  const records = Array.from({ length: 450 }, (_, at) => ({ id: `record ${at + 100}` }));
  const sizeOfCache = async () =>
    (await service.getDBSizes()).find(({ dbName }) => dbName === Db.CacheDB)!.sizeBytes;
  const before = await sizeOfCache();
  await service.callOnStore(Db.CacheDB, Store.CacheDB_Messages, async (store) =>
    records.forEach((record) => store.put(record)),
  );
  expect((await sizeOfCache()) - before).toBe(450 * JSON.stringify(records[0]).length);
});

it('leaves nothing of a write that failed halfway', async () => {
  service = new IndexedDBService();
  const half = service.callOnStores(
    Db.CacheDB,
    [Store.CacheDB_Files, Store.CacheDB_Messages],
    async ([files]) => {
      // Waiting for the request shows that even a write that had succeeded is undone when the
      // transaction aborts.
      await idbRequestToPromise(files.put({ id: 'half' }));
      throw new Error('no');
    },
  );
  await expect(half).rejects.toThrow('no');
  expect(await service.get(Db.CacheDB, Store.CacheDB_Files, ['half'])).toBeUndefined();
});

it('opens a database again that the browser has closed, but makes none anew that was deleted', async () => {
  service = new IndexedDBService();
  const closeFromOutside = async (isDeleted: boolean) => {
    // The transaction leads to the service's own connection. Calling `close()` on it fires no
    // event, so the close event is dispatched by hand below; its handler starts the reopening that
    // the next call waits for.
    const { db } = await service.callOnStore(Db.CacheDB, Store.CacheDB_Files, async (s) => s.transaction);
    db.close();
    if (isDeleted) await deleteDatabase(Db.CacheDB);
    db.dispatchEvent(new Event('close'));
  };
  await service.set(Db.CacheDB, Store.CacheDB_Files, { id: 'kept' });
  await closeFromOutside(false);
  expect(await service.get(Db.CacheDB, Store.CacheDB_Files, ['kept'])).toEqual({ id: 'kept' });
  await closeFromOutside(true);
  // Reopening aborts the upgrade that would create an empty database, so the service has no
  // connection and the call rejects.
  await expect(service.get(Db.CacheDB, Store.CacheDB_Files, ['kept'])).rejects.toThrow();
  expect((await indexedDB.databases()).map(({ name }) => name)).not.toContain(Db.CacheDB);
});
