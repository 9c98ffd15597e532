/*
 * Lists conversations for browsing and, once a term is typed, the matches that the search service
 * returns. `previewItems` holds the current rows, whether from the store, from further pages or
 * from a search, and `conversations` filters and sorts them for display. Typing goes through
 * `searchChanged` into `terms$`, whose subscription brings back the rows and ends the loading
 * state. Scrolling appends pages while no term is set. Choosing a row or pressing Enter starts
 * early typing for that chat.
 */
import { ChangeDetectionStrategy, Component, computed, inject, input, output, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { Router } from '@angular/router';
import { SearchService } from '@api/messages/search.service';
import type { Chat } from '@core/models/chats/chat';
import { ApiError } from '@core/request/api-error';
import { selectConversations } from '@core/store/chats';
import { ButtonComponent } from '@kit/button/button.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { InfiniteScrollDirective } from '@kit/directives/infinite-scroll.directive';
import { RovingListDirective } from '@kit/lists/roving-list.directive';
import { RowWindowDirective } from '@kit/lists/row-window.directive';
import { LoadFailedComponent } from '@kit/panels/load-failed.component';
import { SpinnerComponent } from '@kit/spinner/spinner.component';
import { Store } from '@ngrx/store';
import { TranslatePipe } from '@ngx-translate/core';
import { inSearchOrder } from '@widgets/chat-targets/chat-target';
import { Subject, of, switchMap, timer } from 'rxjs';
import { EarlyTypingService } from '../../composer/early-typing.service';
import { ChatListItemComponent } from '../list/chat-list-item.component';
import { inChatOrder } from '../list/chat-order';
import { ChatPictureComponent } from '../list/chat-picture.component';
import { chatLink } from '@messaging/chats/chat-title';
import { ConversationPager } from '../list/conversation-pager.service';

/**
 * With 'a' typed at 0 ms and 'an' at 200 ms, the first timer is dropped and one search for 'an'
 * starts at 500 ms.
 */
const TYPING_PAUSE_MS = 300;

/** Finds one of the user's conversations. The list stands still while they look through it. */
@Component({
  selector: 'app-browse-conversations-modal',
  imports: [
    ButtonComponent,
    ChatListItemComponent,
    ChatPictureComponent,
    InfiniteScrollDirective,
    LoadFailedComponent,
    RovingListDirective,
    RowWindowDirective,
    TranslatePipe,
    SearchInputComponent,
    SpinnerComponent,
  ],
  template: `
    <header>
      <h1>{{ 'dashboard.chats.chatList.browseConversationsModal.title' | translate }}</h1>
      @if (permissionToCreateConversation()) {
        <app-button
          text="dashboard.chats.chatList.browseConversationsModal.create"
          buttonType="containedButton"
          (clicked)="createConversationConversation.emit()"
        />
      }
    </header>
    <app-search-input
      cdkFocusInitial
      [placeholder]="'dashboard.chats.chatList.browseConversationsModal.placeholder' | translate"
      [(focus)]="isInField"
      [isListLoading]="isLoading()"
      (searchTermChange)="searchChanged($event)"
      (keydown.enter)="openFirst($event)"
      (choosefirst)="openFirst($event)"
      (keydown.arrowDown)="enterList($event, list)"
    />
    <div class="scroller" (appInfiniteScroll)="scrolled()">
      <div>
        @if (isLoading()) {
          <app-spinner />
        } @else if (hasFailed()) {
          <app-load-failed
            text="dashboard.chats.chatList.browseConversationsModal.failed"
            (retry)="searchChanged(searchTerm())"
          />
        } @else if (!conversations().length) {
          <p class="none">
            {{ 'dashboard.chats.chatList.browseConversationsModal.noneFound' | translate }}
          </p>
        }
        <ul #list appRovingList #rows="rowWindow" [appRowWindow]="conversations()" [rowHeight]="rowHeight">
          @for (chat of rows.drawn(); track chat.id) {
            <li>
              <app-chat-list-item
                [name]="chat.name"
                [chat]="chat"
                [isMuted]="chat.isMuted"
                [isFavorite]="chat.isFavorite"
                [unreadMessages]="chat.unreadMessages"
                [highlighted]="!!isInField() && chat === conversations()[0]"
                [routerLink]="linkOf(chat).join('/')"
                (click)="onChosen(chat, $event)"
              >
                <app-chat-picture listItemImage [chat]="chat" />
              </app-chat-list-item>
            </li>
          }
        </ul>
      </div>
    </div>
  `,
  styleUrl: './chat-dialog.css',
  // The dialog is a sheet: cards belong on the desk.
  styles: ':host { --row-height: 48px; --open-row: var(--chosen); --open-row-shadow: none; }',
  changeDetection: ChangeDetectionStrategy.OnPush,
})
export class BrowseConversationsModalComponent {
  readonly permissionToCreateConversation = input(false);
  readonly createConversationConversation = output<void>();
  readonly onClose = output<void>();
  private readonly search = inject(SearchService);
  private readonly pager = inject(ConversationPager);
  private readonly earlyTyping = inject(EarlyTypingService);
  private readonly router = inject(Router);

  /**
   * The same 48 pixels as `--row-height` in the styles; change both together, as the row window
   * reckons with this number.
   */
  protected readonly rowHeight = 48;
  protected readonly linkOf = chatLink;
  private readonly conversationsInStore = inject(Store).selectSignal(selectConversations);
  /**
   * A copy of the store's list taken at creation, so later store changes do not move the rows. It
   * has to stand below `conversationsInStore`, because field initialisers run in order.
   */
  private readonly previewItems = signal<readonly Chat[]>(this.conversationsInStore());
  /**
   * Deleted chats are left out in both cases. A term selects the search order, an empty term the
   * usual chat order. `searchTerm` is declared further down, which works because a computed runs
   * when it is first read.
   */
  protected readonly conversations = computed(() => {
    const listed = this.previewItems().filter(({ deleted }) => !deleted);
    return this.searchTerm() ? inSearchOrder(this.searchTerm(), listed) : inChatOrder(listed);
  });
  /** Enter opens the first conversation then. */
  protected readonly isInField = signal<boolean | null | undefined>(true);
  protected readonly searchTerm = signal('');
  protected readonly isLoading = signal(false);
  protected readonly hasFailed = signal(false);
  private readonly terms$ = new Subject<string>();

  constructor() {
    // An empty term skips the pause and answers synchronously with the store's present list, which
    // also replaces pages loaded by scrolling.
    this.terms$
      .pipe(
        // Each new term, and an empty one too, drops the search that is under way.
        switchMap((term) =>
          term
            ? timer(TYPING_PAUSE_MS).pipe(switchMap(() => this.search.conversations(term)))
            : of(this.conversationsInStore()),
        ),
        takeUntilDestroyed(),
      )
      .subscribe((found) => {
        this.isLoading.set(false);
        // A failed search arrives as an `ApiError` value rather than as a stream error, so the
        // subscription lives on and the retry can send the same term again.
        this.hasFailed.set(found instanceof ApiError);
        this.previewItems.set(found instanceof ApiError ? [] : found);
      });
  }

  /** The chat that lies open behind the dialog needs no navigation, which else would close it. */
  protected onChosen(chat: Chat, click: Event): void {
    this.earlyTyping.start(chat, click);
    // For other chats the dialog is left to close through the navigation that the row's link
    // starts.
    if (click.defaultPrevented) this.onClose.emit();
  }

  /** Also for an Enter that came before the list. */
  protected openFirst(event: Event): void {
    // During a search the list is empty, so Enter does nothing until results are there.
    const [chat] = this.conversations();
    // Both `keydown.enter` and `choosefirst` lead here. Marking the event as handled below keeps
    // one that reaches both from opening the chat twice.
    if (event.defaultPrevented || !chat) return;
    event.preventDefault();
    this.earlyTyping.start(chat);
    void this.router.navigate(chatLink(chat));
    this.onClose.emit();
  }

  /** The first conversation is highlighted already. */
  protected enterList(event: Event, list: HTMLElement): void {
    event.preventDefault();
    // Arrow down therefore goes to the second of several rows, to the first if it stands alone,
    // and nowhere in an empty list. Just the rows drawn at that moment are searched.
    const [first, second] = list.querySelectorAll('a');
    (second ?? first)?.focus();
  }

  protected searchChanged(term: string): void {
    this.searchTerm.set(term);
    // An empty term needs no loading state, since its answer comes within the `next` call below.
    this.isLoading.set(!!term);
    // Clears the former rows so that they do not stand under a new term, where Enter could open
    // one of them. With an empty term they stay until the store's list replaces them.
    if (term) this.previewItems.set([]);
    this.terms$.next(term);
  }

  protected async scrolled(): Promise<void> {
    // Pages belong to the unfiltered list; search results are not paged here.
    if (this.searchTerm()) return;
    const page = await this.pager.loadNextConversations();
    // Checked again because the user may have begun a search during the wait, and the page would
    // then land among its results. After an error the rows stay as they are.
    if (page instanceof ApiError || this.searchTerm()) return;
    this.previewItems.update((items) => [...items, ...page]);
  }
}
