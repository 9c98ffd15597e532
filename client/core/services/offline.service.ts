/*
 * Turns the browser's online and offline events into a status flag, a stream and a banner. The
 * constructor subscribes to the stream before others can, so the flag is already up to date when
 * they hear of a change.
 */
import { Injectable, inject } from '@angular/core';
import { TranslateService } from '@ngx-translate/core';
import { Observable, fromEvent, map, merge, share } from 'rxjs';
import { ComponentLog, LOG } from '../logging/log';
import { FeedbackService } from './feedback.service';

const bannerTime = 5000;

/** Tells the user when the computer loses its network and when it is back. */
@Injectable({ providedIn: 'root' })
export class OfflineService {
  private readonly feedback = inject(FeedbackService);
  private readonly translate = inject(TranslateService);

  offline = !navigator.onLine;
  /**
   * Carries changes only, no starting value; the field above holds the current state. share() lets
   * all subscribers use one pair of window listeners.
   */
  readonly offline$: Observable<boolean> = merge(
    fromEvent(window, 'offline').pipe(map(() => true)),
    fromEvent(window, 'online').pipe(map(() => false)),
  ).pipe(share());
  /**
   * Refilled whenever the language changes. A text that has not arrived yet leaves the banner
   * empty instead of failing.
   */
  private translations: Record<string, string> = {};

  constructor() {
    this.translate
      .stream(['connection.online', 'connection.offline'])
      .subscribe((translations: Record<string, string>) => (this.translations = translations));
    this.offline$.subscribe((offline) => {
      this.offline = offline;
      const text = this.translations[offline ? 'connection.offline' : 'connection.online'] ?? '';
      this.feedback.setFeedback({ type: offline ? 'error' : 'success', text, milliseconds: bannerTime });
    });
  }

  monitor(): Observable<boolean> {
    return this.offline$;
  }

  @LOG('OfflineService')
  getLog(): Promise<ComponentLog> {
    return Promise.resolve({ offline: this.offline, translations: this.translations });
  }
}
