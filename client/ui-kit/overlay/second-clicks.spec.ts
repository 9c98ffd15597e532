import { userEvent } from 'vitest/browser';
import { dropStraySecondClicks } from './second-clicks';

it('keeps the second click of a pair from what has come in the place of a link, row or button', async () => {
  dropStraySecondClicks();
  const remove = '<div role="row"><button>Remove</button></div>';
  for (const [html, next, pressed] of [
    ['<a href="#next">Next</a>', '<a href="#next">Next</a>', ['first']],
    ['<div role="row"><span>Folder</span></div>', '<div role="row"><span>File</span></div>', ['first']],
    ['<button><svg data-icon="close" /></button>', '<button><svg data-icon="info" /></button>', ['first']],
    ['<button>Back</button>', '<a href="#profile">Profile</a>', ['first']],
    // Quick clicks remove one entry after the other.
    [remove, remove, ['first', 'second']],
  ] as const) {
    const log: string[] = [];
    const place = document.createElement('div');
    const show = (name: string, content: string) => {
      place.innerHTML = content;
      place.firstElementChild!.addEventListener('click', () => {
        log.push(name);
        show('second', next);
      });
    };
    show('first', html);
    document.body.append(place);
    await userEvent.dblClick(place.querySelector('span, button, a')!);
    expect(log, html).toEqual(pressed);
    place.remove();
  }
});

it('takes both of two quick taps on neighbours', () => {
  dropStraySecondClicks();
  const pressed: string[] = [];
  const keys = ['4', '2'].map((name, at) => {
    const key = document.createElement('button');
    key.textContent = name;
    key.onclick = () => void pressed.push(name);
    document.body.append(key);
    const tap = { detail: at + 1, clientX: at * 40, bubbles: true };
    for (const type of ['mousedown', 'click']) key.dispatchEvent(new MouseEvent(type, tap));
    return key;
  });
  expect(pressed).toEqual(['4', '2']);
  for (const key of keys) key.remove();
});
