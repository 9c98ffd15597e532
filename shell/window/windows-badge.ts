/*
 * Turns the unread counts that the page reports into an overlay on the taskbar button;
 * constructing the object is enough to connect the two.
 */
import { IPCCalls } from '@base/ipc-calls';
import { count, optional } from '../bridge/checks';
import type { Host } from '../host';
import type { ShellWindow } from '../runtime/desktop-runtime';
import type { Configuration } from '../services/configuration';

/** The mark on the window's taskbar button while anything is unread. It shows no number. */
export class WindowsBadge {
  constructor(
    { messages }: Host,
    private readonly window: ShellWindow,
    private readonly configuration: Configuration,
  ) {
    // What `notice` returns is run once the window has closed. A missing count is taken as 0,
    // which removes the mark.
    window.once(
      'closed',
      messages.notice(IPCCalls.RMUpdateBadge, [optional(count)], (unread) => this.update(unread ?? 0)),
    );
  }

  update(badgeNumber: number): void {
    this.window.setOverlayIcon(
      badgeNumber ? this.configuration.picture('win/badge.png') : null,
      'New notification',
    );
  }
}
