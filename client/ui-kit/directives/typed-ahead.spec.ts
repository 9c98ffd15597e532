import { typeAhead } from './typed-ahead';

it('gives a field what was typed since it was asked for, once', () => {
  const field = document.body.appendChild(document.createElement('input'));
  const editor = document.body.appendChild(document.createElement('div'));
  editor.contentEditable = 'true';
  const type = (target: HTMLElement, ...keys: string[]) => {
    for (const key of keys)
      target.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
  };
  // As a menu does with the keys that it answers.
  document.body.addEventListener('keydown', (event) => event.key === 'Enter' && event.preventDefault());
  type(document.body, 'x', 'Enter', 'Shift', 'N', 'a');
  field.focus();
  for (const target of [field, editor]) {
    typeAhead(field);
    type(target, 'b');
  }
  typeAhead(field);
  expect(field.value).toBe('Na');
  for (const element of [field, editor]) element.remove();
});
