import type {
  ChannelInvitePermission,
  ChannelMembersFilter,
  ChannelTypeEnum,
  CryptoProperties,
  WritableEnum,
} from '@core/models/chats/chat';
import type { SortingEnum } from '@core/models/sorting';
import type { User } from '@core/models/people/user';

/** What can be changed of a channel; anything left out or null stays as it is. */
export interface ChannelChanges {
  name?: string | null;
  password?: string | null;
  passwordRepeat?: string | null;
  description?: string | null;
  writable?: WritableEnum | null;
  visible?: boolean | null;
  inviteable?: ChannelInvitePermission | null;
  showActivities?: boolean | null;
  showMembershipActivities?: boolean | null;
  mxRoomIdentifier?: string | null;
  disclaimer?: string | null;
  /** Seconds. */
  messageTtl?: number | null;
}

/** What is left out gets the usual value, what is null is left to the server. */
export interface NewChannel extends ChannelChanges {
  name: string;
  type: ChannelTypeEnum;
  /** Base64 */
  image?: string | null;
  cryptoProperties?: CryptoProperties;
}

export interface ChannelListing {
  since?: Date | null;
  offset?: number;
  limit?: number;
  sorting?: readonly SortingEnum[];
}

export interface MemberListing {
  limit?: number;
  offset?: number;
  sorting?: readonly SortingEnum[];
  filter?: ChannelMembersFilter | null;
  search?: string | null;
  fields?: readonly string[] | null;
}

export interface InviteCandidates {
  search?: string;
  limit?: number;
  offset?: number;
  channelId?: number;
  sorting?: readonly SortingEnum[];
  groupIds?: readonly number[];
  status?: readonly string[] | null;
}

export interface ChannelMembers {
  channelId: number | null;
  channelMembers: User[];
}
