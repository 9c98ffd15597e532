/*
 * Checks the reading and writing of typed dates on the adapter alone, then the whole picker in a
 * real browser. Most picker tests go through `show`, which mounts a form around the field, sets a
 * value and focuses the field, so that they start with an open panel. They then send real keys and
 * clicks, and compare the control's value with the text, error mark or panel that the user would
 * see. Tests about a host without a form bind the component's inputs and outputs directly.
 */
import {
  ChangeDetectionStrategy,
  Component,
  inputBinding,
  outputBinding,
  signal,
  twoWayBinding,
} from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { FormControl, ReactiveFormsModule } from '@angular/forms';
import { provideTranslateService } from '@ngx-translate/core';
import dayjs from 'dayjs';
import { cdp, page, userEvent } from 'vitest/browser';

import { ModalComponent } from '../modal/modal.component';
import { DateTimePickerComponent } from './date-time-picker.component';
import { type PickerType, TypedDateAdapter } from './typed-date-adapter';

/**
 * Formats in the browser's time zone, as the user sees the date, and hands null through so that a
 * missing date can be compared too.
 */
const local = (date: Date | null) => date && dayjs(date).format('YYYY-MM-DD HH:mm');

describe('typed dates', () => {
  // Dates that do not exist give null instead of rolling over: 31 April does not become 1 May. An
  // hour without minutes is refused as well. Slashes in English mean month first, so 24/12 fails,
  // while dots mean day first, so 05.04. is 5 April. Without AM or PM, 12:30 is half past noon.
  it.each([
    ['de', '24.12.2024', '2024-12-24 00:00'],
    ['de', '24.12.24 18:30', '2024-12-24 18:30'],
    ['de', '31.04.2024', null],
    ['de', '24.12.2024, 18', null],
    ['de', '24.12.2024, 25:00', null],
    ['en', '12/24/2024, 12:15 AM', '2024-12-24 00:15'],
    ['en', '12/24/2024, 12:30', '2024-12-24 12:30'],
    ['en', '12/24/2024, 6:30 pm', '2024-12-24 18:30'],
    ['en', '24/12/2024', null],
    ['en', '05.04.2027, 10:00', '2027-04-05 10:00'],
    ['en', '30.12.2026', '2026-12-30 00:00'],
    ['ar', '٠٥/٠١/٢٠٢٧، ١٨:٣٠', '2027-01-05 18:30'],
    ['ar', '٢٠٢٤/١٢/٢٤، ١٨:٣٠', '2024-12-24 18:30'],
    ['de', '2024-12-24', '2024-12-24 00:00'],
  ])('reads %s "%s" as %s', (locale, text, expected) => {
    expect(local(new TypedDateAdapter(locale).parse(text))).toBe(expected);
  });

  it('reads back what it writes', () => {
    for (const locale of ['de', 'en', 'ar'])
      for (const type of ['both', 'timer'] as const)
        for (const has12Hours of [false, true])
          for (const date of [0, 12, 23].map((hour) => new Date(2026, 2, 4, hour, 5))) {
            // Midnight and noon are the hours that a 12-hour clock mixes up most easily. On 4
            // March, an exchange of day and month would show, as it gives another valid date.
            const adapter = new TypedDateAdapter(locale, type, has12Hours);
            // The date goes in a second time as the base, from which `parse` can fill in what the
            // text leaves out.
            expect(adapter.parse(adapter.format(date), date)).toEqual(date);
          }
  });
});

/**
 * Plays the host with a form. The button gives Tab somewhere to go after the field, and the modal
 * stands for a host's objection that covers the open panel.
 */
@Component({
  imports: [DateTimePickerComponent, ModalComponent, ReactiveFormsModule],
  template: `
    <app-date-time-picker [formControl]="control" [pickerType]="type()" [startDate]="min()" />
    <button>Next</button>
    @if (isRefused()) {
      <app-modal (close)="isRefused.set(false)" />
    }
  `,
  changeDetection: ChangeDetectionStrategy.OnPush,
})
class FormComponent {
  readonly control = new FormControl<Date | null>(null);
  readonly type = signal<PickerType>('both');
  readonly min = signal<Date | null>(null);
  readonly isRefused = signal(false);
}

