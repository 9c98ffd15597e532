import { Injectable } from '@angular/core';
import { toObservable } from '@angular/core/rxjs-interop';
import { type ComponentLog, LOG } from '@core/logging/log';
import { isNarrow } from '@core/services/current-window-width';
import { BehaviorSubject, filter, skip } from 'rxjs';

/**
 * Which panes a narrow window shows, as they do not fit side by side. Elsewhere every pane stays, whatever its switch
 * says. Screens hide their own pane; swipes and clicks elsewhere turn the switches.
 */
@Injectable({ providedIn: 'root' })
export class ResponsiveWebAppService {
  readonly showRightSidebar$ = new BehaviorSubject(false);
  readonly showNavigationbar$ = new BehaviorSubject(true);
  readonly showClientSettingsbar$ = new BehaviorSubject(true);
  readonly showChatlist$ = new BehaviorSubject(true);
  readonly showContactlist$ = new BehaviorSubject(true);
  readonly showOrgaSettingsSidebar$ = new BehaviorSubject(true);
  readonly showCalendarSidebar$ = new BehaviorSubject(true);
  readonly showBroadcastsList$ = new BehaviorSubject(true);

  constructor() {
    // A window that gets narrow keeps the page in sight, where something may be half typed, and not the list beside it.
    toObservable(isNarrow)
      .pipe(skip(1), filter(Boolean))
      .subscribe(() => {
        this.setShowClientSettingsbar(false);
        this.setShowOrgaSidebar(false);
        this.setShowCalendarSidebar(false);
        this.setShowBroadcastsList(false);
      });
  }

  setShowRightSidebar(visible: boolean): void {
    this.showRightSidebar$.next(visible);
  }

  setShowNavigationbar(visible: boolean): void {
    this.showNavigationbar$.next(visible);
  }

  setShowClientSettingsbar(visible: boolean): void {
    this.showClientSettingsbar$.next(visible);
  }

  setShowChatlist(visible: boolean): void {
    this.showChatlist$.next(visible);
  }

  setShowContactlist(visible: boolean): void {
    this.showContactlist$.next(visible);
  }

  setShowOrgaSidebar(visible: boolean): void {
    this.showOrgaSettingsSidebar$.next(visible);
  }

  setShowCalendarSidebar(visible: boolean): void {
    this.showCalendarSidebar$.next(visible);
  }

  setShowBroadcastsList(visible: boolean): void {
    this.showBroadcastsList$.next(visible);
  }

  @LOG('ResponsiveWebAppService')
  async getLog(): Promise<ComponentLog> {
    return {
      showRightSidebar$: this.showRightSidebar$.value,
      showNavigationbar$: this.showNavigationbar$.value,
      showClientSettingsbar$: this.showClientSettingsbar$.value,
      showChatlist$: this.showChatlist$.value,
      showContactlist$: this.showContactlist$.value,
      showCalendarSidebar$: this.showCalendarSidebar$.value,
    };
  }
}
