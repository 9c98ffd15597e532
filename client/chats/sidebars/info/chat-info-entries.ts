/*
 * Turns a chat and what is known around it into plain rows, one list for its contents and one for
 * its settings. Both are arrays in display order, in which a row whose condition fails is false
 * and gets removed by present. Titles are translation keys, while values and details are finished
 * text or numbers. Rows only name their action; carrying it out is up to the caller. Nothing here
 * is reactive, so the lists must be built again when a source changes.
 */
import {
  ChannelInvitePermission,
  ChannelTypeEnum,
  type Chat,
  ChatHistorySharingTypes,
  ChatTypeEnum,
  WritableEnum,
  hasKnownType,
} from '@core/models/chats/chat';
import type { Company } from '@core/models/company/company';
import { CompanyFeaturesEnum, MarketplaceToolsEnum } from '@base/protocol/companies';
import type { Permissions } from '@core/models/company/permissions';
import { type ChatKeySignatureResult, KeySignatureStatusEnum } from '@crypto/encryption-records';
import { IconBaseEnum as Icon } from '@kit/icon/icon-table';
import { ChatSidebarType as Sidebar } from '@messaging/chats/chat-messages-sidebar.service';
import { hasInviteRight, isCompanyChannel } from '../../chat-rights';

/** A row of the chat information. */
export interface InfoEntry {
  icon: Icon;
  /** Translation key. */
  title: string;
  /** At the end of the row. */
  value?: string | number;
  /** Below the title. */
  detail?: string;
  /** The panel that it opens, or what else a click does. */
  action?: Sidebar | 'terms' | 'copyRoomId' | 'locations';
  /**
   * The row remains in the list with its value; only its action is meant to be barred.
   */
  disabled?: boolean;
}

export interface InfoSources {
  chat: Chat;
  company: Company | null;
  permissions: Permissions | null;
  bookmarks: number;
  /**
   * Null and undefined both leave the signature row without a value.
   */
  signature: ChatKeySignatureResult | null | undefined;
  translate: (key: string) => string;
}

const INFO = 'dashboard.chats.sidebar.chatInfo';
const SIGNATURE = 'dashboard.chats.sidebar.chatKeySignature';
const HISTORY = 'dashboard.chats.chatList.createChannelModal.createChannel.shareHistory';
const { Closed, Encrypted, Password } = ChannelTypeEnum;

/**
 * Typed by the enum, so a sharing type added there without an entry here does not compile.
 */
const historyTexts: Record<ChatHistorySharingTypes, string | undefined> = {
  [ChatHistorySharingTypes.All]: `${HISTORY}.all.title`,
  [ChatHistorySharingTypes.MembersOnly]: `${HISTORY}.membersOnly.title`,
  [ChatHistorySharingTypes.PendingMembers]: `${HISTORY}.sinceInvite.title`,
};

/** What the chat holds: people, files, bookmarks and tools. */
export function contentEntries({
  chat,
  company,
  permissions,
  bookmarks,
  translate,
}: InfoSources): InfoEntry[] {
  const { isMember, mayManage } = chat.membership;
  const isChannel = chat.type === ChatTypeEnum.Channel;
  // Where this is false, the rows for pending and requesting people are still listed with their
  // counts, but disabled.
  const handlesNewcomers = !chat.groupId && hasInviteRight(chat);
  // A channel with 2 pending people and no requests gets the first of those rows and not the
  // second. Missing terms give a row to managers only, with a placeholder as its detail. Outsiders
  // of a Closed, Encrypted or Password channel get the member count on a disabled row, and 0
  // bookmarks appear as a dash.
  return present([
    isChannel &&
      (!!chat.disclaimer || mayManage) && {
        icon: Icon.FileText,
        title: `${INFO}.disclaimerTitle`,
        detail: chat.disclaimer || translate(`${INFO}.disclaimerDetailPlaceholder`),
        action: 'terms',
      },
    (isChannel || chat.members.length > 1) && {
      icon: Icon.Group,
      title: `${INFO}.members`,
      value: chat.userCount,
      action: Sidebar.ChatMembers,
      disabled: !isMember && [Closed, Encrypted, Password].includes(chat.channelType),
    },
    isChannel &&
      chat.pendingCount > 0 && {
        icon: Icon.PersonPending,
        title: `${INFO}.pendingMembers`,
        value: chat.pendingCount,
        action: Sidebar.ChatMembersPending,
        disabled: !handlesNewcomers || isCompanyChannel(chat),
      },
    isChannel &&
      chat.requestCount > 0 && {
        icon: Icon.PersonRequest,
        title: `${INFO}.requestedMembers`,
        value: chat.requestCount,
        action: Sidebar.ChatMembersRequested,
        disabled: !handlesNewcomers || chat.channelType !== Closed,
      },
    isChannel &&
      isMember &&
      !!company?.hasMarketplaceTool(MarketplaceToolsEnum.Collaboard) && {
        icon: Icon.Collaboard,
        title: `${INFO}.collaboard`,
        action: Sidebar.CollaboardList,
      },
    !!company?.hasFeature(CompanyFeaturesEnum.TolvarinConnect) && {
      icon: Icon.TolvarinConnect,
      title: `${INFO}.tolvarinConnect`,
      value: translate(`${INFO}.tolvarinConnect.${chat.mxRoomServerStatus ? 'on' : 'off'}`),
    },
    { icon: Icon.File, title: `${INFO}.sharedFiles`, action: Sidebar.ChatFiles, disabled: !isMember },
    {
      icon: Icon.Bookmark,
      title: `${INFO}.flaggedMessages`,
      value: bookmarks || '-',
      action: Sidebar.FlaggedMessages,
    },
    isChannel &&
      mayManage &&
      !!permissions?.createWebhooks &&
      !!company?.hasMarketplaceTool(MarketplaceToolsEnum.Webhooks) && {
        icon: Icon.Webhook,
        title: `${INFO}.webhooks`,
        action: Sidebar.WebhooksList,
      },
  ]);
}

