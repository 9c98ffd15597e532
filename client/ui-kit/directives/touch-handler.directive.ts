import {
  type AfterViewInit,
  Directive,
  ElementRef,
  inject,
  input,
  type OnDestroy,
  output,
} from '@angular/core';

import { BrowserSupportService } from '@core/services/browser-support.service';
import { directionOf } from '../overlay/connected-overlay';

/** Pixels by which a finger may slip to the side on a tap. Browsers still make a click of it, unless a page prevents that. */
const SLIP = 8;
/** More than a finger slips on a hasty tap, which must not lead to another pane. */
const LEAST_SWIPE = 50;
/** Dragging to the side moves their own handle. */
const SLIDERS = 'input[type="range"], audio, video';

/** Swipes to the side and long presses; in mobile browsers only. Left and right change places where the page is mirrored. */
@Directive({ selector: '[appTouchHandler]' })
export class TouchHandlerDirective implements AfterViewInit, OnDestroy {
  /** Milliseconds until a press is a long one. */
  readonly longClickTime = input(500);
  /** Keeps the browser's own menu away from a long press. */
  readonly disableDefaultCtxMenu = input(true);
  readonly onLeftSwipe = output<void>();
  readonly onRightSwipe = output<void>();
  readonly onLongClick = output<void>();
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  /** Where the touch began; null on a slider. */
  private start: { x: number; y: number } | null = null;
  private pressTimer?: ReturnType<typeof setTimeout>;
  /** The finger scrolls something to the side, or is on a dialog over the page. */
  private isNoSwipe = false;
  /** A long press was reported; lifting the finger means nothing more. */
  private isPressOver = false;
  /** Removes the listeners with the element. */
  private readonly gone = new AbortController();

  ngAfterViewInit(): void {
    if (!this.isMobile) return;
    // Listeners of the template would be passive or cost the desktop something.
    const { signal } = this.gone;
    this.element.addEventListener('touchstart', (event) => this.onStart(event), { signal });
    // Captures, as an inner handler stops moves to the side.
    this.element.addEventListener('touchmove', () => this.cancelPress(), { capture: true, signal });
    this.element.addEventListener('touchmove', (event) => this.onMove(event), { passive: false, signal });
    this.element.addEventListener('touchend', (event) => this.onEnd(event), { signal });
    this.element.addEventListener('touchcancel', () => this.cancelPress(), { signal });
    if (this.disableDefaultCtxMenu()) this.suppressContextMenu();
  }

  ngOnDestroy(): void {
    this.gone.abort();
    this.cancelPress();
  }

  private onStart({ changedTouches, target }: TouchEvent): void {
    this.start = (target as Element).closest(SLIDERS) ? null : pointOf(changedTouches[0]);
    this.isNoSwipe = !!this.start && this.movesOthers(target as Element);
    this.isPressOver = false;
    this.cancelPress();
    if (!this.start) return;
    this.pressTimer = setTimeout(() => {
      this.isPressOver = true;
      this.onLongClick.emit();
    }, this.longClickTime());
  }

  /** A move to the side must not scroll the page. */
  private onMove(event: TouchEvent): void {
    const touch = event.touches[0] as Touch | undefined;
    if (!touch || Math.abs(this.sidewaysMove(touch)) < SLIP) return;
    if (event.cancelable) event.preventDefault();
    event.stopPropagation();
  }

  private onEnd(event: TouchEvent): void {
    if (this.isPressOver) {
      this.isPressOver = false;
      if (event.cancelable) event.preventDefault();
      return;
    }
    this.cancelPress();
    const toTheRight = this.sidewaysMove(event.changedTouches[0]);
    const moved = directionOf(this.element) === 'rtl' ? -toTheRight : toTheRight;
    if (moved <= -LEAST_SWIPE) this.onLeftSwipe.emit();
    else if (moved >= LEAST_SWIPE) this.onRightSwipe.emit();
  }

  /** The way to the right since the start; 0 when the way up or down is longer. */
  private sidewaysMove(touch: Touch): number {
    if (!this.start || this.isNoSwipe) return 0;
    const { x, y } = pointOf(touch);
    const moved = x - this.start.x;
    return Math.abs(moved) > Math.abs(y - this.start.y) ? moved : 0;
  }

  private movesOthers(touched: Element): boolean {
    for (let one: Element | null = touched; one && one !== this.element; one = one.parentElement) {
      const isWider = one.scrollWidth > one.clientWidth && one.clientWidth > 0;
      if (one.matches('[role="dialog"]') || (isWider && /auto|scroll/.test(getComputedStyle(one).overflowX)))
        return true;
    }
    return false;
  }

  private cancelPress(): void {
    clearTimeout(this.pressTimer);
  }

  /** Neither the browser's menu nor its text selection belongs to a long press here. */
  private suppressContextMenu(): void {
    this.element.addEventListener('contextmenu', (event) => {
      event.preventDefault();
      event.stopPropagation();
    });
    for (const property of ['-webkit-touch-callout', '-webkit-user-select'])
      this.element.style.setProperty(property, 'none', 'important');
  }
}

const pointOf = ({ screenX, screenY }: Touch) => ({ x: screenX, y: screenY });
