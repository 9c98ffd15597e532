/*
 * Tests the search field together with the keyboard lists, from typing to the choice of an entry.
 * The first host puts both side by side and writes what they report into one log, so that the
 * order of reports and choices can be compared; the other two put a list into a search select,
 * where it opens in an overlay. Keys are dispatched as events, mostly on the field, and the tests
 * wait for Angular to draw before they read the highlight.
 */
import { ChangeDetectionStrategy, Component, signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideTranslateService } from '@ngx-translate/core';

import { SearchInputComponent } from '../controls/search-input.component';
import { SearchSelectComponent } from '../controls/search-select.component';
import { RowWindowDirective } from './row-window.directive';
import { SelectScrollerItemComponent } from './select-scroller-item.component';
import { SelectScrollerComponent } from './select-scroller.component';
import { SelectionListComponent, SelectionListItemComponent } from './selection-list.component';

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [SearchInputComponent, SelectScrollerComponent, SelectScrollerItemComponent],
  template: `
    <app-search-input
      [isListLoading]="isLoading()"
      (_searchTermChange)="log.push('now ' + $event)"
      (searchTermChange)="log.push('later ' + $event)"
      (onSearch)="log.push('search ' + $event)"
    />
    <app-select-scroller>
      @for (name of names(); track name) {
        <app-select-scroller-item (select)="log.push(name)">{{ name }}</app-select-scroller-item>
      }
    </app-select-scroller>
    <button (click)="log.push('button')">Create</button>
    <div role="dialog" tabindex="-1">A question above the list</div>
  `,
})
class HostComponent {
  readonly names = signal(['Ada', 'Ben', 'Cleo']);
  readonly isLoading = signal(false);
  /**
   * Reports of the field have a prefix and a space, as in "now be"; a chosen entry is logged by
   * its bare name.
   */
  readonly log: string[] = [];
}