describe('date and time picker', () => {
  const setTimeZone = (timezoneId: string) =>
    (cdp() as any).send('Emulation.setTimezoneOverride', { timezoneId });
  // Searches the whole document, as the overlay is attached outside the component's own element.
  const panel = () => document.querySelector('[role="dialog"]');

  async function show(value: Date, type: PickerType = 'both', min: Date | null = null) {
    TestBed.configureTestingModule({ providers: [provideTranslateService()] });
    const fixture = TestBed.createComponent(FormComponent);
    const { control } = fixture.componentInstance;
    fixture.componentInstance.type.set(type);
    fixture.componentInstance.min.set(min);
    await fixture.whenStable();
    // Set only once the form is connected, so that it arrives like any later change by the host.
    // The picker takes a valid Date as it is and reports nothing back, which leaves the control
    // pristine.
    control.setValue(value);
    await fixture.whenStable();
    const field: HTMLInputElement = fixture.nativeElement.querySelector('input');
    field.focus();
    // Keys within one string follow each other without waiting for the page to settle; separate
    // strings wait in between.
    async function press(...keys: string[]) {
      for (const key of keys) {
        await userEvent.keyboard(key);
        await fixture.whenStable();
      }
    }
    return { fixture, control, field, press };
  }

  it('is worked by keyboard, and changes the value only when confirmed', async () => {
    const { control, field, press } = await show(new Date(2026, 9, 15, 16, 30));
    // Chooses the 16th in the calendar, then gives up: the value stays, and the focus is back in
    // the field.
    await press('{ArrowDown}{ArrowRight}{Enter}{Escape}');
    expect([panel(), document.activeElement, control.dirty]).toEqual([null, field, false]);

    // PageDown leads from 15 October to Sunday 15 November, ArrowUp to the 8th, and Home to Monday
    // the 2nd. The next stops raise the hour from 16 to 17 and set the minute to 5.
    await press('{ArrowDown}{PageDown}{ArrowUp}{Home}{Enter}', '{Tab}{ArrowUp}', '{Tab}5{Enter}');
    expect([local(control.value), field.value, panel()]).toEqual([
      '2026-11-02 17:05',
      '11/02/2026, 17:05',
      null,
    ]);

    await press('{ArrowDown}', '{Tab}9{ArrowUp}', '{Enter}');
    expect(local(control.value)).toBe('2026-11-02 10:05');
  });

  it('marks unreadable text and a date before its limit, and keeps the previous value', async () => {
    const { fixture, control, field, press } = await show(
      new Date(2026, 9, 15, 16, 30),
      'both',
      new Date(2026, 9, 1),
    );
    // The rows build on each other: "8:00" keeps the day of the row before, and "3.10.26" keeps
    // its time. Refused text stays in the field as typed, while accepted text is replaced by the
    // formatted value.
    for (const [text, expected] of [
      ['soon', '2026-10-15 16:30'],
      ['9/30/26', '2026-10-15 16:30'],
      ['10/2/26 9:00', '2026-10-02 09:00'],
      ['8:00', '2026-10-02 08:00'],
      ['3.10.26', '2026-10-03 08:00'],
    ]) {
      field.select();
      await press(`${text}{Tab}`);
      const isTaken = local(control.value) !== '2026-10-15 16:30';
      expect([local(control.value), field.value === text, panel()]).toEqual([expected, !isTaken, null]);
      expect(field.getAttribute('aria-invalid')).toBe(isTaken ? null : 'true');
    }

    field.select();
    await press('9/30/26{Tab}');
    // Moving the limit is enough for the refused text to be tried again. It takes its time, 08:00,
    // from the current value.
    fixture.componentInstance.min.set(new Date(2026, 8, 1));
    await fixture.whenStable();
    expect([local(control.value), field.getAttribute('aria-invalid')]).toEqual(['2026-09-30 08:00', null]);

    field.select();
    await press('8/15/26{Tab}');
    // A new start may take the end along.
    fixture.componentInstance.min.set(new Date(2026, 7, 1));
    // The new value resets `isWrong`, but not `isRefused`, so the typed 15 August is still taken
    // and wins over 2 November.
    control.setValue(new Date(2026, 10, 2, 8, 0));
    await fixture.whenStable();
    expect([local(control.value), field.value]).toEqual(['2026-08-15 08:00', '08/15/2026, 08:00']);
  });

  it.each([true, false])(
    'takes an emptied field for no date where there may be none (%s)',
    async (optional) => {
      TestBed.configureTestingModule({ providers: [provideTranslateService()] });
      const value = signal<Date | null>(new Date(2026, 9, 15));
      // There is no form here, so the two-way binding is what carries the null, or its absence, to
      // the host.
      const bindings = [twoWayBinding('defaultValue', value), inputBinding('optional', () => optional)];
      const fixture = TestBed.createComponent(DateTimePickerComponent, { bindings });
      await fixture.whenStable();
      const field: HTMLInputElement = fixture.nativeElement.querySelector('input');
      field.focus();
      field.select();
      await userEvent.keyboard('{Delete}{Enter}');
      await fixture.whenStable();
      expect([value() === null, field.getAttribute('aria-invalid')]).toEqual([
        optional,
        optional ? null : 'true',
      ]);
    },
  );

  it('shows in its open panel what the host changes meanwhile', async () => {
    const { fixture, control, press } = await show(new Date(2026, 9, 15, 16, 30));
    // Nothing has been entered yet, so the open panel moves to the 20th at 09:00, and ArrowRight
    // then reaches the 21st.
    control.setValue(new Date(2026, 9, 20, 9, 0));
    await fixture.whenStable();
    await press('{ArrowDown}{ArrowRight}{Enter}', '{Tab}{Enter}');
    expect(local(control.value)).toBe('2026-10-21 09:00');
  });

  it('keeps a month chosen in its panel when the host refuses it as too early', async () => {
    const end = new Date(2026, 9, 15, 16, 30);
    const { fixture, control, press } = await show(end);
    control.valueChanges.subscribe((date) => {
      // Lets the restored `end` pass, which arrives here again through `setValue`; otherwise the
      // refusal would repeat itself.
      if (date! >= new Date(2026, 5, 18)) return;
      control.setValue(end);
      fixture.componentInstance.isRefused.set(true);
    });
    await page.getByRole('button', { name: 'October 2026' }).click();
    await page.getByRole('gridcell', { name: '2026' }).click();
    await page.getByRole('gridcell', { name: 'June 2026' }).click();
    // Compares identity, not just time: choosing the year had already put an equal but new Date
    // into the control.
    expect(control.value).toBe(end);
    await page.getByRole('button', { name: 'label.closeModal' }).click();
    await fixture.whenStable();
    // The panel still stands on 15 June, since the entered date outlives the refusal. ArrowDown
    // therefore moves a week on, to the 22nd.
    await press('{ArrowDown}{Enter}', '{Tab}{Enter}');
    expect(local(control.value)).toBe('2026-06-22 16:30');
  });

  it('shows its value again when the host refuses a typed date', async () => {
    TestBed.configureTestingModule({ providers: [provideTranslateService()] });
    const value = signal(new Date(2026, 9, 15, 16, 30));
    // A new Date of the same time is needed for the binding to notice a change and overwrite the
    // picker's value. The text is then the same as before, so only the earlier reset in `commit`
    // clears what was typed.
    const refuse = () => value.update((date) => new Date(date));
    const bindings = [inputBinding('defaultValue', value), outputBinding('dateTimeChange', refuse)];
    const fixture = TestBed.createComponent(DateTimePickerComponent, { bindings });
    await fixture.whenStable();
    const field: HTMLInputElement = fixture.nativeElement.querySelector('input');
    field.focus();
    field.select();
    await userEvent.keyboard('10/1/2026, 9:00{Enter}');
    await fixture.whenStable();
    expect(field.value).toBe('10/15/2026, 16:30');
  });

  it('takes a day at once where there is no time, mirrors its arrows and stops at its limit', async () => {
    const min = new Date(2026, 9, 14, 18, 0);
    const { fixture, control, press } = await show(new Date(2026, 9, 15, 9, 0), 'calendar', min);
    await press('{Escape}');
    fixture.nativeElement.dir = 'rtl';
    // From right to left, ArrowRight goes a day back, to the 14th. The second press would reach
    // the 13th and is held at the limit. Choosing the 14th at 09:00 is then raised to the minimum,
    // 18:00.
    await press('{ArrowDown}{ArrowRight}{ArrowRight}{Enter}');
    expect([control.value, panel()]).toEqual([min, null]);
  });

  it('is written anew from the first click on', async () => {
    const { control, field, press } = await show(new Date(2026, 9, 15, 16, 30));
    await press('{Escape}{Tab}');
    // A click that merely placed the caret would mix the typed text into the old one.
    await userEvent.click(field);
    await press('12/24/2026, 18:30{Enter}');
    expect(local(control.value)).toBe('2026-12-24 18:30');
  });

  // Cancelling drops the typed text together with its error. Setting takes a readable date, but
  // leaves "soon" marked as wrong with the former value in place.
  it.each([
    ['12/24/2026, 18:30', 'cancelBtnLabel', '2026-10-15 16:30', null],
    ['soon', 'cancelBtnLabel', '2026-10-15 16:30', null],
    ['12/24/2026, 18:30', 'setBtnLabel', '2026-12-24 18:30', null],
    ['soon', 'setBtnLabel', '2026-10-15 16:30', 'true'],
  ])('with "%s" typed, %s leaves %s', async (text, button, expected, isWrong) => {
    const { control, field, press } = await show(new Date(2026, 9, 15, 16, 30));
    await press(text);
    // No translations are loaded, so the buttons go by their keys.
    await page.getByRole('button', { name: `owlDateTime.${button}` }).click();
    await press('{Tab}');
    expect([local(control.value), field.getAttribute('aria-invalid')]).toEqual([expected, isWrong]);
  });

  it('keeps a typed hour when the next press comes before the page is drawn, as on touch screens', async () => {
    const { control, press } = await show(new Date(2026, 9, 15, 9, 30));
    const [hour, minute] = [...panel()!.querySelectorAll<HTMLInputElement>('[role="spinbutton"]')];
    // Runs without any await, so nothing is redrawn between the typed hour and the click. Handlers
    // that relied on rendered values would work with the former hour.
    const pressRightAfterTyping = (text: string, target: Element) => {
      hour.value = text;
      hour.dispatchEvent(new Event('change'));
      (target as HTMLElement).click();
    };
    pressRightAfterTyping('17', minute.nextElementSibling!);
    // The day must take over the 18 typed just now, and the minute that the first click raised
    // from 30 to 31.
    pressRightAfterTyping('18', page.getByRole('gridcell', { name: 'October 20' }).element());
    await press('{Tab}{Enter}');
    expect(local(control.value)).toBe('2026-10-20 18:31');
  });

  it('reaches another year through its title', async () => {
    const { control } = await show(new Date(2028, 1, 29, 9, 0));
    await page.getByRole('button', { name: 'February 2028' }).click();
    await page.getByRole('gridcell', { name: '2031' }).click();
    // 2031 has no 29 February, so the day is clipped to the 28th, and June keeps the 28th. Both
    // choices reach the control without being confirmed.
    expect(local(control.value)).toBe('2031-02-28 09:00');
    await page.getByRole('gridcell', { name: 'June 2031' }).click();
    expect(local(control.value)).toBe('2031-06-28 09:00');
  });

  it('keeps the time of day across a change of the clocks, and steps over the skipped hour', async () => {
    // Must come before the first Date is built, as its constructor reads the local zone.
    await setTimeZone('Europe/Berlin');
    try {
      const { control, press } = await show(new Date(2026, 2, 28, 3, 30));
      await press('{ArrowDown}{ArrowRight}{Enter}', '{Tab}{Enter}');
      // 03:30 is UTC+2 on the 29th, hence 01:30 UTC. Adding 24 hours instead would have given
      // 04:30 local time.
      expect(control.value?.toISOString()).toBe('2026-03-29T01:30:00.000Z');
      await press('{ArrowDown}', '{Tab}{ArrowDown}', '{Enter}');
      // One step down from 3 passes over 2, which does not exist that night, and arrives at 1.
      expect(local(control.value)).toBe('2026-03-29 01:30');
    } finally {
      await setTimeZone('');
    }
  });
});
