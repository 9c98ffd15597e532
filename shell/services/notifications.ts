/*
 * Passes the page's notifications on to the main window and its unread count to the runtime. The
 * arguments are checked by the listed guards before a handler sees them, and the key given on
 * showing is the one that closes the notification again.
 */
import { IPCCalls } from '@base/ipc-calls';
import { count, flag, optional, text } from '../bridge/checks';
import type { Host } from '../host';
import type { TolvarinWindow } from '../window/tolvarin-window';
import type { Configuration } from './configuration';

/** The page's desktop notifications, and the number on the application's icon. */
export class Notifications {
  constructor({ runtime, messages }: Host, configuration: Configuration, main: TolvarinWindow) {
    messages.notice(
      IPCCalls.RMShowNotification,
      [optional(text), text, optional(text), text, optional(flag)],
      (icon, title, message, sourceMapKey, silent) => {
        // The page sends its icon as base64; without one, the configured picture's path is used.
        const picture = icon ? Buffer.from(icon, 'base64') : configuration.pushIconPath;
        main.createDesktopNotification(picture, title, message ?? '', sourceMapKey, !!silent);
      },
    );
    messages.notice(IPCCalls.RMCloseNotification, [text], (key) => main.closeDesktopNotification(key));
    messages.notice(IPCCalls.RMSetBadgeCount, [count], (unread) => runtime.setBadgeCount(unread));
  }
}
