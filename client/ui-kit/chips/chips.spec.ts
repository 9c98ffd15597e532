/*
 * Checks how a list of chips shortens itself, removes chips and names roles. The first three tests
 * create the container, set its inputs by name and wait until the fixture has settled before they
 * read the DOM; the last calls the naming function alone. The rows of the dialog are looked up in
 * the whole document, not below the fixture's element. In the second test the subscriber plays the
 * host, which answers each removal with a shorter list.
 */
import { TestBed } from '@angular/core/testing';
import { Brands } from '@base/brands';
import { Role } from '@core/models/company/role';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideTranslateService, TranslateService } from '@ngx-translate/core';
import { userEvent } from 'vitest/browser';

import { dropStraySecondClicks } from '../overlay/second-clicks';
import { ChipContainerComponent } from './chip-container.component';
import { type ChipItem, roleName } from './chip-name';

/**
 * Each id equals its position, so a clicked row number can be compared with a reported id.
 */
const items = Array.from({ length: 6 }, (_, id): ChipItem => ({ id, name: `User ${id}` }));

describe('chips', () => {
  beforeEach(() => {
    // Any edition but Marbelon would do: a built-in role then has a key without "marbelon.", as
    // the translation set below expects.
    TestBed.configureTestingModule({
      providers: [
        provideTranslateService(),
        { provide: TolvarinService, useValue: { appType: Brands.Tolvarin } },
      ],
    });
  });

  it('hides what exceeds its room in a dialog, and removes what was unticked there when it closes', async () => {
    const fixture = TestBed.createComponent(ChipContainerComponent<ChipItem>);
    const removed: number[] = [];
    fixture.componentInstance.removeChip.subscribe(({ id }) => removed.push(Number(id)));
    fixture.componentRef.setInput('chipType', 'user');
    fixture.componentRef.setInput('chips', items.slice(0, 5));
    await fixture.whenStable();
    expect(fixture.nativeElement.querySelector('.showMore')).toBeNull();
    fixture.componentRef.setInput('chips', items);
    await fixture.whenStable();
    fixture.nativeElement.querySelector('.showMore').click();
    await fixture.whenStable();

    const rows = [...document.querySelectorAll<HTMLElement>('app-select-scroller-item')];
    // Rows 4 and 2 are clicked once and end unticked, row 1 twice and so stays chosen. The report
    // is [4, 2], in the order of the clicks and not of the list.
    for (const position of [4, 1, 2, 1]) rows[position].click(); // the second one is ticked again
    await fixture.whenStable();
    expect(removed).toEqual([]);
    document.querySelector<HTMLElement>('[role="dialog"] header button')!.click();
    expect(removed).toEqual([4, 2]);
    fixture.destroy();
  });

  it('removes one more with each quick click, and leaves the keyboard on the next one', async () => {
    dropStraySecondClicks();
    const fixture = TestBed.createComponent(ChipContainerComponent<ChipItem>);
    document.body.append(fixture.nativeElement);
    const show = (chips: readonly ChipItem[]) => fixture.componentRef.setInput('chips', chips);
    fixture.componentInstance.removeChip.subscribe((removed) => {
      show(fixture.componentInstance.chips().filter((chip) => chip !== removed));
      // Draws at once and not at the next whenStable, so that the second click of a double click
      // meets the shortened list.
      fixture.detectChanges();
    });
    fixture.componentRef.setInput('chipType', 'user');
    show(items.slice(0, 5));
    await fixture.whenStable();
    const buttons = () => [...fixture.nativeElement.querySelectorAll('button')] as HTMLElement[];
    // A label ends with the chip's name, and "User 0" to "User 4" have six characters each.
    const names = () => buttons().map(({ ariaLabel }) => ariaLabel!.slice(-6));
    // The first click removes User 0, User 1 moves up under the pointer, and the second click
    // removes that one.
    await userEvent.dblClick(buttons()[0]);
    expect(names()).toEqual(['User 2', 'User 3', 'User 4']);
    buttons()[1].focus();
    // User 3 goes and User 4 takes over its button, which therefore still has the focus.
    buttons()[1].click();
    expect(names()).toEqual(['User 2', 'User 4']);
    expect(document.activeElement).toBe(buttons()[1]);
    fixture.destroy();
  });

  it('lists and finds a built-in role by the name that the user sees', async () => {
    const translate = TestBed.inject(TranslateService);
    translate.setTranslation('en', { 'role.{{guests}}': 'Visitors' });
    translate.use('en');
    // They must be real instances: roleName tests with instanceof and gives plain objects an empty
    // text.
    const roles = [
      { id: 1, name: '{{guests}}', editable: false },
      { id: 2, name: 'Crew', editable: true },
    ].map((role) => Object.assign(new Role(), role));
    const fixture = TestBed.createComponent(ChipContainerComponent<ChipItem>);
    for (const [name, value] of Object.entries({ chipType: 'userRole', maxChips: 1, chips: roles }))
      fixture.componentRef.setInput(name, value);
    await fixture.whenStable();
    fixture.nativeElement.querySelector('.showMore').click();
    await fixture.whenStable();

    const search = document.querySelector<HTMLInputElement>('[role="searchbox"]')!;
    // Found in "Visitors" but not in "guests", so a search through the raw names would list
    // nothing.
    search.value = 'visit';
    search.dispatchEvent(new Event('input'));
    const rows = () => [...document.querySelectorAll('app-select-scroller-item')];
    // Polled, because the filtered rows need not be there right after the event. Without its white
    // space the row reads "VI" and then the translated name.
    await expect.poll(() => rows().map((row) => row.textContent.replace(/\s/g, ''))).toEqual(['VIVisitors']);
    fixture.destroy();
  });

  // Only a role that is not editable becomes a key, and only there does the edition matter; an
  // editable one keeps its name even if that looks like a built-in one.
  it.each([
    [{ name: '{{guests}}', editable: false }, Brands.Tolvarin, 'role.{{guests}}', true],
    [{ name: '{{guests}}', editable: false }, Brands.Marbelon, 'role.marbelon.{{guests}}', true],
    [{ name: '{{guests}}', editable: true }, Brands.Marbelon, '{{guests}}', false],
  ])('names the role %o in the edition %s', (role, edition, text, isKey) => {
    expect(roleName(Object.assign(new Role(), role), edition)).toEqual({ text, isKey });
  });
});
