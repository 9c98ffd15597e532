/*
 * Puts together the bundle that support receives: entries of the publishers, logs of the desktop
 * shell, component states, performance metrics and facts about browser, screen and WebRTC.
 * `export` runs the asynchronous parts side by side and reads the synchronous ones once those have
 * answered. The helpers below it turn a failed publisher, component or WebRTC query into a gap in
 * the result.
 */
import { Injectable, inject } from '@angular/core';
import { BrowserSupportService, MediaDeviceLists, WebRTCSupport } from '../services/browser-support.service';
import { PerformanceMetric, PerformanceMonitorService } from '../services/performance-monitor.service';
import type { ShellLogs, ShellProcessInfo } from '@base/shell-bridge';
import { ShellBridgeService } from '../session/shell-bridge.service';
import { ComponentLog, componentRegistry } from './log';
import { LogCategory, StoredLogEntry } from './log-entry';
import type { LogLists, LogPublisher } from './log-publisher';

export interface LogMetaInfo {
  browserInfo: {
    browserNameFromBSS: string;
    browserVerFromBSS?: string;
    majorVerFromBSS?: number;
    navigatorInfo: Record<string, unknown>;
    screenInfo: Record<string, unknown>;
  };
  /**
   * An empty object when there is no shell bridge.
   */
  shellInfo: ShellProcessInfo | Record<string, never>;
  webRTCInfo: { isAvailable: boolean; featureSet?: WebRTCSupport; devices?: MediaDeviceLists };
}

/** What support gets from a user who reports a problem. */
export interface LogExport {
  logs: LogLists;
  shellLogs: ShellLogs;
  metaInfo: LogMetaInfo;
  /**
   * Null marks a component whose `getLog` failed.
   */
  componentLogs: Record<string, ComponentLog | null>;
  performanceMetrics: PerformanceMetric[];
}

/**
 * Not every browser has all of these; a name it doesn't know is exported as an empty string.
 */
const navigatorProperties = [
  ...[
    'appCodeName',
    'appName',
    'appMinorVersion',
    'cpuClass',
    'platform',
    'plugins',
    'opsProfile',
    'userProfile',
  ],
  ...['systemLanguage', 'userLanguage', 'appVersion', 'userAgent', 'onLine', 'cookieEnabled', 'mimeTypes'],
];

/** Gathers the log bundle. A part that can't be had stays empty: the rest is worth having. */
@Injectable({ providedIn: 'root' })
export class LogExportService {
  private readonly browser = inject(BrowserSupportService);
  private readonly performance = inject(PerformanceMonitorService);
  private readonly shell = inject(ShellBridgeService);

  /**
   * `full` decides only which traces are included; all other parts are the same either way.
   */
  async export(publishers: readonly LogPublisher[], full: boolean): Promise<LogExport> {
    const [logs, shellLogs, performanceMetrics, featureSet, devices, componentLogs] = await Promise.all([
      readLogs(publishers, full),
      this.readShellLogs(),
      this.performance.exportLogs(),
      orNothing(() => this.browser.getWebRTCSupport()),
      orNothing(() => this.browser.getDevices()),
      readComponentLogs(),
    ]);
    return {
      logs,
      shellLogs,
      metaInfo: {
        browserInfo: {
          browserNameFromBSS: this.browser.browser,
          browserVerFromBSS: this.browser.fullVersion,
          majorVerFromBSS: this.browser.majorVersion,
          navigatorInfo: readNavigator(),
          screenInfo: readScreen(),
        },
        shellInfo: this.shell.shellBridge?.getInfo() ?? {},
        webRTCInfo: { isAvailable: this.browser.isVoipAvailable, featureSet, devices },
      },
      componentLogs,
      performanceMetrics,
    };
  }

