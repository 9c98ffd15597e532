import { whenIdle } from '@base/when-idle';
import { HttpClient, HttpErrorResponse, HttpParams } from '@angular/common/http';
import { inject } from '@angular/core';
import { Router } from '@angular/router';
import {
  Observable,
  catchError,
  concatMap,
  defaultIfEmpty,
  defer,
  filter,
  map,
  of,
  tap,
  throwError,
  timeout,
} from 'rxjs';
import { GlobalDialogMessageService } from '../dialogs/global-dialog-message.service';
import { ErrorMessageReaction } from '../dialogs/dialog-message';
import { GlobalErrorKey } from '../dialogs/global-error-key';
import { LogCategory } from '../logging/log-entry';
import { LoggerService } from '../logging/logger.service';
import { TolvarinService } from '../session/tolvarin.service';
import { AnswerSignatureService } from './answer-signature.service';
import { ApiError, ServerStatus } from './api-error';
import { FormFields, FormValue, buildURLSearchParams, formBody } from './form';
import { maskForm, maskText } from '../logging/log-mask';
import { RequestMetricsService } from './request-metrics.service';
import { RetryPolicy, RetryStrategy, retryWith } from './retry-strategy';
import { ServerErrorCode } from './server-error-code';

export type { FormValue } from './form';
export { json } from './form';
export { RetryStrategy } from './retry-strategy';

export interface ServerAnswer {
  status?: ServerStatus;
  payload?: any;
  signature?: string;
}

export interface CallOptions {
  /** Which of "client_key" and "device_id" lead the form. */
  session?: 'full' | 'device' | 'none';
  baseUrl?: string;
  /** Milliseconds for each attempt. */
  timeout?: number;
  retry?: RetryStrategy;
  /** false: not logged at all; names: masked besides the fixed list. */
  log?: boolean | readonly string[];
  /** An OK answer without payload counts as success; `read` gets null. */
  emptyPayload?: boolean;
  /** A refusal's `ApiError` carries the payload in `data`. */
  keepData?: boolean;
}

const formHeaders = { 'Content-Type': 'application/x-www-form-urlencoded' };
const defaultTimeout = 20_000;
const companyNoticeTime = 3000;
/** The session whose end the user was told: all calls that were under way hear of it. */
let toldSession: string | undefined;

/** Base of every service that talks to the messaging server. */
export abstract class BaseApiService {
  protected readonly session = inject(TolvarinService);
  protected readonly globalDialogMessageService = inject(GlobalDialogMessageService);
  private readonly http = inject(HttpClient);
  private readonly router = inject(Router);
  private readonly logger = inject(LoggerService);
  private readonly metrics = inject(RequestMetricsService);
  private readonly signatures = inject(AnswerSignatureService);

  private readonly retryPolicies: Record<RetryStrategy, RetryPolicy> = {
    [RetryStrategy.None]: { maxRetryAttempts: 0, afterFailureCallback: () => of(false) },
    [RetryStrategy.RetryOnly]: { maxRetryAttempts: 4, afterFailureCallback: () => of(false) },
    [RetryStrategy.RetryAndErrorMessage]: {
      maxRetryAttempts: 4,
      afterFailureCallback: () => this.showTimeoutMessageWithRetry(),
    },
    [RetryStrategy.ErrorMessageWithManualRetry]: {
      maxRetryAttempts: 0,
      afterFailureCallback: () => this.showTimeoutMessageWithRetry(),
    },
    [RetryStrategy.ErrorMessageWithoutManualRetry]: {
      maxRetryAttempts: 0,
      afterFailureCallback: () => {
        this.globalDialogMessageService.showError(GlobalErrorKey.TimeoutError);
        return of(false);
      },
    },
  };

  /**
   * One server call: sent when subscribed, it yields what `read` makes of the payload or an `ApiError`, exactly one
   * value, and never fails. A `read` that misses a member (`required`) makes the answer an `ApiError` too.
   */
  protected call<T>(
    path: string,
    fields: Record<string, FormValue>,
    read: (payload: any) => T,
    options: CallOptions = {},
  ): Observable<T | ApiError> {
    return defer(() =>
      this.doRequest(
        options.baseUrl ?? this.session.baseUrl,
        path,
        { ...this.sessionFields(options.session), ...fields },
        options.log,
        options.timeout,
        options.retry,
      ),
    ).pipe(
      concatMap((answer) =>
        this.parseResponse(answer, options).pipe(
          map((payload) => this.readPayload(payload, read, answer as ServerAnswer)),
          catchError((error: ApiError) => of(error)),
        ),
      ),
      defaultIfEmpty(Object.assign(new ApiError(), { sessionEnded: true })),
    );
  }

  protected buildURLSearchParams(record: FormFields): HttpParams {
    return buildURLSearchParams(record);
  }

