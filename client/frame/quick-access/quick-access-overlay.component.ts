/*
 * Turns the typed text into groups of rows and lets the keyboard move through them and open one.
 * The path runs through signals: term and filters give groups, groups give the flat rows, and
 * position picks the highlighted row from these. Effects load the users of the active company and
 * ask the server for more whenever the term changes. Opening a row starts the navigation first and
 * closes the overlay afterwards, at once for a chat and after the navigation for other pages.
 */
import {
  ChangeDetectionStrategy,
  Component,
  computed,
  DOCUMENT,
  effect,
  inject,
  input,
  linkedSignal,
  model,
  output,
  signal,
  untracked,
} from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { Router, RouterLink } from '@angular/router';
import { chatLink, ChatListItemComponent, ChatPictureComponent, chatTitle } from '@chats/entries/chat-row';
import { EarlyTypingService } from '@chats/entries/early-typing';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { persistedField } from '@core/storage/persisted-field';
import { StorageKey } from '@core/storage/storage-keys';
import { ProfileImageComponent } from '@kit/avatar/profile-image.component';
import { SearchInputComponent } from '@kit/controls/search-input.component';
import { IconBaseEnum } from '@kit/icon/icon-table';
import { IconComponent } from '@kit/icon/icon.component';
import { DIALOG_PARTS } from '@kit/modal/dialog-parts';
import { returnFocusToMain } from '@kit/overlay/focus-return';
import { CacheService } from '@messaging/cache/cache.service';
import { TranslateService } from '@ngx-translate/core';
import { QuickAccessSearchService } from './quick-access-search.service';

const AVAILABLE_FILTERS = ['chats', 'locations', 'users'] as const;
type Filter = (typeof AVAILABLE_FILTERS)[number];

/**
 * A chat row has chat, a user row has user and a view has icon. Whether chat is set also decides
 * how the overlay closes, see leaveFor.
 */
interface Row {
  name: string;
  link: (string | number)[];
  chat?: Chat;
  user?: User;
  icon?: IconBaseEnum;
}

const chatRow = (chat: Chat): Row => ({ name: chatTitle(chat), link: chatLink(chat), chat });
const userRow = (user: User): Row => ({ name: user.name, link: ['/contacts/profile', user.id], user });

/** The search field of quick access with its filters and results. The arrow keys and Enter work while it exists. */
@Component({
  selector: 'app-quick-access-overlay',
  imports: [
    ChatListItemComponent,
    ChatPictureComponent,
    DIALOG_PARTS,
    IconComponent,
    ProfileImageComponent,
    RouterLink,
    SearchInputComponent,
  ],
  templateUrl: './quick-access-overlay.component.html',
  styleUrl: './quick-access-overlay.component.css',
  changeDetection: ChangeDetectionStrategy.OnPush,
  host: { '(document:keydown)': 'onKey($event)' },
})
export class QuickAccessOverlayComponent {
  readonly isMacOS = input(false);
  /** The text in the field. */
  readonly searchVal = model('');
  readonly closed = output<void>();
  private readonly earlyTyping = inject(EarlyTypingService);
  private readonly finder = inject(QuickAccessSearchService);
  private readonly router = inject(Router);
  private readonly translate = inject(TranslateService);
  private readonly document = inject(DOCUMENT);

  protected readonly availableFilters = AVAILABLE_FILTERS;
  @persistedField(StorageKey.QuickAccessSelectedFilters) private accessor storedFilters: Filter[] = [
    ...AVAILABLE_FILTERS,
  ];
  /**
   * Starts from the stored choice but is a separate signal, so that searchEverything can widen it
   * without storing anything.
   */
  protected readonly filters = signal(this.storedFilters);
  /** The text as of the last pause in typing. */
  protected readonly term = linkedSignal(() => untracked(this.searchVal));
  /**
   * A blank term shows the unread chats, whatever the filters are. Groups without rows are
   * dropped. The ids count within a category, as in users0 and users1, and move finds the row's
   * element by them.
   */
  protected readonly groups = computed(() => {
    const groups = this.term().trim() ? this.foundGroups() : [this.unreadGroup()];
    return groups
      .filter(({ rows }) => rows.length)
      .map(({ category, filter, rows }) => ({
        filter,
        rows: rows.map((row, index) => ({ ...row, id: `${category}${index}` })),
      }));
  });
  /**
   * Positions count across the groups: with two chats and three users, position 2 is the first
   * user.
   */
  private readonly rows = computed(() => this.groups().flatMap(({ rows }) => rows));
  /**
   * Links are joined to strings because the rows are new objects after each computation, and
   * indexOf could not find them again.
   */
  private readonly results = computed(() => ({
    term: this.term(),
    links: this.rows().map(({ link }) => link.join('/')),
  }));
  /** Other results start at the first again. A row that the user has moved to keeps the highlight while more are found. */
  private readonly position = linkedSignal<ReturnType<typeof this.results>, number>({
    source: this.results,
    // With the same term, a highlight at position 2 on /contacts/profile/7 moves to 4 if that link
    // is now at index 4, and to 0 if it is gone. A position of 0 stays 0, so a better match that
    // arrives later takes the highlight.
    computation: ({ term, links }, before) =>
      before?.value && before.source.term === term
        ? Math.max(0, links.indexOf(before.source.links[before.value]))
        : 0,
  });
  /** Enter waits for a better match. */
  protected readonly isSearching = computed(
    () => this.finder.isAsking() && !this.finder.hasName(this.term()),
  );
  /**
   * Undefined without rows. The position never gets below 0, so at() does not count from the end.
   */
  protected readonly highlighted = computed(() => this.rows().at(this.position()));
  /** Until the page is there, what is typed would go to the chat behind. */
  private readonly isLeaving = signal(false);

