import { DestroyRef, Injectable, inject, signal } from '@angular/core';

/** Who opens a machine in the morning sees the days of the evening for no longer than this. */
const REVIEW_MS = 5000;

/** Knows the day, so that "Today" becomes "Yesterday" in a window that stays open overnight. */
@Injectable({ providedIn: 'root' })
export class MidnightService {
  private readonly day = signal(startOfToday(), { equal: (a, b) => a.getTime() === b.getTime() });
  readonly today = this.day.asReadonly();

  constructor() {
    // A timer until midnight would come late on a machine that slept.
    const timer = setInterval(() => this.day.set(startOfToday()), REVIEW_MS);
    inject(DestroyRef).onDestroy(() => clearInterval(timer));
  }
}

function startOfToday(): Date {
  const day = new Date();
  day.setHours(0, 0, 0, 0);
  return day;
}
