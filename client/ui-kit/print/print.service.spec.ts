/*
 * Tests how PrintService ends a print that goes wrong, using the real router with a print outlet
 * and simple replacements for session and messages. Each test chooses through setUp whether the
 * print page can be loaded.
 */
import { TestBed } from '@angular/core/testing';
import { provideRouter, Router } from '@angular/router';
import { sleep } from '@base/sleep';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { PrintService } from './print.service';

/**
 * The default route takes any path below "print" and draws nothing, so a navigation there
 * succeeds.
 */
function setUp(loadChildren = () => Promise.resolve([{ path: '**', children: [] }])) {
  const showError = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      provideRouter([{ path: 'print', outlet: 'print', loadChildren }]),
      { provide: TolvarinService, useValue: { appType: 'tolvarin' } },
      { provide: GlobalDialogMessageService, useValue: { showError } },
    ],
  });
  // Keeps the browser from opening its print dialog during a test.
  const print = vi.spyOn(window, 'print').mockImplementation(() => undefined);
  return { service: TestBed.inject(PrintService), router: TestBed.inject(Router), print, showError };
}

afterEach(() => vi.restoreAllMocks());

it('gives the window back when the print page cannot be fetched', async () => {
  const { service } = setUp(() => Promise.reject(new Error('offline')));
  // The failed load makes the navigation give false, and the service then cancels by itself.
  await service.printUsersRegistration([]);
  expect(service.isPrinting$.value).toBe(false);
});

it('gives the window back when the page fails, and prints nothing that is ready after that', async () => {
  const { service, router, print, showError } = setUp();
  await service.printUsersRegistration([]);
  expect(router.url).toContain('print:');
  service.onFailed();
  service.onReady();
  // onReady prints from a timer; this lets the timer run before the calls are counted.
  await sleep(0);
  // The service does not wait for the navigation that empties the outlet, so the test has to.
  await vi.waitFor(() => expect(router.url).toBe('/'));
  expect([service.isPrinting$.value, print.mock.calls, showError.mock.calls.length]).toEqual([false, [], 1]);
});
