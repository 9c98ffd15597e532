import { ChangeDetectionStrategy, Component, input, output } from '@angular/core';
import { isNarrow } from '@core/services/current-window-width';
import { ButtonComponent } from '../button/button.component';
import { IconButtonComponent } from '../button/icon-button.component';

/** The button in a page's head that adds something: with its text, or round in a narrow window. */
@Component({
  selector: 'app-add-button',
  imports: [ButtonComponent, IconButtonComponent],
  template: `
    @if (isNarrow()) {
      <app-icon-button
        [hoverText]="text()"
        icon="add"
        [primary]="true"
        [disabled]="disabled()"
        (clicked)="clicked.emit()"
      />
    } @else {
      <app-button
        type="button"
        [text]="text()"
        [hoverText]="hoverText()"
        balloonPosition="down-right"
        buttonType="containedButton"
        [disabled]="disabled()"
        (clicked)="clicked.emit()"
      />
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AddButtonComponent {
  /** Translation key. */
  readonly text = input.required<string>();
  /** Says why the button is disabled. */
  readonly hoverText = input('');
  readonly disabled = input(false);
  readonly clicked = output<void>();

  protected readonly isNarrow = isNarrow;
}
