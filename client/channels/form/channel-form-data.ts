import {
  ChannelInvitePermission,
  ChannelTypeEnum,
  type Chat,
  ChatHistorySharingTypes,
  CryptoProperties,
  WritableEnum,
} from '@core/models/chats/chat';

export const SECONDS_OF_A_DAY = 86_400;

/** What the channel form edits. */
export interface ChannelFormData {
  name: string;
  description: string;
  /** Terms that new members must accept. */
  disclaimer: string;
  type: ChannelTypeEnum;
  password: string | null;
  passwordRepeat: string | null;
  writePermission: WritableEnum;
  /** The channel can be found in the search. */
  visible: boolean;
  inviteable: ChannelInvitePermission;
  /** A new image; the empty text removes the current one, null leaves it. */
  imgBase64: string | null;
  /** Address of the current image. */
  image: string;
  showEvents: boolean;
  /** Notices of who joins and leaves. */
  showActivities: boolean;
  mxServerAlias: string;
  /** Days after which messages are deleted; null keeps them. */
  messageTtl: number | null;
  shareHistory: ChatHistorySharingTypes;
}

export const newChannelData = (): ChannelFormData => ({
  name: '',
  description: '',
  disclaimer: '',
  type: ChannelTypeEnum.Closed,
  password: '',
  passwordRepeat: '',
  writePermission: WritableEnum.All,
  visible: true,
  inviteable: ChannelInvitePermission.All,
  imgBase64: '',
  image: '',
  showEvents: true,
  showActivities: true,
  mxServerAlias: '',
  messageTtl: null,
  shareHistory: ChatHistorySharingTypes.All,
});

export const editedChannelData = (channel: Chat): ChannelFormData => ({
  name: channel.name,
  description: channel.description,
  disclaimer: channel.disclaimer,
  type: channel.channelType,
  password: null,
  passwordRepeat: null,
  writePermission: channel.writable,
  visible: channel.visible,
  inviteable: channel.inviteable,
  imgBase64: null,
  image: channel.image,
  showEvents: channel.showEvents,
  showActivities: channel.showMembershipActivities,
  mxServerAlias: channel.mxServerAlias,
  messageTtl: channel.messageTtl || null,
  shareHistory: channel.cryptoProperties?.shareHistory ?? CryptoProperties.DEFAULT_SHARE_HISTORY_POLICY,
});

export const ttlInSeconds = (days: ChannelFormData['messageTtl']): number =>
  Math.round((days ?? 0) * SECONDS_OF_A_DAY);

/** Removes tags without parsing them, so that nothing in them can load or run. */
export function withoutMarkup(name: string): string {
  const text = name.replace(/<[a-z/!][^<>]*>/gi, '');
  return text === name ? text : withoutMarkup(text);
}
