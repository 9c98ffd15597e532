/*
 * Runs a message search and keeps it in step with its chat, its days and the list on screen. The
 * term and range go through `sources.open` to `MessageSearch`, whose `hits` and `state` signals
 * come back here. Effects in the constructor start afresh for another chat, apply message changes
 * to the hits, move the range along at midnight and load more while the list is short. Opening a
 * hit stores the search under its chat in `sources.left`, from where `resume` rebuilds it on
 * return.
 */
import {
  ChangeDetectionStrategy,
  Component,
  DestroyRef,
  type ElementRef,
  Injector,
  afterNextRender,
  afterRenderEffect,
  computed,
  effect,
  inject,
  input,
  linkedSignal,
  output,
  signal,
  untracked,
  viewChild,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { MessageService } from '@api/messages/message.service';
import { type Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import { MidnightService } from '@core/services/midnight.service';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { ButtonComponent } from '@kit/button/button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { DateTimePickerComponent } from '@kit/date-time/date-time-picker.component';
import { FocusOnInitDirective } from '@kit/directives/focus-on-init.directive';
import { IconComponent } from '@kit/icon/icon.component';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { FormCare } from '@kit/modal/form-care';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { FormatDatePipe } from '@kit/text/format-date.pipe';
import { CacheService } from '@messaging/cache/cache.service';
import { TranslatePipe } from '@ngx-translate/core';
import dayjs from 'dayjs';
import { MessageSelectionService } from '../message-view/actions/message-selection.service';
import { MessageBubbleComponent } from '../message-view/bubble/message-bubble.component';
import { contentId } from '../message-view/bubble/message-content';
import { QuotedMessagesService } from '../message-view/bubble/quoted-messages.service';
import { MessageChangesService } from '../message-view/history/message-changes.service';
import { InSightDirective } from './in-sight.directive';
import { MessageSearch } from './message-search';
import { type DateRange, maxSearchSpanInDays, rangeUntilToday, withMovedEnd } from './search-range';
import { SearchSourcesService } from './search-sources.service';

/** Searches the messages of one chat, or of all, within a range of days. */
@Component({
  selector: 'app-global-search',
  imports: [
    ButtonComponent,
    DateTimePickerComponent,
    FocusOnInitDirective,
    FormatDatePipe,
    IconComponent,
    InSightDirective,
    LoadFailedComponent,
    MessageBubbleComponent,
    ProfileImageComponent,
    RovingListDirective,
    SearchInputComponent,
    SpinnerComponent,
    TranslatePipe,
  ],
  templateUrl: './global-search.component.html',
  styleUrl: './global-search.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  providers: [FormCare],
})
export class GlobalSearchComponent {
  /** Null searches all chats. */
  readonly chat = input.required<Chat | null>();
  /** The user wants to go back to the chat. */
  readonly back = output<void>();
  private readonly messages = inject(MessageService);
  private readonly injector = inject(Injector);
  private readonly lifetime = inject(DestroyRef);
  private readonly sources = inject(SearchSourcesService);
  private readonly day = inject(MidnightService).today;
  protected readonly selection = inject(MessageSelectionService);
  protected readonly form = inject(FormCare);

  protected readonly today = computed(() => dayjs(this.day()).endOf('day').toDate());
  protected readonly contentId = contentId;
  protected readonly search = new MessageSearch();
  protected readonly searchTerm = signal('');
  protected readonly isScrolled = signal(false);
  private readonly syncDone = toSignal(inject(CacheService).messageSyncDone);
  /**
   * Compares by key, so a new object for the same chat doesn't run the effect below, whose cleanup
   * would clear the hits. Null equals only null, the search of all chats.
   */
  private readonly searchedChat = computed(this.chat, {
    equal: (a, b) => (a && chatKey(a)) === (b && chatKey(b)),
  });
  /**
   * The longest range depends on two things together: the message sync is done and the searched
   * chat is cached. Until `syncDone` has its first value, it counts as not done.
   */
  private readonly maxDays = computed(() =>
    maxSearchSpanInDays(!!this.syncDone() && this.sources.isCached(this.searchedChat())),
  );
  protected readonly range = linkedSignal({
    source: this.searchedChat,
    // Untracked, so that a limit that changes later, as when the sync ends, doesn't throw away the
    // days that the user chose. The new limit applies from the next date change or chat.
    computation: () => rangeUntilToday(untracked(this.maxDays)),
  });
  protected readonly isConversation = computed(() => this.chat()?.type === ChatTypeEnum.Conversation);
  private readonly scroller = viewChild.required<ElementRef<HTMLElement>>('scroller');
  private readonly field = viewChild.required(SearchInputComponent);

  constructor() {
    const changes = inject(MessageChangesService);
    const quotes = inject(QuotedMessagesService);
    effect((onCleanup) => {
      const following = changes
        .select(this.searchedChat(), (id) => this.search.hits().some((hit) => hit.id === id))
        .subscribe((change) => {
          this.search.apply(change);
          quotes.apply(change);
        });
      // Runs before the effect's next run and on destruction. Clearing also drops the current run,
      // so slices still on their way for the former chat are not shown.
      onCleanup(() => {
        following.unsubscribe();
        this.search.clear();
      });
      // Untracked, since `resume` reads signals such as `chat` before its first await, and these
      // would otherwise run this effect again.
      untracked(() => void this.resume());
    });
    let today = this.today();
    effect(() => {
      // `today` outside the effect holds the end of the last day seen. If the range ends on 4
      // March at 23:59:59.999 and the day changes, it equals `former` and its end moves to 5
      // March; a range that ends earlier stays. The plus signs compare times, as two `Date`
      // objects are never equal.
      const former = today;
      today = this.today();
      // In a window that stays open overnight, "until today" comes to mean the new day.
      const isUntilToday = +untracked(this.range).end === +former;
      if (isUntilToday) untracked(() => this.onDateChanged('end', today));
    });
    afterRenderEffect(() => {
      // A step of hits may not fill the window, and then no scroll event would ever ask for more.
      // This checks again after rendering each time the search pauses, until the list is long
      // enough or the search is over.
      if (this.search.state() === 'paused') untracked(() => this.onScroll());
    });
  }

  protected onSearchTermChanged(term: string | null | undefined): void {
    this.searchTerm.set(term ?? '');
    // The stored search is forgotten too, or a return to this chat would bring back the older
    // term. The state becomes idle, so nothing is searched until `startSearch`.
    this.sources.left.delete(this.place());
    this.search.clear();
  }

  protected startSearch(): void {
    void this.search.start(this.searchTerm(), this.sources.open(this.chat(), this.range()));
  }

  protected onDateChanged(moved: keyof DateRange, date: Date | null): void {
    const former = this.range();
    // A cleared date keeps the former one. Where the range would exceed `maxDays`, the end that
    // was not moved gives way.
    const range = withMovedEnd({ ...former, [moved]: date ?? former[moved] }, moved, this.maxDays());
    // Without this, picking the same day again would restart the search and lose the loaded hits.
    if (+range.start === +former.start && +range.end === +former.end) return;
    this.range.set(range);
    if (this.search.state() !== 'idle') this.startSearch();
  }

  /** Looks for more hits once the end of the list is less than a screen away. */
  protected onScroll(): void {
    const { scrollTop, scrollHeight, clientHeight } = this.scroller().nativeElement;
    this.isScrolled.set(scrollTop > 0);
    // With a window 600 pixels high and a list of 3000, this holds from a `scrollTop` above 1800,
    // where under 600 pixels remain below.
    const isNearEnd = scrollHeight - scrollTop < 2 * clientHeight;
    if (isNearEnd && this.search.state() === 'paused') void this.search.loadMore();
  }

  /** Controls inside a hit are reached by keyboard only, and do what they say. */
  protected open(hit: Message, { target, currentTarget }: Event): void {
    // Events that bubble up from a control inside the hit have another target and are ignored
    // here.
    if (target === currentTarget) this.info(hit);
  }

  /** The chat screen closes the search when the address names the message. */
  protected info(message: Message): void {
    const { scrollTop } = this.scroller().nativeElement;
    const hits = this.search.hits().length;
    // Has to come before `showMessageInChat`, which can lead to this component being closed. The
    // number of hits is kept so that the list can grow long enough again for `scrollTop`.
    this.sources.left.set(this.place(), { term: this.searchTerm(), range: this.range(), hits, scrollTop });
    if (this.selection.selectMode()) this.selection.select(message, message.chat ?? null);
    this.messages.showMessageInChat(message);
  }

  protected scrollToTop(): void {
    this.scroller().nativeElement.scrollTo({ top: 0 });
    this.field().focus.set(true);
  }

  /** Restores a search that led to a message. */
  private async resume(): Promise<void> {
    const left = this.sources.left.get(this.place());
    if (!left) return;
    this.searchTerm.set(left.term);
    this.range.set(left.range);
    // Asks for as many hits as were shown, say 90 instead of the usual 30, because the old scroll
    // position may lie far down.
    await this.search.start(left.term, this.sources.open(this.chat(), left.range), left.hits);
    const read = () => this.scroller().nativeElement.scrollTo({ top: left.scrollTop });
    // The hits must be rendered before the list can scroll to them. The injector is passed because
    // no injection context is left after the await, and a component destroyed meanwhile must not
    // register anything.
    if (!this.lifetime.destroyed) afterNextRender({ read }, { injector: this.injector });
  }

  private place(): string {
    const chat = this.chat();
    return chat ? chatKey(chat) : '';
  }
}
