import { type Chat, type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';

/** Channels are written with "#", except those of a contact group. */
export const chatTitle = ({ type, groupId, name }: Chat): string =>
  type === ChatTypeEnum.Channel && groupId === null ? `#${name}` : name;

export const chatLink = ({ type, id }: ChatReference): (string | number)[] => ['/chats/messages', type, id];
