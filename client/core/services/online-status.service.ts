import { Injectable, inject, isDevMode } from '@angular/core';
import { Observable, Subject, filter, finalize, map } from 'rxjs';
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

/** The online flags of the users on screen. */
@Injectable({ providedIn: 'root' })
export class OnlineStatusService {
  private readonly socket = inject(SocketConnectionService);
  private readonly source = inject(OnlineUsersSource, { optional: true });
  private readonly signatures = inject(AnswerSignatureService);

  readonly onlineStatusChange$ = new Subject<{ userId: number; onlineStatus: boolean }>();
  private readonly onlineStatusMap = new Map<number, boolean>();
  private readonly onlineStatusSubscribersMap = new Map<number, number>();
  /** Whose flag the server has pushed since the newest question: that is newer than the answer may be. */
  private toldMeanwhile = new Set<number>();

  constructor() {
    this.socket.on(
      SocketEvent.OnlineStatusChange,
      (change: { userId?: unknown; online?: unknown } | undefined) => {
        const userId = Number(change?.userId);
        if (this.onlineStatusMap.has(userId) || this.onlineStatusSubscribersMap.has(userId)) {
          this.toldMeanwhile.add(userId);
          this.set(userId, isOnline(change?.online));
        }
      },
    );
    this.socket.connected$.pipe(filter(Boolean)).subscribe(() => this.updateStatus());
  }

  /** The user's flag from now on. Whoever asks follows the user until the subscription ends. */
  onlineStatusUpdates(userId: number): Observable<boolean> {
    this.onlineStatusSubscribersMap.set(userId, (this.onlineStatusSubscribersMap.get(userId) ?? 0) + 1);
    return this.onlineStatusChange$.pipe(
      filter((change) => change.userId === userId),
      map((change) => change.onlineStatus),
      finalize(() => this.onUnsubscribe(userId)),
    );
  }

  set(userId: number, onlineStatus: boolean): void {
    this.onlineStatusMap.set(userId, onlineStatus);
    this.onlineStatusChange$.next({ userId, onlineStatus });
  }

  /** Asks again who of the followed users is online, after changes that no event told. */
  updateStatus(): void {
    const userIds = [...this.onlineStatusSubscribersMap.keys()].slice(0, maxUsersAskedFor);
    if (userIds.length === 0) return;
    const told = (this.toldMeanwhile = new Set());
    this.source?.listOnlineUsers(userIds).subscribe((online) => {
      if (online instanceof ApiError || told !== this.toldMeanwhile) return;
      const ids = new Set(online);
      for (const userId of userIds) if (!told.has(userId)) this.set(userId, ids.has(userId));
    });
  }

  /** Reads the flags that come along with users in a server answer. Nobody has checked yet whose word it is. */
  async interceptUserRequests(body: string): Promise<void> {
    try {
      const { payload, signature } = JSON.parse(body);
      await this.signatures.validateSignature(signature, body);
      for (const { id, online } of usersIn(payload)) {
        if (id && online !== undefined && online !== null) this.set(Number(id), isOnline(online));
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
    if (followers > 0) {
      this.onlineStatusSubscribersMap.set(userId, followers);
      return;
    }
    this.onlineStatusSubscribersMap.delete(userId);
    this.onlineStatusMap.delete(userId);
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
