import { Injectable, InjectionToken, inject } from '@angular/core';
import { getAppBaseUrl } from '@base/utils';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import type { WorkerWrapper } from '@crypto/worker/worker-wrapper';
import { type MarkdownReply, type ParseRequest, ParserMessageType } from '@workers/markdown-messages';
import {
  AsyncSubject,
  BehaviorSubject,
  type Observable,
  Subject,
  defaultIfEmpty,
  firstValueFrom,
  map,
  of,
  takeUntil,
} from 'rxjs';
import { MarkdownWorkerClient } from './markdown-worker-client';

export const MARKDOWN_WORKER = new InjectionToken<() => WorkerWrapper>('starts a markdown worker', {
  providedIn: 'root',
  factory: () => () => new MarkdownWorkerClient(),
});

export enum ParserWorkerStatusEnum {
  Running = 'running',
  Terminated = 'terminated',
  Starting = 'starting',
}

/** Without one of these characters a text has no formatting, and needs no worker to tell. */
export const hasMarks = (text: string): boolean => /[*_~`\\]/.test(text);

type Answer = NonNullable<MarkdownReply['data']>;

interface Waiting {
  request: ParseRequest;
  /** The worker's answer; nothing when it gave none in time. */
  answer$: AsyncSubject<Answer>;
}

/**
 * Has message texts rendered by the markdown worker. Each request is answered: with its own text when the worker
 * cannot. The worker takes requests in their order, so only the first one that waits is under way and can hang.
 */
@Injectable({ providedIn: 'root' })
export class ParserService {
  private readonly makeWorker = inject(MARKDOWN_WORKER);
  private readonly devTools = inject(DeveloperToolsService);

  readonly parsingTimeEach = 3000;
  readonly workerStatus$ = new BehaviorSubject(ParserWorkerStatusEnum.Starting);
  private worker?: WorkerWrapper;
  private readonly workerReplaced$ = new Subject<void>();
  private parsingCounter = 0;
  private readonly waiting = new Map<number, Waiting>();
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    this.startWorker();
  }

  get workerStatus(): ParserWorkerStatusEnum {
    return this.workerStatus$.value;
  }
  set workerStatus(status: ParserWorkerStatusEnum) {
    this.workerStatus$.next(status);
  }

  /** Markup of an escaped text; with `noStyling` a text without its marks. Yields once. */
  parseMarkdown(text: string | null | undefined, noStyling = false): Observable<string | null> {
    if (!text) return of(null);
    return this.ask({ message: text, noStyling, renderBlock: true }).pipe(
      map(({ message }) => message),
      defaultIfEmpty(text),
    );
  }

  /** Whether a text uses markdown. A text that could not be looked at counts as if it did. */
  containsMarkdown(text: string | null | undefined): Observable<boolean> {
    if (!text) return of(false);
    return this.ask({ message: text, json: true }).pipe(
      map(({ styleTree }) => {
        const pieces = styleTree?.[0]?.children;
        return pieces?.length !== 1 || pieces[0].type !== 'text';
      }),
      defaultIfEmpty(true),
    );
  }

  async isMessageMarkdownStyled(text: string): Promise<boolean> {
    return hasMarks(text) && firstValueFrom(this.containsMarkdown(text)).catch(() => true);
  }

  startWorker(): void {
    this.workerReplaced$.next();
    this.worker?.terminate();
    this.workerStatus = ParserWorkerStatusEnum.Starting;
    const worker = (this.worker = this.makeWorker());
    worker
      .onmessage()
      .pipe(takeUntil(this.workerReplaced$))
      .subscribe(({ data }: MessageEvent<MarkdownReply>) => this.onReply(data));
    worker
      .onerror()
      .pipe(takeUntil(this.workerReplaced$))
      .subscribe(() => this.giveUpOnWorker());
    const data = { baseUrl: getAppBaseUrl(), enableHighlighting: true };
    worker.postMessage({ type: ParserMessageType.InitWorker, data });
  }

  terminateWorker(): void {
    this.worker?.terminate();
    this.workerStatus = ParserWorkerStatusEnum.Terminated;
  }

  /** Replaces a worker that hangs. Another one is still starting, and gets its time. */
  restartWorker(): void {
    if (this.workerStatus === ParserWorkerStatusEnum.Running) this.terminateWorker();
    if (this.workerStatus !== ParserWorkerStatusEnum.Terminated) return;
    if (this.devTools.isFlagEnabled(DeveloperFlags.PreventRestartWorker))
      return console.warn('Experimental Dev Flag is set that avoids a Worker restart.');
    console.info('[MD-PARSER] Worker gets restarted');
    this.startWorker();
  }

  private ask(what: Omit<ParseRequest['data'], 'id'>): Observable<Answer> {
    const isOver = this.workerStatus === ParserWorkerStatusEnum.Terminated;
    if (isOver && !this.devTools.isFlagEnabled(DeveloperFlags.PreventRestartWorker)) {
      console.info('[MD-PARSER] Start Worker');
      this.startWorker();
    }
    const id = this.parsingCounter++;
    const request: ParseRequest = { type: ParserMessageType.ParseMessage, data: { id, ...what } };
    const answer$ = new AsyncSubject<Answer>();
    this.waiting.set(id, { request, answer$ });
    this.worker!.postMessage(request);
    if (this.waiting.size === 1) this.timeFirst();
    return answer$;
  }

  private onReply(reply: MarkdownReply | undefined): void {
    // Said at the start, and again while it waits for something and does not hang.
    if (reply?.type === ParserMessageType.InitWorker) {
      this.workerStatus = ParserWorkerStatusEnum.Running;
      return this.timeFirst();
    }
    const waiting = reply?.data && this.waiting.get(reply.data.id);
    if (!waiting) return;
    this.waiting.delete(reply.data!.id);
    this.timeFirst();
    waiting.answer$.next(reply.data!);
    waiting.answer$.complete();
  }

  private timeFirst(): void {
    clearTimeout(this.timer);
    if (this.waiting.size) this.timer = setTimeout(() => this.onTimeout(), this.parsingTimeEach);
  }

  private onTimeout(): void {
    console.debug('terminate worker due to timeout');
    // All requests end here: none waits once more for a worker that is not running.
    if (this.workerStatus !== ParserWorkerStatusEnum.Running) {
      this.restartWorker();
      return this.release([...this.waiting.keys()]);
    }
    const [hanging, ...others] = this.waiting.keys();
    this.restartWorker();
    for (const id of others) this.worker!.postMessage(this.waiting.get(id)!.request);
    this.release([hanging]);
  }

  private giveUpOnWorker(): void {
    this.terminateWorker();
    this.release([...this.waiting.keys()]);
  }

  private release(ids: number[]): void {
    const released = ids.map((id) => this.waiting.get(id)!);
    for (const id of ids) this.waiting.delete(id);
    this.timeFirst();
    for (const { answer$ } of released) answer$.complete();
  }
}
