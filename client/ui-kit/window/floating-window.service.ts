import { Injectable, type TemplateRef } from '@angular/core';
import { Subject } from 'rxjs';

export interface FloatingWindow {
  readonly id: number | string;
  readonly content: TemplateRef<unknown>;
  /** Called when the user maximises the window. */
  readonly fullscreenClbk?: (() => void) | null;
  /** The content draws a maximise button of its own. */
  readonly hasCustomMaximizeButton: boolean;
}

/** The small windows above all screens, such as a minimised call. Whoever opens one closes it. */
@Injectable({ providedIn: 'root' })
export class FloatingWindowService {
  /** All windows in the order of their opening, after each change. */
  readonly windows$ = new Subject<FloatingWindow[]>();
  private readonly windows = new Map<number | string, FloatingWindow>();
  private nextId = 0;

  /** Gives the window's id. A window that is already open keeps its content. */
  displayWindow(
    content: TemplateRef<unknown>,
    id: number | string | null = null,
    fullscreenClbk: (() => void) | null = null,
    hasCustomMaximizeButton = false,
  ): number | string {
    const windowId = id ?? this.nextId++;
    if (!this.windows.has(windowId)) {
      this.windows.set(windowId, { id: windowId, content, fullscreenClbk, hasCustomMaximizeButton });
      this.publish();
    }
    return windowId;
  }

  closeWindow(id: number | string): void {
    this.windows.delete(id);
    this.publish();
  }

  private publish(): void {
    this.windows$.next([...this.windows.values()]);
  }
}
