import { computed, inject, Injectable, signal } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import { mayOpen } from '@company-settings/entries/pages';
import type { Chat } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompanyChannels, selectConversations } from '@core/store/chats';
import { selectActiveCompany } from '@core/store/companies';
import { toUser, type UserRecord } from '@messaging/cache/cache-records';
import { CacheService } from '@messaging/cache/cache.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { fuzzySearch, prepare, type Target } from '@base/text/fuzzy-search';
import { adminViews, userViews, type View } from './views';

const MAX_CHAT_RESULTS = 4;
const MAX_UNREAD_CHATS = 5;

export interface SearchResults {
  chats: Chat[];
  locations: View[];
  users: User[];
}

/** Finds chats, views and users among what is on this device; it never asks the server. */
@Injectable({ providedIn: 'root' })
export class QuickAccessSearchService {
  private readonly store = inject(Store);
  private readonly cache = inject(CacheService);
  private readonly translate = inject(TranslateService);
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
    const users = await this.cache.getAllOrganizationUsers(companyId);
    // Some write the last name first.
    const targets = users.map((user) => prepare(user, `${user.name} ${user.name.split(' ')[0]}`));
    if (companyId === this.companyId()) this.users.set({ companyId, targets });
  }

  /** Reads signals, so a computed search follows its lists. */
  search(term: string): SearchResults {
    const { companyId, targets } = this.users();
    return {
      // As the channels are listed.
      chats: fuzzySearch(term.replace(/^\s*#/, ''), this.chats(), 10)
        .sort(byRelevance)
        .slice(0, MAX_CHAT_RESULTS),
      locations: fuzzySearch(term, this.views(), 5),
      users: companyId === this.companyId() ? fuzzySearch(term, targets, 5).map(toUser) : [],
    };
  }
}

/** Favourites, then the most recently active, then by name from Z to A. */
const byRelevance = (a: Chat, b: Chat): number =>
  Number(b.isFavorite) - Number(a.isFavorite) ||
  b.lastAction.getTime() - a.lastAction.getTime() ||
  b.name.localeCompare(a.name);
