/*
 * Translates a popover's wishes into the options of the shared ConnectedPanel, which does the
 * showing.
 */
import type { ConnectedPosition, OverlayRef } from '@angular/cdk/overlay';
import { Injectable, type TemplateRef, type ViewContainerRef } from '@angular/core';

import { dropDownPositions } from '../overlay/connected-overlay';
import { ConnectedPanel } from '../overlay/connected-panel';

/** One instance a popover: the popover provides it to itself and to its content. */
@Injectable()
export class PopoverService extends ConnectedPanel {
  open(
    template: TemplateRef<unknown>,
    viewContainer: ViewContainerRef,
    anchor: HTMLElement,
    hasBackdrop: boolean,
    positions: readonly ConnectedPosition[],
    panelClass: string[],
  ): OverlayRef {
    // The popover's own positions stand first and the usual drop-down places remain as a fallback.
    // Without a backdrop the class is undefined. The returned overlay lets the popover find its
    // rendered panel.
    return this.show({
      template,
      viewContainer,
      anchor,
      positions: [...positions, ...dropDownPositions],
      panelClass,
      backdropClass: hasBackdrop ? 'popover-backdrop' : undefined,
    });
  }
}
