import { computed, effect, inject, Injectable } from '@angular/core';
import { isNarrow } from '@core/services/current-window-width';

interface Layer {
  goBack: () => void;
  /** It was asked to close and may still be about to. */
  isAsked: boolean;
}

/** What lies over the page. A step back in the browser is for the topmost of them, and not for the page. */
@Injectable({ providedIn: 'root' })
export class BackLayers {
  private layers: readonly Layer[] = [];
  /** Set by whoever keeps the browser's history. */
  onOpen: () => void = () => undefined;

  get count(): number {
    return this.layers.length;
  }

  /** Returns the function to call once the layer has closed. */
  open(goBack: () => void): () => void {
    const layer: Layer = { goBack, isAsked: false };
    this.layers = [...this.layers, layer];
    this.onOpen();
    return () => {
      this.layers = this.layers.filter((other) => other !== layer);
    };
  }

  /**
   * Like `open`, but only in narrow windows: for menus, lists and calendars, which few expect to close by a step back.
   */
  openPanel(close: () => void): () => void {
    return isNarrow() ? this.open(close) : () => undefined;
  }

  /** Several quick steps close as many layers. */
  goBack(): void {
    const top = this.layers.findLast(({ isAsked }) => !isAsked);
    if (!top) return;
    top.isAsked = true;
    top.goBack();
  }

  /** Layers that stayed open can be asked again by the next step. */
  settle(): void {
    for (const layer of this.layers) layer.isAsked = false;
  }
}

/** While `isOpen`, a step back calls `goBack`, which closes the layer, asks first, or does nothing where it must stay. */
export function injectBackLayer(isOpen: () => boolean, goBack: () => void): void {
  const layers = inject(BackLayers);
  const isShown = computed(isOpen);
  effect((onCleanup) => {
    if (isShown()) onCleanup(layers.open(goBack));
  });
}
