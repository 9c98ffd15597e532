/*
 * Stacks its projected slides and fades between them by setting the active signal of each.
 * Bullets, timer and first display all go through show, which keeps one slide active. The timer is
 * started once, after the content is there, and the pause button only makes its ticks do nothing.
 */
import {
  type AfterContentInit,
  ChangeDetectionStrategy,
  Component,
  contentChildren,
  input,
  type OnDestroy,
  signal,
} from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';
import { IconComponent } from '../icon/icon.component';

@Component({
  selector: 'app-slider-item',
  template: '<ng-content />',
  styles: `
    :host {
      position: absolute;
      inset: 0;
      display: block;
      opacity: 0;
      pointer-events: none;
      transition: opacity 400ms ease-out;
    }

    :host(.active) {
      opacity: 1;
      pointer-events: auto;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.active]': 'active()', '[attr.inert]': "active() ? null : ''" },
})
export class SliderItemComponent {
  /**
   * Set by the slider around it. A slide that is not active is also inert, so its transparent
   * controls cannot be reached by keyboard.
   */
  readonly active = signal(false);
}

/** Slides that lie on top of each other; one is shown. They change by themselves for those who have nothing against motion. */
@Component({
  selector: 'app-slider',
  imports: [IconComponent, TranslatePipe],
  template: `
    <ng-content />
    <div class="bullets">
      @for (slide of slides(); track slide) {
        <button
          type="button"
          [class.active]="slide.active()"
          [attr.aria-current]="slide.active() || null"
          [attr.aria-label]="'shared.slider.slide' | translate: { number: $index + 1 }"
          (click)="show($index)"
        ></button>
      }
      @if (isMoving) {
        <button
          type="button"
          class="pause"
          [attr.aria-label]="(isPaused() ? 'shared.slider.play' : 'shared.slider.pause') | translate"
          (click)="isPaused.set(!isPaused())"
        >
          <app-icon [icon]="isPaused() ? 'play' : 'pause'" />
        </button>
      }
    </div>
  `,
  styles: `
    :host {
      position: relative;
      display: block;
      width: 100%;
      height: 100%;
      overflow: hidden;
    }

    .bullets {
      position: absolute;
      inset-block-end: 10px;
      inset-inline: 0;
      display: flex;
      justify-content: center;
    }

    /* A bullet of 20 x 4 px in the middle of its room. */
    button {
      display: grid;
      place-items: center;
      width: 28px;
      height: 24px;
    }

    button:not(.pause)::before {
      content: '';
      width: var(--mark-width);
      height: var(--mark-height);
      border-radius: 2px;
      background: var(--on-fill);
      opacity: 0.35;
    }

    button:hover::before {
      opacity: 0.6;
    }

    button.active::before {
      opacity: 1;
    }

    .pause {
      color: var(--on-fill);
      --icon-ink: currentColor;
    }

    .pause > app-icon {
      width: 16px;
      height: 16px;
    }

    button:focus-visible {
      outline-color: var(--on-fill);
      outline-offset: -2px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class SliderComponent implements AfterContentInit, OnDestroy {
  /** Seconds between two slides; 0 stays. */
  readonly autoplay = input(0);
  protected readonly slides = contentChildren(SliderItemComponent);
  protected readonly isPaused = signal(false);
  /**
   * A plain field is enough, as it gets its value before the slider's own template is first
   * checked and does not change after that.
   */
  protected isMoving = false;
  private timer?: ReturnType<typeof setInterval>;

  ngAfterContentInit(): void {
    this.show(0);
    // Autoplay and the motion preference are read this one time; later changes to either have no
    // effect. Without the test for 0 the interval would fire without a break.
    this.isMoving = this.autoplay() > 0 && !matchMedia('(prefers-reduced-motion: reduce)').matches;
    // While paused the interval keeps running, so after resuming the next slide comes with the
    // next tick, which may be sooner than a full interval. An autoplay of 5 ticks every 5000 ms.
    if (this.isMoving)
      this.timer = setInterval(() => this.isPaused() || this.showNext(), this.autoplay() * 1000);
  }

  ngOnDestroy(): void {
    // Without this the interval would go on after the slider is gone. If none was started,
    // clearing undefined does nothing.
    clearInterval(this.timer);
  }

  protected show(index: number): void {
    const slides = this.slides();
    // An index without a slide changes nothing, so the current slide stays and an empty slider
    // causes no error.
    if (slides[index]) slides.forEach((slide, position) => slide.active.set(position === index));
  }

  private showNext(): void {
    const slides = this.slides();
    // Of three slides, the last (2) leads to (2 + 1) % 3 = 0, the first. If none is active,
    // findIndex gives -1 and the first is shown. Without slides the result is NaN, which show
    // ignores.
    this.show((slides.findIndex((slide) => slide.active()) + 1) % slides.length);
  }
}
