/*
 * Pins the verdicts of both address checks through tables of inputs and expected results.
 */
import { expect, it } from 'vitest';
import { isInDomains, validateEmail } from './email-address';

it.each([
  ['Ada.King+x@Mail.Example.org', true],
  ['"ada @ home"@[10.0.0.1]', true],
  ['ada@example', false],
  ['ada..king@example.org', false],
  ['ada@example.org ', false],
  ['a@b@example.org', false],
  ['example.org', false],
])('judges the address %s', (text, isValid) => expect(validateEmail(text)).toBe(isValid));

// In the last row the domain stands before the @, and only the end counts.
it.each([
  ['ada@EXAMPLE.org', 'example.ORG', true],
  ['ada@mail.example.org', '@example.org', true],
  ['ada@notexample.org', 'example.org', false],
  ['example.org@other.net', 'example.org', false],
])('looks for %s in %s', (email, domain, isIn) => expect(isInDomains(email, [domain])).toBe(isIn));
