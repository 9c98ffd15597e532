/*
 * Answers the page's request for processor load, memory and network request counts. Load and
 * counts are measured from one answer to the next, so each request also resets them: the counters
 * live on the main window, the last processor reading in this class.
 */
import { IPCCalls } from '@base/ipc-calls';
import type { ShellPerformanceMetrics } from '@base/shell-bridge';
import type { Host } from '../host';
import type { TolvarinWindow } from '../window/tolvarin-window';

/** The shell's figures for the client's performance records. Each answer covers the time since the one before. */
export class DCPerformanceMonitor {
  private lastReading?: { at: number; microseconds: number };

  constructor(
    private readonly host: Host,
    private readonly main: TolvarinWindow,
  ) {
    host.messages.request(IPCCalls.RMGetPerformanceMetrics, [], () => this.getMetrics());
  }

  private async getMetrics(): Promise<ShellPerformanceMetrics> {
    const { main } = this;
    // Copied before the reset below.
    const counts = {
      numberSuccessNetReq: main.windowNetReqSuccessCount,
      numberFailedNetReq: main.windowNetReqFailureCount,
    };
    main.windowNetReqSuccessCount = main.windowNetReqFailureCount = 0;
    return { cpuUsage: this.getCPUUsage(), memoryUsage: await this.getMemoryUsage(), ...counts };
  }

  /** Percent of one processor. */
  private getCPUUsage(): number {
    const { user, system } = process.cpuUsage();
    const [last, now] = [this.lastReading, { at: performance.now(), microseconds: user + system }];
    this.lastReading = now;
    // Microseconds over milliseconds, divided by 10, give percent: 50,000 µs in 1,000 ms is 5. The
    // first answer has nothing to compare with and is 0.
    return last && now.at > last.at ? (now.microseconds - last.microseconds) / (now.at - last.at) / 10 : 0;
  }

  private async getMemoryUsage(): Promise<number> {
    const memory = await this.host.runtime.memoryInfo();
    // Electron reports kilobytes; the private figure stands in where residentSet is missing or 0.
    return (memory.residentSet || memory.private) * 1000;
  }
}