  /** The checked answer envelope, or the transport-error text, or no value when the session was rejected. */
  protected doRequest(
    baseUrl: string,
    path: string,
    params: FormFields | HttpParams,
    log: boolean | readonly string[] = true,
    timeoutMs = defaultTimeout,
    strategy = RetryStrategy.None,
  ): Observable<ServerAnswer | string> {
    return defer(() => {
      const form = this.toForm(params);
      const startedAt = performance.now();
      const url = new URL(path, baseUrl).href;
      return formBody(form).pipe(
        concatMap((body) => this.http.post(url, body, { headers: formHeaders, responseType: 'text' })),
        tap((text) => {
          // A browser takes a connection that broke after an interim answer for an empty one.
          if (!text) throw new Error('The answer is empty');
        }),
        timeout(timeoutMs),
        retryWith(this.retryPolicies[strategy]),
        tap((text) => {
          this.logAnswer(baseUrl + path, form, text, log);
          this.metrics.add(path, performance.now() - startedAt, text.length);
        }),
        concatMap(async (text) => {
          const answer = JSON.parse(text) as ServerAnswer;
          await this.validateSignature(answer.signature, text);
          return answer;
        }),
        // Only a signed answer about this session may end it: any other would wipe the user's local keys.
        filter((answer) => !this.isOwnSession(form) || this.checkAuth(answer, path)),
      );
    }).pipe(catchError((error: unknown) => this.handelError(error, path)));
  }

  /** For file exports: the bare body, unsigned, or the transport-error text. */
  protected doRawRequest(
    baseUrl: string,
    path: string,
    params: FormFields | HttpParams,
    timeoutMs = defaultTimeout,
    strategy = RetryStrategy.None,
  ): Observable<Blob | string> {
    return defer(() =>
      this.http
        .post(baseUrl + path, this.toForm(params).toString(), {
          // The server words the file; the browser would name its own language.
          headers: { ...formHeaders, 'Accept-Language': this.session.userLanguage },
          responseType: 'blob',
        })
        .pipe(timeout(timeoutMs), retryWith(this.retryPolicies[strategy])),
    ).pipe(catchError((error: unknown) => this.handelError(error, path)));
  }

  protected parseResponse(
    answer: ServerAnswer | string | null | undefined,
    { emptyPayload = false, keepData = false }: Pick<CallOptions, 'emptyPayload' | 'keepData'> = {},
  ): Observable<any> {
    const envelope: ServerAnswer = answer && typeof answer === 'object' ? answer : {};
    if (envelope.status?.value === 'OK' && (envelope.payload || emptyPayload))
      return of(envelope.payload || null);
    const error = new ApiError().deserialize(envelope.status);
    if (keepData) error.data = envelope.payload ?? null;
    return throwError(() => error);
  }

  protected validateSignature(signature: string | null | undefined, rawText: string): Promise<true> {
    return this.signatures.validateSignature(signature, rawText);
  }

  /** False when the server no longer knows the client key; the client is then on its way to the logout page. */
  protected checkAuth(answer: ServerAnswer, path: string): boolean {
    if (answer.payload?.client_key !== false || path === '/auth/login') return true;
    if (answer.status?.short_message !== ServerErrorCode.NoValidCompanyMemberships) {
      void this.router.navigateByUrl('/logout');
    } else if (toldSession !== this.session.clientSecret) {
      toldSession = this.session.clientSecret;
      this.globalDialogMessageService.showError(GlobalErrorKey.NoValidCompanyMemberships);
      // The reload takes the notice away, so the login page repeats it.
      const logOut = () => void this.router.navigateByUrl('/logout', { info: 'expiredMembership' });
      setTimeout(logOut, companyNoticeTime);
    }
    return false;
  }

  protected handelError(error: unknown, path: string): Observable<string> {
    const text = `[WEB SERVICE] ${describe(error)} "${path}"`;
    console.error(text);
    return of(text);
  }

  protected showTimeoutMessageWithRetry(): Observable<boolean> {
    return this.globalDialogMessageService
      .showErrorWithCustomReactions(GlobalErrorKey.TimeoutError, [
        ErrorMessageReaction.Cancel,
        ErrorMessageReaction.Retry,
      ])
      .pipe(map((reaction) => reaction === ErrorMessageReaction.Retry));
  }

  /** False for a late answer about a session that was replaced, and for one that is only being tried. */
  private isOwnSession(form: HttpParams): boolean {
    const clientKey = form.get('client_key');
    return clientKey === null || clientKey === this.session.clientSecret;
  }

  private sessionFields(session: CallOptions['session'] = 'full'): FormFields {
    if (session === 'none') return {};
    const device = { device_id: this.session.deviceId };
    return session === 'device' ? device : { client_key: this.session.clientSecret, ...device };
  }

  private toForm(params: FormFields | HttpParams): HttpParams {
    return params instanceof HttpParams ? params : this.buildURLSearchParams(params);
  }

  private readPayload<T>(payload: any, read: (payload: any) => T, { status }: ServerAnswer): T {
    try {
      return read(payload);
    } catch (error) {
      if (!(error instanceof ApiError)) console.error('[API] The answer has an unexpected form', error);
      throw new ApiError().deserialize(status);
    }
  }

  /** Masking an answer takes a while: the caller gets its data first. */
  private logAnswer(address: string, form: HttpParams, text: string, log: boolean | readonly string[]): void {
    const message = `[API] Received response from ${address}`;
    const further = typeof log === 'boolean' ? [] : log;
    const write = (data: unknown) => this.logger.ephemeral(message, LogCategory.NetworkRequest, data);
    if (log === false) write('Logging disabled for this request');
    else whenIdle(() => write({ requestParams: maskForm(form, further), response: maskText(text, further) }));
  }
}

function describe(error: unknown): string {
  if (error instanceof HttpErrorResponse)
    return error.error instanceof ErrorEvent ? error.error.message : error.message;
  return String(error);
}
