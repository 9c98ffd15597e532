/*
 * Draws users and channels as round buttons that overlap, each with a picture or an icon, and
 * hands a pressed one to the parent. One computed list turns the items into entries for the
 * template, another computed value decides on the mark for more. Both read the same limit and the
 * same flag, so they have to change together.
 */
import { ChangeDetectionStrategy, Component, computed, input, output } from '@angular/core';

import type { Chat } from '@core/models/chats/chat';
import { User } from '@core/models/people/user';

import { IconBaseEnum } from '../icon/icon-table';
import { IconComponent } from '../icon/icon.component';
import { type BalloonPosition, TooltipDirective } from '../tooltip/tooltip.directive';

/**
 * Compared with positions that start at 0, so positions 0 to 8 lie within the limit.
 */
const mostPictures = 9;

/** A row of overlapping pictures of users and channels. */
@Component({
  selector: 'app-avatar-wrapper',
  imports: [IconComponent, TooltipDirective],
  template: `
    @for (entry of entries(); track entry.item.id) {
      @if (entry.isShown) {
        <button
          type="button"
          class="item"
          [attr.aria-label]="entry.item.name"
          [appTooltip]="entry.item.name"
          [tooltipSide]="balloonPosition()"
          [style.width.px]="width()"
          [style.height.px]="height()"
          (click)="select.emit(entry.item)"
        >
          @if (entry.image; as image) {
            <img [src]="image" [alt]="entry.item.name" [width]="width()" [height]="height()" />
          } @else {
            <app-icon [icon]="entry.icon" />
          }
        </button>
      } @else {
        <span class="item empty"></span>
      }
    }
    @if (showsMore()) {
      <app-icon class="more" icon="moreHorizontal" [style.width.px]="width()" [style.height.px]="height()" />
    }
  `,
  styles: `
    :host {
      display: flex;
      align-items: center;
    }

    .item {
      position: relative;
      flex: none;
      display: grid;
      grid-template: minmax(0, 1fr) / minmax(0, 1fr);
      place-items: center;
      overflow: hidden;
      border-radius: var(--radius-full);
      background: var(--under, var(--sheet));
      box-shadow: 0 0 0 2px var(--under, var(--sheet));
    }

    .item:not(:last-of-type) {
      margin-inline-end: -15px;
    }

    .item:is(:hover, :focus-visible) {
      z-index: 1;
    }

    .item.empty {
      display: none;
    }

    img {
      object-fit: cover;
    }

    .item > app-icon {
      width: 100%;
      height: 100%;
      padding: 20%;
      background: var(--chosen);
    }

    .more {
      padding: 4px;
      margin-inline-start: 4px;
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class AvatarWrapperComponent {
  readonly items = input<readonly (User | Chat)[]>([]);
  /** Shows all pictures, without "more" behind them. */
  readonly closable = input<boolean | null>();
  readonly balloonPosition = input<BalloonPosition>('down');
  /**
   * The styles overlap neighbours by a fixed 15px, half of this default; another width changes the
   * share that stays visible.
   */
  readonly width = input(30);
  readonly height = input(30);
  readonly select = output<User | Chat>();

  /**
   * Strictly more than the limit: 9 items give no mark, 10 give one, unless "closable" is set.
   */
  protected readonly showsMore = computed(() => !this.closable() && this.items().length > mostPictures);
  protected readonly entries = computed(() =>
    this.items().map((item, position) => {
      // Needs a real instance of the class: a plain object with the same fields counts as a
      // channel and gets the hash icon. The limit below holds back users alone; a channel is shown
      // at any position.
      const isUser = item instanceof User;
      return {
        item,
        image: isUser ? item.image : '',
        icon: isUser ? IconBaseEnum.Chat : IconBaseEnum.Hash,
        isShown: !isUser || position < mostPictures || !!this.closable(),
      };
    }),
  );
}
