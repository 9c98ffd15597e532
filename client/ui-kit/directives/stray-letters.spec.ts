import { TestBed } from '@angular/core/testing';
import { BrowserSupportService } from '@core/services/browser-support.service';

import { takeStrayLetters } from './stray-letters';

let page: HTMLElement;
const find = (name: string) => page.querySelector<HTMLElement>(`#${name}`)!;

function typeAt(name: string, init: KeyboardEventInit, { isMobileBrowser = false, inert = false } = {}) {
  TestBed.configureTestingModule({
    providers: [{ provide: BrowserSupportService, useValue: { isMobileBrowser } }],
  });
  page = document.body.appendChild(document.createElement('main'));
  page.innerHTML = `
    <button id="call"></button><input type="range" id="waveform"><textarea id="message"></textarea>
    <app-aside><input role="searchbox"><button id="member"></button></app-aside>
    <app-aside><button id="back"></button></app-aside>
    <input id="search"><div role="listbox"><button id="option"></button></div>`;
  const field = find('message');
  field.inert = inert;
  TestBed.runInInjectionContext(() =>
    takeStrayLetters(
      () => field,
      () => field.focus(),
    ),
  );
  find(name).focus();
  find(name).dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }));
  return document.activeElement!.id;
}

afterEach(() => page.remove());

it.each([
  ['call', { key: 'T' }, 'message'],
  ['waveform', { key: 'é' }, 'message'],
  ['back', { key: 'T' }, 'message'],
  ['call', { key: 'м', keyCode: 86, ctrlKey: true }, 'message'],
  ['call', { key: 'c', keyCode: 67, ctrlKey: true }, 'call'],
  ['call', { key: ' ' }, 'call'],
  ['call', { key: 'Enter' }, 'call'],
  ['call', { key: 'Backspace' }, 'call'],
  ['search', { key: 'T' }, 'search'],
  ['option', { key: 'T' }, 'option'],
  ['member', { key: 'T' }, 'member'],
])('typed at "%s", %o goes to "%s"', (from, init, to) => {
  expect(typeAt(from, init)).toBe(to);
});

it.each([{ isMobileBrowser: true }, { inert: true }])('leaves a field alone with %o', (state) => {
  expect(typeAt('call', { key: 'T' }, state)).toBe('call');
});
