/*
 * Watches the text before the cursor and offers emojis for a name begun with a colon. An edit
 * starts a short pause, after which the typed name goes into the `name` signal; the results follow
 * from it, and an effect opens or closes the overlay according to them. Closing therefore means
 * emptying `name` through `reset`, not touching the overlay. Keys arrive through `onKey`, whose
 * answer tells the caller whether the list has used them up.
 */
import type { OverlayRef } from '@angular/cdk/overlay';
import { TemplatePortal } from '@angular/cdk/portal';
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  effect,
  ElementRef,
  inject,
  Injector,
  input,
  linkedSignal,
  type OnDestroy,
  signal,
  type TemplateRef,
  untracked,
  viewChild,
  ViewContainerRef,
} from '@angular/core';
import { emojiText } from '@base/text/emoji';
import { BrowserSupportService } from '@core/services/browser-support.service';
import { reveal } from '@kit/lists/reveal';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { createConnectedOverlay } from '@kit/overlay/connected-overlay';
import { ActiveThemeService } from '@kit/theme/active-theme.service';
import { TranslatePipe } from '@ngx-translate/core';
import { EmojiCellDirective } from '@widgets/emoji/emoji-cell.directive';
import { type Emoji, EmojiSearchService } from '@widgets/emoji/emoji-search.service';

import type { TextEditorComponent } from '../text-editor.component';
import { isSearchable, typedEmojiName } from './typed-emoji-name';

const PAUSE_MS = 100;
/**
 * Must equal the option height in the styles, since scroll offsets are calculated and not
 * measured: the row at index 5 is taken to begin at 5 * 32 = 160 pixels.
 */
const ROW_HEIGHT = 32;
/**
 * Numbers the instances, so that option ids stay unique when several editors are on the page.
 */
let lastId = 0;

