import { Injectable, inject, isDevMode } from '@angular/core';
import { Observable, Subject, filter, finalize, map, startWith } from 'rxjs';
import { ComponentLog, LOG } from '../logging/log';
import { SocketConnectionService, SocketEvent } from '../push/socket-connection.service';
import { AnswerSignatureService } from '../request/answer-signature.service';
import { ApiError } from '../request/api-error';
import { onlineStatusSources } from './online-status-interceptor';
import { OnlineUsersSource } from './online-users-source';

export { OnlineUsersSource } from './online-users-source';

const maxUsersAskedFor = 1000;

interface UserRecord {
  id?: unknown;
  online?: unknown;
}

/** Who is online, as far as the client has heard of them. */
@Injectable({ providedIn: 'root' })
export class OnlineStatusService {
  private readonly socket = inject(SocketConnectionService);
  private readonly source = inject(OnlineUsersSource, { optional: true });
  private readonly signatures = inject(AnswerSignatureService);

  readonly onlineStatusChange$ = new Subject<{ userId: number; onlineStatus: boolean }>();
  /** Also of users whom nobody follows: they may be in a list that is only hidden, or still on its way. */
  private readonly onlineStatusMap = new Map<number, boolean>();
  private readonly onlineStatusSubscribersMap = new Map<number, number>();
  /** The moment that each flag is from. */
  private readonly flagTimes = new Map<number, number>();

  constructor() {
    this.socket.on(
      SocketEvent.OnlineStatusChange,
      (change: { userId?: unknown; online?: unknown } | undefined) => {
        const userId = Number(change?.userId);
        if (userId) this.set(userId, isOnline(change?.online));
      },
    );
    this.socket.connected$.pipe(filter(Boolean)).subscribe(() => this.updateStatus());
  }

  /** The user's flag, if it is known, and its changes. Whoever asks follows the user until the subscription ends. */
  onlineStatusUpdates(userId: number): Observable<boolean> {
    this.onlineStatusSubscribersMap.set(userId, (this.onlineStatusSubscribersMap.get(userId) ?? 0) + 1);
    return this.onlineStatusChange$.pipe(
      filter((change) => change.userId === userId),
      map((change) => change.onlineStatus),
      startWith(this.onlineStatusMap.get(userId)),
      filter((flag) => flag !== undefined),
      finalize(() => this.onUnsubscribe(userId)),
    );
  }

  /** An answer counts from the moment of its question: it undoes nothing that was heard since. */
  set(userId: number, onlineStatus: boolean, askedAt?: number): void {
    if (askedAt !== undefined && askedAt <= (this.flagTimes.get(userId) ?? -1)) return;
    this.flagTimes.set(userId, askedAt ?? performance.now());
    this.onlineStatusMap.set(userId, onlineStatus);
    this.onlineStatusChange$.next({ userId, onlineStatus });
  }

  /** Asks again who is online, after changes that no event told. Those on screen come first. */
  updateStatus(): void {
    const known = new Set([...this.onlineStatusSubscribersMap.keys(), ...this.onlineStatusMap.keys()]);
    const userIds = [...known];
    // The flags of those beyond the limit are outdated, and nothing would correct them.
    for (const userId of userIds.splice(maxUsersAskedFor)) this.onlineStatusMap.delete(userId);
    if (userIds.length === 0) return;
    const askedAt = performance.now();
    this.source?.listOnlineUsers(userIds).subscribe((online) => {
      if (online instanceof ApiError) return;
      const ids = new Set(online);
      for (const userId of userIds) this.set(userId, ids.has(userId), askedAt);
    });
  }

  /** Reads the flags that come along with users in a server answer. Nobody has checked yet whose word it is. */
  async interceptUserRequests(body: string, askedAt?: number): Promise<void> {
    try {
      const { payload, signature } = JSON.parse(body);
      await this.signatures.validateSignature(signature, body);
      for (const { id, online } of usersIn(payload)) {
        if (id && online !== undefined && online !== null) this.set(Number(id), isOnline(online), askedAt);
      }
    } catch (error) {
      if (isDevMode()) {
        console.warn(
          'Got some issues extracting onlineStatus of a Request. Proceeding anyways. Please fix or report it',
          error,
        );
      }
    }
  }

  @LOG('OnlineStatusService')
  getLog(): Promise<ComponentLog> {
    return Promise.resolve({
      onlineStatusMap: Object.fromEntries(this.onlineStatusMap),
      onlineStatusSubscribersMap: Object.fromEntries(this.onlineStatusSubscribersMap),
      onlineStatusSources,
    });
  }

  private onUnsubscribe(userId: number): void {
    const followers = (this.onlineStatusSubscribersMap.get(userId) ?? 1) - 1;
    if (followers > 0) this.onlineStatusSubscribersMap.set(userId, followers);
    else this.onlineStatusSubscribersMap.delete(userId);
  }
}

function usersIn(payload: any): UserRecord[] {
  if (!payload) return [];
  if (payload.users) return payload.users;
  if (payload.user) return [payload.user];
  if (payload.conversations)
    return payload.conversations.flatMap((chat: { members?: UserRecord[] }) => chat.members ?? []);
  return payload.conversation?.members ?? payload.members ?? [];
}

const isOnline = (flag: unknown): boolean => flag === true || flag === 1 || flag === '1' || flag === 'true';
