/*
 * Presses and releases Enter in a field inside a watched element, and checks which of the two
 * events still reach the field's own listeners.
 */
import { expect, it } from 'vitest';
import { leaveKeysToInputMethods } from './input-methods';

it.each([
  ['a key by itself', { keyCode: 13 }, ['keydown', 'keyup']],
  ['a key that ends a composition', { keyCode: 229, isComposing: true }, []],
  ['the same in Safari, after the composition', { keyCode: 229 }, []],
])('hands on %s', (_name, pressed, expected) => {
  const page = document.createElement('div');
  const field = page.appendChild(document.createElement('input'));
  leaveKeysToInputMethods(page);
  const heard: string[] = [];
  // These listeners sit below `page`, whose capturing listener runs first, so an event stopped
  // there is missing from `heard`.
  for (const type of ['keydown', 'keyup']) field.addEventListener(type, () => heard.push(type));
  const key = { key: 'Enter', code: 'Enter', bubbles: true };
  field.dispatchEvent(new KeyboardEvent('keydown', { ...key, ...pressed }));
  // The composition is over by now, and the key's own code is back.
  field.dispatchEvent(new KeyboardEvent('keyup', { ...key, keyCode: 13 }));
  expect(heard).toEqual(expected);
});