/** Completes ":name" in the editor from a floating list. The composer hands it the editor's keys through `onKey`. */
@Component({
  selector: 'app-editor-emoji-picker',
  imports: [EmojiCellDirective, RowWindowDirective, TranslatePipe],
  template: `
    <ng-template #panel>
      <div
        #scroller
        class="panel"
        role="listbox"
        tabindex="0"
        [attr.aria-label]="'dashboard.chats.chat.chatInput.emojiPicker.tabs.emojis' | translate"
        (mousedown)="$event.preventDefault()"
      >
        <div #near="rowWindow" [appRowWindow]="results()" [rowHeight]="rowHeight">
          @for (emoji of near.drawn(); track emoji.code) {
            @let index = near.placeOf($index);
            <div
              role="option"
              [id]="idPrefix + index"
              [attr.aria-selected]="index === selectedEmojiIdx()"
              (mousemove)="selectedEmojiIdx.set(index)"
              (mousedown)="insertEmoji(emoji)"
            >
              <span [appEmojiCell]="emoji.cell"></span>
              <span class="cut" dir="auto">{{ emoji.name }}</span>
            </div>
          }
        </div>
      </div>
    </ng-template>
  `,
  styles: `
    :host {
      display: none;
    }

    .panel {
      width: min(400px, 100vw - var(--space-4));
      max-height: 250px;
      margin-block: var(--space-2);
      overflow: hidden auto;
      overflow-anchor: none;
      border: var(--space-1) solid var(--raised);
      border-radius: var(--radius-menu);
      background: var(--raised);
      box-shadow: var(--shadow-2);
      scrollbar-width: thin;
    }

    [role='option'] {
      display: flex;
      align-items: center;
      gap: var(--space-3);
      height: 32px;
      padding-inline: var(--space-2);
      border-radius: var(--radius-s);
      cursor: pointer;
    }

    [aria-selected='true'] {
      background: var(--chosen);
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class EditorEmojiPickerComponent implements OnDestroy {
  readonly editor = input.required<TextEditorComponent>();
  private readonly emojiSearch = inject(EmojiSearchService);
  private readonly injector = inject(Injector);
  private readonly viewContainer = inject(ViewContainerRef);
  private readonly element = inject<ElementRef<HTMLElement>>(ElementRef).nativeElement;
  private readonly isMobile = inject(BrowserSupportService).isMobileBrowser;

  protected readonly rowHeight = ROW_HEIGHT;
  protected readonly idPrefix = `emoji-completion-${++lastId}-`;
  private readonly panel = viewChild.required<TemplateRef<void>>('panel');
  private readonly scroller = viewChild<ElementRef<HTMLElement>>('scroller');
  /** What is being completed; empty while nothing is. */
  private readonly name = signal('');
  protected readonly results = computed(() =>
    this.name() ? this.emojiSearch.searchSorted(this.name()) : [],
  );
  /**
   * Returns to the first row with each new result list; an index kept from a longer list could
   * point past the end of a shorter one.
   */
  protected readonly selectedEmojiIdx = linkedSignal({ source: this.results, computation: () => 0 });
  /** The highlighted entry, which the editor names to screen readers. */
  readonly selectedId = computed(() =>
    this.results().length ? this.idPrefix + this.selectedEmojiIdx() : null,
  );
  private overlay?: OverlayRef;
  private timer?: ReturnType<typeof setTimeout>;

  constructor() {
    effect((onCleanup) => {
      // Without these subscriptions `name` stays empty, so the list never opens on a phone.
      if (this.isMobile) return;
      const listeners = [
        this.editor().edited.subscribe(() => this.onEdit()),
        this.editor().cursorMoved.subscribe(() => this.onCursorMove()),
      ];
      onCleanup(() => listeners.forEach((listener) => listener.unsubscribe()));
    });
    effect(() => {
      const hasResults = this.results().length > 0;
      // Untracked, because opening reads further signals, such as `name` and the scroller, which
      // must not run this effect again.
      untracked(() => (hasResults ? this.openOverlay() : this.closeOverlay()));
    });
    // The results are read only to run this after each change of them. The position is updated
    // after rendering, when the list has its new height.
    afterRenderEffect(() => {
      this.results();
      this.overlay?.updatePosition();
    });
  }

  ngOnDestroy(): void {
    clearTimeout(this.timer);
    this.closeOverlay();
  }

  /** True for a key that the list takes from the editor. */
  readonly onKey = ({ key, shiftKey, ctrlKey, altKey, metaKey }: KeyboardEvent): boolean => {
    if (shiftKey || ctrlKey || altKey || metaKey) return false;
    // With ":he" typed and Enter pressed within the pause, `name` is still old. Running the check
    // at once sets it to "he", and the results read below are already those for "he".
    const chooses = key === 'Enter' || key === 'Tab';
    // The choice is for what is typed now, however fast it was typed.
    if (chooses && this.timer) this.onTextChange();
    if (key === 'ArrowLeft' || key === 'ArrowRight' || key === 'Escape') {
      // Has to be read before `reset`, which empties the results. Escape is used up only if it
      // closed a list; the arrows also close it but still move the cursor.
      const wasOpen = this.results().length > 0;
      this.reset();
      return wasOpen && key === 'Escape';
    }
    // Half a name is not meant to be sent.
    if (chooses && this.name() && this.emojiSearch.isLoading()) return true;
    if (!this.results().length) return false;
    if (chooses) this.insertEmoji(this.results()[this.selectedEmojiIdx()]);
    else if (key === 'ArrowUp' || key === 'ArrowDown') this.move(key === 'ArrowUp' ? -1 : 1);
    else return false;
    return true;
  };

  reset(): void {
    clearTimeout(this.timer);
    // An undefined timer means that no check is pending; `onKey` and `onCursorMove` rely on that,
    // so clearing the timeout alone is not enough.
    this.timer = undefined;
    this.name.set('');
  }

  protected insertEmoji({ code }: Emoji): void {
    // Read afresh, as the text may have grown since the last check. The one added below is for the
    // colon: for ":he", three characters are replaced.
    const name = this.typedName();
    if (name !== null) {
      this.emojiSearch.recordUsage(code);
      this.editor().replaceBeforeCursor(name.length + 1, emojiText(code));
    }
    this.reset();
  }

  /**
   * An empty string means a colon with nothing after it yet, null that there is no such colon.
   */
  private typedName(): string | null {
    return typedEmojiName(this.editor().textBeforeCursor());
  }

  private onEdit(): void {
    // Already at the colon, so that the names are there when they are needed.
    if (this.typedName() !== null) this.emojiSearch.load();
    clearTimeout(this.timer);
    this.timer = setTimeout(() => this.onTextChange(), PAUSE_MS);
  }

  /** Typing moves the cursor too; the check that follows it decides then. */
  private onCursorMove(): void {
    // Moving back from the end of ":herz" to behind the "e" leaves "he", which differs from
    // "herz", so the list closes until the next edit.
    if (!this.timer && this.typedName() !== this.name()) this.reset();
  }

  private onTextChange(): void {
    const name = this.typedName() ?? '';
    // Emptying the name first does not make the list flicker: effects run later and see only the
    // final value.
    this.reset();
    if (isSearchable(name)) this.name.set(name);
  }

  private move(by: 1 | -1): void {
    // Stops at both ends instead of wrapping: with three results, down from index 2 stays at 2.
    const index = Math.max(0, Math.min(this.selectedEmojiIdx() + by, this.results().length - 1));
    this.selectedEmojiIdx.set(index);
    const list = this.scroller()?.nativeElement;
    if (list) reveal(list, index * ROW_HEIGHT, ROW_HEIGHT);
  }

  private openOverlay(): void {
    // Also runs for new results in an open list, whose selection is back at the first row.
    this.scroller()?.nativeElement.scrollTo(0, 0);
    if (this.overlay) return;
    // Counts the colon too, so the list is placed by the start of the name and not by the cursor.
    const { x, y, width, height } = this.editor().rectBeforeCursor(this.name().length + 1);
    // The first position, above the text, is preferred; the one below is for when there is no
    // room.
    this.overlay = createConnectedOverlay(this.injector, {
      origin: { x, y, width, height },
      anchor: this.element,
      positions: [
        { originX: 'start', originY: 'top', overlayX: 'start', overlayY: 'bottom' },
        { originX: 'start', originY: 'bottom', overlayX: 'start', overlayY: 'top' },
      ],
      panelClass: this.injector.get(ActiveThemeService).className,
    });
    this.overlay.attach(new TemplatePortal(this.panel(), this.viewContainer));
    // Disposing of the overlay completes this stream, so it needs no unsubscribing.
    this.overlay.outsidePointerEvents().subscribe(() => this.reset());
  }

  private closeOverlay(): void {
    this.overlay?.dispose();
    this.overlay = undefined;
  }
}
