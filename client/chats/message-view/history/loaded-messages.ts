import type { Message } from '@core/models/chats/message';
import { sentAs } from '@messaging/sending/message-verification';

/** Identifies a message on the screen, both before and after the server gives it an id. */
export const messageKey = ({ localId, id }: Message): string | number => localId || id;

/** The server has yet to give it its place. */
export const isOnItsWay = ({ id, sendingError }: Message): boolean => !id && !sendingError;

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
  const isOlder = merged.length > 0 && !!last.id && last.microTime < merged[0].microTime;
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

/** What is on its way stands at the end, in the order of its writing. What failed stays behind the message before it. */
function inOrder(messages: readonly Message[]): readonly Message[] {
  const end = { time: Infinity, id: 0 };
  let before = end;
  const places = messages.map((message) => {
    if (message.id) before = { time: message.microTime, id: message.id };
    return { message, ...(isOnItsWay(message) ? end : before) };
  });
  type Place = (typeof places)[number];
  const compare = (a: Place, b: Place) => a.time - b.time || a.id - b.id;
  if (places.every((place, at) => at === 0 || !(compare(places[at - 1], place) > 0))) return messages;
  return places.sort(compare).map(({ message }) => message);
}
