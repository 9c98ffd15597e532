/*
 * Renders the transfer component with faked services and counts its buttons, to prove that the
 * export depends on the administered organisation and not on the active one. It runs twice, with
 * the two organisations swapped.
 */
import { signal } from '@angular/core';
import { TestBed } from '@angular/core/testing';
import { ManageService } from '@api/manage/manage.service';
import { CompanyFeaturesEnum } from '@base/protocol/companies';
import { Company } from '@core/models/company/company';
import { TolvarinService } from '@core/session/tolvarin.service';
import { selectActiveCompany } from '@core/store/companies';
import { Store } from '@ngrx/store';
import { provideTranslateService } from '@ngx-translate/core';
import { EMPTY } from 'rxjs';
import { expect, it } from 'vitest';
import { CompanySettingsService } from '../company-settings.service';
import { UserExportService } from '../user-export/user-export.service';
import { UserMatchService } from './matching/user-match.service';
import { UserTransferComponent } from './user-transfer.component';

it.each([true, false])('offers the export as the administered organisation has it: %s', (isOffered) => {
  const exporting = Object.assign(new Company(), { id: 1, features: [CompanyFeaturesEnum.ExportUsers] });
  const plain = Object.assign(new Company(), { id: 2 });
  // Exactly one of the two has the export feature in both runs, so a component that read the
  // active one would fail each time.
  const [administered, active] = isOffered ? [exporting, plain] : [plain, exporting];
  // The store answers other selectors with an empty list, so no import token exists, and the empty
  // session rules out the role that also grants the export.
  const fakes: [unknown, object][] = [
    [CompanySettingsService, { selectedCompany: signal(administered), companyId: () => administered.id }],
    [Store, { selectSignal: (selector: unknown) => signal(selector === selectActiveCompany ? active : []) }],
    [UserMatchService, { progress: signal(null), finished$: EMPTY }],
    [UserExportService, { userExportPercentage: () => undefined }],
    [ManageService, {}],
    [TolvarinService, {}],
  ];
  TestBed.configureTestingModule({
    providers: [...fakes.map(([provide, useValue]) => ({ provide, useValue })), provideTranslateService()],
  });
  const screen = TestBed.createComponent(UserTransferComponent);
  screen.detectChanges();
  // The one button is the export. Missing permissions would only disable it, not remove it.
  expect(screen.nativeElement.querySelectorAll('app-button')).toHaveLength(isOffered ? 1 : 0);
});
