import {
  type ConnectedPosition,
  createBlockScrollStrategy,
  createCloseScrollStrategy,
  createFlexibleConnectedPositionStrategy,
  createOverlayRef,
  type FlexibleConnectedPositionStrategyOrigin,
  type OverlayRef,
} from '@angular/cdk/overlay';
import type { Injector } from '@angular/core';

export interface ConnectedOverlaySettings {
  /** The overlay follows its writing direction, and lies beside it unless there is an `origin`. */
  anchor: Element;
  origin?: FlexibleConnectedPositionStrategyOrigin;
  /** Tried in order; the first that fits the window is used. */
  positions: ConnectedPosition[];
  panelClass?: string | string[];
  /** Class of the backdrop; without one there is no backdrop. */
  backdropClass?: string;
  /** Otherwise the page does not scroll while the overlay is open. */
  closesOnScroll?: boolean;
}

/** Below the anchor, else above it; each time first with the start edges aligned, then with the end edges. */
export const dropDownPositions: ConnectedPosition[] = [
  { originX: 'start', originY: 'bottom', overlayX: 'start', overlayY: 'top' },
  { originX: 'end', originY: 'bottom', overlayX: 'end', overlayY: 'top' },
  { originX: 'start', originY: 'top', overlayX: 'start', overlayY: 'bottom' },
  { originX: 'end', originY: 'top', overlayX: 'end', overlayY: 'bottom' },
];

export const directionOf = (element: Element): 'ltr' | 'rtl' =>
  getComputedStyle(element).direction === 'rtl' ? 'rtl' : 'ltr';

export function createConnectedOverlay(injector: Injector, settings: ConnectedOverlaySettings): OverlayRef {
  return createOverlayRef(injector, {
    positionStrategy: createFlexibleConnectedPositionStrategy(injector, settings.origin ?? settings.anchor)
      .withPositions(settings.positions)
      .withFlexibleDimensions(false)
      .withPush(true)
      .withViewportMargin(4),
    scrollStrategy: settings.closesOnScroll
      ? createCloseScrollStrategy(injector)
      : createBlockScrollStrategy(injector),
    direction: directionOf(settings.anchor),
    panelClass: settings.panelClass ?? [],
    hasBackdrop: settings.backdropClass !== undefined,
    backdropClass: settings.backdropClass ?? '',
    usePopover: false,
  });
}

/** Keeps the key from what lies around the overlay, such as a dialog. */
export function closeOnEscape(overlay: OverlayRef, close: () => void): void {
  overlay.keydownEvents().subscribe((event) => {
    if (event.key !== 'Escape') return;
    event.preventDefault();
    close();
  });
}
