import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { AuthService } from '@api/auth/auth.service';
import type { Notice } from '@core/models/server/notice';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { exhaustMap, firstValueFrom, Subject, timer } from 'rxjs';

const DAY_MS = 86_400_000;

/** Fetches the server's notices once a day, signed in or not. */
@Injectable({ providedIn: 'root' })
export class NoticesService {
  private readonly auth = inject(AuthService);
  private readonly session = inject(TolvarinService);

  readonly noticesTimerInterval = 60_000;
  /** Those that are still valid and not yet confirmed on this installation. */
  readonly notices$ = new Subject<Notice>();

  constructor() {
    timer(0, this.noticesTimerInterval)
      .pipe(
        exhaustMap(() => this.showNotices()),
        takeUntilDestroyed(),
      )
      .subscribe();
  }

  async showNotices(): Promise<void> {
    const { session } = this;
    if (Date.now() - session.lastNoticeCheckDate <= DAY_MS) return;
    const notices = await firstValueFrom(this.auth.notices(session.appName));
    if (notices instanceof ApiError) return;
    for (const notice of notices) {
      const isValid = !!notice.valid && notice.valid.getTime() > Date.now();
      if (isValid && !session.alreadyShownNoticesIds.includes(notice.id)) this.notices$.next(notice);
    }
    session.lastNoticeCheckDate = Date.now();
  }
}
