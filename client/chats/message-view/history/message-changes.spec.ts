/*
 * Tests changes to a single message without any service: a record and some changes go in, the
 * resulting record comes out. The first two tests are about the order of the changes, the last
 * compares a shown record with the server's.
 */
import { GeoLocation, LinkPreview, Message, MessageTypeEnum } from '@core/models/chats/message';
import { expect, it } from 'vitest';
import {
  type MessageChange,
  afterChanges,
  changed,
  deletion,
  inLatestState,
  liking,
  locationMove,
  newVersion,
  translation,
} from './message-changes';

const place = (more: Partial<GeoLocation> = {}) =>
  Object.assign(new GeoLocation(), { latitude: '54', longitude: '9' }, more);
const hello = changed(new Message(), { id: 1, text: 'Hallo', decrypted: true });
const after = (message: Message, ...changes: MessageChange[]) => afterChanges(message, changes);

it('keeps a translation until the text is edited, and drops one that arrives for the former text', () => {
  const translated = translation(hello, 'Hello');
  const edited = newVersion(changed(hello, { text: 'Tschüss' }));
  // newVersion keeps the translation only where both texts are equal: the read receipt leaves
  // 'Hallo' alone, the edit does not. In the other order the text is 'Tschüss' by then, so the
  // translation no longer applies.
  expect(after(hello, translated, newVersion(changed(hello, { seenByOthers: true }))).translated).toBe(true);
  for (const message of [after(hello, translated, edited), after(hello, edited, translated)])
    expect([message.translated, message.translatedText]).toEqual([false, undefined]);
});

it('brings nothing back to a deleted message', () => {
  const live = changed(hello, { type: MessageTypeEnum.LiveLocation, location: place() });
  // The deletion has set deleted, emptied the text and taken the location, and each of these stops
  // one of the three.
  const late = [liking(1, { likes: 1, liked: true }), translation(live, 'Hello'), locationMove(1, place())];
  expect(after(live, deletion(1, false), ...late)).toMatchObject({
    likes: 0,
    liked: false,
    translated: false,
    location: null,
  });
});

it.each<[string, Partial<Message>, boolean]>([
  ['nothing', { location: place() }, false],
  ['a move', { location: place({ latitude: '55' }) }, true],
  ['the end of a live location', { location: place({ end: 5 }) }, true],
  ['a link card', { links: [new LinkPreview()] }, true],
])('after a disconnect, replaces the record for %s: %o', (_name, more, isReplaced) => {
  // The first row has an equal location in a new object, so values must be compared, not
  // references.
  const shown = changed(hello, { location: place() });
  expect(inLatestState(shown, changed(shown, more)) !== shown).toBe(isReplaced);
});
