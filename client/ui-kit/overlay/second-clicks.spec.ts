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
    ['<div role="option"><span>Person</span></div>', '<button>Call</button>', ['first']],
    ['<div role="link"><span>Members</span></div>', '<div><span>Somebody</span></div>', ['first']],
    ['<li tabindex="-1"><span>Hit</span></li>', '<img alt="Picture" />', ['first']],
    // Quick clicks remove one entry after the other, and lead back step by step.
    [remove, remove, ['first', 'second']],
    [
      '<app-icon><button>Back</button><svg data-icon="back" /></app-icon>',
      '<button><svg data-icon="back" /></button>',
      ['first', 'second'],
    ],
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

it('switches once what is pressed twice', async () => {
  dropStraySecondClicks();
  for (const [html, next] of [
    ['<button aria-pressed="false">Notifications</button>', 'Notifications'],
    ['<button>Mute</button>', 'Unmute'],
  ]) {
    const place = document.createElement('div');
    place.innerHTML = html;
    document.body.append(place);
    const button = place.querySelector('button')!;
    const press = vi.fn(() => (button.textContent = next));
    button.onclick = press;
    await userEvent.dblClick(button);
    expect(press, html).toHaveBeenCalledTimes(1);
    place.remove();
  }
});

it('knows the second of two taps also where each counts as a first one', () => {
  dropStraySecondClicks();
  const pressed: string[] = [];
  for (const name of ['Back', 'Profile']) {
    const button = document.createElement('button');
    button.textContent = name;
    button.onclick = () => void pressed.push(name);
    document.body.append(button);
    button.dispatchEvent(new PointerEvent('pointerdown', { pointerType: 'touch', bubbles: true }));
    for (const type of ['mousedown', 'click'])
      button.dispatchEvent(new MouseEvent(type, { detail: 1, clientX: 400, bubbles: true }));
    button.remove();
  }
  expect(pressed).toEqual(['Back']);
});

it('takes the next person of a list that closes up, once somebody can have seen them', () => {
  dropStraySecondClicks();
  const chosen: string[] = [];
  for (const [name, timeStamp] of Object.entries({ Ada: 1e6, Ben: 1e6 + 150, Cleo: 1e6 + 400 })) {
    const option = document.createElement('div');
    option.role = 'option';
    option.onclick = () => void chosen.push(name);
    document.body.append(option);
    for (const type of ['mousedown', 'click']) {
      const event = new MouseEvent(type, { detail: timeStamp > 1e6 ? 2 : 1, clientX: 500, bubbles: true });
      option.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }));
    }
    option.remove();
  }
  expect(chosen).toEqual(['Ada', 'Cleo']);
});

it('takes a quick click on the row that has moved up, when something was typed in between', () => {
  dropStraySecondClicks();
  const opened: string[] = [];
  for (const [at, name] of ['Ada', 'Ben'].entries()) {
    const row = document.createElement('div');
    row.role = 'row';
    row.onclick = () => void opened.push(name);
    document.body.append(row);
    for (const type of ['mousedown', 'click'])
      row.dispatchEvent(new MouseEvent(type, { detail: at + 1, clientX: 700, bubbles: true }));
    row.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }));
    row.remove();
  }
  expect(opened).toEqual(['Ada', 'Ben']);
});

it('takes both of two quick taps on neighbours', () => {
  dropStraySecondClicks();
  const pressed: string[] = [];
  const keys = ['4', '2'].map((name, at) => {
    const key = document.createElement('button');
    key.textContent = name;
    key.onclick = () => void pressed.push(name);
    document.body.append(key);
    const tap = { detail: at + 1, clientX: 600 + at * 40, bubbles: true };
    for (const type of ['mousedown', 'click']) key.dispatchEvent(new MouseEvent(type, tap));
    return key;
  });
  expect(pressed).toEqual(['4', '2']);
  for (const key of keys) key.remove();
});
