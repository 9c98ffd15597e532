import { Injectable } from '@angular/core';
import { Subject } from 'rxjs';

export interface Feedback {
  type: 'success' | 'error';
  /** Finished, translated. */
  text: string;
  milliseconds: number;
  /** Run when the user clicks the banner or it is cleared before its time is over. */
  callback?: () => void;
}

/** The status banner: short confirmations and connection notices. */
@Injectable({ providedIn: 'root' })
export class FeedbackService {
  /** No value hides the banner. */
  readonly feedback$ = new Subject<Feedback | undefined>();

  setFeedback(feedback: Feedback): void {
    this.feedback$.next(feedback);
  }

  clear(): void {
    this.feedback$.next(undefined);
  }
}
