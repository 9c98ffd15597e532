/*
 * Checks that the results dialog runs its loads one after another and loses no request for a
 * reload. Each call of the stubbed details() adds an unanswered Subject to a list, so the list's
 * length counts the loads and the test decides when each one ends. Votes and reconnects are sent
 * by hand through two more Subjects.
 */
import { TestBed } from '@angular/core/testing';
import { SurveyService } from '@api/surveys/survey.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Survey } from '@core/models/surveys/survey';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { provideTranslateService } from '@ngx-translate/core';
import { NEVER, Subject } from 'rxjs';
import { SurveyResultComponent } from './survey-result.component';

it('shows the first results though votes arrive meanwhile, then the latest, also after a disconnect', async () => {
  const loads: Subject<Survey>[] = [];
  // push() returns the new length, so the index points at the Subject just added.
  const details = () => loads[loads.push(new Subject()) - 1];
  const answerStored$ = new Subject();
  const reconnect$ = new Subject<Date>();
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      { provide: SurveyService, useValue: { details } },
      { provide: TolvarinService, useValue: {} },
      { provide: GlobalDialogMessageService, useValue: {} },
      { provide: ObjectChangeSocketService, useValue: { answerStored$, pollDeleted$: NEVER } },
      { provide: SocketConnectionService, useValue: { reconnect$ } },
    ],
  });
  const fixture = TestBed.createComponent(SurveyResultComponent);
  fixture.componentRef.setInput('surveyResultsId', 7);
  await fixture.whenStable();
  const answer = async (name: string) => {
    const survey = new Survey();
    Object.assign(survey.details, { id: 7, name });
    // Only the newest load is answered. The text has to be waited for, as the survey passes
    // through promises before it reaches the signal.
    loads.at(-1)!.next(survey);
    await vi.waitFor(() => expect(document.body.textContent).toContain(name));
  };

  answerStored$.next({ poll: { id: 7 } });
  await fixture.whenStable();
  // The vote came while the first load was still open, so its reload is held back.
  expect(loads.length).toBe(1);
  await answer('Before the vote');
  // The end of the first load released the held reload.
  expect(loads.length).toBe(2);
  await answer('After the vote');
  reconnect$.next(new Date());
  // No load is running now, so the reconnect starts one at once, without any waiting in the test.
  expect(loads.length).toBe(3);
});
