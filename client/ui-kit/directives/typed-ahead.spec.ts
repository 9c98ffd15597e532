import { typeAhead } from './typed-ahead';

it('gives a field what was typed since it was asked for, once', () => {
  const field = document.body.appendChild(document.createElement('input'));
  const type = (...keys: string[]) => {
    for (const key of keys) document.body.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true }));
  };
  type('x', 'Enter', 'Shift', 'N', 'a');
  field.focus();
  typeAhead(field);
  typeAhead(field);
  expect(field.value).toBe('Na');
  field.remove();
});
