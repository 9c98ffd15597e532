import type { ChannelChanges } from '@api/channels/channels.service';
import { ChannelTypeEnum, type Chat } from '@core/models/chats/chat';
import type { WantedChannel } from '@messaging/chats/chat.service';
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
    messageTtl: allowsAutoDeletion ? ttlInSeconds(form) : null,
    historySharing: form.shareHistory,
    disclaimer: form.disclaimer.trim() || null,
  };
}

/** Only what the user changed, so that another manager's edits of other fields survive. */
export function channelChanges(channel: Chat, form: ChannelFormData): ChannelChanges {
  const ifChanged = <T>(value: T, former: T) => (value === former ? undefined : value);
  return {
    name: ifChanged(form.name, channel.name)?.trim(),
    password: form.password,
    passwordRepeat: form.passwordRepeat,
    description: ifChanged(form.description, channel.description),
    writable: ifChanged(form.writePermission, channel.writable),
    visible: ifChanged(form.visible, channel.visible),
    inviteable: ifChanged(form.inviteable, channel.inviteable),
    showActivities: ifChanged(form.showEvents, channel.showEvents),
    showMembershipActivities: ifChanged(form.showActivities, channel.showMembershipActivities),
    mxRoomIdentifier: ifChanged(form.mxServerAlias, channel.mxServerAlias),
    disclaimer: ifChanged(form.disclaimer, channel.disclaimer)?.trim(),
    messageTtl: form.messageTtl === channel.messageTtl ? undefined : ttlInSeconds(form),
  };
}