describe('search field and keyboard list', () => {
  async function setUp() {
    TestBed.configureTestingModule({ providers: [provideTranslateService()] });
    const fixture = TestBed.createComponent(HostComponent);
    await fixture.whenStable();
    const element: HTMLElement = fixture.nativeElement;
    // Dispatches before it first waits, so a signal set just before the call is not yet drawn when
    // the key arrives.
    const press = async (key: string, target: EventTarget = document.body) => {
      // Were it not cancelable, defaultPrevented would stay false whatever a listener did.
      const event = new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true });
      target.dispatchEvent(event);
      await fixture.whenStable();
      return event;
    };
    const { names, log } = fixture.componentInstance;
    const highlighted = () => element.querySelector('.highlighted')?.textContent;
    return { fixture, element, press, names, log, highlighted };
  }

  it('reports typing at once, and once more when it pauses', async () => {
    const { element, log } = await setUp();
    const field = element.querySelector('input')!;
    for (const text of ['m', 'ma', 'mar']) {
      field.value = text;
      field.dispatchEvent(new Event('input'));
    }
    // The log only grows, so a report for m or ma after a pause would make this fail for good.
    await vi.waitFor(() => expect(log).toEqual(['now m', 'now ma', 'now mar', 'later mar', 'search mar']));
  });

  // Each case gives the events between Enter and the arrival of the results, then the names chosen
  // in the end. The word after an event's name is the key, or the text to add.
  it.each([
    ['chooses the first one found', [], ['Ben']],
    ['chooses it, too, for somebody who goes on typing', ['keydown n'], ['Ben']],
    ['forgets it with a text that came without a key', ['input n'], []],
    ['forgets it on Escape', ['keydown Escape'], []],
    ['forgets it once the field is left', ['blur'], []],
  ])('when Enter comes before the list: %s', async (_, events, chosen) => {
    const { element, fixture, press, names, log } = await setUp();
    const { isLoading } = fixture.componentInstance;
    const field = element.querySelector('input')!;
    const type = (text: string) => {
      field.value += text;
      field.dispatchEvent(new Event('input', { bubbles: true }));
    };
    type('be');
    isLoading.set(true);
    await press('Enter', field);
    // Enter has already brought the search, and nothing is chosen yet, although the old entries
    // are still there.
    expect(log).toEqual(['now be', 'later be', 'search be']);
    for (const [name, key] of events.map((event) => event.split(' ')))
      if (name === 'keydown') await press(key, field);
      else if (name === 'input') type(key);
      else field.dispatchEvent(new Event(name));
    // The results and the end of loading are set together, so no drawing comes between them.
    names.set(['Ben', 'Cleo']);
    isLoading.set(false);
    await fixture.whenStable();
    // A second change of the list shows that the waiting Enter is used up: Cleo must not be chosen
    // after Ben.
    names.set(['Cleo']);
    await fixture.whenStable();
    expect(log.filter((entry) => !entry.includes(' '))).toEqual(chosen);
  });

  it('chooses nobody between the search and the drawing of what it found', async () => {
    const { element, fixture, press, names, log } = await setUp();
    const field = element.querySelector('input')!;
    const enter = vi.fn(() => void press('Enter', field));
    // The template calls push on this very array, so replacing it here lets the test act at the
    // moment of the search report.
    log.push = (entry) => {
      if (entry === 'search be') {
        names.set(['Ben']);
        // As a microtask, Enter comes after the report has been handled but ahead of the drawing,
        // while Ada still heads the list on the page.
        queueMicrotask(enter);
      }
      // Calling log.push here would run this function again without end.
      return Array.prototype.push.call(log, entry);
    };
    field.value = 'be';
    field.dispatchEvent(new Event('input'));
    await vi.waitFor(() => expect(enter).toHaveBeenCalled());
    await fixture.whenStable();
    // Ben, not Ada, shows that Enter waited for the new entries. The copy holds just the entries,
    // without the replaced push.
    expect([...log]).toEqual(['now be', 'later be', 'search be', 'Ben']);
  });

  it('lets Tab leave the field unless its owner wants to decide', async () => {
    const { element, press } = await setUp();
    expect((await press('Tab', element.querySelector('input')!)).defaultPrevented).toBe(false);
  });

  it('moves between its ends, chooses with Enter and begins anew with other entries', async () => {
    const { press, names, log, highlighted, fixture } = await setUp();
    expect(highlighted()).toBe('Ada');
    // With a highlight that stops at both ends, the keys lead from Ada over Ben to Cleo, where a
    // further Down changes nothing.
    for (const key of ['ArrowUp', 'ArrowDown', 'ArrowDown', 'ArrowDown', 'Enter', 'ArrowDown'])
      await press(key);
    expect(log).toEqual(['Cleo']);

    names.set(['Ada', 'Ben', 'Cleo', 'Dana']); // a further page
    await fixture.whenStable();
    // Cleo is in the next list as well, so its presence alone does not decide: entries added
    // behind leave the highlight, while a list that has lost Ada at its front starts over.
    expect(highlighted()).toBe('Cleo');
    names.set(['Ben', 'Cleo']); // another search
    await fixture.whenStable();
    expect(highlighted()).toBe('Ben');
  });

  it('chooses once, until somebody types or moves on', async () => {
    const { press, names, log, highlighted, element } = await setUp();
    await press('ArrowDown');
    await press('Enter');
    names.set(['Ada', 'Cleo']); // the chosen one stands elsewhere now
    await press('Enter');
    // After a choice the list rests: the second Enter picks neither Ben again nor the entry that
    // took its place, and nothing is highlighted until the next arrow key.
    expect([log, highlighted()]).toEqual([['Ben'], undefined]);
    await press('ArrowDown');
    expect(highlighted()).toBe('Ada');
    await press('Enter');
    // Typing ends the rest without an arrow key, so the next Enter chooses Ada a second time.
    element.querySelector('input')!.dispatchEvent(new Event('input', { bubbles: true }));
    await press('Enter', element);
    // The field may log reports between the choices, so only the first two entries and the last
    // are compared.
    expect(log.slice(0, 2)).toEqual(['Ben', 'Ada']);
    expect(log.at(-1)).toBe('Ada');
  });

  it.each(['button', '[role="dialog"]'])('leaves Enter to a focused %s', async (other) => {
    const { element, press, log } = await setUp();
    const event = await press('Enter', element.querySelector(other)!);
    // The default action has to remain, since that is how the browser turns Enter into a click on
    // a button. A dispatched event causes no such click, so the log stays empty.
    expect(event.defaultPrevented).toBe(false);
    expect(log).toEqual([]);
  });

  it('takes the keys of the dialog that its floating list belongs to, though the overlays came first', async () => {
    const { element, press, log } = await setUp();
    // Makes the fixture look like the overlay container, with the dialog after it in the document.
    // The list is thus not inside the dialog whose keys it has to take.
    element.classList.add('cdk-overlay-container');
    const dialog = document.createElement('div');
    dialog.setAttribute('role', 'dialog');
    element.after(dialog);
    await press('Enter', dialog);
    expect(log).toEqual(['Ada']);
    // It was added beside the fixture, which does not remove it, and a dialog left over could
    // affect later tests.
    dialog.remove();
  });
});

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [SearchSelectComponent, SelectionListComponent, SelectionListItemComponent],
  template: `
    <app-search-select [selectionOverlay]="true">
      <app-selection-list>
        @for (name of ['Ada', 'Ben']; track name) {
          <app-selection-list-item (select)="chosen.push(name)">{{ name }}</app-selection-list-item>
        }
      </app-selection-list>
    </app-search-select>
  `,
})
class SelectHostComponent {
  readonly chosen: string[] = [];
}

