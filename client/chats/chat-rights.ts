/*
 * Derives from a chat's own fields and the user's permissions whether that user may invite people.
 */
import { ChannelInvitePermission, ChannelTypeEnum, type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { Permissions } from '@core/models/company/permissions';

export const isCompanyChannel = (chat: Chat): boolean => chat.channelType === ChannelTypeEnum.Company;

export const hasInviteRight = ({ inviteable, membership }: Chat): boolean =>
  membership.isMember && (inviteable === ChannelInvitePermission.All || membership.mayManage);

/**
 * Permissions that are still null count as a refusal, and so does a channel kept by the company.
 */
export const canInvite = (chat: Chat, permissions: Permissions | null): boolean =>
  chat.type === ChatTypeEnum.Channel &&
  !chat.isKeptByCompany &&
  hasInviteRight(chat) &&
  !!permissions?.listUsers;
