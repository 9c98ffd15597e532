/*
 * Checks that a late failure from one organisation does not disturb the list of the next one,
 * using subjects to decide when the answers arrive.
 */
import { TestBed } from '@angular/core/testing';
import { ManageService } from '@api/manage/manage.service';
import { CompanyUserAttribute } from '@core/models/people/user-attribute';
import { ApiError } from '@core/request/api-error';
import { BehaviorSubject, of, Subject } from 'rxjs';
import { expect, it } from 'vitest';
import { CompanySettingsService } from '../company-settings.service';
import { UserAttributesService } from './user-attributes.service';

it('goes on loading an organisation when a change in the former one gets no answer', async () => {
  const company = (id: number) => ({ id, permissions: { adminEditCompanySettings: true } });
  const selectedCompany$ = new BehaviorSubject(company(1));
  // These hold the edit and the second list open until the test emits, whereas organisation 1 gets
  // its empty list at once.
  const [edit$, list$] = [new Subject(), new Subject()];
  const manage = {
    editCompanyUserAttribute: () => edit$,
    listCompanyUserAttributes: (id: number) => (id === 1 ? of([]) : list$),
  };
  TestBed.configureTestingModule({
    providers: [
      { provide: CompanySettingsService, useValue: { selectedCompany$, left$: new Subject() } },
      { provide: ManageService, useValue: manage },
    ],
  });
  const service = TestBed.inject(UserAttributesService);
  const attribute = new CompanyUserAttribute();
  // Has to start before the switch, so that the change belongs to organisation 1.
  const edited = service.editAttribute(attribute);
  selectedCompany$.next(company(2));
  edit$.next(new ApiError());
  await edited;
  // Reaches the service only if its subscription for organisation 2 has survived the failed edit.
  list$.next([attribute]);
  expect(service.attributes()).toEqual([attribute]);
});
