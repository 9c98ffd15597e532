import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { UsersService } from '@api/users/users.service';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { CacheService } from '@messaging/cache/cache.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { EMPTY } from 'rxjs';
import { QuickAccessSearchService } from './quick-access-search.service';

it('finds the colleagues of the present organisation, though those of the former one come later', async () => {
  const company = signal({ id: 3 });
  const answers = new Map<number, (users: object[]) => void>();
  const getAllOrganizationUsers = (id: number) =>
    new Promise<object[]>((resolve) => answers.set(id, resolve));
  const selectSignal = (selector: unknown) => (selector === selectActiveCompany ? company : signal([]));
  TestBed.configureTestingModule({
    providers: [
      { provide: CacheService, useValue: { getAllOrganizationUsers } },
      { provide: Store, useValue: { selectSignal } },
      { provide: TolvarinService, useValue: { userLanguage$: EMPTY } },
      { provide: UsersService, useValue: {} },
      { provide: TranslateService, useValue: { instant: (key: string) => key } },
    ],
  });
  const service = TestBed.inject(QuickAccessSearchService);
  const former = service.initUsers(3);
  company.set({ id: 4 });
  const present = service.initUsers(4);
  answers.get(4)!([{ id: 40, name: 'Mara Lindqvist' }]);
  await present;
  answers.get(3)!([{ id: 30, name: 'Marek Former' }]);
  await former;
  expect(service.search('mar').users.map(({ id }) => id)).toEqual([40]);
});
