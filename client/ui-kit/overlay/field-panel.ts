import type { FlexibleConnectedPositionStrategy, OverlayRef } from '@angular/cdk/overlay';
import { TemplatePortal } from '@angular/cdk/portal';
import {
  computed,
  inject,
  Injectable,
  Injector,
  type OnDestroy,
  signal,
  type TemplateRef,
  ViewContainerRef,
} from '@angular/core';
import { fromEvent, type Subscription } from 'rxjs';

import { ActiveThemeService } from '../theme/active-theme.service';
import { BackLayers } from './back-layers';
import { closeOnEscape, createConnectedOverlay, dropDownPositions } from './connected-overlay';

const MAX_HEIGHT = 230;
/** Between the panel and the edge of the window. */
const MARGIN = 4;

/** The floating list under one search field; the field keeps the focus. Its component provides it. */
@Injectable()
export class FieldPanel implements OnDestroy {
  private readonly injector = inject(Injector);
  private readonly viewContainer = inject(ViewContainerRef);
  private readonly themes = inject(ActiveThemeService);
  private readonly layers = inject(BackLayers);

  private readonly overlay = signal<OverlayRef | undefined>(undefined);
  readonly isOpen = computed(() => !!this.overlay());
  private closing?: Subscription;
  private resizes?: ResizeObserver;

  ngOnDestroy(): void {
    this.close();
    this.resizes?.disconnect();
  }

  /**
   * Below the element and as wide, or above it when there is no room below. A click beside it closes it and still
   * presses what it hits, unless there is a backdrop to take it.
   */
  open(
    template: TemplateRef<unknown>,
    element: HTMLElement,
    panelClass: string[] = [],
    backdropClass?: string,
  ): void {
    if (this.overlay()) return;
    const overlay = createConnectedOverlay(this.injector, {
      anchor: element,
      positions: dropDownPositions.filter(({ originX }) => originX === 'start'),
      panelClass: [...panelClass, ...(this.themes.isDark ? ['theme--dark'] : [])],
      backdropClass,
    });
    this.overlay.set(overlay);
    this.fit(element);
    overlay.attach(new TemplatePortal(template, this.viewContainer));
    // A choice may be added above the field and push it out of view, also after the panel has closed. The panel follows
    // without changing sides.
    const place = overlay.getConfig().positionStrategy as FlexibleConnectedPositionStrategy;
    this.resizes?.disconnect();
    this.resizes = new ResizeObserver(() => {
      const focused = document.activeElement;
      if (element.contains(focused)) focused?.scrollIntoView({ block: 'nearest' });
      place.reapplyLastPosition();
    });
    this.resizes.observe(element);
    // The press that opened the panel may end beside the field, as the browser scrolls to it.
    let isBeside = false;
    this.closing = fromEvent(document, 'pointerdown', { capture: true }).subscribe(({ target }) => {
      const field = (target as Element).closest('app-search-input');
      isBeside = !field || !element.contains(field);
    });
    this.closing.add(overlay.outsidePointerEvents().subscribe(() => isBeside && this.close()));
    // It opens with what is loaded, and may outgrow its side of the field.
    const panel = overlay.overlayElement;
    const growth = new ResizeObserver(() => {
      const { top, bottom } = panel.getBoundingClientRect();
      if (top < 0 || bottom > window.innerHeight) this.updatePosition();
    });
    growth.observe(panel);
    this.closing.add(() => growth.disconnect());
    // The keyboard of a phone comes after the panel and takes its room. The browser then scrolls to the field.
    this.closing.add(
      fromEvent(window, 'resize').subscribe(() => {
        document.activeElement?.scrollIntoView({ block: 'nearest' });
        this.follow(element);
      }),
    );
    this.closing.add(
      fromEvent(document, 'scroll', { capture: true }).subscribe(({ target }) => {
        if ((target as Node).contains(element)) this.follow(element);
      }),
    );
    // Once the field is scrolled out of sight, the panel would cover something else.
    const sight = new IntersectionObserver(([{ isIntersecting }]) => {
      if (!isIntersecting) this.close();
    });
    sight.observe(element.querySelector('input')!);
    this.closing.add(() => sight.disconnect());
    closeOnEscape(overlay, () => this.close());
    overlay.detachments().subscribe(this.layers.openPanel(() => this.close()));
  }

  updatePosition(): void {
    this.overlay()?.updatePosition();
  }

  close(): void {
    this.closing?.unsubscribe();
    this.overlay()?.dispose();
    this.overlay.set(undefined);
  }

  private follow(element: HTMLElement): void {
    this.fit(element);
    this.updatePosition();
  }

  /** Limits the panel to the larger room, above or below the field. */
  private fit(element: HTMLElement): void {
    const { top, bottom } = element.getBoundingClientRect();
    const room = Math.max(top, window.innerHeight - bottom) - MARGIN;
    this.overlay()?.updateSize({ width: element.offsetWidth, maxHeight: Math.min(MAX_HEIGHT, room) });
  }
}
