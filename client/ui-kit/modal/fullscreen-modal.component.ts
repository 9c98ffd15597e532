import { CdkTrapFocus } from '@angular/cdk/a11y';
import { ChangeDetectionStrategy, Component, input, model } from '@angular/core';

import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { SafeTranslatePipe } from '../text/safe-translate.pipe';

/** A layer over the whole window for a large form or a wizard. */
@Component({
  selector: 'app-fullscreen-modal',
  imports: [CdkTrapFocus, IconComponent, SafeTranslatePipe],
  template: `
    @if (visible()) {
      <div
        class="layer"
        role="dialog"
        aria-modal="true"
        cdkTrapFocus
        cdkTrapFocusAutoCapture
        animate.enter="fade-enter"
        animate.leave="fade-leave"
      >
        <div class="column"><ng-content /></div>
        @if (allowClose()) {
          <app-icon
            class="close"
            [icon]="icons.Close"
            [hasButtonBehaviour]="true"
            [ariaLable]="'label.closeModal' | translate"
            (click)="visible.set(false)"
          />
        }
      </div>
    }
  `,
  styleUrl: './fullscreen-modal.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(document:keydown.escape)': 'onEscape($event)' },
})
export class FullscreenModalComponent {
  readonly allowClose = input(true);
  readonly visible = model(true);

  protected readonly icons = IconBaseEnum;

  /** Leaves the key to others: every layer reacts to the same press, unless a menu or dialog has used it up. */
  protected onEscape(event: Event): void {
    if (!event.defaultPrevented && this.allowClose()) this.visible.set(false);
  }
}
