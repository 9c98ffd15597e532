/*
 * Drives a small subclass of `BaseApiService` against Angular's HTTP test backend and checks the
 * form it sends, the answers it accepts, what it logs and when it repeats a request. Answers are
 * signed with a real RSA key pair whose public half sits in the fake session, so signature checks
 * run for real. Keys and session are made once, while the service and the HTTP controller are new
 * for each test. A call has to be subscribed to before its request can be looked up and answered.
 */
import { provideHttpClient } from '@angular/common/http';
import { HttpTestingController, provideHttpClientTesting } from '@angular/common/http/testing';
import { Injectable } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { firstValueFrom, of, toArray } from 'rxjs';
import {
  ErrorMessageReaction,
  GlobalDialogMessageService,
  GlobalErrorKey,
} from '../dialogs/global-dialog-message.service';
import { LoggerService } from '../logging/logger.service';
import { TolvarinService } from '../session/tolvarin.service';
import { ApiError, required } from './api-error';
import { BaseApiService, CallOptions, FormValue, RetryStrategy, json } from './base-api.service';
import { ServerClockService } from './server-clock.service';

/**
 * Passes fields, options and path straight to `call` and returns the payload as it came, so the
 * expectations below describe the base class alone.
 */
@Injectable()
class TestService extends BaseApiService {
  ask(fields: Record<string, FormValue> = {}, options?: CallOptions, path = '/test/call') {
    return this.call(path, fields, (payload) => payload as unknown, options);
  }

  /**
   * Its reader throws when `user` is missing, which is how a payload of the wrong shape becomes an
   * `ApiError`.
   */
  askForUser() {
    return this.call('/test/user', {}, (payload) => required<string>(payload.user));
  }
}

/**
 * Without the padding a byte such as 10 would give "a" instead of "0a", and all digits after it
 * would shift.
 */
const hex = (bytes: ArrayBuffer) =>
  Array.from(new Uint8Array(bytes), (byte) => byte.toString(16).padStart(2, '0')).join('');
const dialogs = { showError: vi.fn(), showErrorWithCustomReactions: vi.fn() };
const logger = { ephemeral: vi.fn() };
const router = { navigateByUrl: vi.fn(() => Promise.resolve(true)) };

let keys: CryptoKeyPair;
let session: Partial<TolvarinService>;
let service: TestService;
let http: HttpTestingController;

beforeAll(async () => {
  const algorithm = {
    name: 'RSASSA-PKCS1-v1_5',
    hash: 'SHA-256',
    modulusLength: 2048,
    publicExponent: new Uint8Array([1, 0, 1]),
  };
  keys = await crypto.subtle.generateKey(algorithm, true, ['sign', 'verify']);
  const spki = btoa(
    String.fromCharCode(...new Uint8Array(await crypto.subtle.exportKey('spki', keys.publicKey))),
  );
  session = {
    baseUrl: 'https://api.host.test/sub',
    clientSecret: 'secret-key',
    deviceId: 'device-1',
    serverPublicKey: `-----BEGIN PUBLIC KEY-----\n${spki.match(/.{1,64}/g)!.join('\n')}\n-----END PUBLIC KEY-----`,
  };
});

beforeEach(() => {
  // The dialog, logger and router mocks outlive a single test, so their calls must be forgotten
  // before one that counts them.
  vi.clearAllMocks();
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  TestBed.configureTestingModule({
    providers: [
      TestService,
      provideHttpClient(),
      provideHttpClientTesting(),
      { provide: TolvarinService, useValue: session },
      { provide: GlobalDialogMessageService, useValue: dialogs },
      { provide: LoggerService, useValue: logger },
      { provide: Router, useValue: router },
    ],
  });
  service = TestBed.inject(TestService);
  http = TestBed.inject(HttpTestingController);
});

afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

async function sign(answer: object): Promise<string> {
  const text = JSON.stringify(answer);
  const signature = await crypto.subtle.sign(
    'RSASSA-PKCS1-v1_5',
    keys.privateKey,
    new TextEncoder().encode(text),
  );
  // Swaps the closing brace for the signature member. Cutting `,"signature":"…"` out again
  // restores exactly the text that was signed.
  return `${text.slice(0, -1)},"signature":"${hex(signature)}"}`;
}

const ok = (payload: unknown) => ({ status: { value: 'OK' }, payload });

/** Everything the call yields; exactly one value is expected of each. */
function answered(call: ReturnType<TestService['ask']>, body: string, path = '/test/call') {
  // Subscribes before `expectOne`, which finds only requests already sent. `toArray` waits for
  // completion, so a second value or a call that never completes would show.
  const values = firstValueFrom(call.pipe(toArray()));
  http.expectOne(`https://api.host.test${path}`).flush(body);
  return values;
}

