import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  DOCUMENT,
  ElementRef,
  inject,
  input,
  type OnDestroy,
  output,
} from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { IconComponent } from '../icon/icon.component';
import { rememberFocus } from '../overlay/focus-return';

/** Ends the drag that is under way; there is one at a time. */
let endDrag: (() => void) | undefined;
let raised = 0;

const GAP = 8;
const KEY_STEP = 40;
const KEYS: Readonly<Record<string, readonly [number, number]>> = {
  ArrowLeft: [-1, 0],
  ArrowRight: [1, 0],
  ArrowUp: [0, -1],
  ArrowDown: [0, 1],
};

@Component({
  selector: 'app-draggable-window',
  imports: [IconComponent, TranslatePipe],
  template: `
    <ng-content />
    @if (onMaximizeClbk() && !hasCustomMaximizeButton()) {
      <button type="button" [attr.aria-label]="'label.maximize' | translate" (click)="maximize()">
        <app-icon icon="fullscreen" />
      </button>
    }
  `,
  styleUrl: './draggable-window.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    tabindex: '0',
    '(pointerdown)': 'raise(); startDrag($event)',
    '(focusin)': 'raise()',
    // The press selects no text and moves no focus.
    '(mousedown)': '$event.preventDefault()',
    '(keydown)': 'moveByKey($event)',
    '(window:resize)': 'stayInside()',
  },
})
export class DraggableWindowComponent implements OnDestroy {
  /** Null takes the button away. */
  readonly onMaximizeClbk = input<(() => void) | null | undefined>(() => undefined);
  /** The content brings its own. */
  readonly hasCustomMaximizeButton = input(false);
  readonly onMaximize = output<void>();
  private readonly document = inject(DOCUMENT);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  private readonly returnFocus = rememberFocus(this.document);
  private endOwnDrag?: () => void;

  /** Its content may grow, as a call does when the other person turns their phone. */
  private readonly sizes = new ResizeObserver(() => this.stayInside());

  constructor() {
    afterNextRender(() => {
      this.takeFreePlace();
      this.raise();
      this.sizes.observe(this.element);
    });
  }

  ngOnDestroy(): void {
    this.sizes.disconnect();
    this.endOwnDrag?.();
    this.returnFocus(this.element);
  }

  protected maximize(): void {
    this.onMaximizeClbk()?.();
    this.onMaximize.emit();
  }

  /** Above the others, within the layer that its host gives to all. */
  protected raise(): void {
    this.element.style.zIndex = String(++raised);
  }

  /** By mouse, pen or one finger. */
  protected startDrag(press: PointerEvent): void {
    if (!press.isPrimary || press.button) return;
    endDrag?.();
    let { clientX, clientY } = press;
    const follow = new AbortController();
    endDrag = this.endOwnDrag = () => follow.abort();
    this.document.addEventListener(
      'pointermove',
      (move) => {
        if (!move.isPrimary) return;
        this.moveBy(move.clientX - clientX, move.clientY - clientY);
        ({ clientX, clientY } = move);
      },
      follow,
    );
    for (const end of ['pointerup', 'pointercancel']) this.document.addEventListener(end, endDrag, follow);
  }

  /** The arrow keys belong to the content while the focus is there. */
  protected moveByKey(press: KeyboardEvent): void {
    const direction = KEYS[press.key];
    if (!direction || press.target !== this.element) return;
    press.preventDefault();
    this.moveBy(direction[0] * KEY_STEP, direction[1] * KEY_STEP);
  }

  /** What was moved no longer follows the edges of the page. */
  protected stayInside(): void {
    if (this.element.style.left) this.moveBy(0, 0);
  }

  /** Beside the windows that are open already: below, else left or right of one of them. */
  private takeFreePlace(): void {
    const { offsetLeft: x, offsetTop: y, offsetWidth: width, offsetHeight: height } = this.element;
    const { clientWidth, clientHeight } = this.document.documentElement;
    const siblings = [...this.element.parentElement!.children];
    const others = siblings
      .slice(0, siblings.indexOf(this.element))
      .filter((one): one is HTMLElement => one.matches('app-draggable-window'))
      .map(({ offsetLeft: left, offsetTop: top, offsetWidth, offsetHeight }) => ({
        ...{ left, top, right: left + offsetWidth, bottom: top + offsetHeight },
      }));
    const isFree = ([left, top]: readonly number[]) =>
      left >= 0 &&
      left + width <= clientWidth &&
      top + height <= clientHeight &&
      others.every(
        (one) =>
          left >= one.right || left + width <= one.left || top >= one.bottom || top + height <= one.top,
      );
    const places = [
      [x, y],
      ...others.map(({ bottom }) => [x, bottom + GAP]),
      ...others.map(({ left, top }) => [left - GAP - width, top]),
      ...others.map(({ right, top }) => [right + GAP, top]),
    ];
    // On a full screen an edge of each window still shows.
    const [left, top] = places.find(isFree) ?? [x, y + others.length * KEY_STEP];
    if (left !== x || top !== y) this.moveBy(left - x, top - y);
  }

  /** The window stays inside the page; one that is higher than the page keeps its lower edge in view. */
  private moveBy(x: number, y: number): void {
    const { offsetLeft, offsetTop, offsetWidth, offsetHeight, style } = this.element;
    const { clientWidth, clientHeight } = this.document.documentElement;
    style.inset = 'auto';
    style.left = `${Math.min(Math.max(offsetLeft + x, 0), clientWidth - offsetWidth)}px`;
    style.top = `${Math.min(Math.max(offsetTop + y, 0), clientHeight - offsetHeight)}px`;
  }
}
