import type { CloudFile } from '@core/models/files/cloud-file';
import { GeoLocation, Message, MessageTypeEnum } from '@core/models/chats/message';
import type { User } from '@core/models/people/user';
import { withNews } from '@messaging/chats/people.service';

/** What happened to one message of a list. The record itself stays; its bubble gets a new one. */
export interface MessageChange {
  concerns: (message: Message) => boolean;
  apply: (message: Message) => Message;
}

export const afterChanges = (message: Message, changes: readonly MessageChange[]): Message =>
  changes.reduce((latest, { concerns, apply }) => (concerns(latest) ? apply(latest) : latest), message);

export const changed = (message: Message, changes: Partial<Message>): Message =>
  Object.assign(new Message(), message, changes);

const ofId =
  (id: number) =>
  (message: Message): boolean =>
    message.id === id;

const emptied: Partial<Message> = {
  deleted: true,
  unread: false,
  text: '',
  links: [],
  files: [],
  location: null,
  likes: 0,
  liked: false,
  tags: [],
  thread: null,
  webhook: null,
  translated: false,
  translatedText: undefined,
};

export const deletion = (id: number, deletedByManager: boolean): MessageChange => ({
  concerns: ofId(id),
  apply: (message) => changed(message, { ...emptied, deletedByManager }),
});

export const setting = (id: number, changes: Partial<Message>): MessageChange => ({
  concerns: ofId(id),
  apply: (message) => changed(message, changes),
});

/** An answer that arrives after the deletion must not bring a like back. */
export const liking = (id: number, changes: Partial<Pick<Message, 'likes' | 'liked'>>): MessageChange => ({
  ...setting(id, changes),
  concerns: (message) => message.id === id && !message.deleted,
});

/** Applies only while the message still has the text that was translated. */
export const translation = ({ id, text }: Message, translatedText: string): MessageChange => ({
  ...setting(id, { translated: true, translatedText }),
  concerns: (message) => message.id === id && message.text === text,
});

const liveLocationChange = (id: number, changes: Partial<GeoLocation>): MessageChange => ({
  concerns: (message) =>
    message.id === id && message.type === MessageTypeEnum.LiveLocation && !!message.location,
  apply: (message) =>
    changed(message, { location: Object.assign(new GeoLocation(), message.location, changes) }),
});

export const locationMove = (id: number, { latitude, longitude, lastUpdate }: GeoLocation): MessageChange =>
  liveLocationChange(id, { latitude, longitude, lastUpdate });

/** `end` in unix seconds; null for now. */
export const locationEnd = (id: number, end: number | null): MessageChange =>
  liveLocationChange(id, { end: end ?? Date.now() / 1000 });

export const fileDeletion = (file: CloudFile): MessageChange => ({
  concerns: ({ files }) => files.some(({ id }) => id === file.id),
  apply: (message) => changed(message, { files: message.files.filter(({ id }) => id !== file.id) }),
});

const isEmpty = ({ text, files, type }: Message): boolean =>
  !text && !files.length && type !== MessageTypeEnum.Location && type !== MessageTypeEnum.LiveLocation;

/** A record of the server in place of the shown one. What only this client knows is kept. */
export const newVersion = (next: Message): MessageChange => ({
  concerns: ofId(next.id),
  apply: (message) => {
    const { unread, flagged, liked, localId, index, translated, translatedText } = message;
    const keptTranslation = next.text === message.text ? { translated, translatedText } : {};
    const kept = { unread, flagged, liked, localId, index, ...keptTranslation };
    // A copy from before the deletion may come late.
    if (message.deleted)
      return changed(next, { ...kept, ...emptied, deletedByManager: message.deletedByManager });
    // What could be read before is not lost to a key that is missing at this moment.
    if (message.decrypted && !next.decrypted) return changed(message, { seenByOthers: next.seenByOthers });
    // The shown model may be loading its picture already.
    const files = next.files.map((file) => message.files.find(({ id }) => id === file.id) ?? file);
    return changed(next, { ...kept, files, deleted: next.deleted || isEmpty(next) });
  },
});

/** Shows a person's new name and picture in their older messages, too. */
export const renaming = (person: User): MessageChange => ({
  concerns: ({ sender }) => sender.id === person.id && withNews(sender, person) !== sender,
  apply: (message) => changed(message, { sender: withNews(message.sender, person) }),
});

const followed = ['text', 'deleted', 'seenByOthers', 'likes', 'liked', 'flagged'] as const;

const extrasOf = ({ files, links, location }: Message): string =>
  JSON.stringify([files.length, links, location?.latitude, location?.longitude, location?.end]);

/** A shown message as the server has it now; the same record when nothing happened to it. */
export function inLatestState(shown: Message, next: Message): Message {
  // The server may not know yet what was read here.
  const unread = shown.unread && next.unread;
  const isSame =
    unread === shown.unread &&
    followed.every((field) => shown[field] === next[field]) &&
    extrasOf(shown) === extrasOf(next);
  if (isSame) return shown;
  const { flagged, liked, deletedByManager } = next;
  return changed(newVersion(next).apply(shown), { unread, flagged, liked, deletedByManager });
}
