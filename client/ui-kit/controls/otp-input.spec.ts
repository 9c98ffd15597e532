/*
 * Drives the rendered code field in a real browser through one running scenario: typing, Enter, a
 * click, deletion, then pasting. Each step starts from the digits and focus the previous one left,
 * so their order matters. The helpers act on whichever field has the focus.
 */
import { TestBed } from '@angular/core/testing';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';

import { OtpInputComponent } from './otp-input.component';

it('takes one digit a field or a pasted code, moves along with the typing and reports what the fields show', async () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(OtpInputComponent);
  // Only an element attached to the document can take the focus.
  document.body.append(fixture.nativeElement);
  const values: (string | null | undefined)[] = [];
  fixture.componentInstance.value.subscribe((value) => values.push(value));
  await fixture.whenStable();
  const fields = [...(fixture.nativeElement as HTMLElement).querySelectorAll('input')];
  const place = () => fields.indexOf(document.activeElement as HTMLInputElement);
  // A dispatched event changes no text, so the selection is replaced by hand first; an empty text
  // deletes it.
  const type = (text: string) => {
    const field = document.activeElement as HTMLInputElement;
    field.setRangeText(text, field.selectionStart!, field.selectionEnd!, 'end');
    field.dispatchEvent(new InputEvent('input'));
  };
  const backspace = () => {
    const key = new KeyboardEvent('keydown', { key: 'Backspace', cancelable: true });
    document.activeElement!.dispatchEvent(key);
  };

  fields[0].focus();
  type('x');
  // The letter is stripped, and setting '' over '' emits nothing.
  expect([place(), values]).toEqual([0, []]);
  for (const digit of '123456') type(digit);
  expect([place(), values.at(-1)]).toEqual([5, '123456']);

  fields[5].dispatchEvent(new KeyboardEvent('keyup', { key: 'Enter' }));
  for (const digit of '612345') type(digit); // the first code was refused
  expect([place(), values.at(-1)]).toEqual([5, '612345']);

  fields[3].focus();
  await userEvent.click(fields[3]);
  type('9'); // the old digit was selected
  expect([place(), values.at(-1)]).toEqual([4, '612945']);
  // Deletes the selected 4 of 612945; the focus stays in the emptied fifth field.
  type('');
  expect(values.at(-1)).toBe('61295');
  backspace();
  expect([place(), fields[3].selectionEnd, fields[3].value]).toEqual([3, 1, '9']);
  fields[0].focus();
  type('');
  backspace();
  expect(place()).toBe(0);

  const paste = (text: string) => {
    const clipboardData = new DataTransfer();
    clipboardData.setData('text', text);
    document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData }));
  };
  // Seven digits are no whole code, so 1295 stays.
  paste('1234567');
  expect(values.at(-1)).toBe('1295');
  fields[2].focus();
  paste('654 321\n');
  expect([place(), values.at(-1)]).toEqual([5, '654321']);
  // Replaces the selected last 1 with a Latin 7.
  type('٧');
  expect(values.at(-1)).toBe('654327');
});
