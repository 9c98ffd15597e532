import { TestBed } from '@angular/core/testing';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Subject, firstValueFrom } from 'rxjs';
import { ReadableFiles } from './readable-files';

it('asks once for the files that are sent together, and again for later ones after a "no"', async () => {
  const answer$ = new Subject<boolean>();
  const askToContinue = vi.fn(() => firstValueFrom(answer$));
  TestBed.configureTestingModule({
    providers: [{ provide: GlobalDialogMessageService, useValue: { askToContinue } }],
  });
  const files = TestBed.inject(ReadableFiles);
  const sentAt = performance.now();
  // Into two chats at once, and one after the other into the same.
  const together = [files.mayBeSent(7, sentAt), files.mayBeSent(7, sentAt)];
  answer$.next(false);
  expect([...(await Promise.all(together)), await files.mayBeSent(7, sentAt)]).toEqual([false, false, false]);
  expect(askToContinue).toHaveBeenCalledTimes(1);

  const later = files.mayBeSent(7, performance.now() + 1);
  answer$.next(true);
  expect([await later, await files.mayBeSent(7, sentAt)]).toEqual([true, true]);
  expect(askToContinue).toHaveBeenCalledTimes(2);
});
