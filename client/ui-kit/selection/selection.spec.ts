/*
 * Tests the selection components in a browser, with real focus and key presses. `show` creates a
 * component, sets its inputs and focuses its field; the tests then press keys or click entries and
 * compare the emitted values with what the page shows. Each step waits for the fixture to settle,
 * since the components render through signals.
 */
import type { Type } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideTranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';

import { ItemSelectorComponent } from './item-selector.component';
import { SelectBoxComponent } from './select-box.component';
import { SelectionItemComponent } from './selection-item.component';

/**
 * The translations are empty, so keys and texts appear as they were given.
 */
async function show<C>(component: Type<C>, inputs: object) {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(component);
  const set = (values: object) => {
    for (const [name, value] of Object.entries(values)) fixture.componentRef.setInput(name, value);
    return fixture.whenStable();
  };
  await set(inputs);
  // Keys go to the focused element, so the first input or button has to have focus before `press`
  // is used.
  const field: HTMLInputElement = fixture.nativeElement.querySelector('input, button');
  field.focus();
  // The fixture settles after each argument, not after each key within one: '{Escape}{Delete}' is
  // sent in one go.
  async function press(...keys: string[]) {
    for (const key of keys) {
      await userEvent.keyboard(key);
      await fixture.whenStable();
    }
  }
  return { instance: fixture.componentInstance, set, field, press };
}

/**
 * Looks through the whole document, so that entries in an overlay outside the fixture are found
 * too.
 */
const entries = () => [...document.querySelectorAll<HTMLElement>('[role="option"]')];
const texts = () => entries().map((entry) => entry.textContent.trim());

describe('item selector', () => {
  const items = ['Channel A', 'Board', 'Planning'].map((name, id) => ({ id, name }));

  it('applies its search to items that arrive later', async () => {
    const { set, press } = await show(ItemSelectorComponent, { availableItems: items.slice(0, 2) });
    await press('ANN');
    // "ANN" is in Channel and in Planning, whatever the case, but Planning is not among the first
    // two items.
    await expect.poll(texts).toEqual(['Channel A']);
    await set({ availableItems: items });
    expect(texts()).toEqual(['Channel A', 'Planning']);
  });

  it.each([
    [
      true,
      [
        [0, 1],
        [0, 1, 2],
        [0, 1],
      ],
    ],
    [false, [[1], [2], []]],
  ])('toggles items and leaves the preselection alone (several: %s)', async (allowMultiSelect, expected) => {
    const preselectedItems = [items[0]];
    const { instance } = await show(ItemSelectorComponent, {
      availableItems: items,
      preselectedItems,
      allowMultiSelect,
    });
    const choices: unknown[] = [];
    instance.onSelectionChanged.subscribe((chosen) => choices.push(chosen.map(({ id }) => id)));
    // Item 0 is chosen beforehand. With several allowed, the clicks add 1, add 2 and remove 2.
    // With one allowed, 1 replaces 0, 2 replaces 1, and the second click on 2 leaves nothing.
    for (const position of [1, 2, 2]) entries()[position].click();
    expect([choices, preselectedItems]).toEqual([expected, [items[0]]]);
  });
});

describe('select box', () => {
  // Value and position are equal here, and the second option is disabled.
  const options = Array.from({ length: 5000 }, (_, value) => ({
    value,
    text: `Site ${value}`,
    disabled: value === 1,
  }));

  it('opens a long list at the chosen option, and searches by keyboard', async () => {
    const { instance, field, press } = await show(SelectBoxComponent, {
      options,
      value: 4000,
      searchable: true,
    });
    const changes: unknown[] = [];
    instance.valueChange.subscribe((value) => changes.push(value));
    await press('{ArrowDown}');
    await expect.poll(texts).toContain('Site 4000');
    // Of the 5000 options, only the rows around the visible part are in the page.
    expect(entries().length).toBeLessThan(50);

    // No option fits the text, so Enter finds nothing to choose, and the field shows the old
    // choice again.
    await press('nothing', '{Enter}', '{Escape}');
    expect([field.value, changes]).toEqual(['Site 4000', []]);
    // "e" replaces the text of the closed box, and the term grows to "e 123". That fits Site 123
    // first and then Site 1230, which the arrow reaches.
    await press('e', ' 123', '{ArrowDown}', '{Enter}');
    expect([field.value, changes, entries()]).toEqual(['Site 1230', [1230], []]);
  });

  it('collects several options, skips a disabled one and can be emptied', async () => {
    const { instance, press } = await show(SelectBoxComponent, { options, multiple: true, clearable: true });
    const changes: unknown[] = [];
    instance.registerOnChange((value) => changes.push(value));
    // The first space opens the list and the second chooses 0. The next pair lands on the disabled
    // 1 and changes nothing, the one after adds 2. Delete works on the closed box.
    await press(' ', ' ', '{ArrowDown} ', '{ArrowDown} ', '{Escape}{Delete}');
    expect(changes).toEqual([[0], [0, 2], []]);
  });
});

it('ticks a card by keyboard, unless it is disabled', async () => {
  const { instance, set, field, press } = await show(SelectionItemComponent, { title: 'Import' });
  await press(' ');
  await set({ disabled: true });
  // The space has ticked the card. A click on the disabled button must not untick it.
  field.click();
  expect(instance.isSelected()).toBe(true);
});
