import { Injectable, inject } from '@angular/core';
import { toSignal } from '@angular/core/rxjs-interop';
import type { ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';
import {
  BehaviorSubject,
  type Observable,
  combineLatest,
  defer,
  distinctUntilChanged,
  map,
  of,
  startWith,
  switchMap,
} from 'rxjs';
import { SocketService, type TypingEvent } from '../events/socket.service';
import { UserStoreService } from '../data-load/user-store.service';

/** A little longer than the pause between two typing events of the same user. */
const TYPING_LASTS_MS = 6000;

/** One user who is typing in one chat. */
export class TypingMember implements TypingEvent {
  private timer?: ReturnType<typeof setTimeout>;

  constructor(
    readonly chatType: ChatTypeEnum,
    readonly chatId: number,
    readonly memberId: number,
    readonly member$: Observable<User>,
  ) {}

  startTimeout(callback: (member: TypingMember) => void): this {
    clearTimeout(this.timer);
    this.timer = setTimeout(() => callback(this), TYPING_LASTS_MS);
    return this;
  }
}

/** Who is typing in which chat. */
@Injectable({ providedIn: 'root' })
export class TypingMembersService {
  private readonly users = inject(UserStoreService);

  private readonly typingMembersSource = new BehaviorSubject<TypingMember[]>([]);
  readonly typingMembers$ = this.typingMembersSource.asObservable();
  private readonly typingMembers = toSignal(this.typingMembers$, { requireSync: true });

  constructor() {
    const { typing$, notifications$ } = inject(SocketService);
    typing$.subscribe((event) => this.onTyping(event));
    notifications$.subscribe(({ chat, sender }) => {
      if (chat) this.remove({ chatType: chat.type, chatId: chat.id, memberId: sender.id });
    });
  }

  /** Reads a signal. */
  isTypedIn(chat: ChatReference): boolean {
    return this.typingMembers().some(({ chatType, chatId }) => chatType === chat.type && chatId === chat.id);
  }

  /** The users typing in a chat. One whose name is not known yet joins the list when it is. */
  select(chatId: number, chatType: ChatTypeEnum): Observable<User[]> {
    return this.typingMembersSource.pipe(
      map((members) => members.filter((member) => member.chatId === chatId && member.chatType === chatType)),
      distinctUntilChanged(isSameList),
      switchMap((members) =>
        members.length ? combineLatest(members.map(({ member$ }) => member$.pipe(startWith(null)))) : of([]),
      ),
      map((users) => users.filter((user) => user !== null)),
      distinctUntilChanged(isSameList),
    );
  }

  private onTyping(event: TypingEvent): void {
    const known = this.typingMembersSource.value.find((member) => matches(member, event));
    const { chatType, chatId, memberId } = event;
    // Their name is asked for once somebody shows it.
    const member$ = defer(() => this.users.select(memberId));
    const member = known ?? new TypingMember(chatType, chatId, memberId, member$);
    member.startTimeout(() => this.remove(member));
    if (!known) this.typingMembersSource.next([...this.typingMembersSource.value, member]);
  }

  private remove(event: TypingEvent): void {
    const isOther = (member: TypingMember) => !matches(member, event);
    this.typingMembersSource.next(this.typingMembersSource.value.filter(isOther));
  }
}

const matches = (a: TypingEvent, b: TypingEvent): boolean =>
  a.chatId === b.chatId && a.chatType === b.chatType && a.memberId === b.memberId;

const isSameList = <T>(a: readonly T[], b: readonly T[]): boolean =>
  a.length === b.length && a.every((item, at) => item === b[at]);