  constructor() {
    const userSyncDone = toSignal(inject(CacheService).userSyncDone);
    // The value of userSyncDone is not used; reading it makes the effect load the users again when
    // that stream emits a new value.
    effect(() => {
      userSyncDone();
      const companyId = this.finder.companyId();
      if (companyId) void this.finder.initUsers(companyId);
    });
    // The call is untracked because askForUsers reads the list of users when the cache is running,
    // and later writes it. Tracked, each answer would start the effect again.
    effect(() => {
      const [companyId, term] = [this.finder.companyId(), this.term()];
      if (companyId) untracked(() => void this.finder.askForUsers(companyId, term));
    });
    // Waits until the router has no navigation under way, whether it succeeded or not.
    effect(() => {
      if (this.isLeaving() && !this.router.currentNavigation()) untracked(() => this.leave());
    });
  }

  /** For an Enter pressed before anything was found: it opens nothing that merely contains the letters. */
  protected selectUnseen(): void {
    if (this.finder.hasName(this.term())) void this.select();
  }

  protected toggleFilter(filter: Filter): void {
    // The comparison flips the one filter and keeps the others: with chats and users on, toggling
    // users leaves chats. Filtering the constant list keeps its order, whatever the order of
    // clicks.
    const isOn = (one: Filter) => this.filters().includes(one) !== (one === filter);
    // Based on the filters in use, so a toggle after searchEverything stores the widened choice
    // less that one filter.
    this.storedFilters = AVAILABLE_FILTERS.filter(isOn);
    this.filters.set(this.storedFilters);
  }

  /** For this search only: the stored filters stay. */
  protected searchEverything(): void {
    this.filters.set([...AVAILABLE_FILTERS]);
  }

  protected onKey(event: KeyboardEvent): void {
    const target = event.target as Element;
    // Another dialog may have opened above this one.
    if (!target.closest('.quick-access')) return;
    // Shift+Tab is left to the browser. Tab in an input takes a step of 0, which only scrolls the
    // highlighted row into view; elsewhere it goes to the next row.
    const isTab = event.key === 'Tab' && !event.shiftKey;
    if (event.key === 'ArrowUp') this.move(-1);
    else if (event.key === 'ArrowDown') this.move(1);
    else if (isTab) this.move(target.matches('input') ? 0 : 1);
    else if (event.key === 'Enter' && !target.closest('a, button')) {
      // Otherwise the search field waits for the list, and then tells.
      if (!event.defaultPrevented) void this.select();
    } else return;
    // Reached only by the keys handled above. Enter on a link or button has returned before, so
    // that its own click still happens.
    event.preventDefault();
  }

  /** Call it once the way to the row's page has begun. */
  protected leaveFor({ chat }: Row): void {
    if (chat) this.leave();
    else this.isLeaving.set(true);
  }

  private leave(): void {
    returnFocusToMain();
    this.closed.emit();
  }

  private unreadGroup() {
    // The category differs from the filter, so these ids are unreadChats0 and so on, while the
    // group still belongs to chats.
    return { category: 'unreadChats', filter: 'chats', rows: this.finder.unreadChats().map(chatRow) };
  }

  private foundGroups() {
    const { chats, locations, users } = this.finder.search(this.term());
    const rows: Record<Filter, Row[]> = {
      chats: chats.map(chatRow),
      locations: locations.map(({ name, location, icon }) => ({
        name: this.translate.instant(name) as string,
        link: [location],
        icon,
      })),
      users: users.map(userRow),
    };
    // The groups follow the order of the constant list, not the order in which filters were
    // chosen.
    return AVAILABLE_FILTERS.filter((filter) => this.filters().includes(filter)).map((filter) => ({
      category: filter,
      filter,
      rows: rows[filter],
    }));
  }

  private move(step: number): void {
    // Beyond either end there is no row, so the highlight stops there and does not wrap around.
    const row = this.rows()[this.position() + step];
    if (!row) return;
    this.position.update((position) => position + step);
    this.document.getElementById(row.id)?.scrollIntoView({ block: 'nearest', behavior: 'smooth' });
  }

  /**
   * Keeps the row it began with, as the highlight may change during the navigation. Early typing
   * starts before the navigation, so that it covers the whole way to the chat.
   */
  protected async select(): Promise<void> {
    const row = this.highlighted();
    if (!row) return;
    const { chat, link } = row;
    if (chat) this.earlyTyping.start(chat);
    const navigation = this.router.navigate(link);
    this.leaveFor(row);
    await navigation;
    // Unsaved changes may keep the user where they are.
    const hasStayed = this.router.url !== link.join('/');
    // By now another chat may have been chosen; its early typing must go on, so only that of this
    // chat is cancelled.
    if (hasStayed && chat?.is(this.earlyTyping.chat())) this.earlyTyping.cancel();
  }
}
