/*
 * Draws one add action in two forms, a round icon button in a mobile browser and a text button
 * elsewhere. Both take the same translation key, the icon button as its hover text, and both
 * report through clicked, so the parent need not know which one is shown.
 */
import { ChangeDetectionStrategy, Component, inject, input, output } from '@angular/core';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { ButtonEnum } from '@kit/button/button-styles';
import { ButtonComponent } from '@kit/button/button.component';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { IconBaseEnum } from '@kit/icon/icon-table';

/** The button in a page's head that adds something: with its text, or round on a phone. */
@Component({
  selector: 'app-add-button',
  imports: [ButtonComponent, IconButtonComponent],
  template: `
    @if (mobileBrowser) {
      <app-icon-button [hoverText]="text()" [icon]="icons.Add" [primary]="true" (clicked)="clicked.emit()" />
    } @else {
      <app-button
        type="button"
        [text]="text()"
        [buttonType]="looks.ContainedButton"
        (clicked)="clicked.emit()"
      />
    }
  `,
  styles: `
    :host {
      --icon-button-fill: var(--action);
      --on-news: var(--on-action);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AddButtonComponent {
  /** Translation key. */
  readonly text = input.required<string>();
  readonly clicked = output<void>();

  /**
   * A plain value read once: the form depends on the browser, not on the window's width, and does
   * not change while the button exists.
   */
  protected readonly mobileBrowser = inject(BrowserSupportService).isMobileBrowser;
  protected readonly icons = IconBaseEnum;
  protected readonly looks = ButtonEnum;
}
