/*
 * Lays a flat list of emoji out as a listbox that is worked by keyboard. The measured width gives
 * the number of columns, and from it `toRows` builds heading rows and emoji rows of equal height,
 * which the row window draws as needed. The focus stays on the host, while `highlighted` marks the
 * active option by its id. A parent can also move the highlight through `step` and read
 * `highlightedId` without giving the grid the focus.
 */
import {
  afterNextRender,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
} from '@angular/core';
import type { EmojiCategory } from '@base/text/emoji-table';
import { reveal } from '@kit/lists/reveal';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { directionOf } from '@kit/overlay/connected-overlay';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { TranslatePipe } from '@ngx-translate/core';

import { EmojiCellDirective } from './emoji-cell.directive';
import type { Emoji } from './emoji-search.service';

/** A row without emoji is the heading of its category. */
interface Row {
  /**
   * The category for a heading, the code of its first emoji for any other row.
   */
  key: string;
  category: EmojiCategory;
  emojis: Emoji[];
}

/**
 * Has to match the 30px height of `.row` in the styles, because scroll positions are computed as
 * row number times this value.
 */
const CELL_SIZE = 30;
/**
 * Shared by all grids on the page, so that two of them never give the same id to an option: the
 * first uses `emoji-grid-1-`, the next `emoji-grid-2-`.
 */
let lastId = 0;