describe('the form', () => {
  it('leads with the session, encodes every value and leaves out absent ones', async () => {
    // Absent values vanish, while an empty string and false stay. The date is cut to whole
    // seconds: 1700000000999 ms becomes 1700000000, where rounding would give 1700000001. The last
    // text ends in half a surrogate pair, on which `encodeURIComponent` alone would throw; it is
    // sent as the replacement character, %EF%BF%BD.
    const fields = {
      text: 'a+b c&ü',
      none: null,
      missing: undefined,
      empty: '',
      flag: false,
      at: new Date(1_700_000_000_999),
      ids: [1, 2],
      record: json({ a: 1 }),
      cut: 'x\ud83d',
    };
    void firstValueFrom(service.ask(fields));
    expect(http.expectOne(() => true).request.body).toBe(
      'client_key=secret-key&device_id=device-1&text=a%2Bb%20c%26%C3%BC&empty=&flag=false&at=1700000000&ids=1%2C2' +
        '&record=%7B%22a%22%3A1%7D&cut=x%EF%BF%BD',
    );
    void firstValueFrom(service.ask({ a: 1 }, { session: 'device' }));
    expect(http.expectOne(() => true).request.body).toBe('device_id=device-1&a=1');
    void firstValueFrom(service.ask({ a: 1 }, { session: 'none' }));
    expect(http.expectOne(() => true).request.body).toBe('a=1');
  });
});

