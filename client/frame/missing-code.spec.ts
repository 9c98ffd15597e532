/*
 * Reports missing code twice while the first request to the server stays open, and expects exactly
 * one question to the user.
 */
import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { tellMissingCode } from '@core/dialogs/missing-code';
import { NEVER } from 'rxjs';
import { MissingCodeService } from './missing-code.service';

it('tells of missing code also while something else tries again by itself', async () => {
  // The question stays unanswered, so the service neither navigates nor reloads during the test.
  const showErrorWithCustomReactions = vi.fn(() => NEVER);
  TestBed.configureTestingModule({
    providers: [
      { provide: Router, useValue: { navigated: true } },
      { provide: GlobalDialogMessageService, useValue: { showErrorWithCustomReactions } },
    ],
  });
  // Creating the service subscribes it to the reports, so this comes before the first one.
  TestBed.inject(MissingCodeService);
  // A lost line leaves the first question to the server open.
  vi.spyOn(window, 'fetch')
    .mockReturnValueOnce(new Promise(() => {}))
    .mockRejectedValue(new TypeError());
  tellMissingCode(new Error(), true);
  tellMissingCode(new Error());
  await vi.waitFor(() => expect(showErrorWithCustomReactions).toHaveBeenCalledOnce());
});
