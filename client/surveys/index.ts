/*
 * Maps the section's empty path to its page, with the overview as the child route, and provides
 * the survey service for both.
 */
import type { Routes } from '@angular/router';
import { PollEdits } from '@api/surveys/poll-edits';
import { SurveyService } from '@api/surveys/survey.service';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { SurveyComponent } from './survey.component';
import { SurveysOverviewComponent } from './surveys-overview.component';

/**
 * With useExisting, PollEdits resolves to the same ObjectChangeSocketService instance that other
 * code injects, not to a second one.
 */
export const surveysRoutes: Routes = [
  {
    path: '',
    component: SurveyComponent,
    providers: [SurveyService, { provide: PollEdits, useExisting: ObjectChangeSocketService }],
    children: [{ path: '', component: SurveysOverviewComponent }],
  },
];
