/*
 * Runs `LoggerService` and `IDBLogger` against the injected database service, with browser support
 * and performance metrics replaced by stubs. The tests cover the way of an entry from call to
 * export, the trimming and clearing of stores, and the component states. They share the global
 * console, the cached logger key and the database, so the hooks restore the console and tests that
 * need empty stores make them so first.
 */
import { TestBed } from '@angular/core/testing';
import { IndexedDBDatabase, IndexedDBStore } from '../databases/indexed-db-schema';
import { IndexedDBService, idbRequestToPromise } from '../databases/indexed-db.service';
import { BrowserSupportService } from '../services/browser-support.service';
import { PerformanceMonitorService } from '../services/performance-monitor.service';
import { EncryptedLocalStorage } from '../storage/encrypted-local-storage';
import { StorageKey } from '../storage/storage-keys';
import { IDBLogger } from './idb-logger';
import { LOG } from './log';
import { LogCategory, LogEntry, LogLevel } from './log-entry';
import { LoggerService } from './logger.service';

const consoleMethods = ['log', 'info', 'error', 'warn', 'debug'] as const;
/**
 * Taken before a test runs `init`, which replaces these methods on the global console.
 */
const own = Object.fromEntries(consoleMethods.map((name) => [name, console[name]]));
let databases: IndexedDBService;

beforeEach(() => {
  // `takeOverConsole` assigns these names with `??=`, so the mocks stay and show what was printed.
  for (const name of consoleMethods) console[`_${name}`] = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      {
        provide: BrowserSupportService,
        useValue: { getWebRTCSupport: () => Promise.reject(new Error('no devices')) },
      },
      { provide: PerformanceMonitorService, useValue: { exportLogs: () => Promise.resolve([]) } },
    ],
  });
  databases = TestBed.inject(IndexedDBService);
});

afterEach(() => {
  for (const name of consoleMethods) {
    delete console[`_${name}`];
    console[name] = own[name];
  }
});

const records = (store: IndexedDBStore) =>
  databases.callOnStore(IndexedDBDatabase.LogDB, store, (handle) => idbRequestToPromise(handle.getAll()));

describe('the log', () => {
  it('holds what was logged before and after the start, unreadable on disk', async () => {
    // Without a stored key the logger makes a new one and clears its stores, so the test starts
    // with none of the older entries.
    EncryptedLocalStorage.CACHE.delete(StorageKey.LoggerKey);
    const logger = TestBed.inject(LoggerService);
    window.logsBeforeAppStart = [{ type: 'info', args: ['early', 1] }];
    // Logged before `init`, so it waits in `pendingLogs`; the early entry above comes from the
    // page's own list instead.
    logger.error('pending', new Error('broken'));
    await logger.init(databases);
    const cyclic: Record<string, unknown> = { name: 'ring' };
    cyclic['self'] = cyclic;
    console.warn('late', cyclic);
    logger.ephemeral('trace', LogCategory.Socket);
    expect(console._warn).toHaveBeenCalledWith('late', cyclic);
    // A trace has level Info, so this is the method that would have printed it.
    expect(console._info).not.toHaveBeenCalledWith('trace');

    // A write is only begun when `log` ends, hence the polling. Other code may log as well, so
    // three is a lower limit.
    await vi.waitFor(async () =>
      expect((await records(IndexedDBStore.LogDB_All)).length).toBeGreaterThanOrEqual(3),
    );
    expect(JSON.stringify(await records(IndexedDBStore.LogDB_All))).not.toContain('early');
    const { logs, metaInfo } = await logger.export(true);
    expect(logs.all.map(({ message }) => message)).toEqual(
      expect.arrayContaining(['early', 'late', 'pending']),
    );
    const extraOf = (text: string) => logs.all.find(({ message }) => message === text)!.extraInfo[0];
    expect(extraOf('pending')).toMatch(/^Error: broken\nStack:\n/);
    expect(extraOf('late')).toEqual({ name: 'ring', self: '[Circular]' });
    // The trace is there without waiting for its timer because the export flushes the queue. The
    // array match also demands that it is the only one.
    expect(logs.ephemeral).toMatchObject([{ message: 'trace', _type: 'socket', level: LogLevel.Info }]);
    expect(metaInfo.webRTCInfo.featureSet).toBeUndefined();
  });

  it('forgets the oldest traces, and all it can no longer read', async () => {
    const first = new IDBLogger(databases);
    await first.checkAvailability();
    await first.clear();
    // Each export flushes 100 traces, just enough to set off a trim. Up to 300 nothing is deleted;
    // the last batch makes 400, and messages 0 to 99 go.
    for (let index = 0; index < 400; index++) {
      await first.log(new LogEntry(index, LogLevel.Info, [], LogCategory.NetworkRequest));
      // Each export writes what waits.
      if (index % 100 === 99) await first.export();
    }
    await vi.waitFor(async () => expect(await records(IndexedDBStore.LogDB_NetReqLogs)).toHaveLength(300));
    const { ephemeral } = await first.export();
    expect([ephemeral[0].message, ephemeral.at(-1)?.message]).toEqual([100, 399]);

    // Losing the key stands for a client whose storage was emptied: the next logger makes a new
    // key and clears what the old one wrote.
    EncryptedLocalStorage.CACHE.delete(StorageKey.LoggerKey);
    await new IDBLogger(databases).checkAvailability();
    expect(await records(IndexedDBStore.LogDB_NetReqLogs)).toEqual([]);
  });

  it('carries the state of each marked service, and null for one that fails', async () => {
    class Good {
      state = 5;
      @LOG('Good') getLog() {
        return Promise.resolve({ state: this.state });
      }
    }
    class Bad {
      @LOG('Bad') getLog() {
        return Promise.reject<Record<string, unknown>>(new Error('no'));
      }
    }
    new Good();
    new Bad();
    // This instance replaces the first in the registry. The registry holds a function, so the
    // state is read at export and gives 6, not 5.
    new Good().state = 6;
    const { componentLogs } = await TestBed.inject(LoggerService).export(false);
    expect(componentLogs).toMatchObject({ Good: { state: 6 }, Bad: null });
  });
});
