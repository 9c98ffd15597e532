/*
 * Sends synthetic events through the window listeners of `typed-ahead` and checks which element
 * ends up with the focus and the text. The kept letters, the click flag and the registered fields
 * are module state shared by the cases, so `typedFrom` starts with a pointerdown that empties the
 * letters. The page must be in the document, because fields are found by hit-testing.
 */
import { TestBed } from '@angular/core/testing';
import { type Navigation, Router } from '@angular/router';
import { BrowserSupportService } from '@core/services/browser-support.service';

import { awaitField, takeStrayKeys, typeAhead } from './typed-ahead';

/**
 * False means that a listener prevented the key. It has to bubble to get to the listeners on the
 * window.
 */
const press = (target: Element, init: KeyboardEventInit) =>
  target.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true, cancelable: true, ...init }));

it('gives a field what was typed since it was asked for, once', () => {
  const field = document.body.appendChild(document.createElement('input'));
  const editor = document.body.appendChild(document.createElement('div'));
  editor.contentEditable = 'true';
  const type = (target: HTMLElement, ...keys: string[]) => {
    for (const key of keys) press(target, { key });
  };
  // As a menu does with the keys that it answers.
  const answer = (event: KeyboardEvent) => event.key === 'Enter' && event.preventDefault();
  document.body.addEventListener('keydown', answer);
  // "x" is dropped with the prevented Enter, Shift changes nothing, and the space counts because
  // letters precede it and the body has the focus. What is kept grows from "N" to "Na b".
  type(document.body, 'x', 'Enter', 'Shift', 'N', 'a', ' ', 'b');
  document.body.removeEventListener('keydown', answer);
  field.focus();
  // A synthetic key inserts no text, so the value comes from `typeAhead` alone. Its first call
  // empties the kept letters, and each "b" is dropped because a text field has the focus.
  for (const target of [field, editor]) {
    typeAhead(field);
    type(target, 'b');
  }
  typeAhead(field);
  expect(field.value).toBe('Na b');
  for (const element of [field, editor]) element.remove();
});

describe('with message fields', () => {
  let page: HTMLElement;
  const find = (name: string) => page.querySelector<HTMLElement>(`#${name}`)!;
  const setUp = ({ isMobileBrowser = false } = {}) => {
    TestBed.configureTestingModule({
      providers: [{ provide: BrowserSupportService, useValue: { isMobileBrowser } }],
    });
    page = document.body.appendChild(document.createElement('main'));
    page.innerHTML = `
      <section>
        <article id="read" role="article" tabindex="-1"></article>
        <button id="call"></button><input type="range" id="waveform"><textarea id="message"></textarea>
        <app-aside id="panel" tabindex="-1"><input role="searchbox" id="name"><button id="member"></button></app-aside>
        <app-aside><button id="back"></button></app-aside>
      </section>
      <section><button id="inThread"></button><textarea id="thread"></textarea></section>
      <input id="search"><div role="listbox"><button id="option"></button></div>`;
    for (const field of ['message', 'thread'].map(find))
      TestBed.runInInjectionContext(() =>
        takeStrayKeys(
          () => field,
          () => field.focus(),
        ),
      );
  };
  afterEach(() => page.remove());

  // The order is that of a real click: pointerdown, focus, then for the slider an input event,
  // which must not undo the click.
  const typedFrom = (name: string, init: KeyboardEventInit) => {
    find(name).dispatchEvent(new Event('pointerdown', { bubbles: true }));
    find(name).focus();
    if (name === 'waveform') find(name).dispatchEvent(new Event('input', { bubbles: true }));
    press(find(name), init);
    return document.activeElement!.id;
  };

  it.each([
    ['call', { key: 'T' }, 'message'],
    ['waveform', { key: 'T' }, 'message'],
    ['inThread', { key: 'é' }, 'thread'],
    ['call', { key: 'v', keyCode: 86, ctrlKey: true }, 'message'],
    ['call', { key: 'c', keyCode: 67, ctrlKey: true }, 'call'],
    ['call', { key: ' ' }, 'call'],
    ['call', { key: 'ArrowDown' }, 'call'],
    ['search', { key: 'T' }, 'search'],
    ['option', { key: 'T' }, 'option'],
    ['member', { key: 'T' }, 'name'],
    ['back', { key: 'T' }, 'message'],
    ['panel', { key: 'v', keyCode: 86, ctrlKey: true }, 'name'],
  ])('typing at "%s" with %o goes to "%s"', (from, init, to) => {
    setUp();
    expect(typedFrom(from, init)).toBe(to);
  });

  // Shift leaves the click in force, while ArrowDown and Tab end it, so a space after them stays
  // with the element. From "member" the panel's empty search is the field in question, so the text
  // in "message" does not count.
  it.each([
    ['read', 'a click', 'Tomorrow', 'Shift', 'message'],
    ['read', 'a click, with nothing written,', '', 'Shift', 'read'],
    ['read', 'the arrow keys', 'Tomorrow', 'ArrowDown', 'read'],
    ['call', 'a click', 'Tomorrow', 'Shift', 'message'],
    ['waveform', 'a click', 'Tomorrow', 'Shift', 'message'],
    ['call', 'Tab', 'Tomorrow', 'Tab', 'call'],
    ['member', 'a click', 'Tomorrow', 'Shift', 'member'],
  ])('a space at "%s" after %s goes on only with what was begun', (from, _way, text, keyBefore, to) => {
    setUp();
    const field = find('message') as HTMLTextAreaElement;
    const taken: string[] = [];
    field.addEventListener('keydown', ({ key }) => taken.push(key));
    field.value = text;
    typedFrom(from, { key: keyBefore });
    press(find(from), { key: ' ' });
    expect(document.activeElement!.id).toBe(to);
    // The space is pressed elsewhere, so the textarea hears just the copy that `editFromAfar`
    // sends. That copy bubbles to the window too, but finds the textarea focused and is not sent
    // on again.
    expect(taken).toEqual(to === 'message' ? [' '] : []);
  });

  it('leaves a field that nobody sees, and any on a phone', () => {
    setUp();
    // Hit-testing passes over inert elements, so neither field counts as in sight.
    for (const name of ['message', 'thread']) find(name).inert = true;
    expect(typedFrom('call', { key: 'T' })).toBe('call');
    // `afterEach` removes just the latest page, and the providers cannot change until the test
    // module is reset.
    page.remove();
    TestBed.resetTestingModule();
    setUp({ isMobileBrowser: true });
    expect(typedFrom('call', { key: 'T' })).toBe('call');
  });

  it.each(['field whose code', 'page that'])('keeps letters for a %s is on its way', async (what) => {
    setUp();
    let arrive!: () => void;
    const isHere = new Promise<void>((resolve) => (arrive = resolve));
    const isPage = what.startsWith('page');
    const code = isPage ? isHere : awaitField(isHere);
    const navigation = isPage ? ({} as Navigation) : null;
    vi.spyOn(TestBed.inject(Router), 'currentNavigation').mockReturnValue(navigation);
    expect(typedFrom('call', { key: 'T' })).toBe('call');
    // Both are prevented so that the button is not pressed again, but the space is kept: "T"
    // becomes "T ", then "T o".
    for (const key of ['Enter', ' ']) expect(press(find('call'), { key }), 'pressed again').toBe(false);
    press(find('call'), { key: 'o' });
    arrive();
    await code;
    find('search').focus();
    typeAhead(find('search'));
    expect((find('search') as HTMLInputElement).value).toBe('T o');
  });
});
