import { TestBed } from '@angular/core/testing';
import { Router } from '@angular/router';
import { CompanyService } from '@api/company/company.service';
import { ManageService } from '@api/manage/manage.service';
import { GlobalDialogMessageService } from '@core/dialogs/global-dialog-message.service';
import { Company, CompanySettings } from '@core/models/company/company';
import { Permissions } from '@core/models/company/permissions';
import { ApiError } from '@core/request/api-error';
import { TolvarinService } from '@core/session/tolvarin.service';
import { provideAppStore } from '@core/store/app-state';
import {
  CompanyAction,
  CompanyActionType,
  selectCompanies,
  SetActiveCompanyAction,
} from '@core/store/companies';
import { SetPermissionsAction } from '@core/store/permissions';
import { Store } from '@ngrx/store';
import { Subject } from 'rxjs';
import { CompanySettingsService } from './company-settings.service';

const listing = new Permissions(['admin_list_users']);
/**
 * A real `Company` instance matters: the service then uses the record as it is and asks
 * `CompanyService`, an empty object here, for nothing.
 */
const company = (id: number) => Object.assign(new Company(), { id });

function start(url = '/company-settings/user') {
  // One subject per request for rights, in order of the calls. `push` returns the new length, so
  // the length minus one is the index of the subject just added.
  const asked: Subject<Permissions | ApiError>[] = [];
  // `url` stays fixed, as the mocked navigation does not change it.
  const router = { url, navigateByUrl: vi.fn() };
  const showToastError = vi.fn();
  TestBed.configureTestingModule({
    providers: [
      provideAppStore(),
      { provide: Router, useValue: router },
      { provide: TolvarinService, useValue: {} },
      { provide: CompanyService, useValue: {} },
      { provide: GlobalDialogMessageService, useValue: { showToastError } },
      {
        provide: ManageService,
        useValue: { getUsersPermissions: () => asked[asked.push(new Subject()) - 1] },
      },
    ],
  });
  const admin = TestBed.inject(CompanySettingsService);
  /** Starts a selection; the result delivers its answer. */
  const select = (id: number) => {
    // The service asks for the rights before its first await, so the request is in `asked` as soon
    // as this call returns.
    const done = admin.setSelectedCompany(company(id));
    const request = asked.at(-1)!;
    return (answer: Permissions | ApiError) => {
      request.next(answer);
      return done;
    };
  };
  return { admin, router, select, showToastError };
}

it('keeps the newest selection and its rights, whatever arrives later', async () => {
  const { admin, router, select, showToastError } = start();
  const store = TestBed.inject(Store);
  // Both selections are open before either is answered; the second makes the first outdated.
  const [first, second] = [select(1), select(2)];
  await second(listing);
  // Not awaited, as this selection has been replaced and its outcome must not matter.
  void first(new Permissions());
  store.dispatch(new SetActiveCompanyAction(company(1)));
  store.dispatch(new SetPermissionsAction(new Permissions()));
  admin.setCompanyUserCount(company(1), 40);
  admin.updateCompany(company(2));
  // Organisation 3 is not the selected one, so its failure shows the one expected toast and 2
  // stays selected.
  await select(3)(new ApiError());

  expect([admin.companyId(), admin.awaitedId(), admin.permissions()]).toEqual([2, null, listing]);
  expect(showToastError).toHaveBeenCalledOnce();
  expect(router.navigateByUrl).not.toHaveBeenCalled();
});

it('writes a saved setting into the newer record that the store holds, and nothing else', async () => {
  const { admin, select } = start();
  await select(1)(listing);
  const store = TestBed.inject(Store);
  const settings = Object.assign(new CompanySettings(), { share_links: true });
  // Only the store gets `share_links`; the record selected above was made without it. The setting
  // would be lost if the service wrote its own copy of the settings to the store.
  store.dispatch(new CompanyAction(CompanyActionType.ADD_COMPANY, Object.assign(company(1), { settings })));
  admin.updateSettings(1, { autostart: true });
  const [held] = store.selectSignal(selectCompanies)();
  expect(held.settings).toMatchObject({ share_links: true, autostart: true });
});

it('leaves the page of an organisation that the user has lost', async () => {
  const { admin, router, select } = start();
  await select(1)(listing);
  // A refusal for the organisation already selected counts as having no rights left, unlike the
  // plain error for organisation 3 above.
  await select(1)(Object.assign(new ApiError(), { shortMessage: 'no_permission' }));
  expect(admin.permissions().adminListUsers).toBe(false);
  expect(router.navigateByUrl).toHaveBeenCalledWith('/company-settings');
});

// Each second value lists the expected calls with their arguments. The page is the part after the
// area, cut off at an opening bracket too, so the second address still counts as `user`. The last
// two stay: `info` opens without rights, and `/chats/user` lies outside the area.
it.each([
  ['/company-settings/user', [['/company-settings']]],
  ['/company-settings/user(print:print/export-registration)', [['/company-settings']]],
  ['/company-settings/info', []],
  ['/chats/user', []],
])('without rights in the new organisation, leads from %s to %j', async (url, navigations) => {
  const { router, select } = start(url);
  await select(1)(new Permissions());
  expect(router.navigateByUrl.mock.calls).toEqual(navigations);
});
