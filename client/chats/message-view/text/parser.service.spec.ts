/*
 * Checks that `ParserService` answers each request, whatever the worker does. Fake workers collect
 * in `workers` in the order the service starts them, and a test plays their part by hand with
 * `start`, `answer` and `errors`. Timers are faked, so the limit of 3000 ms per text passes only
 * when a test advances the clock.
 */
import { TestBed } from '@angular/core/testing';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { type MarkdownReply, type MarkdownRequest, ParserMessageType } from '@workers/markdown-messages';
import { Subject, firstValueFrom } from 'rxjs';
import { MARKDOWN_WORKER, ParserService, ParserWorkerStatusEnum } from './parser.service';

class FakeWorker {
  readonly asked: string[] = [];
  readonly messages = new Subject<MessageEvent>();
  readonly errors = new Subject<Event>();
  isOver = false;
  /**
   * Only parse requests carry a `message`, so the one that starts the worker is not recorded.
   */
  postMessage = ({ data }: MarkdownRequest) =>
    'message' in data && this.asked.push(`${data.id} ${data.message}`);
  onmessage = () => this.messages;
  onerror = () => this.errors;
  terminate = () => void (this.isOver = true);
  start = () => this.reply({ type: ParserMessageType.InitWorker });
  answer = (id: number, message: string) =>
    this.reply({ type: ParserMessageType.ParseMessage, data: { id, message } });
  private reply = (data: MarkdownReply) => this.messages.next(new MessageEvent('message', { data }));
}

describe('ParserService', () => {
  const workers: FakeWorker[] = [];
  const setUp = (preventsRestart = false) => {
    // The tests share this array. It is emptied before the service is injected, whose constructor
    // starts `workers[0]`.
    workers.length = 0;
    const makeWorker = () => {
      workers.push(new FakeWorker());
      return workers.at(-1);
    };
    const isFlagEnabled = (flag: DeveloperFlags) =>
      preventsRestart && flag === DeveloperFlags.PreventRestartWorker;
    TestBed.configureTestingModule({
      providers: [
        { provide: MARKDOWN_WORKER, useValue: makeWorker },
        { provide: DeveloperToolsService, useValue: { isFlagEnabled } },
      ],
    });
    return TestBed.inject(ParserService);
  };
  const parse = (service: ParserService, ...texts: string[]) =>
    Promise.all(texts.map((text) => firstValueFrom(service.parseMarkdown(text))));

  beforeEach(() => void vi.useFakeTimers());
  afterEach(() => void vi.useRealTimers());

  it('matches answers by id, an empty one included, and asks nothing for an empty text', async () => {
    const service = setUp();
    workers[0].start();
    const results = parse(service, 'a', ' ', '');
    expect(workers[0].asked).toEqual(['0 a', '1  ']);
    // Answered in reverse order. The empty answer counts as one and is not replaced by the text, a
    // blank.
    workers[0].answer(1, '');
    workers[0].answer(0, '<em>a</em>');
    expect(await results).toEqual(['<em>a</em>', '', null]);
    vi.advanceTimersByTime(10_000);
    expect(workers).toHaveLength(1);
  });

  it('gives up only the text on which the worker hangs, and has a new worker do the others', async () => {
    const service = setUp();
    workers[0].start();
    const results = parse(service, 'slow', 'bad', 'c', 'd');
    // `slow` has until 3000; the sign of life at 2900 moves that to 5900, and its answer at 5800
    // gives `bad` until 8800. At 8700 the first worker still runs, at 8900 it has been replaced.
    vi.advanceTimersByTime(2900);
    workers[0].start(); // a sign of life
    vi.advanceTimersByTime(2900);
    workers[0].answer(0, 'SLOW');
    vi.advanceTimersByTime(2900);
    expect(workers).toHaveLength(1);
    vi.advanceTimersByTime(200);
    expect([workers[0].isOver, workers[1].asked]).toEqual([true, ['2 c', '3 d']]);
    workers[1].start();
    workers[1].answer(2, 'C');
    workers[1].answer(3, 'D');
    expect(await results).toEqual(['SLOW', 'bad', 'C', 'D']);
  });

  it('keeps nobody waiting for a worker that cannot start, or must not be replaced', async () => {
    let service = setUp();
    const first = parse(service, 'a', 'b');
    workers[0].errors.next(new Event('error'));
    expect(await first).toEqual(['a', 'b']);
    const styled = service.isMessageMarkdownStyled('*c*');
    // The question itself started the second worker. That one never says that it runs, so after
    // 3000 ms the text counts as styled.
    expect(workers).toHaveLength(2);
    vi.advanceTimersByTime(3000);
    expect(await styled).toBe(true);

    TestBed.resetTestingModule();
    service = setUp(true);
    workers[0].start();
    service.terminateWorker();
    // The flag keeps `ask` from starting a worker, so the requests wait out the timer and yield
    // their own texts.
    const last = parse(service, 'a', 'b');
    vi.advanceTimersByTime(3000);
    expect(await last).toEqual(['a', 'b']);
    expect([workers.length, service.workerStatus]).toEqual([1, ParserWorkerStatusEnum.Terminated]);
  });
});
