/*
 * Checks that a draft follows the stored text until edited, and then survives a stored change.
 */
import { signal } from '@angular/core';
import { expect, it } from 'vitest';
import { draftOf } from './draft-of';

it('follows the stored text until the user types, and keeps what they typed while a change was on its way', () => {
  const stored = signal('old');
  const draft = draftOf(stored);
  expect(draft()).toBe('old');
  stored.set('from another device');
  expect(draft()).toBe('from another device');
  draft.set('sent');
  draft.set('typed after it');
  // The draft already differs from 'from another device', so this change leaves it alone.
  stored.set('sent');
  expect(draft()).toBe('typed after it');
});
