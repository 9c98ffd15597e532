import type {
  ConnectedPosition,
  FlexibleConnectedPositionStrategyOrigin,
  OverlayRef,
} from '@angular/cdk/overlay';
import { TemplatePortal } from '@angular/cdk/portal';
import { DOCUMENT, inject, Injector, type TemplateRef, type ViewContainerRef } from '@angular/core';
import { BehaviorSubject } from 'rxjs';

import { BackLayers } from './back-layers';
import { closeOnEscape, createConnectedOverlay } from './connected-overlay';
import { rememberFocus } from './focus-return';

export interface PanelSettings {
  template: TemplateRef<unknown>;
  viewContainer: ViewContainerRef;
  anchor: HTMLElement;
  /** Where the panel is placed, when that is not the anchor itself. */
  origin?: FlexibleConnectedPositionStrategyOrigin;
  positions: ConnectedPosition[];
  panelClass?: string | string[];
  backdropClass?: string;
}

/** What menus and popovers share: one panel beside an element, closed by its backdrop or by Escape. */
export abstract class ConnectedPanel {
  private readonly injector = inject(Injector);
  private readonly document = inject(DOCUMENT);
  private readonly layers = inject(BackLayers);

  private readonly isOpen = new BehaviorSubject(false);
  /** True while the panel is shown; replays its last value. */
  readonly open$ = this.isOpen.asObservable();
  /** The element that the panel belongs to, while it is open. */
  anchor?: HTMLElement;
  private overlay?: OverlayRef;
  private returnFocus?: (inside: Element) => void;

  close(): void {
    const overlay = this.overlay;
    this.overlay = undefined;
    if (overlay) {
      this.returnFocus?.(overlay.overlayElement);
      overlay.dispose();
    }
    this.anchor = undefined;
    this.isOpen.next(false);
  }

  protected show(settings: PanelSettings): OverlayRef {
    if (this.overlay) this.close();
    const { anchor, backdropClass } = settings;
    this.returnFocus = rememberFocus(this.document);
    const overlay = createConnectedOverlay(this.injector, settings);
    this.anchor = anchor;
    this.overlay = overlay;
    overlay.attach(new TemplatePortal(settings.template, settings.viewContainer));
    overlay.backdropClick().subscribe(() => this.close());
    if (backdropClass !== undefined) closeOnEscape(overlay, () => this.close());
    overlay.detachments().subscribe(this.layers.openPanel(() => this.close()));
    this.isOpen.next(true);
    return overlay;
  }
}
