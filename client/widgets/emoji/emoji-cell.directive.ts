import { computed, Directive, input } from '@angular/core';
import { emojiSheet } from '@base/text/emoji-table';

const { path, columns, pitch, cell } = emojiSheet;

/** Draws one cell of the emoji sprite sheet in its element's content box. */
@Directive({ selector: '[appEmojiCell]', host: { class: 'emoji', '[style]': 'style()' } })
export class EmojiCellDirective {
  /** The emoji's place in the sheet. */
  readonly appEmojiCell = input.required<number>();

  protected readonly style = computed(() => {
    const [column, row] = [this.appEmojiCell() % columns, Math.floor(this.appEmojiCell() / columns)];
    return {
      boxSizing: 'content-box',
      flex: 'none',
      width: `${cell}px`,
      height: `${cell}px`,
      background: `url(${path}) ${-column * pitch}px ${-row * pitch}px / ${columns * pitch}px auto content-box`,
    };
  });
}
