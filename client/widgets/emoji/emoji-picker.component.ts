/*
 * Switches between emoji, GIFs and emoticons, and reports picks to the host through outputs. For
 * emoji, the search term decides which list the grid gets, and the grid keeps the highlight. Keys
 * typed in the search field are handled by `onSearchKey`, which steers the grid from outside, so
 * the user can go on typing while moving through the results. Picks made there by Enter go through
 * `select`, which records the usage before it emits.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  viewChild,
} from '@angular/core';
import { emojiText, hasSkinTone } from '@base/text/emoji';
import { MarketplaceToolsEnum } from '@base/protocol/companies';
import type { CloudFile } from '@core/models/files/cloud-file';
import { DeveloperFlags, DeveloperToolsService } from '@core/services/developer-tools.service';
import { selectActiveCompany } from '@core/store/companies';
import { IconButtonComponent } from '@kit/button/icon-button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { TooltipDirective } from '@kit/tooltip/tooltip.directive';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';

import { GiphyPickerComponent } from '../gifs/giphy-picker.component';
import { GiphyService } from '../gifs/giphy.service';
import { EmojiGridComponent } from './emoji-grid.component';
import { type Emoji, EmojiSearchService } from './emoji-search.service';
import { emoticonList } from './emoticons';

export enum EmojiPickerTab {
  Emojis = 'emojis',
  Gifs = 'gifs',
  Emoticons = 'emoticons',
}

/**
 * The panel for picking an emoji, a GIF or an emoticon. It inserts nothing itself. Its host creates it for each opening,
 * and may set `--picker-height`. In the search field, Tab moves through the results, or through the tabs while the field
 * is empty; the down arrow enters the list and Escape closes.
 */
@Component({
  selector: 'app-emoji-picker',
  imports: [
    EmojiGridComponent,
    GiphyPickerComponent,
    IconButtonComponent,
    LoadFailedComponent,
    RovingListDirective,
    SearchInputComponent,
    SpinnerComponent,
    TooltipDirective,
    TranslatePipe,
  ],
  templateUrl: './emoji-picker.component.html',
  styleUrl: './emoji-picker.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '[class.expanded]': 'isExpanded()', '(keydown.escape)': 'onEscape($event)' },
})
export class EmojiPickerComponent {
  /** Without GIFs and without the button that enlarges it. */
  readonly isInChatUpload = input(false);
  readonly onInsertEmoji = output<string>();
  readonly onInsertEmoticon = output<string>();
  readonly onInsertGif = output<CloudFile>();
  readonly onClose = output<void>();
  readonly onExpandOrCollapse = output<void>();
  protected readonly emojiSearch = inject(EmojiSearchService);
  private readonly giphy = inject(GiphyService);
  private readonly company = inject(Store).selectSignal(selectActiveCompany);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  protected readonly emoticonsVisible = inject(DeveloperToolsService).isFlagEnabled(
    DeveloperFlags.EmoticonsVisible,
  );

  protected readonly tabs = EmojiPickerTab;
  protected readonly emoticons = emoticonList;
  protected readonly searchTerm = signal('');
  protected readonly isExpanded = signal(false);
  /**
   * Undefined while no grid is rendered, so each use has to allow for that.
   */
  private readonly grid = viewChild(EmojiGridComponent);
  /**
   * Needs all three: a place other than the chat upload, a configured service and the company's
   * marketplace tool. While no company is loaded the result is false.
   */
  protected readonly isGiphyEnabled = computed(
    () =>
      !this.isInChatUpload() &&
      this.giphy.isConfigured &&
      !!this.company()?.hasMarketplaceTool(MarketplaceToolsEnum.Giphy),
  );
  protected readonly activeTab = linkedSignal<boolean, EmojiPickerTab>({
    source: this.isGiphyEnabled,
    // Runs again when GIFs become available or unavailable, and keeps the user's tab if it can.
    // Someone on emoticons stays there when GIFs go away; only the GIF tab itself falls back to
    // emoji. The first run has no previous value and starts on emoji.
    computation: (hasGifs, previous) =>
      !previous || (previous.value === EmojiPickerTab.Gifs && !hasGifs)
        ? EmojiPickerTab.Emojis
        : previous.value,
  });
  /** Skin tones are found by searching. In the full list they would show most people six times. */
  protected readonly emojis = computed(() =>
    this.searchTerm().trim()
      ? this.emojiSearch.search(this.searchTerm())
      : this.emojiSearch.all().filter(({ code }) => !hasSkinTone(code)),
  );

  constructor() {
    this.emojiSearch.load();
    // Screen readers follow the focus, which stays in the search field while Tab moves the highlight.
    effect(() => {
      // Reading both signals here makes the effect follow a grid that appears or goes away as well
      // as a moving highlight. Without a highlight the attribute is removed, so that it does not
      // point to an option that is gone.
      const id = this.grid()?.highlightedId();
      if (id) this.field?.setAttribute('aria-activedescendant', id);
      else this.field?.removeAttribute('aria-activedescendant');
    });
  }

  /**
   * Looked up at each use and null before the view is rendered. It takes the first input inside
   * the panel, so another input placed ahead of the search field would be used in its stead.
   */
  private get field(): HTMLInputElement | null {
    return this.element.querySelector('input');
  }

  protected select({ code }: Emoji): void {
    this.emojiSearch.recordUsage(code);
    // The host receives the text made from the code, while the usage is kept under the code
    // itself.
    this.onInsertEmoji.emit(emojiText(code));
  }

  protected expandOrCollapse(): void {
    this.isExpanded.update((isExpanded) => !isExpanded);
    // The host learns only that the size was toggled, not which state it is in now.
    this.onExpandOrCollapse.emit();
  }

  protected onSearchKey(event: KeyboardEvent): void {
    // Keys that bubble up from other elements are left to those elements.
    if (event.target !== this.field) return;
    const grid = this.grid();
    const highlighted = grid?.highlighted();
    // Moves the focus to the body or to the first tab stop inside it. An emoji grid that gets the
    // focus this way highlights its first emoji, unless one is highlighted already. Further down,
    // Tab with an empty field changes the tab, and with a term it steps through the grid.
    // Shift+Tab steps back only from a highlight; otherwise it leaves the field as usual.
    if (event.key === 'ArrowDown')
      this.element.querySelector<HTMLElement>('.body[tabindex="0"], .body [tabindex="0"]')?.focus();
    else if (event.key === 'Enter' && highlighted) this.select(highlighted);
    else if (event.key !== 'Tab') return;
    else if (!event.shiftKey && !this.searchTerm()) this.activeTab.set(this.nextTab());
    else if (grid && this.searchTerm() && (highlighted || !event.shiftKey))
      grid.step(event.shiftKey ? -1 : 1);
    else return;
    // Keeps a handled Tab from moving the focus out of the field. Every unhandled key has returned
    // before this.
    event.preventDefault();
  }

  /** A dialog around the panel stays open. */
  protected onEscape(event: Event): void {
    event.stopPropagation();
    this.onClose.emit();
  }

  private nextTab(): EmojiPickerTab {
    const { Emojis, Gifs, Emoticons } = EmojiPickerTab;
    // With GIFs and emoticons both available, the order is emoji, GIFs, emoticons and emoji again.
    // Without emoticons, GIFs lead straight back to emoji.
    if (this.activeTab() === Emojis && this.isGiphyEnabled()) return Gifs;
    return this.activeTab() === Gifs && this.emoticonsVisible ? Emoticons : Emojis;
  }
}
