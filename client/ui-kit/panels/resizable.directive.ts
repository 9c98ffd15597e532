import { DestroyRef, Directive, ElementRef, inject, input, output } from '@angular/core';

import { directionOf } from '../overlay/connected-overlay';

export interface PanelResize {
  /** The width that the panel would have. */
  width: number;
  /** Where the last move went: "right" away from the panel, which is left in a page that reads from right to left. */
  direction: 'none' | 'left' | 'right';
}

/** A panel that is dragged wider or narrower at one edge. It reports; its host sets the width. */
@Directive({ selector: '[appResizable]' })
export class ResizableDirective {
  readonly resizeEdge = input<'start' | 'end'>('end');
  readonly resizing = output<PanelResize>();
  readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
}

const keyStep = 16;

/** The edge to drag, placed inside the panel. The arrow keys move it, too. */
@Directive({
  selector: '[appResizeHandle]',
  host: {
    role: 'separator',
    tabindex: '0',
    'aria-orientation': 'vertical',
    '[style.cursor]': "'ew-resize'",
    '[style.touch-action]': "'none'",
    '(pointerdown)': 'startDrag($event)',
    '(keydown.arrowLeft)': 'step($event, -1)',
    '(keydown.arrowRight)': 'step($event, 1)',
  },
})
export class ResizeHandleDirective {
  private readonly panel = inject(ResizableDirective);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  constructor() {
    // Screen readers tell the position of a separator in per cent of the window.
    const sizes = new ResizeObserver(() => {
      this.element.ariaValueNow = String(Math.round((100 * this.panel.element.offsetWidth) / innerWidth));
    });
    sizes.observe(this.panel.element);
    inject(DestroyRef).onDestroy(() => sizes.disconnect());
  }

  protected startDrag(press: PointerEvent): void {
    if (press.button !== 0) return;
    press.preventDefault();
    const forward = this.forward();
    const startWidth = this.panel.element.offsetWidth;
    const drag = new AbortController();
    let { pageX: lastX, pageY: lastY } = press;
    let direction: PanelResize['direction'] = 'none';
    this.element.setPointerCapture(press.pointerId);
    this.element.addEventListener(
      'pointermove',
      ({ pageX, pageY }) => {
        const moved = (pageX - lastX) * forward;
        if (moved) direction = moved > 0 ? 'right' : 'left';
        else if (pageY !== lastY) direction = 'none';
        lastX = pageX;
        lastY = pageY;
        this.panel.resizing.emit({ width: startWidth + (pageX - press.pageX) * forward, direction });
      },
      drag,
    );
    const end = () => drag.abort();
    this.element.addEventListener('pointerup', end, drag);
    this.element.addEventListener('pointercancel', end, drag);
  }

  protected step(event: Event, side: 1 | -1): void {
    event.preventDefault();
    const steps = side * this.forward();
    this.panel.resizing.emit({
      width: this.panel.element.offsetWidth + steps * keyStep,
      direction: steps > 0 ? 'right' : 'left',
    });
  }

  private forward(): 1 | -1 {
    return (directionOf(this.element) === 'rtl') === (this.panel.resizeEdge() === 'end') ? -1 : 1;
  }
}
