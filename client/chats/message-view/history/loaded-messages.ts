import type { Message } from '@core/models/chats/message';
import { sentAs } from '@messaging/sending/message-verification';

/** By this a message keeps its place on the screen, from its writing on and after the server gave it an id. */
export const messageKey = ({ localId, id }: Message): string | number => localId || id;

/** What has not reached the server stands at the end, in the order of its writing. */
const isAfter = (one: Message, other: Message): boolean =>
  one.id && other.id ? (one.microTime - other.microTime || one.id - other.id) > 0 : !one.id && !!other.id;

/**
 * Puts messages among those already there, oldest first. One that is there already is left out; where only its copy
 * from before the sending is there, the server's takes that place.
 */
export function mergeMessages(
  listed: readonly Message[],
  incoming: readonly Message[],
): { messages: readonly Message[]; added: readonly Message[] } {
  const added = new Map<string | number, Message>();
  for (const message of incoming) added.set(sentAs(message) || messageKey(message), message);
  // The list may be long and the page is short, so the list is searched only once.
  const names = new Map<string | number, string | number>();
  for (const [name, { id }] of added) names.set(name, name).set(id || name, name);

  let merged = listed;
  listed.forEach((known, at) => {
    const name = names.get(sentAs(known)) ?? names.get(known.id || known.localId);
    const message = name === undefined ? undefined : added.get(name);
    if (!message) return;
    added.delete(name!);
    if (known.id || !message.id) return;
    message.localId = known.localId;
    merged = merged.with(at, message);
  });

  const fresh = [...added.values()];
  if (!fresh.length) return { messages: merged, added: fresh };
  const last = fresh[fresh.length - 1];
  const isOlder = merged.length > 0 && !!last.id && !isAfter(last, merged[0]);
  return { messages: inOrder(isOlder ? [...fresh, ...merged] : [...merged, ...fresh]), added: fresh };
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
