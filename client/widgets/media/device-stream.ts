import { effect, inject, type Signal, signal } from '@angular/core';
import { Browser, BrowserSupportService } from '@core/services/browser-support.service';

export function closeStream(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/**
 * Keeps one camera or microphone open for as long as its owner lives and `deviceId` names one. A stream that arrives
 * for an earlier choice, or after the owner has gone, is stopped at once. The user is told what blocks a device that
 * cannot be opened. Call it in an injection context.
 */
export function deviceStream(
  kind: 'audio' | 'video',
  deviceId: Signal<string | null | undefined>,
): Signal<MediaStream | null> {
  const support = inject(BrowserSupportService);
  const current = signal<MediaStream | null>(null);
  effect((onCleanup) => {
    const exact = deviceId();
    if (!exact) return;
    let isWanted = true;
    onCleanup(() => {
      isWanted = false;
      closeStream(current());
      current.set(null);
    });
    navigator.mediaDevices.getUserMedia({ [kind]: { deviceId: { exact } } }).then(
      (stream) => (isWanted ? current.set(stream) : closeStream(stream)),
      (error: unknown) => isWanted && explain(support, kind, error),
    );
  });
  return current.asReadonly();
}

function explain(support: BrowserSupportService, kind: 'audio' | 'video', error: unknown): void {
  console.error(`[ERROR] deviceStream the device for ${kind} could not be opened`, error);
  const isVideo = kind === 'video';
  // Only a missing permission can be asked for. Of a device that is in use or gone, the user is told.
  if (!(error instanceof DOMException && error.name === 'NotAllowedError'))
    return void support.handlePermissionErr(!isVideo, isVideo);
  // The camera comes first in the desktop shell, second in a browser.
  const isFirst = isVideo === (support.browser === Browser.ShellApp);
  void support.triggerAskingForInputPermissions(isFirst, !isFirst);
}
