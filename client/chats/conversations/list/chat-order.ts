import { contains } from '@base/text/searching';
import type { Chat } from '@core/models/chats/chat';

const names = new Intl.Collator(undefined, { sensitivity: 'accent' });

/** Chats without a time or a name come after those that have one. */
const timeOf = ({ lastAction }: Chat) => lastAction.getTime() || -Infinity;

function compareNames(a: string, b: string): number {
  return a && b ? names.compare(a, b) : Number(!a) - Number(!b);
}

/** Favourites first, then the latest to be written in, then by name. */
export const inChatOrder = (chats: readonly Chat[]): Chat[] =>
  [...chats].sort((a, b) => {
    if (a.isFavorite !== b.isFavorite) return a.isFavorite ? -1 : 1;
    const [timeA, timeB] = [timeOf(a), timeOf(b)];
    return timeA === timeB ? compareNames(a.name, b.name) : timeB > timeA ? 1 : -1;
  });

export function chatsNamed(chats: readonly Chat[], term: string): readonly Chat[] {
  return term ? chats.filter(({ name }) => contains(name, term)) : chats;
}
