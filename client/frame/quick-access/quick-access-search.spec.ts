/*
 * Tests the search service against stubs for the store, the cache and the API, without rendering
 * anything. The first test settles two loads of users in reverse order and expects only those of
 * the active company. The second covers when the server is asked, and when a match by scattered
 * letters counts.
 */
import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { UsersService } from '@api/users/users.service';
import { User } from '@core/models/people/user';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { CacheService } from '@messaging/cache/cache.service';
import { Store } from '@ngrx/store';
import { TranslateService } from '@ngx-translate/core';
import { selectConversations } from '@core/store/chats';
import { EMPTY, of } from 'rxjs';
import { QuickAccessSearchService } from './quick-access-search.service';

it('finds the colleagues of the present organisation, though those of the former one come later', async () => {
  const company = signal({ id: 3 });
  // Keeps the resolver of each load by company id, so that the test decides which one is answered
  // first.
  const answers = new Map<number, (users: object[]) => void>();
  const getAllOrganizationUsers = (id: number) =>
    new Promise<object[]>((resolve) => answers.set(id, resolve));
  // Hands out the very signal that the test changes later, so the service sees the switch of
  // company. The other selectors give empty lists.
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
  // Both names contain "mar", so only the check of the company id can keep Marek out of the
  // results.
  answers.get(3)!([{ id: 30, name: 'Marek Former' }]);
  await former;
  expect(service.search('mar').users.map(({ id }) => id)).toEqual([40]);
});

it('leaves out what only has the letters of a name that is there, and asks for one that is not', async () => {
  // The service sorts chats by isFavorite and lastAction.getTime(), so the stub needs both.
  const chat = (name: string) => ({ name, lastAction: new Date(), isFavorite: true });
  const selectSignal = (selector: unknown) =>
    signal(
      selector === selectActiveCompany
        ? { id: 3 }
        : selector === selectConversations
          ? [chat('Karim Belhassoun'), chat('Zoe Lammert')]
          : [],
    );
  const asked: string[] = [];
  const listing = (_company: number, { search }: { search: string }) => {
    asked.push(search);
    return of([Object.assign(new User(), { id: 41, name: 'Nils Ekdal' })]);
  };
  TestBed.configureTestingModule({
    providers: [
      {
        provide: CacheService,
        useValue: {
          running: true,
          // Cached names are only consulted while running is true; otherwise "Bao" would be asked
          // for as well.
          getAllOrganizationUsers: async () => [
            { id: 40, name: 'Bao Trinhauer' },
            { id: 42, name: 'Henrik Tollmarsson' },
          ],
        },
      },
      { provide: Store, useValue: { selectSignal } },
      { provide: TolvarinService, useValue: { userLanguage$: EMPTY } },
      { provide: UsersService, useValue: { listing } },
      { provide: TranslateService, useValue: { instant: (key: string) => key } },
    ],
  });
  const service = TestBed.inject(QuickAccessSearchService);
  await service.initUsers(3);
  // "Bao" is in a cached name and returns before any request. "nil" is in none, so it is asked
  // for, and the answer adds Nils Ekdal to the cached users.
  for (const term of ['Bao', 'nil']) await service.askForUsers(3, term);
  expect(asked).toEqual(['nil']);
  const found = (term: string) => {
    const { chats, users } = service.search(term);
    return [...chats, ...users].map(({ name }) => name);
  };
  // "Karim Belhassoun" has b, a and o in this order, and "Henrik Tollmarsson" has n, i, l and s,
  // but both drop out because another name contains the whole term. No name contains "zlm", so
  // there the scattered letters of Zoe Lammert are enough.
  expect(['Bao', 'nils', 'zlm'].map(found)).toEqual([['Bao Trinhauer'], ['Nils Ekdal'], ['Zoe Lammert']]);
});