/** Emoji under the headings of their categories. Only the rows near the visible ones are drawn. */
@Component({
  selector: 'app-emoji-grid',
  imports: [EmojiCellDirective, RowWindowDirective, TooltipDirective, TranslatePipe],
  template: `
    <div #near="rowWindow" [appRowWindow]="rows()" [rowHeight]="cellSize">
      @for (row of near.drawn(); track row.key) {
        <div class="row">
          @for (emoji of row.emojis; track emoji.code) {
            <!-- eslint-disable-next-line @angular-eslint/template/click-events-have-key-events, @angular-eslint/template/interactive-supports-focus -- the list takes the keys -->
            <span
              role="option"
              [id]="idOf(emoji)"
              [attr.aria-label]="emoji.name"
              [attr.aria-selected]="emoji === highlighted()"
              [appTooltip]="emoji.name"
              [tooltipSide]="$index < columns() / 2 ? 'down-left' : 'down-right'"
              (click)="picked.emit(emoji)"
              ><span [appEmojiCell]="emoji.cell"></span
            ></span>
          } @empty {
            <b aria-hidden="true">{{
              'dashboard.chats.chat.chatInput.emojiPicker.' + row.category | translate
            }}</b>
          }
        </div>
      }
    </div>
  `,
  styles: `
    :host {
      display: block;
      overflow: hidden auto;
      overflow-anchor: none;
      scrollbar-gutter: stable;
      scrollbar-width: thin;
      outline: none;
    }

    .row {
      display: flex;
      height: 30px;
    }

    b {
      align-self: center;
      padding-inline: var(--space-1);
      color: var(--text-faint);
      font: var(--type-meta);
      font-weight: 600;
    }

    [role='option'] {
      display: flex;
      padding: 4px;
      border-radius: var(--radius-m);
      cursor: pointer;
    }

    [role='option']:hover {
      background: var(--press);
    }

    [aria-selected='true'] {
      outline: 2px solid var(--focus);
      outline-offset: -2px;
      scale: 1.1;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: {
    role: 'listbox',
    tabindex: '0',
    '[attr.aria-activedescendant]': 'highlightedId()',
    '(focus)': 'onFocus()',
    '(keydown)': 'onKey($event)',
    '(mousedown)': '$event.preventDefault()',
  },
})
export class EmojiGridComponent {
  readonly emojis = input.required<readonly Emoji[]>();
  readonly picked = output<Emoji>();
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;

  protected readonly cellSize = CELL_SIZE;
  /**
   * Zero until the first measurement, and `rows` stays empty that long.
   */
  protected readonly columns = signal(0);
  private readonly idPrefix = `emoji-grid-${++lastId}-`;
  readonly highlighted = linkedSignal<readonly Emoji[], Emoji | undefined>({
    source: this.emojis,
    // A new list clears the highlight, since the old emoji may not be in it.
    computation: () => undefined,
  });
  readonly highlightedId = computed(() => {
    const emoji = this.highlighted();
    return emoji ? this.idOf(emoji) : null;
  });
  protected readonly rows = computed(() => (this.columns() ? toRows(this.emojis(), this.columns()) : []));

  constructor() {
    // A width of 309 gives 10 columns. The minimum of 1 matters for a very narrow element, since 0
    // would mean not yet measured and draw nothing.
    const measure = () => this.columns.set(Math.max(1, Math.floor(this.element.clientWidth / CELL_SIZE)));
    const sizes = new ResizeObserver(measure);
    afterNextRender(() => {
      measure();
      sizes.observe(this.element);
    });
    inject(DestroyRef).onDestroy(() => sizes.disconnect());
    effect(() => {
      // Read only so that the effect runs again for each new list, which then starts at the top.
      this.emojis();
      this.element.scrollTop = 0;
    });
  }

  /** Moves the highlight to the next or the previous emoji, around the ends. */
  step(by: 1 | -1): void {
    const [emojis, current] = [this.emojis(), this.highlighted()];
    // Relies on `at` accepting negative positions. With 50 emoji, a step back from 0 gives -1, the
    // last one, and a step on from 49 gives 50 % 50, the first. Without a highlight, either
    // direction starts at the first emoji.
    this.highlight(current ? emojis.at((emojis.indexOf(current) + by) % emojis.length) : emojis[0]);
  }

  protected idOf({ code }: Emoji): string {
    return this.idPrefix + code;
  }

  protected onFocus(): void {
    this.highlight(this.highlighted() ?? this.emojis()[0]);
  }

  protected onKey(event: KeyboardEvent): void {
    const { key } = event;
    const current = this.highlighted();
    if (!current) return;
    // The horizontal arrows follow the reading direction: in a right-to-left layout the right
    // arrow steps back.
    if (key === 'Enter' || key === ' ') this.picked.emit(current);
    else if (key === 'ArrowLeft' || key === 'ArrowRight')
      this.step((key === 'ArrowRight') === (directionOf(this.element) === 'ltr') ? 1 : -1);
    else if (key === 'ArrowUp' || key === 'ArrowDown') this.stepRows(current, key === 'ArrowUp' ? -1 : 1);
    else if (key === 'Home' || key === 'End') this.highlight(this.emojis().at(key === 'Home' ? 0 : -1));
    else return;
    // Reached only by keys handled above, so that arrows and Space do not scroll the grid as well.
    // Other keys, such as Tab, keep their effect.
    event.preventDefault();
  }

  private stepRows(from: Emoji, by: number): void {
    // Headings are dropped, so that moving up or down passes straight into the neighbouring
    // category.
    const rows = this.rows().flatMap(({ emojis }) => (emojis.length ? [emojis] : []));
    const at = rows.findIndex((row) => row.includes(from));
    // Undefined above the first row and below the last, where the highlight stays put instead of
    // wrapping around.
    const target = rows[at + by];
    // Keeps the column where possible: from position 7 into a row of three, it takes the third
    // emoji.
    if (target) this.highlight(target[rows[at].indexOf(from)] ?? target.at(-1));
  }

  private highlight(emoji: Emoji | undefined): void {
    this.highlighted.set(emoji);
    if (!emoji) return;
    // Headings count here, as they take up height too. Row 4 starts at 120, so the range to reveal
    // starts at 90 and is 60 high.
    const top = this.rows().findIndex(({ emojis }) => emojis.includes(emoji)) * CELL_SIZE;
    // The row above stays in view, since it may be a heading.
    reveal(this.element, top - CELL_SIZE, 2 * CELL_SIZE);
  }
}

/**
 * Twelve emoji of one category in 10 columns become a heading, a row of ten and a row of two.
 * Headings follow the order of the input: one is added wherever the category differs from that of
 * the row before.
 */
function toRows(emojis: readonly Emoji[], columns: number): Row[] {
  const rows: Row[] = [];
  for (const emoji of emojis) {
    const { category, code } = emoji;
    if (rows.at(-1)?.category !== category) rows.push({ key: category, category, emojis: [] });
    const last = rows.at(-1)!.emojis;
    // An empty last row is a heading and must stay empty to be drawn as one, so the emoji after it
    // opens a new row, as it does after a full row.
    if (last.length && last.length < columns) last.push(emoji);
    else rows.push({ key: code, category, emojis: [emoji] });
  }
  return rows;
}
