/*
 * Gives the start steps their common layout around the content that the parent projects, and looks
 * after focus and the way back. The back button and the back layer end in the same output, so the
 * parent handles a single event. The heading is the place for the focus when a step opens without
 * a field, and it is also handed to the helper that catches lost focus. The logo follows the
 * theme.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  ElementRef,
  inject,
  input,
  output,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Brands } from '@base/brands';
import { startAssetUrl } from '@core/environment/asset-url';
import { TolvarinService } from '@core/session/tolvarin.service';
import { IconComponent } from '@kit/icon/icon.component';
import { injectBackLayer } from '@kit/overlay/back-layers';
import { catchLostFocus } from '@kit/overlay/catch-lost-focus';
import { TranslatePipe } from '@ngx-translate/core';

/** One step on the way in: a way back, the edition's logo, a heading and what the step asks for. */
@Component({
  selector: 'app-start-step',
  imports: [IconComponent, TranslatePipe],
  template: `
    @if (canGoBack()) {
      <button type="button" class="back" (click)="back.emit()">
        <app-icon icon="actionBackwards" />{{ backText() | translate }}
      </button>
    }
    @if (hasLogo || alwaysShowsLogo()) {
      <img class="logo" [src]="logo()" [alt]="title" />
    }
    <h1 tabindex="-1">{{ heading() | translate }}</h1>
    @if (text()) {
      <p class="lead">{{ text() | translate }}</p>
    }
    <ng-content />
  `,
  styles: `
    :host {
      display: block;
      width: 100%;
      max-width: 376px;
      margin: auto;
    }

    .back {
      display: flex;
      align-items: center;
      gap: 6px;
      height: var(--target-min);
      padding-inline: var(--space-2) var(--space-3);
      margin-block-end: var(--space-4);
      margin-inline-start: calc(-1 * var(--space-2));
      border-radius: var(--radius-m);
      color: var(--text-soft);
      --icon-ink: currentColor;
    }

    .back:hover {
      background: var(--hover);
    }

    .back > app-icon {
      width: 16px;
      height: 16px;
    }

    .logo {
      height: 32px;
      margin-block-end: var(--space-8);
    }

    h1 {
      font: var(--type-display);
      letter-spacing: -0.01em;
      outline: none;
    }

    .lead {
      margin-block-start: var(--space-1);
      color: var(--text-soft);
    }

    /* The smallest window: the fields and the button come first. */
    @media (max-height: 700px) {
      .back {
        margin-block-end: 0;
      }

      .logo {
        margin-block-end: var(--space-3);
      }

      h1 {
        font: var(--type-title);
      }
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class StepComponent {
  /** Translation keys. */
  readonly heading = input.required<string>();
  /**
   * Optional; without it, or with '', the paragraph is not rendered.
   */
  readonly text = input<string>();
  readonly backText = input('label.back');
  /**
   * Governs both the visible button and the back layer registered in the constructor.
   */
  readonly canGoBack = input(false);
  /** For a page that a mail opens: it says whose it is in every edition. */
  readonly alwaysShowsLogo = input(false);
  readonly back = output<void>();
  private readonly session = inject(TolvarinService);

  protected readonly title = this.session.appTitle;
  /**
   * Only Umbrel goes without the logo, and alwaysShowsLogo overrules that in the template.
   */
  protected readonly hasLogo = this.session.appType !== Brands.Umbrel;
  private readonly isLight = toSignal(this.session.isLightMode, { requireSync: true });
  /**
   * Light gives images/logo_horizontal.svg, dark gives images/logo_horizontal_dm.svg. Being
   * computed, it changes along with the theme while the step is open.
   */
  protected readonly logo = computed(() =>
    startAssetUrl(`images/logo_horizontal${this.isLight() ? '' : '_dm'}.svg`),
  );

  constructor() {
    // The signal is passed, not its value: inputs are not yet set while the constructor runs, so
    // calling it here would give the default false.
    injectBackLayer(this.canGoBack, () => this.back.emit());
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // A function, because the template is not rendered yet and a lookup at this point would give
    // null.
    const heading = () => element.querySelector('h1');
    // The focus was lost with the step before. Without a field, the heading takes it, and is read out.
    afterNextRender(() => {
      // The body is the active element when nothing has the focus. If something already holds it,
      // or the step contains an input anywhere below the host, projected content included, the
      // heading must not take it.
      if (document.activeElement !== document.body || element.querySelector('input')) return;
      // The h1 stands outside every condition of the template, so it exists after rendering, and
      // its tabindex of -1 lets it take the focus. Without preventScroll the browser could scroll
      // the back button and logo out of view.
      heading()!.focus({ preventScroll: true });
    });
    catchLostFocus(element, heading);
  }
}
