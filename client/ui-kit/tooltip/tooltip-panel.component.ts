/*
 * Opens a pane beside an element and draws a tooltip's text in it. The directive fetches this code
 * by a dynamic import, and the import back is of a type only, so neither pulls the other in at
 * start. A side is looked up as a list of positions, the pane is connected to the element, and the
 * overlay goes back to the caller, who disposes of it.
 */
import type { ConnectedPosition, OverlayRef } from '@angular/cdk/overlay';
import { ComponentPortal } from '@angular/cdk/portal';
import { ChangeDetectionStrategy, Component, type Injector, input } from '@angular/core';

import { createConnectedOverlay } from '../overlay/connected-overlay';
import type { BalloonPosition } from './tooltip.directive';

/**
 * Must stay below the directive's REACH_PX of 8, or a pointer crossing from the element to a
 * tooltip above or below would close it.
 */
const gap = 6;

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
/**
 * Sets no offset; the class tells the stylesheet on which side the pane came to lie.
 */
const side = (originX: 'start' | 'end', overlayX: 'start' | 'end'): ConnectedPosition => ({
  originX,
  originY: 'center',
  overlayX,
  overlayY: 'center',
  panelClass: `tooltip-at-${originX}`,
});
const before = side('start', 'end');
const after = side('end', 'start');

/**
 * The overlay tries positions in order, so the second, on the opposite side, serves where the
 * first does not fit.
 */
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

export function openTooltip(
  injector: Injector,
  element: HTMLElement,
  text: string,
  position: BalloonPosition,
): OverlayRef {
  const overlay = createConnectedOverlay(injector, {
    anchor: element,
    positions: positions[position],
    panelClass: 'tooltip-pane',
    closesOnScroll: true,
  });
  const panel = overlay.attach(new ComponentPortal(TooltipPanelComponent, null, injector));
  panel.setInput('text', text);
  // Draws the text at once, so that the position is then worked out from the pane's real size.
  panel.changeDetectorRef.detectChanges();
  overlay.updatePosition();
  return overlay;
}
