/** The push server's events about channels; the events' names end alike. */

export enum ChannelMembershipChange {
  Gained = 'gained',
  Lost = 'lost',
}

export enum ChannelMembersChange {
  Joined = 'joined',
  Left = 'left',
}

export enum ChannelMembershipRequestChange {
  Created = 'created',
  Declined = 'declined',
}

export enum ChannelMemberStatusChange {
  Promoted = 'promoted',
  Demoted = 'demoted',
}
