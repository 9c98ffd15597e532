import { effect, type Signal, signal } from '@angular/core';

export function closeStream(stream: MediaStream | null | undefined): void {
  for (const track of stream?.getTracks() ?? []) track.stop();
}

/**
 * Keeps one camera or microphone open for as long as its owner lives and `deviceId` names one. A stream that arrives
 * for an earlier choice, or after the owner has gone, is stopped at once. Call it in an injection context.
 */
export function deviceStream(
  kind: 'audio' | 'video',
  deviceId: Signal<string | null | undefined>,
  onFailure: (error: unknown) => void,
): Signal<MediaStream | null> {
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
      (error: unknown) => isWanted && onFailure(error),
    );
  });
  return current.asReadonly();
}
