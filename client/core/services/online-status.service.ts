import { HttpInterceptorFn, HttpResponse } from '@angular/common/http';
import { Injectable, Injector, inject, isDevMode } from '@angular/core';
import { Observable, Subject, filter, finalize, map, tap } from 'rxjs';
import { ComponentLog, LOG } from '../logging/log';
import { SocketConnectionService, SocketEvent } from '../push/socket-connection.service';
import { ApiError } from '../request/api-error';

/** Asks the server which of these users are online. Provided by the room that knows the server's paths. */
export abstract class OnlineUsersSource {
  abstract listOnlineUsers(userIds: number[]): Observable<number[] | ApiError>;
}

const maxUsersAskedFor = 1000;
const onlineStatusSources: readonly string[] = [
  '/users/listing',
  '/message/conversations',
  '/message/conversation',
  '/users/info',
  '/channels/members',
];

interface UserRecord {
  id?: unknown;
  online?: unknown;
}

/** The online flags of the users on screen. */
@Injectable({ providedIn: 'root' })
export class OnlineStatusService {
  private readonly socket = inject(SocketConnectionService);
  private readonly source = inject(OnlineUsersSource, { optional: true });

  readonly onlineStatusChange$ = new Subject<{ userId: number; onlineStatus: boolean }>();
  private readonly onlineStatusMap = new Map<number, boolean>();
  private readonly onlineStatusSubscribersMap = new Map<number, number>();

  constructor() {
    this.socket.on(
      SocketEvent.OnlineStatusChange,
      (change: { userId?: unknown; online?: unknown } | undefined) => {
        const userId = Number(change?.userId);
        if (this.onlineStatusMap.has(userId) || this.onlineStatusSubscribersMap.has(userId)) {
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

  /** Reads the flags that come along with users in a server answer. */
  interceptUserRequests(body: string | null): void {
    try {
      for (const { id, online } of usersIn(JSON.parse(body ?? 'null')?.payload)) {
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

  private updateStatus(): void {
    const userIds = [...this.onlineStatusSubscribersMap.keys()].slice(0, maxUsersAskedFor);
    if (userIds.length === 0) return;
    this.source?.listOnlineUsers(userIds).subscribe((online) => {
      if (online instanceof ApiError) return;
      const ids = new Set(online);
      for (const userId of userIds) this.set(userId, ids.has(userId));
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

/** Shows the answers that carry users to `OnlineStatusService`; changes nothing on their way. */
export const onlineStatusInterceptor: HttpInterceptorFn = (request, next) => {
  const injector = inject(Injector);
  return next(request).pipe(
    tap((event) => {
      if (
        !(event instanceof HttpResponse) ||
        !onlineStatusSources.includes(new URL(event.url ?? request.url, location.href).pathname)
      )
        return;
      injector.get(OnlineStatusService).interceptUserRequests(event.body as string | null);
    }),
  );
};

function usersIn(payload: any): UserRecord[] {
  if (!payload) return [];
  if (payload.users) return payload.users;
  if (payload.user) return [payload.user];
  if (payload.conversations)
    return payload.conversations.flatMap((chat: { members?: UserRecord[] }) => chat.members ?? []);
  return payload.conversation?.members ?? payload.members ?? [];
}

const isOnline = (flag: unknown): boolean => flag === true || flag === 1 || flag === '1' || flag === 'true';
