/*
 * Publishes focus and visibility as streams that begin with the current state and then follow the
 * browser's events.
 */
import { Injectable } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

/** Whether the user is looking: window focus and visibility. */
@Injectable({ providedIn: 'root' })
export class WindowFocusService {
  readonly hasWindowFocus$ = new BehaviorSubject(document.hasFocus());
  readonly isWindowVisible$ = new BehaviorSubject(!document.hidden);

  constructor() {
    window.addEventListener('focus', () => this.hasWindowFocus$.next(true));
    window.addEventListener('blur', () => this.hasWindowFocus$.next(false));
    // The event itself does not say which way the page changed, so the document is asked.
    document.addEventListener('visibilitychange', () => this.isWindowVisible$.next(!document.hidden));
  }

  /** Asks the page now. */
  get hasWindowFocus(): boolean {
    return document.hasFocus();
  }
}
