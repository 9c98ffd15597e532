import type { OverlayRef } from '@angular/cdk/overlay';
import { Injectable, type TemplateRef, type ViewContainerRef } from '@angular/core';

import { dropDownPositions } from '../overlay/connected-overlay';
import { ConnectedPanel } from '../overlay/connected-panel';

export enum MenuToOpenEnum {
  /** At the element that opened it. */
  AppMenu = 'appMenu',
  /** At the pointer, after a right click. */
  ContextMenu = 'contextMenu',
}

/** One instance a menu: the menu provides it to itself and to its entries. */
@Injectable()
export class MenuService extends ConnectedPanel {
  open(
    template: TemplateRef<unknown>,
    viewContainer: ViewContainerRef,
    anchor: HTMLElement,
    kind: MenuToOpenEnum,
    event?: MouseEvent,
  ): OverlayRef {
    const atPointer = kind === MenuToOpenEnum.ContextMenu && event;
    return this.show({
      template,
      viewContainer,
      anchor,
      origin: atPointer ? { x: event.clientX, y: event.clientY } : anchor,
      positions: atPointer
        ? [{ originX: 'start', originY: 'top', overlayX: 'end', overlayY: 'top' }]
        : dropDownPositions,
      backdropClass: 'context-menu-backdrop',
    });
  }
}
