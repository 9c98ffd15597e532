import { ChannelTypeEnum } from '@core/models/chats/chat';
import type { WantedChannel } from '@messaging/chats/chat-actions.service';
import { type ChannelFormData, ttlInSeconds } from '../form/channel-form-data';

/** The refusals that the dialogs tell apart. */
export enum ChannelCreationErrors {
  noPermission = 'no_permission',
  channelExists = 'channel_exists',
  invalidParameters = 'invalid_parameters',
  invalidValue = 'invalid_value',
}

const { Closed, Encrypted, Password } = ChannelTypeEnum;

/** The request for a new channel. What was typed for a type that is no longer chosen is left out. */
export function wantedChannel(form: ChannelFormData, allowsAutoDeletion: boolean): WantedChannel {
  const { type, password, passwordRepeat, visible } = form;
  return {
    name: form.name.trim(),
    ...(type === Password && { password, passwordRepeat }),
    type,
    description: form.description,
    writable: form.writePermission,
    visible: type === Closed || (type === Encrypted && !visible) ? visible : null,
    inviteable: form.inviteable,
    image: form.imgBase64,
    showActivities: form.showEvents,
    showMembershipActivities: form.showActivities,
    mxRoomIdentifier: type === Closed ? null : form.mxServerAlias,
    messageTtl: allowsAutoDeletion ? ttlInSeconds(form.messageTtl) : null,
    historySharing: form.shareHistory,
    disclaimer: form.disclaimer.trim() || null,
  };
}
