/*
 * Gathers measurements of memory, storage, requests and user interactions and writes them as timed
 * records to the log database. Once started, it collects immediately and then at a fixed interval,
 * and each round ends by deleting records that are too old. Interaction times pile up in memory
 * between rounds and return there if they cannot be written. A measurement that fails or is
 * unavailable is left out, so it does not stop the round.
 */
import { Injectable, inject } from '@angular/core';
import { IndexedDBDatabase, IndexedDBStore } from '../databases/indexed-db-schema';
import { IndexedDBService, idbRequestToPromise } from '../databases/indexed-db.service';
import { RequestMetricsService } from '../request/request-metrics.service';
import { CACHE_NAME } from '../session/response-cache';
import { ShellBridgeService } from '../session/shell-bridge.service';

/**
 * Records store the number, not the name: reordering the members would change the meaning of
 * records already on disk.
 */
export enum PerformanceMetricType {
  WebMemoryUsage,
  WebStorageUsage,
  NetworkRequests,
  DCMetrics,
  UserInteractionTimings,
}

export enum TrackedInteraction {
  OpenChat = 'OpenChat',
  SendMessage = 'SendMessage',
}

export interface PerformanceMetric {
  /** Milliseconds since 1970. */
  time: number;
  type: PerformanceMetricType;
  data: unknown;
}

/**
 * Five minutes.
 */
const collectionInterval = 300_000;
/**
 * 720 hours, which is 30 days.
 */
const metricStoragePeriod = 720 * 3_600_000;

/** Records on this machine how the client behaves over time. The records leave it only with the log export. */
@Injectable({ providedIn: 'root' })
export class PerformanceMonitorService {
  private readonly databases = inject(IndexedDBService);
  private readonly requestMetrics = inject(RequestMetricsService);
  private readonly shell = inject(ShellBridgeService);

  running = false;
  /**
   * Not readonly, because each round swaps in a new map.
   */
  private loggedUserInteractionTimes = new Map<TrackedInteraction, number[]>();
  private readonly currentlyTrackedInteractions = new Map<string, number>();

  start(): void {
    // A second call would add another interval and record everything twice.
    if (this.running) return;
    this.running = true;
    console.info(
      `[INFO] PerformanceMonitorService.start the origin is isolated: ${window.crossOriginIsolated}`,
    );
    setInterval(() => void this.collect(), collectionInterval);
    void this.collect();
  }

  /** Keeps what was gathered so far, without the costly measurements: for a page that is about to go. */
  flushCollectedMetrics(): Promise<void> {
    return this.collect(true);
  }

  startTrackingInteraction(kind: TrackedInteraction, id: string | number): void {
    // Kind and id form the key, such as 'OpenChat5'. Starting the same key again before its end
    // restarts the measurement.
    this.currentlyTrackedInteractions.set(`${kind}${id}`, performance.now());
  }

  endTrackingInteraction(kind: TrackedInteraction, id: string | number): void {
    const startedAt = this.currentlyTrackedInteractions.get(`${kind}${id}`);
    // An end without a start is ignored, as is a second end, since the first one removes the
    // entry.
    if (startedAt === undefined) return;
    this.currentlyTrackedInteractions.delete(`${kind}${id}`);
    const times = this.loggedUserInteractionTimes.get(kind) ?? [];
    times.push(Math.round(performance.now() - startedAt));
    this.loggedUserInteractionTimes.set(kind, times);
  }

  /** Every stored record, oldest first. */
  async exportLogs(): Promise<PerformanceMetric[]> {
    try {
      return await this.use(
        (store) => idbRequestToPromise(store.getAll() as IDBRequest<PerformanceMetric[]>),
        'readonly',
      );
    } catch {
      // An unreadable store gives an empty export instead of an error.
      return [];
    }
  }

  private async collect(flush = false): Promise<void> {
    if (!flush) {
      await this.record(PerformanceMetricType.WebMemoryUsage, await this.measureMemory());
      await this.record(PerformanceMetricType.WebStorageUsage, await this.measureStorage());
      // Without a shell, or when its call fails, this is undefined, and record() then writes
      // nothing.
      const shellMetrics = this.shell.shellBridge?.getPerformanceMetrics().catch(() => undefined);
      await this.record(PerformanceMetricType.DCMetrics, await shellMetrics);
    }
    await this.record(PerformanceMetricType.NetworkRequests, Object.fromEntries(this.requestMetrics.take()));
    const interactions = this.loggedUserInteractionTimes;
    // Swapped before the write is awaited, so interactions that end meanwhile land in the new map
    // and are neither lost nor written twice.
    this.loggedUserInteractionTimes = new Map();
    if (
      !(await this.record(PerformanceMetricType.UserInteractionTimings, Object.fromEntries(interactions)))
    ) {
      // Older times go first: if [120] could not be written and 80 was added meanwhile, the next
      // round writes [120, 80].
      this.putBack(interactions);
    }
    await this.deleteOld().catch(() => undefined);
  }

