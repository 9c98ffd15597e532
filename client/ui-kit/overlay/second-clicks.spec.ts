import { userEvent } from 'vitest/browser';
import { dropStraySecondClicks } from './second-clicks';

it('keeps the second click of a pair from what has come in the place of a link or row', async () => {
  dropStraySecondClicks();
  for (const [html, pressed] of [
    ['<a href="#next">Next</a>', ['first']],
    ['<div role="row"><span>Folder</span></div>', ['first']],
    // Quick clicks remove one entry after the other.
    ['<div role="row"><button>Remove</button></div>', ['first', 'second']],
  ] as const) {
    const log: string[] = [];
    const place = document.createElement('div');
    const show = (name: string) => {
      place.innerHTML = html;
      place.firstElementChild!.addEventListener('click', () => {
        log.push(name);
        show('second');
      });
    };
    show('first');
    document.body.append(place);
    await userEvent.dblClick(place.querySelector('span, button, a')!);
    expect(log, html).toEqual(pressed);
    place.remove();
  }
});
