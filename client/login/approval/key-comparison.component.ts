import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { EmojiSasComponent } from '@kit/keys/emoji-sas.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';

/**
 * The user's own key in pictures, on the device that has sent it and on the one that got it. Whatever carried it
 * there could have put another in its place.
 */
@Component({
  selector: 'app-key-comparison',
  imports: [DIALOG_PARTS, EmojiSasComponent],
  template: `
    <app-modal [width]="560" [centerVertically]="true" [allowClose]="false">
      <app-modal-head>{{ 'login.keyComparison.title' | translate }}</app-modal-head>
      <app-modal-content>
        <p>{{ (isReceived() ? 'login.keyComparison.received' : 'login.keyComparison.sent') | translate }}</p>
        <app-emoji-sas [key]="key()" />
        @if (isReceived()) {
          <p>{{ 'login.keyComparison.noPictures' | translate }}</p>
        }
      </app-modal-content>
      <app-modal-footer>
        @if (isReceived()) {
          <app-button
            type="button"
            buttonType="textButton"
            text="login.keyComparison.differ"
            (clicked)="closed.emit(false)"
          />
          <app-button
            type="button"
            buttonType="containedButton"
            text="login.keyComparison.match"
            (clicked)="closed.emit(true)"
          />
        } @else {
          <app-button
            type="button"
            buttonType="containedButton"
            text="login.keyComparison.close"
            (clicked)="closed.emit(true)"
          />
        }
      </app-modal-footer>
    </app-modal>
  `,
  styles: 'app-emoji-sas { margin-block: var(--space-6); }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class KeyComparisonComponent {
  readonly key = input.required<CryptoKey>();
  /** This device has got the key and asks whether to take it. */
  readonly isReceived = input(false);
  readonly closed = output<boolean>();
}