  private async record(type: PerformanceMetricType, data: unknown): Promise<boolean> {
    // Only undefined counts as no measurement; an empty object is still recorded. The result tells
    // whether a record was written.
    if (data === undefined) return false;
    try {
      await this.use((store) => idbRequestToPromise(store.add({ time: Date.now(), type, data })));
      return true;
    } catch {
      return false;
    }
  }

  private putBack(interactions: Map<TrackedInteraction, number[]>): void {
    for (const [kind, times] of interactions) {
      this.loggedUserInteractionTimes.set(kind, [
        ...times,
        ...(this.loggedUserInteractionTimes.get(kind) ?? []),
      ]);
    }
  }

  private async measureMemory(): Promise<unknown> {
    try {
      const { measureUserAgentSpecificMemory, memory } = performance as PerformanceWithMemory;
      // Browsers offer this measurement only to isolated pages. Otherwise the older
      // performance.memory is used, and where that is missing too, there is no record.
      if (window.crossOriginIsolated && measureUserAgentSpecificMemory && !this.shell.isShellApp) {
        // Taken out of its object, the method has lost its receiver, so performance is passed
        // again.
        const { bytes, breakdown } = await measureUserAgentSpecificMemory.call(performance);
        return { usedBytes: bytes, breakdown };
      }
      if (!memory) return undefined;
      const { usedJSHeapSize, totalJSHeapSize, jsHeapSizeLimit } = memory;
      return { usedBytes: usedJSHeapSize, totalJSHeapSize, sizeLimit: jsHeapSizeLimit };
    } catch (error) {
      console.error(
        '[ERROR] PerformanceMonitorService.collectMemoryUsage failed to collect memory usage metric.',
        error,
      );
      return undefined;
    }
  }

  private async measureStorage(): Promise<unknown> {
    try {
      // Counts characters of the JSON text, not bytes, and includes session storage.
      const localstorageUsage = JSON.stringify(localStorage).length + JSON.stringify(sessionStorage).length;
      const estimate = (await navigator.storage.estimate()) as EstimateWithDetails;
      if (!estimate.usage) return { cacheUsage: 0, idbUsage: 0, localstorageUsage, idbUsageDetails: [] };
      const sizes = await this.databases.getDBSizes();
      const idbUsageDetails = sizes.map((size) => ({ ...size, sizeBytes: size.sizeBytes * 2 }));
      // Not every browser breaks its estimate down. Without details, the cache is measured body by
      // body and the database sizes are added up from the doubled values: 100 and 50 give 300.
      const details = estimate.usageDetails;
      return {
        cacheUsage: details ? (details.caches ?? 0) : await sizeOfCache(),
        idbUsage: details
          ? (details.indexedDB ?? 0)
          : idbUsageDetails.reduce((sum, { sizeBytes }) => sum + sizeBytes, 0),
        localstorageUsage,
        idbUsageDetails,
      };
    } catch {
      return undefined;
    }
  }

  private async deleteOld(): Promise<void> {
    const limit = Date.now() - metricStoragePeriod;
    await this.use(
      (store) =>
        new Promise<void>((resolve, reject) => {
          const request = store.openCursor();
          request.onerror = () => reject(request.error);
          request.onsuccess = () => {
            const cursor = request.result;
            // Stops at the first record that is young enough, which relies on the store yielding
            // records in order of time. A record exactly at the limit stays.
            if (!cursor || (cursor.value as PerformanceMetric).time >= limit) return resolve();
            cursor.delete();
            // Triggers onsuccess again with the next record, or with null at the end.
            cursor.continue();
          };
        }),
    );
  }

  private use<T>(
    work: (store: IDBObjectStore) => Promise<T>,
    mode: IDBTransactionMode = 'readwrite',
  ): Promise<T> {
    return this.databases.callOnStore(
      IndexedDBDatabase.LogDB,
      IndexedDBStore.LogDB_PerformanceMetrics,
      work,
      mode,
    );
  }
}

/**
 * Adds up the bodies only, without headers. Every cached response is read for this, so the cost
 * grows with the cache.
 */
async function sizeOfCache(): Promise<number> {
  const cache = await caches.open(CACHE_NAME);
  const responses = await cache.matchAll();
  const bodies = await Promise.all(responses.map((response) => response.blob()));
  return bodies.reduce((sum, { size }) => sum + size, 0);
}

/**
 * Both members are optional because browsers differ in which of them they have.
 */
interface PerformanceWithMemory extends Performance {
  measureUserAgentSpecificMemory?: () => Promise<{ bytes: number; breakdown: unknown }>;
  memory?: { usedJSHeapSize: number; totalJSHeapSize: number; jsHeapSizeLimit: number };
}

interface EstimateWithDetails extends StorageEstimate {
  usageDetails?: { caches?: number; indexedDB?: number };
}
