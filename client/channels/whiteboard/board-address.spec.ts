import { settings } from '@core/environment/settings';
import { expect, it } from 'vitest';
import { linkIsValid, mayBeFramed } from './board-address';

const configured = {
  ...settings(),
  collaboardUrl: 'https://collaboard.example/authenticate/',
  collaboardHosts: `https://eu.collaboard.example ${location.origin}`,
};

it.each([
  ['https://collaboard.example/share/1', true, true],
  ['https://eu.collaboard.example/share/1', true, true],
  ['http://collaboard.example/share/1', true, false],
  ['https://collaboard.example.evil.example/', true, false],
  ['https://collaboard.example@evil.example/', true, false],
  ['https://evil.example/?collaboard', true, false],
  [`${location.origin}/collaboard`, true, false],
  ['https://other.example/', false, false],
  ['collaboard.example/share/1', false, false],
  ['javascript:alert("collaboard")', false, false],
  ['blob:https://collaboard.example/1', false, false],
])('%s: may be added %s, may be framed %s', (link, isValid, isFramed) => {
  expect([linkIsValid(link), mayBeFramed(link, configured)]).toEqual([isValid, isFramed]);
});
