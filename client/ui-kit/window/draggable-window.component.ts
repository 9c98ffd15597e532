import {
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
  host: { '(mousedown)': 'startDrag($event)' },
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

  ngOnDestroy(): void {
    this.endOwnDrag?.();
    this.returnFocus(this.element);
  }

  protected maximize(): void {
    this.onMaximizeClbk()?.();
    this.onMaximize.emit();
  }

  /** The press selects no text and moves no focus. */
  protected startDrag(press: MouseEvent): void {
    press.preventDefault();
    endDrag?.();
    let { clientX, clientY } = press;
    const follow = new AbortController();
    endDrag = this.endOwnDrag = () => follow.abort();
    this.document.addEventListener(
      'mousemove',
      (move) => {
        this.moveBy(move.clientX - clientX, move.clientY - clientY);
        ({ clientX, clientY } = move);
      },
      follow,
    );
    this.document.addEventListener('mouseup', endDrag, follow);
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
