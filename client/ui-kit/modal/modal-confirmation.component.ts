import { NgTemplateOutlet } from '@angular/common';
import { ChangeDetectionStrategy, Component, input, output, type TemplateRef } from '@angular/core';

import { ButtonEnum } from '../button/button-styles';
import { ButtonComponent } from '../button/button.component';
import { ModalContentComponent, ModalFooterComponent, ModalHeadComponent } from './modal-slots.component';
import { ModalComponent } from './modal.component';

/** A question with two answers. Its host takes it away once it was answered. */
@Component({
  selector: 'app-modal-confirmation',
  imports: [
    ButtonComponent,
    ModalComponent,
    ModalContentComponent,
    ModalFooterComponent,
    ModalHeadComponent,
    NgTemplateOutlet,
  ],
  template: `
    @if (showConfirmationModal()) {
      <app-modal [width]="500" [allowClose]="false">
        <app-modal-head>{{ title() }}</app-modal-head>
        <app-modal-content>
          @if (messageTemplate(); as template) {
            <ng-container [ngTemplateOutlet]="template" />
          } @else {
            {{ message() }}
          }
        </app-modal-content>
        <app-modal-footer>
          <app-button [buttonType]="looks.TextButton" [text]="rejectButtonText()" (clicked)="onReject()" />
          <app-button
            [buttonType]="looks.ContainedButton"
            [text]="confirmButtonText()"
            (clicked)="onConfirm()"
          />
        </app-modal-footer>
      </app-modal>
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ModalConfirmationComponent {
  readonly showConfirmationModal = input(true);
  readonly title = input<string | null | undefined>('');
  readonly message = input<string | null | undefined>('');
  readonly confirmButtonText = input('Ok');
  readonly rejectButtonText = input('Cancel');
  readonly messageTemplate = input<TemplateRef<unknown> | null>();
  readonly confirmed = output<void>();
  readonly rejected = output<void>();

  protected readonly looks = ButtonEnum;

  onConfirm(): void {
    this.confirmed.emit();
  }

  onReject(): void {
    this.rejected.emit();
  }
}
