/*
 * Runs areaGuard and leaveClosedContacts with a real router and a real store, and judges them by
 * the address the router ends at. Each case opens a client with certain rights and tools, then
 * navigates with the function it gets back.
 */
import { ChangeDetectionStrategy, Component } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { provideRouter, Router } from '@angular/router';
import { RouterTestingHarness } from '@angular/router/testing';
import { Company } from '@core/models/company/company';
import { Permissions } from '@core/models/company/permissions';
import { provideAppStore } from '@core/store/app-state';
import { SetActiveCompanyAction } from '@core/store/companies';
import { SetPermissionsAction } from '@core/store/permissions';
import { Store } from '@ngrx/store';
import { areaGuard, leaveClosedContacts } from './area.guard';

@Component({ template: '', changeDetection: ChangeDetectionStrategy.OnPush })
class ScreenComponent {}

const children = ['chats', 'calendar', 'contacts'].map((path) => ({ path, component: ScreenComponent }));

/**
 * Company and permissions are stored before the first navigation, because the guard reads them at
 * the moment it is asked. leaveClosedContacts injects and creates an effect, hence the injection
 * context.
 */
async function openClient(rights: string[], marketplaceTools: string[]) {
  TestBed.configureTestingModule({
    providers: [provideAppStore(), provideRouter([{ path: '', canActivateChild: [areaGuard], children }])],
  });
  const store = TestBed.inject(Store);
  store.dispatch(new SetActiveCompanyAction(Object.assign(new Company(), { id: 1, marketplaceTools })));
  store.dispatch(new SetPermissionsAction(new Permissions(rights)));
  TestBed.runInInjectionContext(leaveClosedContacts);
  const router = TestBed.inject(Router);
  const harness = await RouterTestingHarness.create();
  return async (address: string) => {
    // A failed navigation is swallowed, as only the resulting address matters.
    await harness.navigateByUrl(address).catch(() => undefined);
    return router.url;
  };
}

it('leads to the chats when the client is opened at an area that is closed to the user', async () => {
  // Nothing has been navigated yet, so the refusal becomes a redirect to the chats.
  const open = await openClient([], []);
  expect(await open('/calendar')).toBe('/chats');
});

it('leaves the user where they are when they ask for a closed area', async () => {
  const open = await openClient(['list_users'], []);
  expect(await open('/contacts')).toBe('/contacts');
  // By now the router has navigated once, so the guard answers false and the address stays.
  expect(await open('/calendar')).toBe('/contacts');
});

it('leads from the contacts to the chats when the right to see them ends, and from nowhere else', async () => {
  const open = await openClient(['list_users'], ['calendar']);
  const router = TestBed.inject(Router);
  const loseRights = () => TestBed.inject(Store).dispatch(new SetPermissionsAction(new Permissions([])));
  await open('/calendar');
  loseRights();
  // Runs the effect that the changed permissions have marked as due.
  TestBed.tick();
  expect(router.url).toBe('/calendar');

  // The right has to come back first, or the guard would refuse the contacts.
  TestBed.inject(Store).dispatch(new SetPermissionsAction(new Permissions(['list_users'])));
  await open('/contacts');
  loseRights();
  TestBed.tick();
  // The effect only starts the navigation, which ends later.
  await vi.waitFor(() => expect(router.url).toBe('/chats'));
});