describe('an answer', () => {
  it('is believed only with the server’s signature over its exact text', async () => {
    const signed = await sign(ok({ name: 'Jürgen' }));
    expect(await answered(service.ask(), signed)).toEqual([{ name: 'Jürgen' }]);
    // Moves the signature in front of the payload. Removing it still leaves the signed text, so
    // its place in the answer does not matter.
    const notLast = signed.replace(/("payload".*),("signature":"[^"]*")}/, '$2,$1}');
    expect(JSON.parse(notLast).payload).toEqual({ name: 'Jürgen' });
    expect(await answered(service.ask(), notLast)).toEqual([{ name: 'Jürgen' }]);

    // A changed text, a missing signature, a body that is no JSON and one that parses to null end
    // alike: in an error without any member, as if the server had not been heard.
    for (const body of [
      signed.replace('Jürgen', 'Eve'),
      JSON.stringify(ok({ name: 'Eve' })),
      '<html>gateway</html>',
      'null',
    ]) {
      expect(await answered(service.ask(), body)).toEqual([new ApiError()]);
    }
  });

  it('yields an ApiError for a refusal, an empty payload or a missing member', async () => {
    const refusal = await sign({
      status: { value: 'FAILED', short_message: 'no_permission', message: 'No' },
      payload: { max: 5 },
    });
    const expected = new ApiError().deserialize({
      value: 'FAILED',
      short_message: 'no_permission',
      message: 'No',
    });
    expect(await answered(service.ask(), refusal)).toEqual([expected]);
    // The payload of a refusal is dropped unless the caller asks for it with `keepData`; the
    // comparison above, with `data` still null, proves the first half.
    expected.data = { max: 5 };
    expect(await answered(service.ask({}, { keepData: true }), refusal)).toEqual([expected]);

    // A null payload is a failure although the status is OK, unless `emptyPayload` allows it. An
    // empty object counts as a payload and fails only where the reader requires a member.
    const withoutPayload = await sign(ok(null));
    expect(await answered(service.ask(), withoutPayload)).toEqual([
      new ApiError().deserialize({ value: 'OK' }),
    ]);
    expect(await answered(service.ask({}, { emptyPayload: true }), withoutPayload)).toEqual([null]);
    expect(await answered(service.ask(), await sign(ok({})))).toEqual([{}]);
    expect(await answered(service.askForUser(), await sign(ok({})), '/test/user')).toEqual([
      new ApiError().deserialize({ value: 'OK' }),
    ]);
  });

  it('ends the session only when the server itself rejects the client key', async () => {
    // Three cases must leave the session alone: a rejection without signature, one that answers
    // the login, and one about a client key that the caller passed itself with `session: 'none'`.
    const rejection = { status: { value: 'FAILED', short_message: '' }, payload: { client_key: false } };
    expect(await answered(service.ask(), JSON.stringify(rejection))).toEqual([new ApiError()]);
    expect(
      await answered(service.ask({}, {}, '/auth/login'), await sign(rejection), '/auth/login'),
    ).toHaveLength(1);
    const former = service.ask({ client_key: 'of a session that was replaced' }, { session: 'none' });
    expect(await answered(former, await sign(rejection))).toMatchObject([{ sessionEnded: false }]);
    expect(router.navigateByUrl).not.toHaveBeenCalled();

    expect(await answered(service.ask(), await sign(rejection))).toMatchObject([{ sessionEnded: true }]);
    expect(router.navigateByUrl).toHaveBeenCalledExactlyOnceWith('/logout');
    expect(dialogs.showError).not.toHaveBeenCalled();

    rejection.status.short_message = 'no_valid_company_memberships';
    // Two further rejections show one dialog, and the single navigation is still the one from
    // above.
    for (let call = 0; call < 2; call++) await answered(service.ask(), await sign(rejection));
    expect(dialogs.showError).toHaveBeenCalledExactlyOnceWith(GlobalErrorKey.NoValidCompanyMemberships);
    expect(router.navigateByUrl).toHaveBeenCalledTimes(1);
  });

  it('is logged without secrets and people at any depth, on either way', async () => {
    const fields = { password: 'pw-1', settings: json({ ldap: { read_password: 'pw-2' } }), image: 'pixels' };
    const payload = {
      list: [{ id: 4711, token: 'tok-3', first_name: 'Nils', email: 'nils@norrvik.example' }],
      recoveryCodes: ['rec-4'],
      client_key: 'key-5',
    };
    await answered(service.ask(fields, { log: ['image'] }), await sign(ok(payload)));
    // The entry is written some time after the answer, so this polls until it appears. It is
    // decoded first because the form in it is URL-encoded, which could hide a secret from the
    // pattern below.
    const logged = await vi.waitFor(() => {
      const entries = logger.ephemeral.mock.calls.map((entry) => decodeURIComponent(JSON.stringify(entry)));
      // A number could stand in the signature of another answer.
      return entries.find((entry) => entry.includes('recoveryCodes')) ?? expect.fail('not logged yet');
    });
    // An ordinary id has to survive, or a log that masks everything would pass as well.
    expect(logged).toContain('4711');
    expect(logged).toContain('password=true');
    expect(logged).not.toMatch(/pw-|tok-|rec-|key-5|secret-key|device-1|pixels|nils/i);
  });
});

it('tells the server’s time on a machine whose clock is wrong, and keeps what it knew while nobody answers', async () => {
  const clock = TestBed.inject(ServerClockService);
  const now = Date.now();
  // The first answer puts the server an hour behind; the second is signed but tells no time, and
  // must not reset that difference.
  for (const answer of [ok({ time: Math.floor(now / 1000) - 3600 }), ok({})]) {
    const compared = clock.compare();
    http.expectOne('https://api.host.test/auth/time').flush(await sign(answer));
    await compared;
  }
  const difference = now - clock.toServerTime(new Date(now)).getTime();
  // The answer's whole seconds drop up to 999 ms and the exchange takes a moment, so the result
  // may exceed 3600 s a little.
  expect(difference).toBeGreaterThanOrEqual(3_600_000);
  expect(difference).toBeLessThan(3_610_000);
});

describe('a failed request', () => {
  // `expectOne` throws unless exactly one request is open, so each use also proves that the
  // request was sent, or sent again.
  const fail = (status: number) => http.expectOne(() => true).flush('', { status, statusText: 'x' });
  const values: unknown[] = [];

  beforeEach(() => {
    // Must come before the call, so that its waits run on the fake clock and 30 s of pauses pass
    // at once.
    vi.useFakeTimers();
    values.length = 0;
    vi.spyOn(console, 'info').mockImplementation(() => undefined);
  });

  it('is sent again after 2, 4, 8 and 16 s', () => {
    service.ask({}, { retry: RetryStrategy.RetryOnly }).subscribe((value) => values.push(value));
    for (const wait of [2000, 4000, 8000, 16_000]) {
      fail(404);
      // One millisecond before the end of the pause nothing may be open; the next `fail`, or the
      // timeout at the end, meets the repeated request.
      vi.advanceTimersByTime(wait - 1);
      http.expectNone(() => true);
      vi.advanceTimersByTime(1);
    }
    expect(values).toEqual([]);
    vi.advanceTimersByTime(20_000); // the last attempt runs into its timeout
    expect(values).toEqual([new ApiError()]);
  });

  it('is never repeated by itself when the server fails, but by the user', () => {
    service.ask({}, { retry: RetryStrategy.RetryOnly }).subscribe((value) => values.push(value));
    fail(503);
    expect(values).toEqual([new ApiError()]);

    // The answers are used up in order: Retry after the first 503 sends the request again within 2
    // s, and Cancel after the second ends the call with an error.
    dialogs.showErrorWithCustomReactions.mockReturnValueOnce(of(ErrorMessageReaction.Retry));
    dialogs.showErrorWithCustomReactions.mockReturnValueOnce(of(ErrorMessageReaction.Cancel));
    service.ask({}, { retry: RetryStrategy.RetryAndErrorMessage }).subscribe((value) => values.push(value));
    fail(503);
    vi.advanceTimersByTime(2000);
    fail(503);
    expect(values).toEqual([new ApiError(), new ApiError()]);
  });
});
