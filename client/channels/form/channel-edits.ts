import type { ManagedChannelChanges } from '@api/manage/manage-records';
import type { ChannelChanges } from '@api/channels/channels.service';
import { injectSharedEdits, type SharedEdits } from '@kit/modal/shared-edits';
import { type ChannelFormData, ttlInSeconds } from './channel-form-data';

const TEXTS = 'dashboard.chats.chatList.createChannelModal.createChannel';

export const injectChannelEdits = (): SharedEdits<ChannelFormData> =>
  injectSharedEdits<ChannelFormData>(
    {
      name: `${TEXTS}.nameLabel`,
      description: `${TEXTS}.descriptionLabel`,
      disclaimer: `${TEXTS}.disclaimerPlaceholder`,
      type: `${TEXTS}.typeLabel`,
      password: `${TEXTS}.passwordLabel`,
      passwordRepeat: `${TEXTS}.passwordLabel`,
      writePermission: `${TEXTS}.writePermission`,
      visible: `${TEXTS}.visible`,
      inviteable: `${TEXTS}.inviteable`,
      imgBase64: `${TEXTS}.image.change`,
      image: `${TEXTS}.image.change`,
      showEvents: `${TEXTS}.showEventInformation`,
      showActivities: `${TEXTS}.showActivities`,
      mxServerAlias: `${TEXTS}.tolvarinConnect`,
      messageTtl: `${TEXTS}.auto.msg.delete.on`,
      shareHistory: `${TEXTS}.shareHistory.title`,
    },
    [
      ['type', 'password', 'passwordRepeat'],
      ['image', 'imgBase64'],
    ],
  );

/** The request for what the user has changed; the picture and the type have their own. */
export const channelChanges = (
  changes: Partial<ChannelFormData>,
): ChannelChanges & ManagedChannelChanges => ({
  name: changes.name?.trim(),
  password: changes.password,
  passwordRepeat: changes.passwordRepeat,
  description: changes.description,
  writable: changes.writePermission,
  visible: changes.visible,
  inviteable: changes.inviteable,
  showActivities: changes.showEvents,
  showMembershipActivities: changes.showActivities,
  mxRoomIdentifier: changes.mxServerAlias,
  disclaimer: changes.disclaimer?.trim(),
  messageTtl: changes.messageTtl === undefined ? undefined : ttlInSeconds(changes.messageTtl),
});
