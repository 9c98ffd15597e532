import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/** The dialog of a call: a card over the blurred page, or the whole window. A step back makes it small once it may. */
@Component({
  selector: 'app-voip-modal',
  imports: [DIALOG_PARTS],
  template: `
    <app-modal
      panelClass="call-pane"
      [allowClose]="mayMinimize()"
      [opensByItself]="opensByItself()"
      [hideCloseBtn]="true"
      [centerVertically]="true"
      [width]="300"
      [padding]="0"
      [headerStyle]="{ margin: 0 }"
      (close)="minimize.emit()"
    >
      <app-modal-head class="visually-hidden">{{ name() }}</app-modal-head>
      <app-modal-content><ng-content /></app-modal-content>
    </app-modal>
  `,
  styles: `
    ::ng-deep .modal-backdrop:has(+ * > .call-pane) {
      background: color-mix(in srgb, var(--scrim) 50%, transparent);
      backdrop-filter: blur(10px);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class VoipModalComponent {
  readonly name = input.required<string>();
  readonly mayMinimize = input.required<boolean>();
  readonly opensByItself = input(false);
  readonly minimize = output<void>();
}
