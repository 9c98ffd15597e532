import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, input, output, type TemplateRef } from '@angular/core';

import { DIALOG_PARTS } from './dialog-parts';

/** A question with two answers. Screens ask through `Dialogs.confirm`, unless they need a template. */
@Component({
  selector: 'app-modal-confirmation',
  imports: [DIALOG_PARTS, NgTemplateOutlet],
  template: `
    @if (showConfirmationModal()) {
      <app-modal [width]="500" [allowClose]="allowClose() && !busy()" (close)="onReject()">
        <app-modal-head>{{ title() }}</app-modal-head>
        <app-modal-content>
          @if (messageTemplate(); as template) {
            <ng-container [ngTemplateOutlet]="template" />
          } @else {
            {{ message() }}
          }
          @if (error()) {
            <p class="error" role="alert">{{ error() }}</p>
          }
        </app-modal-content>
        <app-modal-footer>
          <app-button
            buttonType="textButton"
            [text]="rejectButtonText()"
            [disabled]="busy()"
            (clicked)="onReject()"
          />
          <app-button
            buttonType="containedButton"
            [text]="confirmButtonText()"
            [class.danger]="danger()"
            [loading]="busy()"
            (clicked)="onConfirm()"
          />
        </app-modal-footer>
      </app-modal>
    }
  `,
  styles: `
    .error {
      margin-block: 12px 0;
      color: var(--danger);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.title]': 'null' },
})
export class ModalConfirmationComponent {
  readonly showConfirmationModal = input(true);
  readonly title = input<string | null | undefined>('');
  readonly message = input<string | null | undefined>('');
  readonly confirmButtonText = input('Ok');
  readonly rejectButtonText = input('Cancel');
  readonly messageTemplate = input<TemplateRef<unknown> | null>();
  /** Marks the confirming button as destructive. */
  readonly danger = input(false);
  /** Escape and a close button reject. */
  readonly allowClose = input(false);
  /** Locks the buttons while the confirmed action runs. */
  readonly busy = input(false);
  /** Why the confirmed action failed, translated. */
  readonly error = input('');
  readonly confirmed = output<void>();
  readonly rejected = output<void>();

  onConfirm(): void {
    if (!this.busy()) this.confirmed.emit();
  }

  onReject(): void {
    this.rejected.emit();
  }
}
