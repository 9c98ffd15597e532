import type { Message } from '@core/models/message';

/** By this a message keeps its place on the screen, from its writing on and after the server gave it an id. */
export const messageKey = ({ localId, id }: Message): string | number => localId || id;

/** What has not reached the server stands at the end, in the order of its writing. */
const isAfter = (one: Message, other: Message): boolean =>
  one.id && other.id ? one.microTime > other.microTime : !one.id && !!other.id;

/**
 * Puts messages among those already there, oldest first. One that is there already is left out; where only its copy
 * from before the sending is there, the server's takes that place.
 */
export function mergeMessages(
  listed: readonly Message[],
  incoming: readonly Message[],
): { messages: readonly Message[]; added: Message[] } {
  const known = new Map<string | number, number>();
  listed.forEach((message, at) => {
    if (message.verification) known.set(message.verification, at);
    if (message.id) known.set(message.id, at);
  });
  const merged = [...listed];
  const added: Message[] = [];
  for (const message of incoming) {
    const at = known.get(message.verification) ?? known.get(message.id);
    if (at === undefined) {
      if (message.verification) known.set(message.verification, -1);
      if (message.id) known.set(message.id, -1);
      added.push(message);
    } else if (merged[at] && !merged[at].id && message.id) {
      message.localId = merged[at].localId;
      merged[at] = message;
    }
  }
  if (!added.length && merged.every((message, at) => message === listed[at]))
    return { messages: listed, added };

  const [first] = merged;
  const isOlderPage = first && added.length && !isAfter(added[added.length - 1], first);
  return { messages: inOrder(isOlderPage ? [...added, ...merged] : [...merged, ...added]), added };
}

/** Puts a message in the place of the one with the given key, and takes out a second copy that came another way. */
export function replaceMessage(
  listed: readonly Message[],
  key: string | number,
  message: Message,
): readonly Message[] {
  const others = listed.filter(
    (other) => messageKey(other) === key || !message.id || other.id !== message.id,
  );
  return inOrder(others.map((other) => (messageKey(other) === key ? message : other)));
}

function inOrder(messages: readonly Message[]): readonly Message[] {
  const isSorted = messages.every((message, at) => at === 0 || !isAfter(messages[at - 1], message));
  if (isSorted) return messages;
  return [...messages].sort((a, b) => Number(isAfter(a, b)) - Number(isAfter(b, a)));
}