  private async readShellLogs(): Promise<ShellLogs> {
    // Says so in words, so that a reader can tell a plain browser from a shell whose log is empty.
    if (!this.shell.shellBridge)
      return { logfile: '[The page does not run in the desktop shell]', crashpad: '' };
    try {
      // The await keeps a rejection inside this try; a bare return of the promise would let it
      // fail the whole export.
      return await this.shell.shellBridge.getLogs();
    } catch (error) {
      return { logfile: `[ERROR] The shell's logs could not be retrieved: ${String(error)}`, crashpad: '' };
    }
  }
}

async function readLogs(publishers: readonly LogPublisher[], full: boolean): Promise<LogLists> {
  const answers = await Promise.allSettled(publishers.map((publisher) => publisher.export()));
  // A publisher whose export was rejected is skipped, and the lists of the others are still used.
  const lists = answers.flatMap((answer) => (answer.status === 'fulfilled' ? [answer.value] : []));
  // Without `full` the VoIP traces fall away. Applied to the ephemeral lists alone, since ordinary
  // entries would not pass it.
  const isWanted = ({ _type }: StoredLogEntry) =>
    full || _type === LogCategory.NetworkRequest || _type === LogCategory.Socket;
  // The lists arrive joined by publisher and by store, so the order in time has to be made here.
  // The stored dates are text and are compared as milliseconds.
  const byDate = (one: StoredLogEntry, other: StoredLogEntry) =>
    Date.parse(one.entryDate) - Date.parse(other.entryDate);
  return {
    all: lists.flatMap(({ all }) => all).sort(byDate),
    ephemeral: lists
      .flatMap(({ ephemeral }) => ephemeral)
      .filter(isWanted)
      .sort(byDate),
  };
}

async function readComponentLogs(): Promise<Record<string, ComponentLog | null>> {
  // Undefined becomes null because JSON leaves out undefined members, and the failed component
  // would vanish from the bundle.
  const logs = [...componentRegistry].map(
    async ([name, getLog]) => [name, (await orNothing(getLog)) ?? null] as const,
  );
  return Object.fromEntries(await Promise.all(logs));
}

function readNavigator(): Record<string, unknown> {
  const properties = navigator as unknown as Record<string, unknown>;
  return Object.fromEntries(
    navigatorProperties.map((name) => {
      const value = properties[name];
      // `plugins` and `mimeTypes` are array-like objects that JSON would not show usefully, so
      // each is reduced to a list of names. A MIME type has no `name` and gives its `type`
      // instead. For plain values `??` keeps a false, such as that of `cookieEnabled`.
      const isList = typeof value === 'object' && value !== null;
      return [
        name,
        isList
          ? Array.from(value as ArrayLike<{ name?: string; type?: string }>, (item) => item.name ?? item.type)
          : (value ?? ''),
      ];
    }),
  );
}

function readScreen(): Record<string, unknown> {
  // The prefix keeps the sizes of both elements apart in one flat object. Only the body gets the
  // scroll sizes; for the other element the spread of false adds nothing.
  const sizes = (name: string, { clientWidth, clientHeight, scrollWidth, scrollHeight }: Element) => ({
    [`${name}_clientWidth`]: clientWidth,
    [`${name}_clientHeight`]: clientHeight,
    ...(name === 'document_body' && {
      [`${name}_scrollWidth`]: scrollWidth,
      [`${name}_scrollHeight`]: scrollHeight,
    }),
  });
  // Copied into a plain object because the properties of `screen` are inherited getters, which
  // JSON skips.
  const { width, height, availWidth, availHeight, colorDepth } = screen;
  return {
    window_innerWidth: innerWidth,
    window_innerHeight: innerHeight,
    ...sizes('document_documentElement', document.documentElement),
    ...sizes('document_body', document.body),
    screenObjInfo: { width, height, availWidth, availHeight, colorDepth },
    window_devicePixelRatio: devicePixelRatio,
  };
}

async function orNothing<T>(work: () => Promise<T>): Promise<T | undefined> {
  try {
    // `work` is called inside the try, so an exception thrown before it returns a promise is
    // caught like a rejection.
    return await work();
  } catch {
    return undefined;
  }
}
