import { Injectable } from '@angular/core';
import type { ShellBridge } from '@base/shell-bridge';

/** Tells whether the page runs inside the desktop shell and hands out the shell's functions. */
@Injectable({ providedIn: 'root' })
export class ShellBridgeService {
  readonly shellBridge: ShellBridge | undefined = window.ShellBridge;
  readonly isShellApp = !!this.shellBridge;
}
