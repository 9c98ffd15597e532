import { HttpClient, HttpErrorResponse } from '@angular/common/http';
import type { EnvironmentProviders, Provider, Type } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { LoggerService } from '@core/logging/logger.service';
import { AnswerSignatureService } from '@core/request/answer-signature.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { TranslateService } from '@ngx-translate/core';
import { Observable, Subject, defer, lastValueFrom, of, throwError, toArray } from 'rxjs';
import { describe, expect, it, vi } from 'vitest';

export interface SentCall {
  /** Server address, without the path. */
  host: string;
  path: string;
  /** The session fields that led the form, joined by a blank. */
  session: string;
  /** The remaining fields in the order sent. */
  form: Record<string, string>;
}

type Providers = (Provider | EnvironmentProviders)[];
type Answer = { payload?: unknown; refusal?: string; offline?: true };

export const harnessSession = {
  baseUrl: 'https://api.test',
  appName: 'test client',
  clientSecret: 'client-key',
  deviceId: 'device-1',
  userInfo: { id: 1 },
  company: { id: 3, settings: { encryption: true } },
  userLanguage: 'de',
  appType: 'tolvarin',
};

/** A server that records what it is sent and answers as told, with an empty payload record where nothing was told. */
export class ApiHarness {
  readonly sent: SentCall[] = [];
  /** The session of this harness; a test may change its values. */
  readonly session = structuredClone(harnessSession);
  /** What the user chooses in each dialog; the title keys shown so far. */
  reaction = 'Continue';
  readonly dialogs: string[] = [];

  /** Of people, nothing newer is known than a test's records say. */
  private readonly answers = new Map<string, Answer[]>([['/users/infos', [{ payload: { users: [] } }]]]);
  private otherwise: Answer = { payload: {} };

  constructor(providers: Providers = []) {
    TestBed.resetTestingModule();
    TestBed.configureTestingModule({
      providers: [
        { provide: TolvarinService, useValue: this.session },
        {
          provide: HttpClient,
          useValue: { post: (url: string, body: string) => defer(() => this.post(url, body)) },
        },
        { provide: AnswerSignatureService, useValue: { validateSignature: () => Promise.resolve(true) } },
        { provide: LoggerService, useValue: { ephemeral: () => undefined } },
        { provide: TranslateService, useValue: { instant: (key: string) => key } },
        { provide: GlobalDialogMessageService, useValue: this.dialogService() },
        ...providers,
      ],
    });
  }

  inject<S>(service: Type<S>): S {
    return TestBed.inject(service);
  }

  /** Answers the calls of a path in turn; the last answer stays. */
  answer(path: string, ...payloads: unknown[]): this {
    this.answers.set(
      path,
      payloads.map((payload) => ({ payload })),
    );
    return this;
  }

  /** Refuses a path, or every path, with this code. */
  refuse(code: string, path?: string): this {
    return this.fail({ refusal: code, payload: {} }, path);
  }

  /** Lets the connection fail, for a path or for all. */
  disconnect(path?: string): this {
    return this.fail({ offline: true }, path);
  }

  /** Everything that a call yields; a call that fails or does not end fails the test. */
  async values<T>(call: Observable<T>): Promise<T[]> {
    return lastValueFrom(call.pipe(toArray()));
  }

  async result<T>(call: Observable<T>): Promise<T> {
    const values = await this.values(call);
    expect(values).toHaveLength(1);
    return values[0];
  }

  private fail(answer: Answer, path?: string): this {
    if (path) this.answers.set(path, [answer]);
    else this.otherwise = answer;
    return this;
  }

  private post(url: string, body: string): Observable<string> {
    const { origin, pathname } = new URL(url);
    const fields = [...new URLSearchParams(body)];
    const isSession = ([name]: [string, string]) => name === 'client_key' || name === 'device_id';
    const first = fields.findIndex((field) => !isSession(field));
    const leading = first < 0 ? fields.length : first;
    this.sent.push({
      host: origin,
      path: pathname,
      session: fields
        .slice(0, leading)
        .map(([name]) => name)
        .join(' '),
      form: Object.fromEntries(fields.slice(leading)),
    });
    const told = this.answers.get(pathname) ?? [];
    const answer = (told.length > 1 ? told.shift() : told[0]) ?? this.otherwise;
    // 503, because every other failure may be tried again for half a minute.
    if (answer.offline) return throwError(() => new HttpErrorResponse({ status: 503, url }));
    const status = answer.refusal ? { value: 'FAILED', short_message: answer.refusal } : { value: 'OK' };
    return of(JSON.stringify({ status, payload: answer.payload, signature: 'ab' }));
  }

  private dialogService() {
    return {
      $dialogMessageToDisplay: new Subject(),
      askToContinue: async (_title: string, text: string) => {
        this.dialogs.push(text);
        return this.reaction === 'Continue';
      },
      showNotice: async (_kind: unknown, title: string) => void this.dialogs.push(title),
      showErrorWithCustomReactions: () => of('Cancel'),
      showError: (key: string) => void this.dialogs.push(key),
    };
  }
}

/** A call, its path, the fields after the session's, and where it differs from a call within the session. */
export type CallRow<S> = readonly [
  call: (service: S) => Observable<unknown>,
  path: string,
  form: Record<string, string>,
  differs?: { session?: string; host?: string; setUp?: (harness: ApiHarness) => void },
];

/**
 * Runs a table of calls: each must send exactly this form, in this order, and must end in one `ApiError`
 * when the server refuses and when no answer comes.
 */
export function testCalls<S>(
  service: Type<S>,
  rows: Record<string, CallRow<S>>,
  providers: Providers = [],
): void {
  describe(`calls of ${service.name.replace(/^_/, '')}`, () => {
    for (const [name, [call, path, form, differs = {}]] of Object.entries(rows))
      it(name, async () => {
        const harness = new ApiHarness(providers);
        differs.setUp?.(harness);
        await harness.values(call(harness.inject(service)));
        const sent = harness.sent.find((one) => one.path === path);
        expect(
          sent,
          `nothing sent to ${path}, but to ${harness.sent.map((one) => one.path).join()}`,
        ).toBeDefined();
        expect(Object.entries(sent!.form)).toEqual(Object.entries(form));
        expect(sent!.session).toBe(differs.session ?? 'client_key device_id');
        expect(sent!.host).toBe(differs.host ?? harnessSession.baseUrl);

        vi.spyOn(console, 'error').mockReturnValue();
        for (const fail of [
          (b: ApiHarness) => b.refuse('invalid_request', path),
          (b: ApiHarness) => b.disconnect(path),
        ]) {
          const failing = new ApiHarness(providers);
          differs.setUp?.(failing);
          fail(failing);
          expect(await failing.result(call(failing.inject(service)))).toBeInstanceOf(ApiError);
        }
      });
  });
}
