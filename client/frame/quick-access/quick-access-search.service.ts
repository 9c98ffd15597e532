import { computed, inject, Injectable, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { UsersService } from '@api/users/users.service';
import { sleep } from '@base/sleep';
import { mayOpen } from '@company-settings/entries/pages';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import { selectActiveCompany } from '@core/store/companies';
import { toUser, toUserRecord, type UserRecord } from '@messaging/cache/cache-records';
import { CacheService } from '@messaging/cache/cache.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { firstValueFrom } from 'rxjs';
import { fuzzySearch, prepare, type Target } from '@base/text/fuzzy-search';
import { searchable } from '@base/text/searching';
import { adminViews, userViews, type View } from './views';

const MAX_CHAT_RESULTS = 4;
const MAX_UNREAD_CHATS = 5;
const MAX_ASKED_USERS = 40;
/** Enter's longest wait. */
const PATIENCE_MS = 3000;

export interface SearchResults {
  chats: Chat[];
  locations: View[];
  users: User[];
}

/** Finds chats, views and users among what is on this device, and asks the server for users who are not. */
@Injectable({ providedIn: 'root' })
export class QuickAccessSearchService {
  private readonly store = inject(Store);
  private readonly cache = inject(CacheService);
  private readonly translate = inject(TranslateService);
  private readonly usersApi = inject(UsersService);
  private readonly edition = inject(TolvarinService).appType;
  private readonly language = toSignal(inject(TolvarinService).userLanguage$);
  private readonly company = this.store.selectSignal(selectActiveCompany);
  private readonly channels = this.store.selectSignal(selectActiveCompanyChannels);
  private readonly conversations = this.store.selectSignal(selectConversations);

  readonly companyId = computed(() => this.company()?.id);
  /** The chats with the most unread messages. */
  readonly unreadChats = computed(() =>
    [...this.channels(), ...this.conversations()]
      .filter(({ unreadMessages }) => unreadMessages > 0)
      .sort((a, b) => b.unreadMessages - a.unreadMessages)
      .slice(0, MAX_UNREAD_CHATS),
  );
  private newestRequest = 0;
  /** The server is being asked. */
  readonly isAsking = signal(false);
  private readonly users = signal<{ companyId?: number; targets: Target<UserRecord>[] }>({ targets: [] });
  private readonly chats = computed(() =>
    [...this.channels(), ...this.conversations().filter(({ deleted }) => !deleted)]
      .filter(({ name }) => name)
      .map((chat) => prepare(chat, chat.name)),
  );
  private readonly views = computed(() => {
    this.language();
    const company = this.company();
    const mayAdminister = ({ location }: View) =>
      !!company?.hasAdminPermission && mayOpen(location.split('/')[2], company, this.edition);
    return [...userViews, ...adminViews.filter(mayAdminister)].map((view) =>
      prepare(view, this.translate.instant(view.name) as string),
    );
  });

  async initUsers(companyId: number): Promise<void> {
    this.setUsers(companyId, await this.cache.getAllOrganizationUsers(companyId));
  }

  /** Only who stays signed in has a cache, and newcomers may be missing there. */
  async askForUsers(companyId: number, term: string): Promise<void> {
    // The server matches one order of names only: ask for one word.
    const [search = ''] = term.split(/\s+/).sort((a, b) => b.length - a.length);
    const cached = this.cache.running ? this.users().targets : [];
    if (!search || cached.some(holds(term))) return;
    const request = ++this.newestRequest;
    const options = { search, limit: MAX_ASKED_USERS, withKey: false };
    const answer = firstValueFrom(this.usersApi.listing(companyId, options));
    this.isAsking.set(true);
    await Promise.race([answer, sleep(PATIENCE_MS)]);
    if (request !== this.newestRequest) return;
    this.isAsking.set(false);
    const users = await answer;
    if (request !== this.newestRequest || users instanceof ApiError) return;
    const found = users.map((user) => toUserRecord(user, companyId));
    this.setUsers(companyId, [...cached.map(({ item }) => item), ...found]);
  }

  /**
   * Reads signals, so a computed search follows its lists. If a name matches the typed text, entries that merely
   * contain its letters are left out: Enter opens the first one, which must not be somebody else.
   */
  search(term: string): SearchResults {
    // As the channels are listed.
    const name = term.replace(/^\s*#/, '');
    const isMeant = (chat: Chat) => searchable(chat.name) === searchable(name).trim();
    const users = this.presentUsers();
    const hasName = this.hasName(term);
    const among = <T>(found: Target<T>[]) => (hasName ? found.filter(holds(name)) : found);
    return {
      chats: fuzzySearch(name, among(this.chats()), 10)
        .sort((a, b) => Number(isMeant(b)) - Number(isMeant(a)) || byRelevance(a, b))
        .slice(0, MAX_CHAT_RESULTS),
      locations: fuzzySearch(term, among(this.views()), 5),
      users: fuzzySearch(term, among(users), 5).map(toUser),
    };
  }

  /** Whether any name matches the text. */
  hasName(term: string): boolean {
    const isNamed = holds(term.replace(/^\s*#/, ''));
    return [this.chats(), this.views(), this.presentUsers()].some((found) => found.some(isNamed));
  }

  private presentUsers(): Target<UserRecord>[] {
    const { companyId, targets } = this.users();
    return companyId === this.companyId() ? targets : [];
  }

  private setUsers(companyId: number, users: readonly UserRecord[]): void {
    // Some write the last name first.
    const targets = users.map((user) => prepare(user, `${user.name} ${user.name.split(' ')[0]}`));
    if (companyId === this.companyId()) this.users.set({ companyId, targets });
  }
}

const holds = (term: string) => {
  const needle = searchable(term).trim();
  return ({ text }: Target<unknown>): boolean => text.includes(needle);
};

/** Favourites, then the most recently active, then by name from Z to A. */
const byRelevance = (a: Chat, b: Chat): number =>
  Number(b.isFavorite) - Number(a.isFavorite) ||
  b.lastAction.getTime() - a.lastAction.getTime() ||
  b.name.localeCompare(a.name);
