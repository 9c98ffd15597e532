import { computed, inject, Injectable, signal } from '@angular/core';
import {
  type ActiveSidebarTypeEnum,
  selectActiveSidebarType,
  SetActiveSidebarChatAction,
  SetActiveSidebarChatTypeAction,
} from '@core/store/active-sidebar';
import { Store } from '@ngrx/store';
import { ResponsiveWebAppService } from './responsive-web-app.service';

/** Opens and closes the panels of the right sidebar, which draws whatever the store says. */
@Injectable({ providedIn: 'root' })
export class RightSidebarService {
  private readonly store = inject(Store);
  private readonly panes = inject(ResponsiveWebAppService);
  private readonly storedType = this.store.selectSignal(selectActiveSidebarType);

  /** The open panel, or null. */
  readonly activeSidebarType = computed(() => this.storedType() || null);
  /** The open panel is to take the keyboard's focus, and then sets this back. */
  readonly isAwaitingFocus = signal(false);
  /** On a phone, the column of icons came with the panel, and goes with it. */
  private hasBroughtIcons = false;

  /**
   * Opens a panel for something that a screen shows, also on a phone. One that was chosen from a menu takes the focus:
   * the menu has gone, and the panel is far from where it was.
   */
  open(type: ActiveSidebarTypeEnum, takesFocus = false): void {
    this.isAwaitingFocus.set(takesFocus);
    this.store.dispatch(new SetActiveSidebarChatTypeAction(type));
    this.store.dispatch(new SetActiveSidebarChatAction(true));
    this.hasBroughtIcons ||= !this.panes.showRightSidebar$.value;
    this.panes.setShowRightSidebar(true);
  }

  /** For the sidebar's own controls: choosing the open panel again closes it. */
  setActiveSidebarType(type: ActiveSidebarTypeEnum | null): void {
    const next = type === this.storedType() ? null : type;
    this.store.dispatch(new SetActiveSidebarChatTypeAction(next));
    this.store.dispatch(new SetActiveSidebarChatAction(false));
    if (next || !this.hasBroughtIcons) return;
    this.hasBroughtIcons = false;
    this.panes.setShowRightSidebar(false);
  }
}
