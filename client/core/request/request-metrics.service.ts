import { Injectable } from '@angular/core';

export interface EndpointMetrics {
  /** Milliseconds from the call to its answer, retries and waits included. */
  timings: number[];
  /** Characters of the answers. */
  sizes: number[];
}

/** Time and size of every server answer by path, until the performance monitor collects them. */
@Injectable({ providedIn: 'root' })
export class RequestMetricsService {
  endpointRequestMetrics = new Map<string, EndpointMetrics>();

  add(path: string, timing: number, size: number): void {
    const entry = this.endpointRequestMetrics.get(path) ?? { timings: [], sizes: [] };
    entry.timings.push(timing);
    entry.sizes.push(size);
    this.endpointRequestMetrics.set(path, entry);
  }

  take(): Map<string, EndpointMetrics> {
    const collected = this.endpointRequestMetrics;
    this.endpointRequestMetrics = new Map();
    return collected;
  }
}
