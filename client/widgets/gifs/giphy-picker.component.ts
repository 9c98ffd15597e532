/*
 * Shows a grid of GIFs that grows as the user scrolls, and emits the picked one as a file ready to
 * send. A change of the trimmed term restarts the paged list, whose fetch waits a moment and then
 * asks for matches or, without a term, for trending GIFs. The loaded items flow through computed
 * signals into columns. After rendering, the component measures the area and asks for more while
 * its end is near, which is also what scrolling does. Destroying the component stops both the list
 * and a running download.
 */
import {
  afterRenderEffect,
  ChangeDetectionStrategy,
  Component,
  computed,
  DestroyRef,
  effect,
  type ElementRef,
  inject,
  input,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import type { CloudFile } from '@core/models/files/cloud-file';
import { ApiError } from '@core/request/api-error';
import { PagedList } from '@kit/lists/paged-list';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { makeFileToSend } from '@messaging/sending/outgoing-message';
import { TranslatePipe } from '@ngx-translate/core';
import { switchMap, timer } from 'rxjs';

import { type GifItem, type GifResult, GiphyService } from './giphy.service';

const LIMIT = 50;
/** A burst of keystrokes costs one request. */
const PAUSE_MS = 500;
/**
 * In pixels from the lower end of the scrolled content.
 */
const LOAD_DISTANCE = 150;
/** The grid has three columns, and one more from each of these window widths on. */
const COLUMN_STEPS = [950, 1200, 1500, 1700, 1900, 2100, 2300];

/** Trending GIFs, or those that match a term. A picked one is downloaded and handed over as a file. */
@Component({
  selector: 'app-giphy-picker',
  imports: [LoadFailedComponent, RovingListDirective, SpinnerComponent, TranslatePipe],
  templateUrl: './giphy-picker.component.html',
  styleUrl: './giphy-picker.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(window:resize)': 'onResize()' },
})
export class GiphyPickerComponent {
  readonly searchTerm = input('');
  readonly onInsertGif = output<CloudFile>();
  private readonly giphy = inject(GiphyService);
  private readonly messages = inject(GlobalDialogMessageService);
  private readonly lifetime = inject(DestroyRef);

  private readonly scroller = viewChild.required<ElementRef<HTMLElement>>('scroller');
  /**
   * Trimming here means that typing a space after "cat" leaves the value equal, so the list does
   * not restart.
   */
  private readonly term = computed(() => this.searchTerm().trim());
  private readonly windowWidth = signal(innerWidth);
  /**
   * The GIF being fetched; while it is set, `select` ignores further clicks.
   */
  protected readonly downloading = signal<GifItem | null>(null);
  protected readonly results = new PagedList<GifResult>({
    pageSize: LIMIT,
    // The term is read after the pause, not when the page is requested, so the request carries the
    // latest text.
    fetch: (offset) =>
      timer(PAUSE_MS).pipe(
        switchMap(() =>
          this.term() ? this.giphy.search(this.term(), offset, LIMIT) : this.giphy.trending(offset, LIMIT),
        ),
      ),
  });
  /**
   * Leaves out results without a GIF. Paging must count `results.items()` instead, or the offsets
   * would drift from those of the service.
   */
  protected readonly gifs = computed(() => this.results.items().flatMap(({ gif }) => gif ?? []));
  protected readonly columns = computed(() => {
    // A window 1300 wide passes the steps 950 and 1200, which gives 5 columns. The GIF with index
    // 7 then goes to column 2, as 7 % 5 is 2, so the order reads across the rows.
    const length = 3 + COLUMN_STEPS.filter((width) => this.windowWidth() >= width).length;
    return Array.from({ length }, (_, column) => this.gifs().filter((_, index) => index % length === column));
  });

  constructor() {
    effect(() => {
      // Read only to make the effect depend on the term. The restart is untracked, so signals read
      // inside it cannot trigger the effect again.
      this.term();
      untracked(() => this.results.restart());
    });
    // A page that does not fill the area leaves nothing to scroll.
    afterRenderEffect(() => {
      // Runs after rendering because it needs real heights. Each page changes the items and so
      // repeats the check until the area is full.
      if (this.results.items().length) untracked(() => this.onScroll());
    });
    this.lifetime.onDestroy(() => this.results.stop());
  }

  protected onResize(): void {
    this.windowWidth.set(innerWidth);
  }

  protected onScroll(): void {
    const { scrollHeight, scrollTop, clientHeight } = this.scroller().nativeElement;
    // With a height of 1000, scrolled by 500 in an area of 400, 100 pixels remain, which is below
    // 150, so the next page is requested.
    if (scrollHeight - scrollTop - clientHeight < LOAD_DISTANCE) this.results.loadNext();
  }

  /** A double click takes it once. */
  protected select(gif: GifItem, { detail }: MouseEvent): void {
    // `detail` counts the clicks in a row, so the second half of a double click is dropped even if
    // the download has already finished.
    if (detail > 1 || this.downloading()) return;
    this.downloading.set(gif);
    this.giphy
      .download(gif)
      .pipe(takeUntilDestroyed(this.lifetime))
      .subscribe((content) => {
        // Failures arrive as an `ApiError` value rather than an error of the stream, so this line
        // runs for them too and frees the picker for another try.
        this.downloading.set(null);
        if (content instanceof ApiError) this.reportFailure();
        else this.onInsertGif.emit(createFileObj(gif, content));
      });
  }

  private reportFailure(): void {
    const text = 'dashboard.chats.chat.chatInput.emojiPicker.giphyPicker.downloadFailed';
    this.messages.showToastWithHtml(DialogMessageKind.error, text).subscribe();
  }
}

function createFileObj({ name, full }: GifItem, content: Blob): CloudFile {
  // Slashes in a name would read as folders: "a/b" becomes "a-b.gif".
  const file = makeFileToSend(
    new File([content], `${name.replace(/[/\\]/g, '-')}.gif`, { type: 'image/gif' }),
  );
  // The sizes come as text: "480" becomes 480, and text without a leading number becomes 0.
  return Object.assign(file, {
    width: parseInt(full.width, 10) || 0,
    height: parseInt(full.height, 10) || 0,
  });
}
