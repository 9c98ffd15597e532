import { DestroyRef, inject } from '@angular/core';
import { askToStay, BEFORE_HIDE } from '@base/leave-page';
import { ShellBridgeService } from '@core/session/shell-bridge.service';
import { TranslateService } from '@ngx-translate/core';

/** Has whoever leaves the page, or closes the desktop program's window, asked first while `isHeld` finds a call. */
export function injectAskBeforeEnding(isHeld: () => boolean, hangUp: () => void): void {
  const translate = inject(TranslateService);
  const listeners = new AbortController();
  for (const step of ['beforeunload', BEFORE_HIDE] as const)
    addEventListener(
      step as 'beforeunload',
      (event) => isHeld() && askToStay(event, translate.instant('shared.components.call.leaving')),
      { signal: listeners.signal },
    );
  const stop = inject(ShellBridgeService).shellBridge?.onHangUp(() => isHeld() && hangUp());
  inject(DestroyRef).onDestroy(() => {
    listeners.abort();
    stop?.();
  });
}