it('chooses from a search select by keyboard, and only while its list is open', async () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(SelectHostComponent);
  await fixture.whenStable();
  const field: HTMLInputElement = fixture.nativeElement.querySelector('input');
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      // Waits ahead of each key, so that it meets the list as the previous one left it.
      await fixture.whenStable();
      field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
    }
  };

  await press('Enter');
  field.dispatchEvent(new FocusEvent('focus'));
  // The first Enter finds the list closed. Once it is open, Down moves from Ada to Ben and Enter
  // chooses it; after Escape the last Enter adds nothing.
  await press('ArrowDown', 'Enter', 'Escape', 'Enter');
  expect(fixture.componentInstance.chosen).toEqual(['Ben']);
});

@Component({
  changeDetection: ChangeDetectionStrategy.OnPush,
  imports: [RowWindowDirective, SearchSelectComponent, SelectionListComponent, SelectionListItemComponent],
  template: `
    <app-search-select [selectionOverlay]="true">
      <app-selection-list [searchedBy]="search()">
        <div #near="rowWindow" [appRowWindow]="found()" [rowHeight]="50">
          @for (row of near.drawn(); track row.id) {
            <app-selection-list-item (select)="chosen.push(row.id)">{{ row.id }}</app-selection-list-item>
          }
        </div>
      </app-selection-list>
    </app-search-select>
  `,
})
class LongListHostComponent {
  readonly search = signal('');
  readonly found = signal(Array.from({ length: 500 }, (_, id) => ({ id })));
  readonly chosen: number[] = [];
}

it('keeps the highlight of a long list on its entry while others are scrolled to, and begins other results at the top', async () => {
  TestBed.configureTestingModule({ providers: [provideTranslateService()] });
  const fixture = TestBed.createComponent(LongListHostComponent);
  const { search, found, chosen } = fixture.componentInstance;
  await fixture.whenStable();
  const field: HTMLInputElement = fixture.nativeElement.querySelector('input');
  field.dispatchEvent(new FocusEvent('focus'));
  // The overlay lies outside the fixture's element, so the list is looked up in the whole
  // document.
  const list = await vi.waitFor(() => document.querySelector('.cdk-overlay-pane app-selection-list')!);
  const highlighted = () => {
    const entry = list.querySelector('.highlighted')!;
    // Places count from 1 over the whole list: id 2 is number 3 of 500, however few are drawn.
    return [entry.textContent, entry.getAttribute('aria-posinset'), entry.getAttribute('aria-setsize')];
  };
  const press = async (...keys: string[]) => {
    for (const key of keys) {
      field.dispatchEvent(new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }));
      await fixture.whenStable();
    }
  };
  const scrollTo = async (row: number) => {
    list.scrollTop = row * 50;
    await vi.waitFor(() => expect(list.textContent).toContain(`${row}`));
  };

  await press('ArrowDown', 'ArrowDown');
  expect(highlighted()).toEqual(['2', '3', '500']);
  await scrollTo(300);
  expect(list.querySelectorAll('[role="option"]').length).toBeLessThan(60);
  // This reads the page, so entry 2 must still be drawn although the list shows the rows around
  // 300.
  expect(highlighted()).toEqual(['2', '3', '500']);
  // Enter acts on the highlighted entry, not on a visible one, and Down goes on to 3, whose row
  // has to be drawn again first.
  await press('Enter', 'ArrowDown', 'Enter');
  expect(chosen).toEqual([2, 3]);

  await scrollTo(300);
  search.set('a');
  field.dispatchEvent(new Event('input', { bubbles: true }));
  found.update((rows) => rows.slice(100));
  // Cutting off the first 100 leaves 400 entries headed by id 100. Row 300 is still among them,
  // yet the list must not stay there. While nothing is highlighted the helper throws, and waitFor
  // tries again.
  await vi.waitFor(() => expect(highlighted()).toEqual(['100', '1', '400']));
});
