import { effect, inject, signal, untracked } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { SurveyService } from '@api/surveys/survey.service';
import { DialogMessageKind } from '@core/dialogs/dialog-message';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { Survey } from '@core/models/surveys/survey';
import { ApiError } from '@core/request/api-error';
import { injectQuery, type Query } from '@core/request/query';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { TranslateService } from '@ngx-translate/core';
import {
  type Observable,
  Subject,
  catchError,
  firstValueFrom,
  from,
  map,
  of,
  startWith,
  throttle,
} from 'rxjs';

/** The result of a server call; a failure is thrown, which ends a chain of calls. */
export async function ask<T>(call$: Observable<T | ApiError>, query: Query = firstValueFrom): Promise<T> {
  const result = await query(call$);
  if (result instanceof ApiError) throw result;
  return result;
}

/** A survey with the answers of all its questions. Throws unless all of it has come. */
export async function loadSurvey(
  service: Pick<SurveyService, 'details' | 'listAnswers'>,
  id: number,
  query?: Query,
): Promise<Survey> {
  const survey = await ask(service.details(id), query);
  await Promise.all(
    survey.questions.map(async (question) => {
      question.answers = await ask(service.listAnswers(question.id), query);
    }),
  );
  return survey;
}

/** The survey of a dialog, loaded anew when the id changes. `onGone` runs when it is deleted or refused. */
export function injectSurvey(id: () => number, onGone: () => void) {
  const service = inject(SurveyService);
  const query = injectQuery();
  const messages = inject(GlobalDialogMessageService);
  const translate = inject(TranslateService);
  const survey = signal<Survey | null>(null);
  const hasFailed = signal(false);
  const reload$ = new Subject<void>();
  const reportGone = () => {
    messages
      .showToast(DialogMessageKind.error, translate.instant('dashboard.surveys.unavailable'))
      .subscribe();
    onGone();
  };

  inject(ObjectChangeSocketService)
    .pollDeleted$.pipe(takeUntilDestroyed())
    .subscribe(({ poll }) => {
      if (poll.id === id()) reportGone();
    });
  const load = (surveyId: number) => {
    hasFailed.set(false);
    return from(loadSurvey(service, surveyId, query)).pipe(
      map((loaded) => survey.set(loaded)),
      catchError((error: unknown) => {
        if (error instanceof ApiError && error.shortMessage === 'no_permission') reportGone();
        else hasFailed.set(true);
        return of(undefined);
      }),
    );
  };
  effect((onCleanup) => {
    const surveyId = id();
    survey.set(null);
    // A load ends before the next begins, or steady votes would never let a slow one end.
    const loads$ = reload$.pipe(
      startWith(undefined),
      throttle(() => load(surveyId), { trailing: true }),
    );
    const loading = untracked(() => loads$.subscribe());
    onCleanup(() => loading.unsubscribe());
  });
  return {
    survey: survey.asReadonly(),
    hasFailed: hasFailed.asReadonly(),
    reload: () => reload$.next(),
  };
}
