import { DestroyRef, Injectable, inject } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ChannelsService } from '@api/channels/channels.service';
import type { Page } from '@api/page';
import { inSteps } from '@api/steps';
import { DialogMessageKind, GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { ChannelMembersFilter, Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import type { UserGroup } from '@core/models/people/user-group';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { RefusedSignatureService } from '@crypto/refused-signature.service';
import { ChatService } from '@messaging/chats/chat.service';
import { ChannelSocketService } from '@messaging/events/channel-socket.service';
import {
  BehaviorSubject,
  type Observable,
  type Subscription,
  filter,
  firstValueFrom,
  map,
  merge,
  of,
  tap,
} from 'rxjs';
import { ChannelInvitationsService } from './channel-invitations.service';
import { GroupExpansionService } from './group-expansion.service';

const { Members, MembershipRequested } = ChannelMembersFilter;
/** Of an invitation: whoever was chosen is a member already, or left out. */
export const NOBODY_NEW = 'nobody_new';

const isIn = (people: readonly User[]): ((one: User) => boolean) => {
  const ids = new Set(people.map(({ id }) => id));
  return ({ id }) => ids.has(id);
};

/**
 * The member list of one chat, and what can be done to its people. Each screen provides its own instance.
 * An action that yields false has told the user why, except for `createInvitations`.
 */
@Injectable()
export class ChatMembersService {
  private readonly channels = inject(ChannelsService);
  private readonly chats = inject(ChatService);
  private readonly invitations = inject(ChannelInvitationsService);
  private readonly groupExpansion = inject(GroupExpansionService);
  private readonly session = inject(TolvarinService);
  private readonly dialogs = inject(GlobalDialogMessageService);
  private readonly refusedSignature = inject(RefusedSignatureService);

  readonly members$ = new BehaviorSubject<User[]>([]);
  readonly chat$ = new BehaviorSubject<Chat | null>(null);
  readonly isLoading$ = new BehaviorSubject(false);
  /** The last page could not be loaded; `loadNext` asks for it again. */
  readonly hasFailed$ = new BehaviorSubject(false);
  readonly limit = 40;
  actualView = Members;
  searchTerm = '';
  endReached = false;
  /** Why the last invitation failed; null when it was sent or the user cancelled it. */
  invitationError: ApiError | null = null;

  /** Of the next page. */
  private offset = 0;
  private sorting = this.session.userSettings.getPreferedSorting();
  /** The pages of the current chat by view and offset; never those of a search. */
  private readonly membersCache = new Map<ChannelMembersFilter, Map<number, Page<User>>>();
  private request?: Subscription;

  constructor() {
    this.session.userSettings$.pipe(takeUntilDestroyed()).subscribe((settings) => {
      const sorting = settings.getPreferedSorting();
      if (sorting.join() === this.sorting.join()) return;
      this.sorting = sorting;
      this.reset();
    });
    const events = inject(ChannelSocketService);
    const changedChannels$ = merge(
      events.membershipRequestChanged$,
      events.membershipChanged$,
      events.membersChanged$,
      events.membersStatusChanged$,
      // Who may write depends on the channel, and is told only by the list.
      events.channelModified$,
    ).pipe(map(({ channelId }) => channelId));
    merge(
      merge(changedChannels$, this.invitations.sent$).pipe(filter((id) => this.isShown(id))),
      inject(SocketConnectionService).reconnect$,
    )
      .pipe(takeUntilDestroyed())
      .subscribe(() => this.reset());
    inject(DestroyRef).onDestroy(() => this.request?.unsubscribe());
  }

  get chat(): Chat | null {
    return this.chat$.value;
  }

  init(chat: Chat, view = Members): void {
    this.request?.unsubscribe();
    this.setChat(chat);
    this.actualView = view;
    this.searchTerm = '';
    this.hasFailed$.next(false);
    const isChannel = chat.type === ChatTypeEnum.Channel;
    this.isLoading$.next(isChannel);
    this.members$.next(isChannel ? [] : chat.members);
    this.restart();
  }

  /** Loads the list again with its search term. The rows stay until the answer replaces them. */
  reset(): void {
    this.membersCache.clear();
    // Without a request so far, nobody shows a list: this instance only invites.
    if (!this.request || this.chat?.type !== ChatTypeEnum.Channel) return;
    this.isLoading$.next(true);
    this.restart();
  }

  setChat(chat: Chat): void {
    if (!chat.is(this.chat)) this.membersCache.clear();
    this.chat$.next(chat);
  }

  loadNext(): void {
    if (this.endReached || this.chat?.type !== ChatTypeEnum.Channel || this.request?.closed === false) return;
    this.isLoading$.next(true);
    this.load(this.chat);
  }

  setSearch(term: string): void {
    this.searchTerm = term;
    this.restart();
  }

  removeMember(userId: number): Observable<boolean> {
    const { actualView: view } = this;
    return this.act(async (chat) => {
      const updated = await firstValueFrom(this.channels.removeUser(chat.id, userId));
      if (updated instanceof ApiError) return updated;
      this.updateChannel(updated);
      this.drop(chat, view, userId);
      return true;
    });
  }

  promoteMember(userId: number): Observable<boolean> {
    return this.act((chat) => succeeded(this.channels.addManagerStatus(chat.id, userId)));
  }

  demoteMember(userId: number): Observable<boolean> {
    return this.act((chat) => succeeded(this.channels.removeManagerStatus(chat.id, userId)));
  }

  confirmMembershipRequest(user: User): Observable<boolean> {
    return this.act(async (chat) => {
      if (!(await this.invitations.mayHandOnKey(chat))) return false;
      const result = await firstValueFrom(
        this.channels.confirmMembershipRequest(chat.id, chat.uniqueIdentifier, chat.key, user),
      );
      if (result !== true) return this.answeredElsewhere(chat, user, result);
      this.invitations.shareHistory(chat, [user]);
      this.membersCache.delete(Members);
      this.closeRequest(chat, user);
      return true;
    });
  }

  declineMembershipRequest(user: User): Observable<boolean> {
    return this.act(async (chat) => {
      const result = await firstValueFrom(this.channels.declineMembershipRequest(chat.id, user.id));
      if (result !== true) return this.answeredElsewhere(chat, user, result);
      this.closeRequest(chat, user);
      return true;
    });
  }

  /** Invites all of the users and groups but for those left out, or nobody. After false, see `invitationError`. */
  createInvitations(
    users: readonly User[],
    groups: readonly UserGroup[],
    text: string,
    leftOut: readonly User[] = [],
  ): Observable<boolean> {
    const chat = this.latestChat();
    if (!chat || !(users.length || groups.length)) return of(false);
    const expand = async () => {
      const [people, members] = await Promise.all([
        this.groupExpansion.expand(users, groups),
        groups.length ? this.channels.getAllChannelMembers(chat.id) : [],
      ]);
      if (people instanceof ApiError) return people;
      const isLeftOut = isIn(leftOut);
      const wanted = people.filter((one) => !isLeftOut(one));
      // The server passes over members, and says nothing.
      return members instanceof ApiError || !wanted.every(isIn(members)) ? wanted : [];
    };
    return inSteps(async () => this.invite(chat, await expand(), text)).pipe(
      map((result) => {
        this.invitationError = result instanceof ApiError ? result : null;
        return result === true;
      }),
    );
  }

  private async invite(chat: Chat, people: User[] | ApiError, text: string) {
    if (people instanceof ApiError) return people;
    if (!people.length) return Object.assign(new ApiError(), { shortMessage: NOBODY_NEW });
    const result = await this.invitations.send(chat, people, text);
    if (result !== true) return result;
    this.chats.changeChat(chat, ({ pendingCount }) => ({ pendingCount: pendingCount + people.length }));
    // That count is provisional: a group may hold people who are members or invited already.
    this.channels.infos(chat.id).subscribe((updated) => {
      if (updated instanceof Chat) this.updateChannel(updated);
    });
    return true;
  }

  private restart(): void {
    if (this.chat?.type !== ChatTypeEnum.Channel) return;
    this.offset = 0;
    this.endReached = false;
    this.load(this.chat);
  }

  private load(chat: Chat): void {
    const isFirst = this.offset === 0;
    this.request?.unsubscribe();
    this.hasFailed$.next(false);
    this.request = this.loadChannelMembers(chat.id).subscribe((page) => {
      const shown = isFirst ? [] : this.members$.value;
      if (page instanceof ApiError) {
        console.error(
          `[ERROR] ChatMembersService.loadChannelMembers failed to load members for channel "${chat.id}", see error`,
          page,
        );
        this.hasFailed$.next(true);
        this.members$.next(shown);
      } else {
        this.offset += this.limit;
        this.endReached = page.received < this.limit;
        const known = new Set(shown.map(({ id }) => id));
        this.members$.next([...shown, ...page.items.filter(({ id }) => !known.has(id))]);
      }
      this.isLoading$.next(false);
    });
  }

  private loadChannelMembers(channelId: number): Observable<Page<User> | ApiError> {
    const { actualView: view, offset, limit, sorting, searchTerm } = this;
    const listing = { limit, offset, sorting, filter: view };
    if (searchTerm) return this.channels.members(channelId, { ...listing, search: searchTerm });
    const pages = this.membersCache.get(view) ?? new Map<number, Page<User>>();
    this.membersCache.set(view, pages);
    const cached = pages.get(offset);
    if (cached) return of(cached);
    return this.channels.members(channelId, listing).pipe(
      tap((page) => {
        if (!(page instanceof ApiError)) pages.set(offset, page);
      }),
    );
  }

  /** Runs an action on the chat that is current now, whichever is shown by the time the answer comes. */
  private act(action: (chat: Chat) => Promise<boolean | ApiError>): Observable<boolean> {
    const chat = this.latestChat();
    if (!chat) return of(false);
    return inSteps(() => action(chat)).pipe(
      map((result) => {
        if (result instanceof ApiError) this.showRefusal(result);
        return result === true;
      }),
    );
  }

  /** False if the request is gone: somebody else was faster. Any other refusal stays one. */
  private answeredElsewhere(chat: Chat, user: User, refusal: false | ApiError): false | ApiError {
    if (refusal === false || refusal.shortMessage !== 'invalid_value') return refusal;
    this.closeRequest(chat, user);
    const text = 'dashboard.chats.channelMembers.requestAnswered';
    this.dialogs.showToastWithHtml(DialogMessageKind.info, text, { name: user.name }).subscribe();
    return false;
  }

  private closeRequest(chat: Chat, user: User): void {
    // The push event may have brought the new count before the answer came.
    this.chats.changeChat(chat, ({ requestCount }) => ({
      requestCount: Math.max(0, Math.min(requestCount, chat.requestCount - 1)),
    }));
    this.drop(chat, MembershipRequested, user.id);
  }

  private drop(chat: Chat, view: ChannelMembersFilter, userId: number): void {
    if (!this.isShown(chat.id)) return;
    this.membersCache.delete(view);
    const shown = this.members$.value;
    if (view !== this.actualView || !shown.some(({ id }) => id === userId)) return;
    this.offset = Math.max(0, this.offset - 1);
    this.members$.next(shown.filter(({ id }) => id !== userId));
  }

  private updateChannel(channel: Chat): void {
    const { requestCount, pendingCount, userCount } = channel;
    this.chats.changeChat(channel, () => ({ requestCount, pendingCount, userCount }));
  }

  /** The store's record has the newest key and counters. */
  private latestChat(): Chat | null {
    return this.chat && (this.chats.findChat(this.chat.id, this.chat.type) ?? this.chat);
  }

  private isShown(channelId: number): boolean {
    return !!this.chat?.is({ type: ChatTypeEnum.Channel, id: channelId });
  }

  private showRefusal(refusal: ApiError): void {
    if (!this.refusedSignature.explain(refusal)) this.dialogs.showToastFailure(refusal);
  }
}

async function succeeded(call: Observable<Chat | ApiError>): Promise<true | ApiError> {
  const result = await firstValueFrom(call);
  return result instanceof ApiError ? result : true;
}
