import { TestBed } from '@angular/core/testing';
import { Brands } from '@base/brands';
import { Role } from '@core/models/company/role';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideTranslateService } from '@ngx-translate/core';

import { ChipContainerComponent } from './chip-container.component';
import { type ChipItem, roleName } from './chip-name';

const items = Array.from({ length: 6 }, (_, id): ChipItem => ({ id, name: `User ${id}` }));

describe('chips', () => {
  it('hides what exceeds its room in a dialog, and removes what was unticked there when it closes', async () => {
    TestBed.configureTestingModule({
      providers: [
        provideTranslateService(),
        { provide: TolvarinService, useValue: { appType: Brands.Tolvarin } },
      ],
    });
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
    for (const position of [4, 1, 2, 1]) rows[position].click(); // the second one is ticked again
    await fixture.whenStable();
    expect(removed).toEqual([]);
    document.querySelector<HTMLElement>('[role="dialog"] header button')!.click();
    expect(removed).toEqual([4, 2]);
    fixture.destroy();
  });

  it.each([
    [{ name: '{{guests}}', editable: false }, Brands.Tolvarin, 'role.{{guests}}', true],
    [{ name: '{{guests}}', editable: false }, Brands.Marbelon, 'role.marbelon.{{guests}}', true],
    [{ name: '{{guests}}', editable: true }, Brands.Marbelon, '{{guests}}', false],
  ])('names the role %o in the edition %s', (role, edition, text, isKey) => {
    expect(roleName(Object.assign(new Role(), role), edition)).toEqual({ text, isKey });
  });
});
