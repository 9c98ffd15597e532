import { Injectable, inject } from '@angular/core';
import { BroadcastList } from '@api/broadcasts/broadcast-list';
import { BroadcastsService } from '@api/broadcasts/broadcasts.service';
import { ApiError } from '@core/request/api-error';
import { SetActiveSidebarChatTypeAction } from '@core/store/active-sidebar';
import { liesOverChat } from '@messaging/chats/chat-messages-sidebar.service';
import { Store } from '@ngrx/store';
import { BehaviorSubject, Subject, type Subscription, firstValueFrom } from 'rxjs';

export enum BroadcastInfoTypeEnum {
  Hidden = 'hidden',
  Info = 'info',
  Members = 'members',
}

/** What the broadcast screens share. It outlives the page, so the user comes back to the list they had open. */
@Injectable({ providedIn: 'root' })
export class BroadcastService {
  private readonly api = inject(BroadcastsService);
  private readonly store = inject(Store);

  readonly broadcasts$ = new BehaviorSubject<readonly BroadcastList[]>([]);
  /** The list on the screen. There is none, or one without id, until there are lists, and after it was deleted. */
  readonly actualBroadcast$ = new BehaviorSubject<BroadcastList | undefined>(new BroadcastList());
  /** The user turned to a list to write to it. */
  readonly chosen$ = new Subject<void>();
  /** One without id asks for a new list. */
  readonly broadcastToEdit$ = new BehaviorSubject(new BroadcastList());
  readonly isLoading$ = new BehaviorSubject(false);
  readonly hasFailed$ = new BehaviorSubject(false);
  readonly showCreateModal$ = new BehaviorSubject(false);
  readonly showDeleteModal$ = new BehaviorSubject(false);
  readonly sidebarMode$ = new BehaviorSubject(BroadcastInfoTypeEnum.Hidden);
  readonly searchTerm$ = new BehaviorSubject('');
  private load?: Subscription;

  constructor() {
    this.loadBroadcastLists();
  }

  loadBroadcastLists(): void {
    this.load?.unsubscribe();
    this.isLoading$.next(true);
    this.hasFailed$.next(false);
    this.load = this.api.list().subscribe((lists) => {
      if (lists instanceof ApiError) this.hasFailed$.next(true);
      else {
        this.setSidebarMode(BroadcastInfoTypeEnum.Hidden);
        this.publish(lists);
      }
      this.isLoading$.next(false);
    });
  }

  async delete(id: number): Promise<true | ApiError> {
    const result = await firstValueFrom(this.api.delete(id));
    if (result === true) this.publish(this.broadcasts$.value.filter((list) => list.id !== id));
    return result;
  }

  async removeMember(id: number, userId: number): Promise<true | ApiError> {
    const result = await firstValueFrom(this.api.remove(id, [userId]));
    const lessOne = (list: BroadcastList) =>
      Object.assign(new BroadcastList(), list, { membersCount: list.membersCount - 1 });
    if (result === true)
      this.publish(this.broadcasts$.value.map((list) => (list.id === id ? lessOne(list) : list)));
    return result;
  }

  /** Opens the dialog, without a list for a new one. */
  edit(list = new BroadcastList()): void {
    this.setBroadcastToEdit(list);
    this.setShowCreateModal(true);
  }

  choose(list: BroadcastList): void {
    this.setActualBroadcast(list);
    this.chosen$.next();
  }

  setActualBroadcast(list: BroadcastList | undefined): void {
    const isOther = list?.id !== this.actualBroadcast$.value?.id;
    this.actualBroadcast$.next(list);
    if (!list?.id) this.setSidebarMode(BroadcastInfoTypeEnum.Hidden);
    else if (isOther) this.uncoverConversation();
  }

  /** Closes a panel that lies over the conversation. */
  uncoverConversation(): void {
    if (liesOverChat()) this.setSidebarMode(BroadcastInfoTypeEnum.Hidden);
  }

  setSidebarMode(mode: BroadcastInfoTypeEnum): void {
    // In this order: the page hides its own panel whenever the frame's one opens or closes.
    if (mode !== BroadcastInfoTypeEnum.Hidden) this.store.dispatch(new SetActiveSidebarChatTypeAction(null));
    this.sidebarMode$.next(mode);
  }

  setBroadcastToEdit(list: BroadcastList): void {
    this.broadcastToEdit$.next(list);
  }

  setShowCreateModal(show: boolean): void {
    this.showCreateModal$.next(show);
  }

  setShowDeleteModal(show: boolean): void {
    this.showDeleteModal$.next(show);
  }

  setSearchTerm(term: string): void {
    this.searchTerm$.next(term);
  }

  private publish(lists: readonly BroadcastList[]): void {
    const id = this.actualBroadcast$.value?.id;
    this.broadcasts$.next(lists);
    // No other list takes the place of one that is gone: what is being written would reach other people.
    this.setActualBroadcast(id ? lists.find((list) => list.id === id) : lists.at(0));
  }
}
