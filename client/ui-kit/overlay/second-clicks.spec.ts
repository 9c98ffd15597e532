import { userEvent } from 'vitest/browser';
import { dropStraySecondClicks } from './second-clicks';

beforeAll(() => dropStraySecondClicks());

it('keeps the second click of a pair from what has come in the place of a link, row or button', async () => {
  const remove = '<div role="row"><button><svg data-icon="close" /></button></div>';
  for (const [html, next, pressed] of [
    ['<a href="#next">Next</a>', '<a href="#next">Next</a>', ['first']],
    ['<div role="row"><span>Folder</span></div>', '<div role="row"><span>File</span></div>', ['first']],
    ['<button><svg data-icon="close" /></button>', '<button><svg data-icon="info" /></button>', ['first']],
    ['<button>Back</button>', '<a href="#profile">Profile</a>', ['first']],
    ['<div role="option"><span>Person</span></div>', '<button>Call</button>', ['first']],
    ['<div role="link"><span>Members</span></div>', '<div><span>Somebody</span></div>', ['first']],
    ['<li tabindex="-1"><span>Hit</span></li>', '<img alt="Picture" />', ['first']],
    [remove, remove, ['first']],
    // Quick clicks lead back step by step.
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

it('does once what a second click would take back or repeat, and twice what is counted', async () => {
  for (const [html, count, next] of [
    ['<button aria-pressed="false">Notifications</button>', 1],
    ['<button>Mute</button>', 1, 'Unmute'],
    ['<button role="switch" aria-checked="false">Light</button>', 1],
    ['<div role="option" aria-checked="false">Person</div>', 1],
    ['<app-button><button>Next</button></app-button>', 1],
    ['<label>Role <input type="checkbox" /></label>', 1],
    ['<table><tr><td tabindex="0">31</td></tr></table>', 1],
    ['<button aria-label="Remove"><svg data-icon="close" /></button>', 1],
    ['<button aria-label="Next month"><svg data-icon="chevronRight" /></button>', 2],
    ['<button>+</button>', 2],
  ] as const) {
    const place = document.createElement('div');
    place.innerHTML = html;
    document.body.append(place);
    const control = place.querySelector<HTMLElement>('button, [role="option"], input, td')!;
    const press = vi.fn(() => next && (control.textContent = next));
    control.onclick = press;
    await userEvent.dblClick(place.querySelector('label') ?? control);
    expect(press, html).toHaveBeenCalledTimes(count);
    place.remove();
  }
});

it('takes a held Enter as one press, except where it breaks lines', async () => {
  for (const [html, key, count] of [
    ['<button>Confirm</button>', 'Enter', 1],
    ['<a href="#next">Next</a>', 'Enter', 1],
    ['<div role="row" tabindex="0">File</div>', 'Enter', 1],
    ['<div role="row" tabindex="0">File</div>', 'ArrowDown', 3],
    ['<input type="checkbox" />', 'Enter', 1],
    ['<input />', 'Enter', 1],
    ['<textarea></textarea>', 'Enter', 3],
    ['<div contenteditable="true"></div>', 'Enter', 3],
  ] as const) {
    const place = document.createElement('div');
    place.innerHTML = html;
    document.body.append(place);
    const control = place.firstElementChild as HTMLElement;
    const press = vi.fn();
    control.addEventListener(control.matches('a, button') ? 'click' : 'keydown', press);
    control.focus();
    await userEvent.keyboard(`{${key}>3/}`);
    expect(press, `${key} on ${html}`).toHaveBeenCalledTimes(count);
    place.remove();
  }
});

it('knows the second of two taps also where each counts as a first one', () => {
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

it('takes what has come under the pointer, once somebody can have seen it', () => {
  const pressed: string[] = [];
  const times = [0, 150, 600, 750];
  const press = (element: Element, start: number, at: number) => {
    for (const type of ['mousedown', 'click']) {
      const event = new MouseEvent(type, { detail: at + 1, clientX: 500, bubbles: true });
      element.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: start + times[at]! }));
    }
  };
  const button = document.createElement('button');
  button.onclick = () => void pressed.push(button.textContent);
  document.body.append(button);
  // The second and the fourth are the second clicks of pairs.
  for (const [at, name] of ['Confirm', 'Publish', 'Back', 'Continue'].entries()) {
    button.textContent = name;
    press(button, 1e6, at);
  }
  button.remove();
  for (const [at, name] of ['Ada', 'Ben', 'Cleo', 'Dora'].entries()) {
    const option = document.createElement('div');
    option.role = 'option';
    option.onclick = () => void pressed.push(name);
    document.body.append(option);
    press(option, 2e6, at);
    option.remove();
  }
  expect(pressed).toEqual(['Confirm', 'Back', 'Ada', 'Cleo']);
});

it('takes a quick click on the row that has moved up, when something was typed in between', () => {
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

it('counts every further click of somebody who goes on clicking in one place', () => {
  for (const [pointerType, details] of [
    ['mouse', [1, 2, 3, 3, 3]],
    ['mouse', [1, 2, 3, 1, 2]],
    ['touch', [1, 1, 1, 1, 1]],
  ] as const) {
    const list = document.createElement('div');
    list.innerHTML = '<button aria-label="Remove"><svg data-icon="close" /></button>'.repeat(5);
    document.body.append(list);
    details.forEach((detail, index) => {
      const button = list.querySelector('button')!;
      button.onclick = () => button.remove();
      button.dispatchEvent(new PointerEvent('pointerdown', { pointerType, bubbles: true }));
      for (const type of ['mousedown', 'click']) {
        const event = new MouseEvent(type, { detail, clientX: 700, bubbles: true });
        Object.defineProperty(event, 'timeStamp', { value: 1e9 + index * 300 });
        button.dispatchEvent(event);
      }
    });
    expect(list.childElementCount, `${pointerType} ${details}`).toBe(1);
    list.remove();
    document.body.dispatchEvent(new KeyboardEvent('keydown', { bubbles: true }));
  }
});
