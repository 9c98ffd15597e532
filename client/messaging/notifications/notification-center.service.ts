import { inject, Injectable } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { ApiNotificationsService } from '@api/account/api-notifications.service';
import { User } from '@core/models/people/user';
import type { ServerNotification } from '@core/models/server/server-notification';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { asyncScheduler, BehaviorSubject, firstValueFrom, merge, type Observable, throttleTime } from 'rxjs';
import { ChannelSocketService } from '../events/channel-socket.service';
import { ObjectChangeSocketService } from '../events/object-change-socket.service';
import { SocketService } from '../events/socket.service';

const PAGE_SIZE = 20;
const COUNT_WINDOW_MS = 10_000;

/** The user's notifications as far as they are loaded, and how many of them wait for an answer. */
@Injectable({ providedIn: 'root' })
export class NotificationCenterService {
  private readonly api = inject(ApiNotificationsService);
  private readonly socket = inject(SocketService);
  private readonly changes = inject(ObjectChangeSocketService);
  private readonly channels = inject(ChannelSocketService);

  readonly notifications$ = new BehaviorSubject<readonly ServerNotification[]>([]);
  /** Null for none. */
  readonly openNotificationsCount$ = new BehaviorSubject<number | null>(null);
  readonly isLoading$ = new BehaviorSubject(false);
  /** The last page failed while nothing was listed. */
  readonly displayError$ = new BehaviorSubject(false);
  /** Something happened that may have created or settled a notification. */
  readonly newNotification$: Observable<unknown> = merge(
    this.socket.newInvite$,
    this.socket.keyRequest$,
    this.socket.newDeviceLogin$,
    this.changes.eventInviteCreated$,
    this.changes.eventCreated$,
    this.changes.eventEdited$,
    this.changes.eventDeleted$,
    this.changes.eventInviteDeleted$,
    this.changes.responseToEventInvite$,
    this.changes.pollCreated$,
    this.changes.chat$,
    this.changes.answerStored$,
    this.changes.pollEdited$,
    this.changes.companyMembershipChanged$,
    this.channels.membershipRequestChanged$,
    this.channels.membershipChanged$,
    this.channels.channelDeleted$,
    // Another manager may have let in whoever asked.
    this.channels.membersChanged$,
    inject(SocketConnectionService).reconnect$,
  );

  private offset = 0;
  private reachedEnd = false;
  /** The running request may be older than what asked for the first page meanwhile. */
  private isReloadDue = false;
  private loading = Promise.resolve();
  private lastCountRequest = 0;
  private lastDeletion: Promise<unknown> = Promise.resolve();
  /** A page that was requested before a deletion may arrive after it. */
  private readonly removedIds = new Set<number>();

  constructor() {
    void this.loadCount();
    this.newNotification$
      .pipe(
        throttleTime(COUNT_WINDOW_MS, asyncScheduler, { leading: true, trailing: true }),
        takeUntilDestroyed(),
      )
      .subscribe(() => void this.loadCount());
  }

  get notifications(): readonly ServerNotification[] {
    return this.notifications$.value;
  }

  /** The page at offset 0 replaces the list; any other extends it. Ends when no load is running. */
  loadNext(offset?: number): Promise<void> {
    if (this.isLoading$.value) this.isReloadDue ||= offset === 0;
    else if (!this.reachedEnd || offset === 0) this.loading = this.load(offset ?? this.offset);
    return this.loading;
  }

  /** Deletions wait for each other. False when the server refused; the notification stays then. */
  remove(id: number): Promise<boolean> {
    const deletion = this.lastDeletion.then(async () => {
      if (this.removedIds.has(id)) return true;
      if ((await firstValueFrom(this.api.delete(id))) !== true) return false;
      this.dropFromList(id);
      return true;
    });
    this.lastDeletion = deletion;
    return deletion;
  }

  /** Deletes the listed key request of each of these members. */
  async removeKeyRequestsByUserIDs(userIds: readonly number[]): Promise<boolean> {
    const requests = userIds.flatMap(
      (id) => this.notifications.find(({ content }) => content instanceof User && content.id === id) ?? [],
    );
    return (await Promise.all(requests.map(({ id }) => this.remove(id)))).every(Boolean);
  }

  private async load(offset: number): Promise<void> {
    this.displayError$.next(false);
    this.isLoading$.next(true);
    await this.loadPage(offset);
    while (this.isReloadDue) {
      this.isReloadDue = false;
      await this.loadPage(0);
    }
    this.isLoading$.next(false);
  }

  private async loadPage(offset: number): Promise<void> {
    const page = await firstValueFrom(this.api.get(PAGE_SIZE, offset));
    this.displayError$.next(page instanceof ApiError && !this.notifications.length);
    if (page instanceof ApiError) return;
    void this.loadCount();
    const earlier = offset ? this.notifications : [];
    const isNew = ({ id }: ServerNotification) =>
      !this.removedIds.has(id) && !earlier.some((listed) => listed.id === id);
    this.offset = offset + page.length;
    this.reachedEnd = page.length < PAGE_SIZE;
    this.notifications$.next([...earlier, ...page.filter(isNew)]);
  }

  private dropFromList(id: number): void {
    this.removedIds.add(id);
    const left = this.notifications.filter((notification) => notification.id !== id);
    // The later ones have moved up on the server.
    this.offset = Math.max(this.offset - 1, 0);
    this.notifications$.next(left);
    if (left.length) void this.loadCount();
    else void this.loadNext(0);
  }

  private async loadCount(): Promise<void> {
    const request = ++this.lastCountRequest;
    const count = await firstValueFrom(this.api.count());
    if (request === this.lastCountRequest && !(count instanceof ApiError))
      this.openNotificationsCount$.next(count);
  }
}
