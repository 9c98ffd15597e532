/*
 * Checks fields, buttons, lists, a slider and a draggable window by what a user does and then
 * sees: keys, clicks and pointer moves on one side, DOM, form values and outputs on the other.
 * Apart from the first test, which only calls a function, they create a component, set its inputs
 * and let it settle before they act. Small host components serve where a form, a form control,
 * projected content or several fields are needed. The providers are the same for all: no routes,
 * no translations and a browser that is not mobile.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { FormControl, ReactiveFormsModule } from '@angular/forms';
import { provideRouter } from '@angular/router';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';

import { BrowserSupportService } from '@core/services/browser-support.service';

import { ButtonComponent } from '../button/button.component';
import { iconAddress } from '../icon/icon.component';
import { ButtonListComponent } from '../lists/button-list.component';
import { type FilterResult, OptionsListComponent } from '../lists/options-list.component';
import { SliderComponent, SliderItemComponent } from '../panels/slider.component';
import { DraggableWindowComponent } from '../window/draggable-window.component';
import { LabelInputComponent } from './label-input.component';
import { SearchInputComponent } from './search-input.component';
import { ToggleComponent } from './toggle.component';

beforeEach(() => {
  TestBed.configureTestingModule({
    providers: [
      provideRouter([]),
      provideTranslateService(),
      { provide: BrowserSupportService, useValue: { isMobileBrowser: false } },
    ],
  });
});

it('draws the filled form of an icon where there is one, and nothing for other texts', () => {
  // "chat" has a filled form, "close" falls back to its plain one. "constructor" is a name that
  // every plain object inherits, so a careless lookup would take it for an icon. What follows the
  // "#" is the id of the symbol.
  const symbols = (['chat', 'close', 'constructor', '', undefined] as const).map((icon) =>
    iconAddress(icon, true)?.split('#').pop(),
  );
  expect(symbols).toEqual(['icon-chat_filled', 'icon-close', undefined, undefined, undefined]);
});

it('takes no Enter that was pressed before the field had the focus', async () => {
  const fixture = TestBed.createComponent(LabelInputComponent);
  const enter = vi.fn();
  fixture.componentInstance.enter.subscribe(enter);
  await fixture.whenStable();
  const field: HTMLElement = fixture.nativeElement.querySelector('input');
  const send = (type: string) => field.dispatchEvent(new KeyboardEvent(type, { key: 'Enter' }));
  // A release without a press, as when Enter went down on a button that then moved the focus here.
  // It must not count; only a press and a release that both reach the field do.
  send('keyup');
  expect(enter).not.toHaveBeenCalled();
  send('keydown');
  send('keyup');
  expect(enter).toHaveBeenCalledOnce();
});

it.each([{ type: 'number' }, { numeric: true }])(
  'takes Arabic and Persian digits for a number: %o',
  async (inputs) => {
    const fixture = TestBed.createComponent(LabelInputComponent);
    for (const [name, value] of Object.entries(inputs)) fixture.componentRef.setInput(name, value);
    const report = vi.fn();
    fixture.componentInstance.registerOnChange(report);
    await fixture.whenStable();
    const field: HTMLInputElement = fixture.nativeElement.querySelector('input');
    field.focus();
    // An Arabic three, a Persian five and a Latin zero, typed one by one so that each passes
    // through the conversion with the earlier ones already in the field.
    for (const typed of ['٣', '۵', '0']) await userEvent.keyboard(typed);
    // lastCall is the list of arguments, hence the inner array. The form gets the text "350" and
    // not a number.
    expect([field.value, report.mock.lastCall]).toEqual(['350', ['350']]);
  },
);

it('leads by Tab from field to field, and back over the switch of a password', async () => {
  @Component({
    changeDetection: ChangeDetectionStrategy.OnPush,
    imports: [LabelInputComponent, SearchInputComponent],
    template: `<app-label-input /><app-label-input type="password" /><app-search-input /><input />`,
  })
  class HostComponent {}
  const fixture = TestBed.createComponent(HostComponent);
  await fixture.whenStable();
  const fields: HTMLInputElement[] = [...fixture.nativeElement.querySelectorAll('input')];
  // Presses the keys of each text, where braces name a special key, lets the page settle in
  // between and returns what all four fields then hold.
  const type = async (...texts: string[]) => {
    for (const text of texts) {
      await userEvent.keyboard(text);
      await fixture.whenStable();
    }
    return fields.map(({ value }) => value);
  };
  fields[0].focus();
  const typed = ['Finn', 'van Dijk', 'a b', 'c d'];
  // A single Tab leads from the password to the search field, so the switch between them is no
  // stop on the way forward.
  expect(await type('Finn', '{Tab}', 'van Dijk', '{Tab}', 'a b', '{Tab}', 'c d')).toEqual(typed);
  const back = '{Shift>}{Tab}{/Shift}';
  // Backwards it is one: the first step leads from the last field to the search field, the second
  // to the switch. The space presses it, which shows the password as plain text and leaves all
  // values as they were.
  expect([await type(back, back, ' '), fields[1].type]).toEqual([typed, 'text']);

  // With the mouse the switch must not take the focus: the "!" typed after the click still lands
  // at the end of the password, which is hidden again.
  fields[1].focus();
  await userEvent.click(fixture.nativeElement.querySelectorAll('app-label-input button')[1]);
  expect([await type('!'), fields[1].type]).toEqual([['Finn', 'van Dijk!', 'a b', 'c d'], 'password']);
});

it('sends a form once until its button shows whether it works, and while it does', async () => {
  @Component({
    changeDetection: ChangeDetectionStrategy.OnPush,
    imports: [ButtonComponent],
    template: `
      <form (submit)="log.push('submit'); $event.preventDefault()">
        <app-button type="submit" [loading]="isBusy()" (clicked)="log.push('clicked')" />
      </form>
    `,
  })
  class HostComponent {
    readonly isBusy = signal(false);
    readonly log: string[] = [];
  }
  const fixture = TestBed.createComponent(HostComponent);
  document.body.append(fixture.nativeElement);
  await fixture.whenStable();
  const button: HTMLElement = fixture.nativeElement.querySelector('button');
  // The click comes before the submit that it causes, which gives the order in the log.
  button.click();
  fixture.componentInstance.isBusy.set(true);
  // The host is busy already, but the button has not been drawn again and cannot show it. This
  // press has to be dropped all the same, as has the one after whenStable, when the button shows
  // that it is loading.
  button.click();
  await fixture.whenStable();
  button.click();
  expect(fixture.componentInstance.log).toEqual(['clicked', 'submit']);

  fixture.componentInstance.isBusy.set(false);
  // Each press now comes after the button has settled, so both count: two entries from before and
  // two for each press make six.
  for (let i = 0; i < 2; i++) {
    await fixture.whenStable();
    button.click();
  }
  expect(fixture.componentInstance.log).toHaveLength(6);
});

it('takes a double click for one press where it would take the next step, and for two elsewhere', async () => {
  // The look decides: the first two kinds take a double click for one press, a plain text button
  // counts both clicks.
  for (const [look, value, count] of [
    ['buttonType', 'containedButton', 1],
    ['buttonTypeNew', 'textButtonPrimary', 1],
    ['buttonType', 'textButton', 2],
  ] as const) {
    const fixture = TestBed.createComponent(ButtonComponent);
    fixture.componentRef.setInput(look, value);
    const press = vi.fn();
    fixture.componentInstance.clicked.subscribe(press);
    document.body.append(fixture.nativeElement);
    await fixture.whenStable();
    const button: HTMLElement = fixture.nativeElement.querySelector('button');
    // Browsers number the clicks of a series in detail, so 2 marks the second half of a double
    // click.
    for (const detail of [1, 2]) {
      button.dispatchEvent(new MouseEvent('click', { detail }));
      // Settling in between makes sure that the second click is dropped for its number and not
      // because the button still waits to be drawn.
      await fixture.whenStable();
    }
    // The second argument of expect names the look in the message of a failure.
    expect(press, value).toHaveBeenCalledTimes(count);
    fixture.destroy();
  }
});

it('switches at once, or after a question was answered with yes', async () => {
  @Component({
    changeDetection: ChangeDetectionStrategy.OnPush,
    imports: [ReactiveFormsModule, ToggleComponent],
    template: `<app-toggle [formControl]="control" [confirmationTitle]="question" />`,
  })
  class HostComponent {
    readonly control = new FormControl(false);
    question = '';
  }
  const create = async (question: string) => {
    const fixture = TestBed.createComponent(HostComponent);
    // A plain field and no signal: it has to be set before the first drawing, because a later
    // change would not mark the OnPush host for a check.
    fixture.componentInstance.question = question;
    await fixture.whenStable();
    const toggle: HTMLElement = fixture.nativeElement.querySelector('app-toggle');
    const click = async () => {
      toggle.click();
      await fixture.whenStable();
    };
    return { fixture, click, control: fixture.componentInstance.control };
  };
  const plain = await create('');
  await plain.click();
  expect(plain.control.value).toBe(true);
  // A disabled control keeps its value when the toggle is clicked.
  plain.control.disable();
  await plain.click();
  expect(plain.control.value).toBe(true);

  const asking = await create('Really?');
  // Clicks the toggle, checks that the value waits for the answer, then presses the button at this
  // position in the dialog, which must be gone afterwards. Button 0 leaves the value at false,
  // button 1 switches it.
  const answer = async (position: number) => {
    await asking.click();
    expect(asking.control.value).toBe(false);
    document.querySelectorAll<HTMLElement>('[role="dialog"] app-button button')[position].click();
    await asking.fixture.whenStable();
    expect(document.querySelector('[role="dialog"]')).toBeNull();
  };
  await answer(0);
  expect(asking.control.value).toBe(false);
  await answer(1);
  expect(asking.control.value).toBe(true);
});

it('puts row actions without an icon into the menu', async () => {
  const fixture = TestBed.createComponent(ButtonListComponent);
  const callbackFn = vi.fn();
  const button = (id: number, icon?: string) => ({ id, icon, displayString: `${id}`, callbackFn });
  fixture.componentRef.setInput('buttons', [
    button(0, 'edit'),
    button(1),
    button(2, 'star'),
    button(3, 'trash'),
  ]);
  fixture.componentRef.setInput('maxNumDisplayedButton', 3);
  fixture.componentRef.setInput('object', 'row');
  const element: HTMLElement = fixture.nativeElement;
  // Without ids all buttons are allowed. Returns the icons in the order of the DOM, where
  // "moreVertical" stands for the menu.
  const shown = async (ids?: number[]) => {
    fixture.componentRef.setInput('buttonsToDisplay', ids);
    await fixture.whenStable();
    return [...element.querySelectorAll('[data-icon]')].map((icon) => icon.getAttribute('data-icon'));
  };
  // The menu takes one of the three places. Button 1 has no icon and "trash" finds no room, so
  // both are left to the menu.
  expect(await shown()).toEqual(['edit', 'star', 'moreVertical']);
  element.querySelector<HTMLElement>('app-icon')!.click();
  // All four buttons share the callback, so this also shows that no other one ran. It receives the
  // object of the row.
  expect(callbackFn).toHaveBeenCalledExactlyOnceWith('row');
  // The menu alone remains here, although button 3 has an icon. An empty list, unlike a missing
  // one, leaves not even the menu.
  expect(await shown([1, 3])).toEqual(['moreVertical']);
  expect(await shown([])).toEqual([]);
});

it('counts false and 0 as chosen filters, an empty list not', async () => {
  const fixture = TestBed.createComponent(OptionsListComponent);
  const results: FilterResult[] = [];
  fixture.componentInstance.onValuesChanged.subscribe((result) => results.push(result));
  const options = [true, false].map((value) => ({ value, text: `${value}` }));
  fixture.componentRef.setInput('menus', [
    { key: 'one', header: 'one', placeholder: '', options },
    { key: 'many', header: 'many', placeholder: '', options, multiple: true },
  ]);
  await fixture.whenStable();
  const choose = async (menu: number, entry: number) => {
    fixture.nativeElement.querySelectorAll('[role="combobox"]')[menu].click();
    await fixture.whenStable();
    document.querySelectorAll<HTMLElement>('[role="option"]')[entry].click();
    await fixture.whenStable();
  };
  // Picks false in the single menu, which counts as one filter although the value is falsy. The
  // other menu, not touched yet, reports null.
  await choose(0, 1);
  await choose(1, 0);
  // Choosing the same entry again takes it out. The list stays as an empty array and does not go
  // back to null, and the count falls from 2 to 1.
  await choose(1, 0);
  expect(results).toEqual([
    { values: { one: false, many: null }, count: 1 },
    { values: { one: false, many: [true] }, count: 2 },
    { values: { one: false, many: [] }, count: 1 },
  ]);
});

it('moves on from a chosen slide, starts again after the last, and can be paused', async () => {
  @Component({
    changeDetection: ChangeDetectionStrategy.OnPush,
    imports: [SliderComponent, SliderItemComponent],
    template: `<app-slider [autoplay]="10"
      ><app-slider-item /><app-slider-item /><app-slider-item
    /></app-slider>`,
  })
  class HostComponent {}
  // Has to come before the component is created, so that the slider starts its timer on the faked
  // clock.
  vi.useFakeTimers();
  try {
    const fixture = TestBed.createComponent(HostComponent);
    // Draws by hand after each step, then gives the position of the active slide, or -1 if there
    // is none.
    const active = () => {
      fixture.detectChanges();
      const slides: Element[] = [...fixture.nativeElement.querySelectorAll('app-slider-item')];
      return slides.map((slide) => slide.classList.contains('active')).indexOf(true);
    };
    const seen = [active()];
    // The input counts seconds: an autoplay of 10 moves on after 10,000 milliseconds.
    vi.advanceTimersByTime(10_000);
    seen.push(active());
    // Jumps from slide 1 to slide 2, the last one, so the next ten seconds lead back to slide 0.
    // Once paused, ten more change nothing.
    fixture.nativeElement.querySelectorAll('button')[2].click();
    seen.push(active());
    vi.advanceTimersByTime(10_000);
    seen.push(active());
    fixture.nativeElement.querySelector('.pause').click();
    vi.advanceTimersByTime(10_000);
    seen.push(active());
    expect(seen).toEqual([0, 1, 2, 0, 0]);
  } finally {
    // Runs even if an expectation fails; otherwise the following tests would wait on a clock that
    // stands still.
    vi.useRealTimers();
  }
});

it('keeps a dragged window inside the page', async () => {
  const fixture = TestBed.createComponent(DraggableWindowComponent);
  const element: HTMLElement = fixture.nativeElement;
  document.body.append(element);
  await fixture.whenStable();
  const pointer = (type: string, clientX: number, clientY: number) =>
    element.dispatchEvent(new PointerEvent(type, { clientX, clientY, isPrimary: true, bubbles: true }));
  const corner = () => [element.offsetLeft, element.offsetTop];
  pointer('pointerdown', 10, 10);
  pointer('pointermove', 60, 40);
  // Kept for the last expectation: within the page the window does follow the pointer.
  const free = corner();
  pointer('pointermove', -5000, 5000);
  // Far beyond the lower left corner the left edge stops at 0 and the top at the height of the
  // page less that of the window, which keeps all of it visible.
  expect(corner()).toEqual([0, document.documentElement.clientHeight - element.offsetHeight]);
  pointer('pointerup', -5000, 5000);
  // After the release a move no longer drags, so the left edge stays where it was.
  pointer('pointermove', 10, 10);
  expect(corner()[0]).toBe(0);
  expect(free[0]).toBeGreaterThan(0);
});
