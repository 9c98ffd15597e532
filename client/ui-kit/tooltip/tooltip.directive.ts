import type { ConnectedPosition, OverlayRef } from '@angular/cdk/overlay';
import { ComponentPortal } from '@angular/cdk/portal';
import {
  ChangeDetectionStrategy,
  Component,
  Directive,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  type OnDestroy,
} from '@angular/core';

import { createConnectedOverlay } from '../overlay/connected-overlay';

/** Side of the element at which its tooltip opens. "down-left" lies below and begins at the element's start. */
export type BalloonPosition =
  'up' | 'down' | 'left' | 'right' | 'up-left' | 'up-right' | 'down-left' | 'down-right';

const gap = 6;
const hoverDelay = 300;

type Edge = 'start' | 'center' | 'end';
const up = (x: Edge): ConnectedPosition => ({
  originX: x,
  originY: 'top',
  overlayX: x,
  overlayY: 'bottom',
  offsetY: -gap,
});
const down = (x: Edge): ConnectedPosition => ({
  originX: x,
  originY: 'bottom',
  overlayX: x,
  overlayY: 'top',
  offsetY: gap,
});
const side = (originX: 'start' | 'end', overlayX: 'start' | 'end'): ConnectedPosition => ({
  originX,
  originY: 'center',
  overlayX,
  overlayY: 'center',
  panelClass: `tooltip-at-${originX}`,
});
const before = side('start', 'end');
const after = side('end', 'start');

const positions: Readonly<Record<BalloonPosition, ConnectedPosition[]>> = {
  up: [up('center'), down('center')],
  down: [down('center'), up('center')],
  left: [before, after],
  right: [after, before],
  'up-left': [up('start'), down('start')],
  'up-right': [up('end'), down('end')],
  'down-left': [down('start'), up('start')],
  'down-right': [down('end'), up('end')],
};

@Component({
  selector: 'app-tooltip-panel',
  template: '{{ text() }}',
  styleUrl: './tooltip-panel.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { role: 'tooltip', dir: 'auto' },
})
class TooltipPanelComponent {
  readonly text = input('');
}

/** Shows a short text beside its element while the pointer rests on it or the keyboard has brought it the focus. */
@Directive({
  selector: '[appTooltip]',
  host: {
    '[attr.data-balloon-pos]': 'tooltipSide() || null',
    '(pointerenter)': 'onPointerEnter($event)',
    '(pointerleave)': 'hide()',
    '(pointerdown)': 'hide()',
    '(focusin)': 'onFocus($event)',
    '(focusout)': 'hide()',
    '(keydown)': 'hide()',
  },
})
export class TooltipDirective implements OnDestroy {
  /** The translated text; none shows no tooltip. */
  readonly appTooltip = input<string | null | undefined>();
  readonly tooltipSide = input<BalloonPosition | null | undefined>();
  private readonly injector = inject(Injector);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private overlay?: OverlayRef;
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    effect(() => {
      if (!this.appTooltip()) this.hide();
    });
  }

  ngOnDestroy(): void {
    this.hide();
  }

  protected onPointerEnter(event: PointerEvent): void {
    if (event.pointerType !== 'touch') this.timer ??= setTimeout(() => this.show(), hoverDelay);
  }

  protected onFocus(event: FocusEvent): void {
    if ((event.target as Element).matches(':focus-visible')) this.show();
  }

  protected hide(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.overlay?.dispose();
    this.overlay = undefined;
  }

  private show(): void {
    const text = this.appTooltip()?.trim();
    if (!text || this.overlay || !this.element.isConnected) return;
    this.overlay = createConnectedOverlay(this.injector, {
      origin: this.element,
      anchor: this.element,
      positions: positions[this.tooltipSide() || 'up'],
      panelClass: 'tooltip-pane',
      scrolling: 'close',
    });
    const panel = this.overlay.attach(new ComponentPortal(TooltipPanelComponent, null, this.injector));
    panel.setInput('text', text);
    panel.changeDetectorRef.detectChanges();
    this.overlay.updatePosition();
  }
}
