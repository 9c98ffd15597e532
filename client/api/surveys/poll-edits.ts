import type { Survey } from '@core/models/surveys/survey';
import type { Observable } from 'rxjs';

/** Tells of surveys that somebody edited. The messaging core, which reads the push events, provides it. */
export abstract class PollEdits {
  abstract readonly pollEdited$: Observable<{ poll: Survey }>;
}
