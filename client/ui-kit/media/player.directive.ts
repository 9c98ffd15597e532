import { DestroyRef, Directive, ElementRef, inject } from '@angular/core';

/** Chromium tells of Escape also where no key event comes out. */
declare const CloseWatcher: { new (): { onclose: (() => void) | null; destroy(): void } } | undefined;

/** Makes up for what browsers keep to themselves about their own players. */
@Directive({
  selector: '[appPlayer]',
  host: {
    '(loadedmetadata)': 'measure()',
    '(focusin)': 'watchEscape()',
    '(focusout)': 'unwatch()',
  },
})
export class PlayerDirective {
  private readonly player = inject<ElementRef<HTMLMediaElement>>(ElementRef).nativeElement;
  private watcher?: { destroy(): void };

  constructor() {
    inject(DestroyRef).onDestroy(() => this.unwatch());
  }

  /** A recording made in a browser does not say how long it is. The player knows once it has been at the end. */
  protected measure(): void {
    const { player } = this;
    if (player.duration !== Infinity) return;
    player.addEventListener('durationchange', () => (player.currentTime = 0), { once: true });
    player.currentTime = Number.MAX_SAFE_INTEGER;
  }

  /** Keys pressed on the player's own buttons do not reach the dialog around it. */
  protected watchEscape(): void {
    if (this.watcher || typeof CloseWatcher === 'undefined') return;
    const watcher = new CloseWatcher();
    this.watcher = watcher;
    watcher.onclose = () => {
      this.watcher = undefined;
      const hasButtonFocus = document.activeElement === this.player && !this.player.matches(':focus');
      if (hasButtonFocus)
        this.player.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
    };
  }

  protected unwatch(): void {
    this.watcher?.destroy();
    this.watcher = undefined;
  }
}
