/*
 * Renders the picker with a mocked store, API and administration, and reads the offered roles from
 * the page. The user's own permissions are empty while the administration grants the deletion of
 * users, so the offered roles reveal which of the two was applied. The administration comes from a
 * spied factory, which shows whether it was ever created.
 */
import { TestBed } from '@angular/core/testing';
import { PermissionsService } from '@api/company/permissions.service';
import { UsersService } from '@api/users/users.service';
import { Permissions } from '@core/models/company/permissions';
import { Role } from '@core/models/company/role';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideMockStore } from '@ngrx/store/testing';
import { provideTranslateService } from '@ngx-translate/core';
import { BehaviorSubject, of } from 'rxjs';
import { expect, it, vi } from 'vitest';
import { AdministeredCompany } from './administered-company';
import { UserRolePickerComponent } from './user-role-picker.component';

const role = (id: number, name: string, ...permissions: string[]) =>
  new Role().deserialize({ id, name, permissions, editable: true });
/**
 * Roles by organisation id. Guest carries just a restriction, which anyone may grant; Admin needs
 * a right.
 */
const roles: Record<number, Role[]> = {
  1: [role(1, 'Guest', 'restriction_login_web'), role(2, 'Admin', 'admin_delete_users')],
  2: [role(3, 'Elsewhere')],
};

async function show(inputs: Record<string, unknown>) {
  const selectedCompany$ = new BehaviorSubject({ id: 1 });
  const startAdministration = vi.fn(() => ({
    selectedCompany$,
    permissions$: of(new Permissions(['admin_delete_users'])),
  }));
  TestBed.configureTestingModule({
    providers: [
      provideTranslateService(),
      provideMockStore({ initialState: { permissions: new Permissions() } }),
      { provide: TolvarinService, useValue: {} },
      { provide: UsersService, useValue: {} },
      { provide: PermissionsService, useValue: { get: (id: number) => of(roles[id]) } },
      { provide: AdministeredCompany, useFactory: startAdministration },
    ],
  });
  const fixture = TestBed.createComponent(UserRolePickerComponent);
  // Set before the first change detection, because ngOnInit reads listenToCompanySettings once.
  for (const [name, value] of Object.entries(inputs)) fixture.componentRef.setInput(name, value);
  await fixture.whenStable();
  const offered = async () => {
    await fixture.whenStable();
    // Searches the whole document, since a floating list can lie outside the component's element.
    return Array.from(document.querySelectorAll('[role=option]'), (entry) => entry.textContent.trim());
  };
  return { picker: fixture.componentInstance, offered, selectedCompany$, startAdministration };
}

it('offers what the user may grant, also beside other chosen roles, and leaves the administration alone', async () => {
  // The chosen role 9 does not belong to organisation 1; it must neither show up nor hinder the
  // others.
  const { picker, offered, startAdministration } = await show({
    companyId: 1,
    listenToCompanySettings: false,
    selectionOverlay: true,
    autoFocusSearchField: false,
    selectedRoles: [role(9, 'Other')],
  });
  // With autofocus off hasFocus is false, so the term is taken over but the panel stays shut.
  picker.filter('Gu');
  expect(await offered(), 'without the focus').toEqual([]);
  // Opens without regard to the focus; the term "Gu" still applies.
  picker.openOverlay();
  expect(await offered()).toEqual(['Guest']);
  expect(startAdministration).not.toHaveBeenCalled();
});

it("follows the administration's organisation and permissions", async () => {
  const { offered, selectedCompany$ } = await show({});
  // Admin appears thanks to the administration's permissions, as the user's own are empty.
  expect(await offered()).toEqual(['Guest', 'Admin']);
  // Switching the organisation has to load its roles; Elsewhere needs no right at all.
  selectedCompany$.next({ id: 2 });
  expect(await offered()).toEqual(['Elsewhere']);
});
