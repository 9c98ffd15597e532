/*
 * Keeps one list of decrypted locations for both tabs and derives the visible entries and the
 * selection from it. listUsersLocations replaces the list as a whole, also after a reconnect,
 * while socket notices change single entries in between. Tab, search term and picked id are
 * writable signals, so setting them filters again without a request. The constructor subscribes
 * but loads nothing; the owner has to start the first load.
 */
import { DestroyRef, computed, inject, signal } from '@angular/core';
import { takeUntilDestroyed } from '@angular/core/rxjs-interop';
import { contains } from '@base/text/searching';
import { MessageService } from '@api/messages/message.service';
import type { Chat } from '@core/models/chats/chat';
import { GeoLocation } from '@core/models/chats/message';
import { SocketConnectionService } from '@core/push/socket-connection.service';
import { ApiError } from '@core/request/api-error';
import { ObjectChangeSocketService } from '@messaging/events/object-change-socket.service';
import { type LocationNotice, ObjectChangeEvent } from '@messaging/events/object-changes';
import { concatMap, firstValueFrom } from 'rxjs';
import { LocationDecryptionService } from '../history/location-decryption.service';

export enum LocationListType {
  Location = 'location',
  LiveLocation = 'livelocation',
}

/** The locations shared in one chat, decrypted and kept current. Made in an injection context. */
export class LocationList {
  private readonly messages = inject(MessageService);
  private readonly decryption = inject(LocationDecryptionService);
  private readonly lifetime = inject(DestroyRef);

  readonly selectedLocationType = signal(LocationListType.Location);
  readonly searchTerm = signal('');
  readonly isLoading = signal(true);
  readonly hasFailed = signal(false);
  /** Of both tabs. */
  private readonly all = signal<readonly GeoLocation[]>([]);
  readonly locations = computed(() => {
    const wantsLive = this.selectedLocationType() === LocationListType.LiveLocation;
    return this.all().filter(
      ({ isLive, user }) => isLive === wantsLive && contains(user.name, this.searchTerm()),
    );
  });
  /** The message of the entry that the user picked. */
  readonly pickedId = signal<number | null>(null);
  /**
   * When the picked entry is removed or filtered out, the first visible one takes its place.
   * pickedId is kept, so the entry is selected again if it comes back. Undefined when nothing is
   * visible.
   */
  readonly selectedLocation = computed(
    () => this.locations().find(({ messageId }) => messageId === this.pickedId()) ?? this.locations().at(0),
  );
  private newestRequest = 0;

  constructor(private readonly chat: () => Chat) {
    const changes = inject(ObjectChangeSocketService);
    // concatMap finishes one notice before it starts the next, so a position that is slow to
    // decrypt cannot overwrite a later one.
    changes.liveLocationChange$
      .pipe(
        concatMap((notice) => this.apply(notice)),
        takeUntilDestroyed(),
      )
      .subscribe();
    inject(SocketConnectionService)
      .reconnect$.pipe(takeUntilDestroyed())
      .subscribe(() => void this.listUsersLocations());
    changes.messageDeleted$.pipe(takeUntilDestroyed()).subscribe(({ id }) => this.remove(id));
  }

  /**
   * The other tab's entries are already in the list and show at once; the request then refreshes
   * them.
   */
  getLocationsByType(type: LocationListType): void {
    this.selectedLocationType.set(type);
    void this.listUsersLocations();
  }

  /** What is listed stays until the answer is there. */
  async listUsersLocations(): Promise<void> {
    const request = ++this.newestRequest;
    const chat = this.chat();
    this.isLoading.set(true);
    this.hasFailed.set(false);
    const answer = await firstValueFrom(this.messages.listUsersLocations(chat.id, chat.type));
    const hasFailed = answer instanceof ApiError;
    if (hasFailed)
      console.error(
        '[ERROR] LiveLocationComponent.listUsersLocations request /message/users_locations failed',
      );
    const locations = hasFailed
      ? []
      : await Promise.all(answer.map((one) => this.decryption.decrypt(one, chat)));
    // If load 1 is still waiting when a reconnect starts load 2, the counter stands at 2 and
    // answer 1 is dropped here. Its flags are dropped too, so isLoading stays true until load 2 is
    // done.
    if (request !== this.newestRequest || this.lifetime.destroyed) return;
    this.all.set(locations);
    this.isLoading.set(false);
    this.hasFailed.set(hasFailed);
  }

  private async apply({ location, change }: LocationNotice): Promise<void> {
    const { messageId } = location;
    // A notice about an unlisted message ends here, before any decryption, so notices move or
    // remove entries but do not add them.
    if (!this.all().some((listed) => listed.messageId === messageId)) return;
    // Any change other than an update takes the entry out at once and then asks for the full list.
    // That load is not awaited, so it does not hold up the next notice.
    if (change !== ObjectChangeEvent.Updated) {
      this.remove(messageId);
      return void this.listUsersLocations();
    }
    const moved = await this.decryption.decrypt(location, this.chat());
    // An update that could not be decrypted is dropped, and the last readable position stays
    // listed.
    if (moved.encrypted && !moved.decrypted) return;
    this.all.update((all) =>
      all.map((listed) => (listed.messageId === messageId ? movedTo(listed, moved) : listed)),
    );
  }

  private remove(id: number | null): void {
    this.all.update((all) => all.filter(({ messageId }) => messageId !== id));
  }
}

/** An update need not repeat who shares the location. */
const movedTo = (listed: GeoLocation, moved: GeoLocation): GeoLocation =>
  Object.assign(new GeoLocation(), moved, { user: listed.user, isLive: listed.isLive });
