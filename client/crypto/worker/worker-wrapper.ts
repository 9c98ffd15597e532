/*
 * Passes a worker's events on to subscribers and their messages to the worker. A subclass's
 * constructor must set the worker first and then call setupMsgHandlers, which returns without
 * effect while the field is empty. Subscribers get observables, so only the wrapper and its
 * subclasses can emit.
 */
import { type Observable, Subject } from 'rxjs';

/** The page's side of a worker: its messages and errors as streams. */
export abstract class WorkerWrapper {
  protected worker?: Worker;
  protected readonly onMessage = new Subject<MessageEvent>();
  protected readonly onError = new Subject<Event>();

  constructor() {
    if (typeof Worker === 'undefined') throw new Error('WebWorker is not enabled');
  }

  postMessage(message: unknown): void {
    this.worker?.postMessage(message);
  }

  onmessage(): Observable<MessageEvent> {
    return this.onMessage.asObservable();
  }

  onerror(): Observable<Event> {
    return this.onError.asObservable();
  }

  terminate(): void {
    this.worker?.terminate();
  }

  protected setupMsgHandlers(): void {
    if (!this.worker) return;
    this.worker.onmessage = (event) => this.onMessage.next(event);
    this.worker.onerror = (event) => this.onError.next(event);
    // Data that cannot be deserialized counts as an error, since no usable message arrives.
    this.worker.onmessageerror = (event) => this.onError.next(event);
  }
}
