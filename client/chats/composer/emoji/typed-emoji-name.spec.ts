/*
 * Chains both functions as the picker does, so null stands for a missing colon and for too short a
 * name.
 */
import { isSearchable, typedEmojiName } from './typed-emoji-name';

it.each([
  [':he', 'he'],
  ['Gut :lä', 'lä'],
  [':rotes_herz', 'rotes_herz'],
  [':h', null],
  ['Zeit:10', null],
  [':herz:', null],
  [':herz ', null],
  ['Danke :-D', null],
])('completes "%s" as %s', (text, expected) => {
  const name = typedEmojiName(text);
  expect(name && isSearchable(name) ? name : null).toBe(expected);
});
