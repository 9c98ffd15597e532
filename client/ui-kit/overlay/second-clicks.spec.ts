import { userEvent } from 'vitest/browser';
import { dropStraySecondClicks, takeHeldEnterOnce } from './second-clicks';

beforeAll(() => {
  dropStraySecondClicks();
  takeHeldEnterOnce();
});

it.each([
  ['drops', 'a folder that has opened', '<div role="row"><b>Folder</b></div>', 1],
  ['drops', 'an entry of a menu that has closed', '<button><b>Mute</b></button>', 1],
  ['takes', 'the ground beside such a menu', '<div><b></b></div>', 2],
])('%s the second click of a pair where %s was', async (_does, _what, html, count) => {
  const place = document.body.appendChild(document.createElement('div'));
  const press = vi.fn(() => (place.innerHTML = '<a href="#chat">Chat</a>'));
  place.innerHTML = html;
  place.querySelector('b')!.style.cssText = 'display: block; height: 20px';
  place.onclick = press;
  await userEvent.dblClick(place.querySelector('b')!);
  expect(press).toHaveBeenCalledTimes(count);
  place.remove();
});

it('takes both clicks on a switch that stays, also when its icon changes', async () => {
  const button = document.body.appendChild(document.createElement('button'));
  button.innerHTML = '<i>off</i>';
  button.onclick = () => (button.innerHTML = button.textContent === 'off' ? '<i>on</i>' : '<i>off</i>');
  await userEvent.dblClick(button.firstElementChild!);
  expect(button.textContent).toBe('off');
  button.remove();
});

it.each(['wheel', 'touchstart', 'keydown'])('takes a quick click that follows a %s', (before) => {
  const opened: string[] = [];
  for (const [at, name] of ['Ada', 'Ben'].entries()) {
    const row = document.body.appendChild(document.createElement('a'));
    row.onclick = () => void opened.push(name);
    row.dispatchEvent(new Event(before, { bubbles: true }));
    for (const type of ['mousedown', 'click'])
      row.dispatchEvent(new MouseEvent(type, { detail: at + 1, bubbles: true }));
    row.remove();
  }
  expect(opened).toEqual(['Ada', 'Ben']);
});

it('takes a held Enter as one press, except where it breaks lines', async () => {
  for (const [html, key, count] of [
    ['<button>Confirm</button>', 'Enter', 1],
    ['<div role="row" tabindex="0">File</div>', 'Enter', 1],
    ['<div role="row" tabindex="0">File</div>', 'ArrowDown', 3],
    ['<input />', 'Enter', 1],
    ['<textarea></textarea>', 'Enter', 3],
    ['<div contenteditable="true"></div>', 'Enter', 3],
  ] as const) {
    const place = document.createElement('div');
    place.innerHTML = html;
    document.body.append(place);
    const control = place.firstElementChild as HTMLElement;
    const press = vi.fn();
    control.addEventListener(control.matches('button') ? 'click' : 'keydown', press);
    control.focus();
    await userEvent.keyboard(`{${key}>3/}`);
    expect(press, `${key} on ${html}`).toHaveBeenCalledTimes(count);
    place.remove();
  }
});
