/*
 * Draws a list of values as bars against a scale of five levels that starts at zero. The highest
 * value and `unit` decide the step of the scale, the steps make up `levels`, and the last level is
 * the full height against which the template measures each bar. Arrow keys move the focus between
 * the bars.
 */
import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { TranslatePipe } from '@ngx-translate/core';

/**
 * The template tracks bars by `label`, so labels have to differ within one series.
 */
export interface Bar {
  /** Translation key. */
  label: string;
  /** Stands below the bar where room is short. */
  shortLabel: string;
  value: number;
}

const STEPS = 4;

/** The smallest round step with which the scale reaches `highest`. */
function stepFor(highest: number, least: number): number {
  // For a highest value of 90, 22.5 is needed, the power is 10 and the factor 3, so the step is 30
  // and the scale ends at 120. For 37, 9.25 is needed; no listed factor reaches it, so 10 is
  // taken. `least` must be above zero, since it keeps the logarithm finite when all values are 0.
  const needed = Math.max(highest / STEPS, least);
  const power = 10 ** Math.floor(Math.log10(needed));
  return power * ([1, 2, 3, 5].find((factor) => factor * power >= needed) ?? 10);
}

/** One series as bars from zero. Each bar tells its value to pointer, keyboard and screen reader. */
@Component({
  selector: 'app-bar-chart',
  imports: [RovingListDirective, TranslatePipe],
  template: `
    <h2>{{ label() | translate }}</h2>
    <div class="plot">
      <div class="levels" aria-hidden="true">
        @for (level of levels(); track $index) {
          <div>
            <span>{{ numbers().format(level) }}</span>
          </div>
        }
      </div>
      <ul appRovingList [attr.aria-label]="label() | translate">
        @for (bar of bars(); track bar.label) {
          @let name = bar.label | translate;
          @let value = numbers().format(bar.value);
          <li
            tabindex="-1"
            (keydown.arrowLeft)="step($event, -1)"
            (keydown.arrowRight)="step($event, 1)"
            [attr.aria-label]="name + ': ' + value"
          >
            <div class="bar" [style.height.%]="(100 * bar.value) / top()">
              <span class="tip"
                >{{ name }} <b>{{ value }}</b></span
              >
            </div>
            <span class="name long cut">{{ name }}</span>
            <span class="name short cut">{{ bar.shortLabel }}</span>
          </li>
        }
      </ul>
    </div>
  `,
  styleUrl: './bar-chart.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BarChartComponent {
  /** Translation key. */
  readonly label = input.required<string>();
  readonly bars = input.required<readonly Bar[]>();
  readonly numbers = input.required<Intl.NumberFormat>();
  /** The finest step of the scale. */
  readonly unit = input(1);

  protected readonly levels = computed(() => {
    // The leading 0 covers an empty list, for which `Math.max` would give -Infinity.
    const step = stepFor(Math.max(0, ...this.bars().map(({ value }) => value)), this.unit());
    return Array.from({ length: STEPS + 1 }, (_, index) => index * step);
  });
  protected readonly top = computed(() => this.levels()[STEPS]);

  /**
   * In right-to-left text the next bar stands to the left, so the direction is turned round. At
   * either end there is no sibling and the focus stays.
   */
  protected step({ target }: Event, rightwards: number): void {
    const bar = target as HTMLElement;
    const isForwards = bar.matches(':dir(rtl)') ? rightwards < 0 : rightwards > 0;
    ((isForwards ? bar.nextElementSibling : bar.previousElementSibling) as HTMLElement | null)?.focus();
  }
}
