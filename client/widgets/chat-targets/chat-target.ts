import { bestFirst } from '@base/text/fuzzy-search';
import { Chat, ChatTypeEnum, chatKey } from '@core/models/chats/chat';
import type { User } from '@core/models/people/user';

/** Where a message can be sent: a chat, or a person with whom a conversation is made first. */
export type ChatTarget = Chat | User;

/** Channels, conversations and users are numbered separately. */
export const targetKey = (target: ChatTarget): string =>
  target instanceof Chat ? chatKey(target) : `user${target.id}`;

const rankOf = (target: ChatTarget): number =>
  target instanceof Chat ? Number(target.type !== ChatTypeEnum.Channel) : 2;

const timeOf = (target: ChatTarget): number => (target instanceof Chat && target.lastAction?.getTime()) || 0;

/** Channels, then conversations, each with the latest activity first; then people as they came. */
export const inTargetOrder = <T extends ChatTarget>(targets: readonly T[]): T[] =>
  targets.toSorted((a, b) => rankOf(a) - rankOf(b) || timeOf(b) - timeOf(a));

const isGroup = (target: ChatTarget): boolean =>
  target instanceof Chat && target.type === ChatTypeEnum.Conversation && target.members.length > 1;

/** The best match first. A person comes before the groups with them, which have their members' names in their own. */
export const inSearchOrder = <T extends ChatTarget>(term: string, targets: readonly T[]): T[] =>
  bestFirst(
    term,
    inTargetOrder(targets).toSorted((a, b) => Number(isGroup(a)) - Number(isGroup(b))),
  );
