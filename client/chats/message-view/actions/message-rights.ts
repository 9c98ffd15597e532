import { type Chat, ChatTypeEnum } from '@core/models/chats/chat';
import type { Message } from '@core/models/chats/message';
import type { CompanySettings } from '@core/models/company/company';

type Settings = Pick<CompanySettings, 'can_delete_messages' | 'channelmanager_can_delete_messages'>;

/** False for a public channel that the user only looks at. */
export const takesPart = (chat: Chat | null): boolean =>
  chat?.type !== ChatTypeEnum.Channel || chat.membership.isMember;

/** The server must know a message before another one can answer it. */
export function mayAnswer({ id }: Message, chat: Chat | null): boolean {
  if (!id || !chat) return false;
  return chat.type === ChatTypeEnum.Conversation || (chat.membership.isMember && chat.membership.canWrite);
}

/** A channel follows its organisation's settings, everything else the user's own. */
export function mayDelete(
  { id, ownMessage, broadcast }: Message,
  chat: Chat | null,
  settings: { company?: Settings | null; user?: Settings | null },
): boolean {
  const { company, user } = settings;
  if (!id) return false;
  if (chat?.type !== ChatTypeEnum.Channel) return !!user?.can_delete_messages && ownMessage && !broadcast;
  if (!company?.can_delete_messages) return false;
  return ownMessage || (chat.membership.mayManage && company.channelmanager_can_delete_messages);
}

/** Only a file in this chat's own storage. Users, channels and conversations are numbered separately. */
export function allowedToDeleteFileAlso({ files, isForwarded }: Message, chat: Chat | null): boolean {
  const file = files.at(0);
  if (!file || !chat || isForwarded) return false;
  const storage: string = file.folderType ?? chat.type;
  return storage === chat.type && file.typeId === chat.id && file.permission.delete;
}

/** Besides the user there is more than one person who may have written. */
export function hasManyWriters(chat: Chat | null): boolean {
  // A conversation's members are the others; its count may leave the user out.
  return !!chat && (chat.type === ChatTypeEnum.Channel || chat.userCount > 2 || chat.members.length > 1);
}
