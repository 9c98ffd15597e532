/*
 * Draws a draggable window for each entry of `FloatingWindowService` and fills it with the entry's
 * template. The layer covers its whole container but lets pointer events through; the windows take
 * them back for themselves. Their starting height depends on the layer's: 800 pixels give the full
 * 148, 320 give 56, and below 264 the window starts at 0.
 */
import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { dialogCount } from '@kit/overlay/modal-layers';
import { DraggableWindowComponent } from '@kit/window/draggable-window.component';
import { FloatingWindowService } from '@kit/window/floating-window.service';
import { TranslatePipe } from '@ngx-translate/core';

/** The layer over the dashboard in which floating windows move. */
@Component({
  selector: 'app-floating-windows',
  imports: [DraggableWindowComponent, NgTemplateOutlet, TranslatePipe],
  template: `
    @for (window of windows(); track window.id) {
      <app-draggable-window
        role="group"
        [attr.aria-label]="'label.moveWindow' | translate"
        [onMaximizeClbk]="window.fullscreenClbk"
        [hasCustomMaximizeButton]="window.hasCustomMaximizeButton"
      >
        <ng-container [ngTemplateOutlet]="window.content" />
      </app-draggable-window>
    }
  `,
  styles: `
    :host {
      position: absolute;
      z-index: var(--layer-floating);
      inset: 0;
      overflow: hidden;
      pointer-events: none;
    }

    /* Whoever opens a file or a form still sees and reaches the call. In a smaller window it would cover the buttons. */
    @media (width >= 1100px) {
      :host(.over-dialog) {
        z-index: calc(var(--layer-floating) + 1);
      }
    }

    /*
     * A new window covers neither the icon column nor the buttons in the heads of the chat and of its dialogs. Above the
     * keyboard of a small phone, the field in which the user writes matters more than the heads.
     */
    app-draggable-window {
      inset-block-start: clamp(0px, 100% - 264px, 148px);
      inset-inline-end: 72px;
      pointer-events: auto;
    }
  `,
  host: { '[class.over-dialog]': 'dialogCount() > 0' },
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class FloatingWindowsComponent {
  /**
   * The host binding can only call what the class holds. Above 0 it sets `over-dialog`, which
   * lifts the layer by one step in windows at least 1100 pixels wide.
   */
  protected readonly dialogCount = dialogCount;
  /**
   * Starts empty, so the loop has a list before the service emits. Tracking by `id` keeps the
   * elements of the remaining windows when one closes.
   */
  protected readonly windows = toSignal(inject(FloatingWindowService).windows$, { initialValue: [] });
}
