import type { OverlayRef } from '@angular/cdk/overlay';
import { Directive, effect, ElementRef, inject, Injector, input, type OnDestroy } from '@angular/core';

/** Side of the element at which its tooltip opens. "down-left" lies below and begins at the element's start. */
export type BalloonPosition =
  'up' | 'down' | 'left' | 'right' | 'up-left' | 'up-right' | 'down-left' | 'down-right';

const hoverDelay = 300;
/** Between an element and its tooltip, and a little more. */
const REACH_PX = 8;

/** One at most. */
const shown = new Set<TooltipDirective>();

/** The first screen does without this code. The page fetches it right after, so that tooltips also work offline. */
export const loadTooltips = () => import('./tooltip-panel.component').catch(() => null);

/** Shows a short text beside its element while the pointer rests on it or the keyboard has brought it the focus. */
@Directive({
  selector: '[appTooltip]',
  host: { '[attr.data-balloon-pos]': 'tooltipSide() || null' },
})
export class TooltipDirective implements OnDestroy {
  /** The translated text; none shows no tooltip. */
  readonly appTooltip = input<string | null | undefined>();
  readonly tooltipSide = input<BalloonPosition | null | undefined>();
  /** An element that shows the text already: the tooltip opens only where it is cut off. */
  readonly tooltipIfCut = input<HTMLElement | null>();
  private readonly injector = inject(Injector);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private isWanted = false;
  private overlay?: OverlayRef;
  private timer?: ReturnType<typeof setTimeout>;
  private closing?: AbortController;

  constructor() {
    effect(() => {
      if (!this.appTooltip()) this.hide();
    });
    // Listeners of the host would have its whole view checked whenever the pointer passes, or a row moves under it.
    this.element.addEventListener('pointerenter', (event) => this.onPointerEnter(event));
    this.element.addEventListener('focusin', (event) => this.onFocus(event));
    this.element.addEventListener('pointerleave', (event) => this.onPointerLeave(event));
    for (const type of ['pointerdown', 'focusout', 'keydown'])
      this.element.addEventListener(type, () => this.hide());
  }

  ngOnDestroy(): void {
    this.hide();
  }

  private onPointerEnter(event: PointerEvent): void {
    if (event.pointerType !== 'touch') this.timer ??= setTimeout(() => void this.show(), hoverDelay);
  }

  private onFocus(event: FocusEvent): void {
    if ((event.target as Element).matches(':focus-visible')) void this.show();
  }

  private hide(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.isWanted = false;
    this.overlay?.dispose();
    this.overlay = undefined;
    this.closing?.abort();
    shown.delete(this);
  }

  /** Who sees a small part of the screen enlarged moves the pointer along the text. What lies below can be pressed. */
  private onPointerLeave(event: PointerEvent): void {
    this.hideUnlessRead(event);
    if (!this.overlay) return;
    const onMove = (move: PointerEvent) =>
      this.element.contains(move.target as Node) || this.hideUnlessRead(move);
    this.element.ownerDocument.addEventListener('pointermove', onMove, { signal: this.closing?.signal });
  }

  private hideUnlessRead({ clientX, clientY }: PointerEvent): void {
    const text = this.overlay?.overlayElement.getBoundingClientRect();
    const isRead =
      text &&
      clientX > text.left - REACH_PX &&
      clientX < text.right + REACH_PX &&
      clientY > text.top - REACH_PX &&
      clientY < text.bottom + REACH_PX;
    if (!isRead) this.hide();
  }

  private async show(): Promise<void> {
    this.isWanted = true;
    const tooltips = await loadTooltips();
    const text = this.appTooltip()?.trim();
    if (!tooltips || !text || !this.isWanted || this.overlay || !this.element.isConnected) return;
    const label = this.tooltipIfCut();
    if (label && label.scrollWidth <= label.clientWidth) return;
    for (const other of shown) other.hide();
    shown.add(this);
    this.overlay = tooltips.openTooltip(this.injector, this.element, text, this.tooltipSide() || 'up');
    const { signal } = (this.closing = new AbortController());
    const page = this.element.ownerDocument;
    page.addEventListener('pointerdown', () => this.hide(), { capture: true, signal });
    page.addEventListener('keydown', ({ key }) => key === 'Escape' && this.hide(), { capture: true, signal });
  }
}