/** How the chat is set up. */
export function settingEntries({ chat, signature, translate }: InfoSources): InfoEntry[] {
  const isChannel = chat.type === ChatTypeEnum.Channel;
  // Decided by the channel type, not by the chat's encrypted flag. A Closed channel with that flag
  // shows encryption as on, yet gets no room id or history row and keeps live locations enabled.
  const isMegolm = isChannel && chat.channelType === Encrypted;
  // Conversations and company channels go without the rows for activities, events and automatic
  // deletion.
  const hasOwnRules = isChannel && !isCompanyChannel(chat);
  const state = (isOn: boolean) => translate(`${INFO}.${isOn ? 'on' : 'off'}`);
  // Without crypto properties, or with a sharing type that has no text, this is not a key and the
  // history row keeps an empty value.
  const history = chat.cryptoProperties && historyTexts[chat.cryptoProperties.shareHistory];
  // A conversation without a key ends up with two rows, encryption and live locations, since the
  // others need a channel or a key.
  return present([
    isChannel && { icon: Icon.Hash, title: `${INFO}.channelType`, value: translate(getChannelType(chat)) },
    { icon: Icon.Lock, title: `${INFO}.encryption`, value: state(chat.encrypted) },
    !!chat.key && {
      icon: Icon.Signature,
      title: `${INFO}.chatSignature`,
      value: getKeySignature(signature).map(translate).join(''),
      action: Sidebar.ChatKeySignature,
    },
    isMegolm && { icon: Icon.Matrix, title: `${INFO}.mxId`, detail: chat.mxRoomId, action: 'copyRoomId' },
    isMegolm && {
      icon: Icon.History,
      title: `${INFO}.chatHistory`,
      value: history ? translate(history) : '',
    },
    { icon: Icon.Location, title: `${INFO}.liveLocations`, action: 'locations', disabled: isMegolm },
    isChannel && {
      icon: Icon.Edit,
      title: `${INFO}.writePermissionLabel`,
      value: translate(
        `${INFO}.writePermission${chat.writable === WritableEnum.Selected ? 'Selected' : 'All'}`,
      ),
    },
    isChannel && {
      icon: Icon.PersonAdd,
      title: `${INFO}.inviteable`,
      value: translate(getInviteRightPermission(chat)),
    },
    hasOwnRules && {
      icon: Icon.SignOut,
      title: `${INFO}.showActivities`,
      value: state(chat.showMembershipActivities),
    },
    hasOwnRules && { icon: Icon.Calendar, title: `${INFO}.events`, value: state(chat.showEvents) },
    hasOwnRules &&
      chat.messageTtl > 0 && {
        icon: Icon.AutoDelete,
        title: `${INFO}.auto.msg.deletion.title`,
        value: chat.messageTtl,
      },
  ]);
}

/**
 * Removes exactly false, not everything falsy. Conditions must therefore be real booleans, hence
 * the double negations and the comparisons with 0: a bare count of 0 would stay in the list as a
 * row.
 */
const present = (entries: (InfoEntry | false)[]): InfoEntry[] => entries.filter((entry) => entry !== false);

/**
 * The order decides: a chat with a group id counts as a contact group even if it is Closed and
 * encrypted. A Closed channel without encryption falls through to the last line.
 */
function getChannelType(chat: Chat): string {
  const { groupId, channelType, encrypted } = chat;
  if (groupId || channelType === ChannelTypeEnum.ContactGroup) return `${INFO}.channelTypes.contactGroup`;
  if (channelType === Encrypted) return `${INFO}.channelTypes.megolm`;
  if (channelType === Closed && encrypted) return `${INFO}.channelTypes.encrypted`;
  // The type's value becomes part of the key, so each known type needs a translation under it. An
  // unknown type yields its bare value instead.
  return hasKnownType(chat) ? `${INFO}.channelTypes.${channelType}` : String(channelType);
}

/**
 * The first match wins, so a group id outranks a company channel, and the chat's own setting
 * counts only when neither applies. Every setting other than Manager reads as all members.
 */
function getInviteRightPermission(chat: Chat): string {
  if (chat.groupId) return `${INFO}.onlyAdministrators`;
  if (isCompanyChannel(chat)) return `${INFO}.none`;
  return `${INFO}.${chat.inviteable === ChannelInvitePermission.Manager ? 'onlyManager' : 'allMembers'}`;
}

/**
 * Yields keys, which the caller translates and joins without a separator.
 */
function getKeySignature(signature: InfoSources['signature']): string[] {
  switch (signature?.accessKeySignature) {
    case KeySignatureStatusEnum.Valid:
      // Only a valid signature can give two keys; for the other results, whether the sender is
      // verified is not looked at.
      return [
        `${SIGNATURE}.validSignature.menuItem`,
        ...(signature.keySenderVerified ? [`${SIGNATURE}.userVerified`] : []),
      ];
    case KeySignatureStatusEnum.NoSignatureAttached:
      return [`${SIGNATURE}.noAttachedSignature.menuItem`];
    case KeySignatureStatusEnum.Invalid:
      return [`${SIGNATURE}.invalidSignature.menuItem`];
    // Also reached without a signature result. The empty list joins to an empty value, and the row
    // itself remains.
    default:
      return [];
  }
}
