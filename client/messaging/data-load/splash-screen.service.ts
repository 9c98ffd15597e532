import { Injectable } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

/** The splash covers the window until the first chats are there or the login page opens. */
@Injectable({ providedIn: 'root' })
export class SplashScreenService {
  readonly isLoading$ = new BehaviorSubject(true);
}
