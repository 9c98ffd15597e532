import type { MessageJson } from '@base/protocol/messages';
import { type ChatReference, ChatTypeEnum } from '@core/models/chats/chat';
import { integerOr, type Loose } from '@core/models/reading';

/** The chat that a message record of the server names. */
export function chatOfRecord(
  record: Loose<Pick<MessageJson, 'conversation_id' | 'channel_id'>>,
): ChatReference {
  const conversationId = integerOr(record.conversation_id, 0);
  return conversationId
    ? { type: ChatTypeEnum.Conversation, id: conversationId }
    : { type: ChatTypeEnum.Channel, id: integerOr(record.channel_id, 0) };
}

export const isSameChat = (a: ChatReference, b: ChatReference): boolean => a.id === b.id && a.type === b.type;
