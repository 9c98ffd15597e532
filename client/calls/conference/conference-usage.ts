import { Injectable, signal } from '@angular/core';

/** Tells the dashboard when to load the host of conferences. It stands alone because the conference library is big. */
@Injectable({ providedIn: 'root' })
export class ConferenceUsage {
  readonly hasBegun = signal(false);
}
