/*
 * Turns the push server's channel events into typed streams. The constructor registers a listener
 * for each event, and forward builds the notice from the channel's id plus what the given reader
 * picks out of the payload. Opposite events, such as joined and left, share a stream and are told
 * apart by the notice's change. The streams are plain Subjects, so a subscriber gets only what
 * arrives after it has subscribed.
 */
import { Injectable, inject } from '@angular/core';
import { integerOr, type Json } from '@core/models/reading';
import { SocketConnectionService, SocketEvent } from '@core/push/socket-connection.service';
import { Subject, merge } from 'rxjs';
import {
  ChannelMemberStatusChange,
  ChannelMembersChange,
  ChannelMembershipChange,
  ChannelMembershipRequestChange,
} from './channel-changes';

/** A change of a channel; which of the members are there depends on the stream. */
export interface ChannelChangeNotice {
  channelId: number;
}
export interface ChannelValueNotice extends ChannelChangeNotice {
  newValue: Json;
}
export interface ChannelPropertyNotice extends ChannelValueNotice {
  property: string;
}
export interface ChannelMembershipNotice extends ChannelChangeNotice {
  change: ChannelMembershipChange;
}
export interface ChannelUsersNotice<Change> extends ChannelChangeNotice {
  /** As the server sends them. */
  users: Json;
  change: Change;
}

/**
 * For events that tell nothing beyond the channel: the notice then holds the channelId alone.
 */
const onlyId = () => ({});
/**
 * The change is fixed when the listener is registered, because it follows from the event and is
 * not read from the payload. With usersAnd(Joined), a payload with users [4] becomes { users: [4],
 * change: 'joined' }.
 */
const usersAnd =
  <Change>(change: Change) =>
  ({ users }: Json) => ({ users, change });

/** The push server's events about channels, one stream a kind of change. */
@Injectable({ providedIn: 'root' })
export class ChannelSocketService {
  private readonly connection = inject(SocketConnectionService);

  readonly channelCreated$ = new Subject<ChannelChangeNotice>();
  readonly channelDeleted$ = new Subject<ChannelChangeNotice>();
  readonly channelModified$ = new Subject<ChannelPropertyNotice>();
  readonly membershipChanged$ = new Subject<ChannelMembershipNotice>();
  readonly membersChanged$ = new Subject<ChannelUsersNotice<ChannelMembersChange>>();
  readonly membershipRequestChanged$ = new Subject<ChannelUsersNotice<ChannelMembershipRequestChange>>();
  readonly membersStatusChanged$ = new Subject<ChannelUsersNotice<ChannelMemberStatusChange>>();
  readonly favoriteChanged$ = new Subject<ChannelValueNotice>();
  readonly muteChanged$ = new Subject<ChannelValueNotice>();
  readonly channelEncrypted$ = new Subject<ChannelChangeNotice>();
  /** Id of a channel of which nothing is unread any more. */
  readonly channelUnreadCountChanged$ = new Subject<number>();

  /**
   * Changes of existing channels in one stream; creation, deletion and unread counts need
   * subscriptions of their own. The notices differ in shape, so without a further check a
   * subscriber can rely on channelId alone.
   */
  readonly channelUpdated$ = merge(
    this.channelModified$,
    this.membershipChanged$,
    this.membersChanged$,
    this.membershipRequestChanged$,
    this.membersStatusChanged$,
    this.favoriteChanged$,
    this.muteChanged$,
    this.channelEncrypted$,
  );

  constructor() {
    this.forward(SocketEvent.ChannelCreated, this.channelCreated$, onlyId);
    this.forward(SocketEvent.ChannelDeleted, this.channelDeleted$, onlyId);
    this.forward(SocketEvent.ChannelEncrypted, this.channelEncrypted$, onlyId);
    // This event names the changed property itself, while favorite and mute have events of their
    // own and send the value under different keys; all three end up with it in newValue.
    this.forward(SocketEvent.ChannelModified, this.channelModified$, ({ property, new_value }) => ({
      property,
      newValue: new_value,
    }));
    this.forward(SocketEvent.ChannelFavoriteChanged, this.favoriteChanged$, ({ favorite }) => ({
      newValue: favorite,
    }));
    this.forward(SocketEvent.ChannelMuteChange, this.muteChanged$, ({ is_muted }) => ({
      newValue: is_muted,
    }));
    const gained = () => ({ change: ChannelMembershipChange.Gained });
    const lost = () => ({ change: ChannelMembershipChange.Lost });
    this.forward(SocketEvent.ChannelMembershipGained, this.membershipChanged$, gained);
    this.forward(SocketEvent.ChannelMembershipLost, this.membershipChanged$, lost);

    const { Joined, Left } = ChannelMembersChange;
    this.forward(SocketEvent.ChannelMembersJoined, this.membersChanged$, usersAnd(Joined));
    this.forward(SocketEvent.ChannelMembersLeft, this.membersChanged$, usersAnd(Left));
    const { Created, Declined } = ChannelMembershipRequestChange;
    const requests$ = this.membershipRequestChanged$;
    this.forward(SocketEvent.ChannelMembershipRequestCreated, requests$, usersAnd(Created));
    this.forward(SocketEvent.ChannelMembershipRequestDeclined, requests$, usersAnd(Declined));
    const { Promoted, Demoted } = ChannelMemberStatusChange;
    this.forward(SocketEvent.ChannelMembersPromoted, this.membersStatusChanged$, usersAnd(Promoted));
    this.forward(SocketEvent.ChannelManagersDemoted, this.membersStatusChanged$, usersAnd(Demoted));

    // Does not go through forward, because this stream carries the bare id instead of a notice.
    this.connection.on(SocketEvent.ChannelUnreadCountChanged, ({ channel }) =>
      this.channelUnreadCountChanged$.next(integerOr(channel?.id, 0)),
    );
  }

  /**
   * Reads the channel's id in one place for the notice streams, with 0 when the payload has no
   * channel, and adds the fields from read. The cast is needed because TypeScript cannot prove for
   * a generic Notice that channelId and the remaining fields make up a whole one.
   */
  private forward<Notice extends ChannelChangeNotice>(
    event: SocketEvent,
    stream$: Subject<Notice>,
    read: (payload: Json) => Omit<Notice, 'channelId'>,
  ): void {
    this.connection.on(event, (payload: Json) =>
      stream$.next({ channelId: integerOr(payload.channel?.id, 0), ...read(payload) } as Notice),
    );
  }
}
