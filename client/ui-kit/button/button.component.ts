import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  inject,
  Injector,
  input,
  output,
} from '@angular/core';
import { ActivatedRoute, Router } from '@angular/router';
import { TranslatePipe } from '@ngx-translate/core';

import { LockedDirective } from '../directives/locked.directive';
import { FormCare } from '../modal/form-care';
import { SpinnerComponent } from '../spinner/spinner.component';
import { type BalloonPosition, TooltipDirective } from '../tooltip/tooltip.directive';
import { buttonClasses, type ButtonEnum, ButtonSizeEnum, type ButtonTypeEnum } from './button-styles';

/** An icon placed inside stands before the label. The class "danger" marks the final, destructive button. */
@Component({
  selector: 'app-button',
  imports: [LockedDirective, SpinnerComponent, TooltipDirective, TranslatePipe],
  template: `
    <button
      [class]="classes()"
      [class.loading]="loading()"
      [style.height.px]="buttonSize() === 'large' ? 50 : 44"
      [style.color]="fontColor() || null"
      [attr.type]="type() || null"
      [appLocked]="disabled()"
      [title]="(text() | translate) + ' button'"
      [attr.aria-label]="(hoverText() | translate) || null"
      [attr.aria-busy]="loading() || null"
      [appTooltip]="hoverText() | translate"
      [tooltipSide]="balloonPosition()"
      (click)="onClick($event)"
    >
      <span class="label"><ng-content /> {{ text() | translate }} </span>
      @if (loading()) {
        <app-spinner />
      }
    </button>
  `,
  styleUrl: './button.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class ButtonComponent {
  /** The look on the pages before the dashboard. */
  readonly buttonTypeNew = input<`${ButtonTypeEnum}` | null>();
  readonly buttonSize = input<`${ButtonSizeEnum}`>(ButtonSizeEnum.Medium);
  /** The type of the HTML button: "submit" sends the surrounding form. */
  readonly type = input('');
  /** A path, relative to the current route, that a press leads to. */
  readonly routerLinkText = input('');
  /** A translation key or a finished text. */
  readonly text = input<string | null | undefined>('');
  /** A tooltip, which is also what screen readers read in place of the text. */
  readonly hoverText = input<string | null | undefined>('');
  readonly balloonPosition = input<BalloonPosition>();
  readonly disabled = input(false);
  /** Shows a spinner in place of the text, and takes no press. */
  readonly loading = input(false);
  readonly fontColor = input<string | null>();
  /** The look in dialogs, forms and lists. */
  readonly buttonType = input<`${ButtonEnum}` | null>();
  readonly buttonSmall = input(false);
  readonly clicked = output<true>();
  private readonly router = inject(Router);
  private readonly route = inject(ActivatedRoute, { optional: true });
  private readonly injector = inject(Injector);
  private readonly form = inject(FormCare);
  /** True from a press until the screen has been drawn again. */
  private isPressed = false;

  protected readonly classes = computed(() =>
    [this.buttonType(), this.buttonTypeNew()]
      .map((look) => (look ? buttonClasses[look] : ''))
      .concat(this.buttonSmall() ? 'btn-sm' : '')
      .join(' ')
      .trim(),
  );

  protected onClick(event: MouseEvent): void {
    // While loading, the button keeps the focus but takes no press. `isPressed` stops the second press of a double
    // click that comes before "loading" is set.
    if (this.loading() || this.isPressed) return event.preventDefault();
    // These looks mark the button that saves or leads on: a double click must not take the next step as well.
    const leadsOn = this.buttonType() === 'containedButton' || !!this.buttonTypeNew();
    if (leadsOn && (event.detail === 2 || !this.form.checkFinished())) return event.preventDefault();
    this.isPressed = true;
    afterNextRender(() => (this.isPressed = false), { injector: this.injector });
    this.clicked.emit(true);
    const link = this.routerLinkText();
    if (link) void this.router.navigate([link], { relativeTo: this.route });
  }
}
