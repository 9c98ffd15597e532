/*
 * Turns a handful of inputs into the inline style of one section and projects the settings into
 * it. Each length passes through toStyle, and box gathers the results, so a changed input restyles
 * the section without further code. Heading and description are translation keys and are left out
 * when empty.
 */
import { ChangeDetectionStrategy, Component, computed, ElementRef, inject, input } from '@angular/core';
import { TranslatePipe } from '@ngx-translate/core';

import { catchLostFocus } from '../overlay/catch-lost-focus';

/** A number with its style unit: 532 and "px". */
export interface Length {
  /**
   * The number and its unit are joined without a space, so { value: 532, type: 'px' } becomes
   * "532px".
   */
  value: number;
  type: string;
}

/**
 * Tests the object, not its number: a length of 0 still gives "0px", while null or undefined gives
 * null, which sets no style at all.
 */
const toStyle = (length: Length | null | undefined) => (length ? `${length.value}${length.type}` : null);

/** A titled frame around a group of settings. */
@Component({
  selector: 'app-card',
  imports: [TranslatePipe],
  template: `
    <section
      class="card"
      tabindex="-1"
      [class]="className() ?? ''"
      [class.table-card]="tableCard()"
      [style]="box()"
    >
      @if (title()) {
        <h2>
          {{ title() | translate }}
          @if (counter(); as count) {
            ({{ count }})
          }
        </h2>
      }
      @if (description()) {
        <p [class.untitled]="!title()">{{ description() | translate }}</p>
      }
      <div class="content" [style]="contentStyles()"><ng-content /></div>
    </section>
  `,
  styles: `
    :host {
      display: block;
      max-width: 100%;
    }

    .card {
      max-width: 100%;
      border-radius: var(--radius-l);
      background: var(--sheet);
      box-shadow: inset 0 0 0 1px var(--line);
      color: var(--text);
    }

    .card.table-card {
      padding: 16px !important;
    }

    h2 {
      font: var(--type-heading);
    }

    p {
      margin-block-start: var(--space-1);
      color: var(--text-soft);
    }

    p.untitled {
      margin-block-start: 0;
    }

    p:has(+ .content:not(:empty)) {
      margin-block-end: var(--space-3);
      margin-inline: calc(-1 * var(--card-padding));
      padding: 0 var(--card-padding) var(--space-3);
      border-block-end: 1px solid var(--line);
    }

    h2:has(+ .content:not(:empty)) {
      margin-block-end: var(--space-3);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[attr.title]': 'null' },
})
export class CardComponent {
  /**
   * The host drops its title attribute, since a title written as a plain attribute would otherwise
   * also show as the browser's tooltip.
   */
  readonly title = input<string | null>('');
  /**
   * Shown in brackets behind the title, so it needs one. 0 counts as nothing and is not shown.
   */
  readonly counter = input<number | null>();
  readonly description = input<string | null>('');
  readonly width = input<Length | null>({ value: 532, type: 'px' });
  readonly height = input<Length | null>();
  readonly padding = input<Length | null>({ value: 16, type: 'px' });
  readonly margin = input<Length | null>({ value: 0, type: 'px' });
  readonly display = input('block');
  readonly mainOverflowStyle = input('hidden');
  readonly contentStyles = input<string | null>();
  readonly className = input<string | null>();
  readonly tableCard = input(false);

  /**
   * The padding goes out twice: as the padding itself and as --card-padding, with which the
   * description's negative margin carries its dividing line to the edges of the card.
   */
  protected readonly box = computed(() => ({
    width: toStyle(this.width()),
    height: toStyle(this.height()),
    padding: toStyle(this.padding()),
    '--card-padding': toStyle(this.padding()),
    margin: toStyle(this.margin()),
    display: this.display(),
    overflow: this.mainOverflowStyle(),
  }));

  constructor() {
    const element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
    // The section is looked up by a function because the template has not been rendered while the
    // constructor runs; a query made here would find nothing.
    catchLostFocus(element, () => element.querySelector('section'));
  }
}
