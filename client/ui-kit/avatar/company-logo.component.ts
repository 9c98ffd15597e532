/*
 * Shows a company's logo, or the first letter of its name when there is no logo or it failed to
 * load. A load error stores the failed address in a signal, and the template compares it with the
 * present one to choose between the two.
 */
import { ChangeDetectionStrategy, Component, computed, input, signal } from '@angular/core';
import type { Company } from '@core/models/company/company';

/** The picture of an organisation; without one its initial, with a dot while it has unread messages. */
@Component({
  selector: 'app-company-logo',
  template: `
    @if (model().logoUrl && model().logoUrl !== broken()) {
      <img alt="" [src]="model().logoUrl" (error)="broken.set(model().logoUrl)" />
    } @else {
      <b>{{ initial() }}</b>
    }
    @if (hasNews()) {
      <span class="dot"></span>
    }
  `,
  styles: `
    :host {
      position: relative;
      flex: none;
      display: grid;
      place-items: center;
      width: var(--size);
      height: var(--size);
      border-radius: calc(var(--size) * 0.28);
      background: var(--chosen);
      color: var(--text);
    }

    img {
      width: 100%;
      height: 100%;
      border-radius: inherit;
      object-fit: cover;
    }

    b {
      font: 600 calc(var(--size) * 0.4) / 1 var(--font-sans);
    }

    .dot {
      position: absolute;
      inset-block-start: -3px;
      inset-inline-end: -3px;
      width: 10px;
      height: 10px;
      border-radius: var(--radius-full);
      background: var(--news);
      box-shadow: 0 0 0 2px var(--under, var(--desk));
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[style.--size.px]': 'sizePx()' },
})
export class CompanyLogoComponent {
  readonly model = input.required<Company>();
  /**
   * The styles derive the rest from it: 30 gives a corner radius of 8.4px and a letter of 12px.
   * The dot keeps its 10px.
   */
  readonly sizePx = input(30);
  readonly hasNews = input(false);

  /**
   * Holds the address and not a flag, so a company with another logo gets a fresh try.
   */
  protected readonly broken = signal('');
  /**
   * Spreading splits by code points, so a character made of two UTF-16 units stays whole. A blank
   * name gives no letter.
   */
  protected readonly initial = computed(() => [...this.model().name.trim()][0]?.toLocaleUpperCase() ?? '');
}
